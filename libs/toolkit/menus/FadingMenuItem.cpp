/*
 * Shows the image of a chosen menu item in a window of its own and lowers that window's opacity
 * until nothing is left. FadeMenuItem ends a running fade, takes the image, opacity and position
 * from the menu window, and starts the new one. The animation timer then calls Step, which
 * releases the window once its alpha reaches 0. `fading` refers to the latest window, so that
 * EndMenuFade can free it early.
 */
#include "toolkit/menus/FadingMenuItem.h"

#include <cmath>

#include "bindings/CocoaBridge.h"
#include "bindings/abi/ScreenMetric.h"
#include "platform/Numbers.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/menus/QuickPopupMenuWindow.h"
#include "window/Application.h"

namespace meshlo {
namespace {

class TFadingMenuItem* fading = nullptr;

/// A window with the image of a chosen item. It ignores the mouse.
class TFadingMenuItem : public TCustomWPForm {
  MESHLO_CLASS(TFadingMenuItem, TCustomWPForm)
 public:
  Owned<TDIBmp> Image;
  int StartAlpha = 255;

  void CreateNew(TComponent* owner) override {
    Super::CreateNew(owner);
    SetFormStyle(fsMacPopupMenu);
    SetIgnoreMouseEvents(true);
    fading = this;
  }
  void Destroy() override {
    // A newer window may have taken over the pointer, which must then stay.
    if (fading == this) fading = nullptr;
    Super::Destroy();
  }
  void PaintBackground() override { Image->DrawDIB(*QuickCanvas().DIB, 0, 0, Image->BoundsRect()); }
  void Begin() {
    SetAlphaBlendValue(static_cast<std::uint8_t>(StartAlpha));
    SetAlphaBlend(true);
    ShowNoActivate();
    RegisterAnimation(Animate, this);
  }

 private:
  static void Animate(void* self) { static_cast<TFadingMenuItem*>(self)->Step(); }
  void Step() {
    constexpr float duration = 1152, steepness = 5000;
    time_ += static_cast<float>(GetAnimationFrameTime());
    // An exponential decay from 5000 to 0. With StartAlpha 255, time 0 gives alpha 255, time 576
    // gives 69.7 / 5000 * 255, about 4, and time 1152 gives 0. Later times give negative values,
    // which end the fade too.
    const float left = std::pow(steepness + 1, 1 - time_ / duration) - 1;
    const int alpha = RoundToInt(left / steepness * static_cast<float>(StartAlpha));
    if (alpha > 0) return SetAlphaBlendValue(static_cast<std::uint8_t>(alpha));
    RemoveAnimationsOf(this);
    Release();
  }

  float time_ = 0;
};
MESHLO_DEFINE_CLASS(TFadingMenuItem)

}  // namespace

void EndMenuFade() { FreeAndNil(fading); }

void FadeMenuItem(TQuickPopupMenuWindow& window, int index) {
  EndMenuFade();
  if (FancyAnimationsLevel < 1 || !Cocoa.QNScreenGetMetric(ScreenMetric::Composites)) return;
  auto* item = NewBy<TFadingMenuItem>(&TFadingMenuItem::CreateNew, Application);
  // The image must be set before Begin shows the window, because PaintBackground draws it without
  // a check.
  item->Image = window.RenderItemImage(index);
  item->StartAlpha = window.AlphaBlendValue();
  item->SetBoundsRect(window.ItemRectOnScreen(index));
  item->Begin();
}

}  // namespace meshlo
