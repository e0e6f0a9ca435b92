/*
 * Keeps the default size in step with the shared strip. The strip can outlive the list, so the
 * handler set in Create must be removed in Destroy.
 */
#include "toolkit/buttons/BmpLists.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TDIBmpList)

TSharedGlyph NewSharedGlyph() { return {New<TDIBmp>(), FreeObject()}; }

void TDIBmpList::Create(TComponent* owner) {
  Super::Create(owner);
  glyph_ = NewSharedGlyph();
  glyph_->OnChange = On<&TDIBmpList::UpdateDefaultSize>(this);
}

void TDIBmpList::Destroy() {
  if (glyph_) glyph_->OnChange = nullptr;  // buttons may still use the strip
  Super::Destroy();
}

void TDIBmpList::UpdateDefaultSize(TObject*) {
  // An emptied strip leaves the last size in place.
  if (glyph_->GetEmpty()) return;
  DefaultWidth = glyph_->GetCellWidth();
  DefaultHeight = glyph_->GetHeight();
}

}  // namespace meshlo
