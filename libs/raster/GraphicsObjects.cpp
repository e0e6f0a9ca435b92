#include "raster/GraphicsObjects.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TGraphicsObject)
MESHLO_DEFINE_CLASS(TFont)
MESHLO_DEFINE_CLASS(TPen)
MESHLO_DEFINE_CLASS(TBrush)

namespace {

/// Holds the lock of the canvas that owns the object, so that no other thread draws with half of the new values.
struct OwnerGuard {
  explicit OwnerGuard(TGraphicsObject& object) : Object(object) { Object.Lock(); }
  ~OwnerGuard() { Object.Unlock(); }
  TGraphicsObject& Object;
};

}  // namespace

void TFont::Assign(TPersistent* source) {
  auto* font = dynamic_cast<TFont*>(source);
  if (!font) return;
  SetColor(font->color_);
  SetName(font->name_);
  SetHeight(font->height_);
  SetStyle(font->style_);
  Pitch = font->Pitch;
}

void TPen::Assign(TPersistent* source) {
  auto* pen = dynamic_cast<TPen*>(source);
  if (!pen) return Super::Assign(source);
  OwnerGuard guard(*this);
  Mode = pen->Mode;
  SetColor(pen->color_);
  Width = pen->Width;
  SetStyle(pen->style_);
  SetAlpha(pen->alpha_);
}

void TBrush::Assign(TPersistent* source) {
  auto* brush = dynamic_cast<TBrush*>(source);
  if (!brush) return Super::Assign(source);
  OwnerGuard guard(*this);
  SetBitmap(brush->bitmap_);
  SetColor(brush->color_);
  SetStyle(brush->style_);
  SetAlpha(brush->alpha_);
}

}  // namespace meshlo
