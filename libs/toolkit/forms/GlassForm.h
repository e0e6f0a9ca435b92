#pragma once

#include "toolkit/forms/VectorForm.h"

namespace meshlo {

/// A plain form inside a panel. The whole form, with what OnPaint draws, is darkened by `Brightness`.
class TBaseGlassForm : public TChildVectorForm {
  MESHLO_CLASS(TBaseGlassForm, TChildVectorForm)
 public:
  float Brightness = 1;

  void PaintBackground() override;
};

}  // namespace meshlo
