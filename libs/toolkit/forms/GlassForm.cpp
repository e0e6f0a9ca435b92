/*
 * Fills the form, lets OnPaint draw and multiplies the result by Brightness; as that also lowers
 * the alpha, opacity is restored last.
 */
#include "toolkit/forms/GlassForm.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TBaseGlassForm)

void TBaseGlassForm::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  const TRect all = GetLocalRect(this);
  image.FillRectAlpha(all, SwapRedBlueOpaque(static_cast<TColor32>(GetBackgroundColor())));
  OnPaint(this);
  if (Brightness == 1) return;
  image.MultiplyRect(all, Brightness);
  image.MakeRectOpaque(all);
}

}  // namespace meshlo
