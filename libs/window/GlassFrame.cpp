/*
 * Stores how far a frame should reach into a form, and reports changes through OnChange unless the
 * form is still loading.
 */
#include "window/GlassFrame.h"

#include <algorithm>

#include "window/Form.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TGlassFrame)

void TGlassFrame::Assign(TPersistent* source) {
  const auto* other = dynamic_cast<TGlassFrame*>(source);
  if (!other) return Super::Assign(source);
  std::ranges::copy(other->margins_, margins_);
  enabled_ = other->enabled_;
  sheetOfGlass_ = other->sheetOfGlass_;
  Change();
}

void TGlassFrame::Change() {
  if (!client_->IsLoading()) OnChange(this);
}

void TGlassFrame::SetExtendedFrame(int index, int value) {
  if (index < 0 || index > 3) return;
  if (margins_[index] != value) {
    margins_[index] = value;
    // One WholeWindow margin, such as a left margin of -1, turns the sheet on. Replacing that
    // margin later leaves it on.
    if (value == WholeWindow) sheetOfGlass_ = true;
  }
  Change();
}

void TGlassFrame::SetSheetOfGlass(bool value) {
  if (sheetOfGlass_ == value || (!value && std::ranges::find(margins_, WholeWindow) != std::end(margins_))) return;
  sheetOfGlass_ = value;
  Change();
}

}  // namespace meshlo
