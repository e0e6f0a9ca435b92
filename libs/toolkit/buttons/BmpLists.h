#pragma once

#include <memory>

#include "raster/DIBmp.h"
#include "runtime/Component.h"

namespace meshlo {

/// An image strip that several controls can share.
using TSharedGlyph = std::shared_ptr<TDIBmp>;
TSharedGlyph NewSharedGlyph();

/// Holds an image strip for all buttons of a window.
class TDIBmpList : public TComponent {
  MESHLO_CLASS(TDIBmpList, TComponent)
 public:
  int DefaultWidth = 0, DefaultHeight = 0;  // size of one image when the strip last changed

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;

  TDIBmp& Glyph() const { return *glyph_; }
  void SetGlyph(TDIBmp& image) { glyph_->Assign(&image); }
  const TSharedGlyph& SharedGlyph() const { return glyph_; }
  void SetPPI(int value, int flags = 0) { glyph_->SetPPI(value, flags); }

 private:
  void UpdateDefaultSize(TObject*);

  TSharedGlyph glyph_;
};

}  // namespace meshlo
