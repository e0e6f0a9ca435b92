/*
 * Holds the attributes of fonts, pens and brushes and tells their owner when one changes. The
 * setters go through Store, which writes a value only if it differs and then calls Changed, which
 * fires OnChange. Public fields such as Width and Pitch bypass this, so writing them reports
 * nothing. Lock and Unlock let a caller group several changes under the mutex of the owning
 * canvas.
 */
#pragma once

#include <cstdint>
#include <mutex>

#include "raster/Types.h"
#include "runtime/Component.h"
#include "runtime/Exceptions.h"

// The drawing attributes of controls and canvases. They report changes through OnChange.

namespace meshlo {

class TBitmap;

MESHLO_EXCEPTION(EInvalidGraphic, Exception);
MESHLO_EXCEPTION(EInvalidGraphicOperation, Exception);

class TGraphicsObject : public TPersistent {
  MESHLO_CLASS(TGraphicsObject, TPersistent)
 public:
  TNotifyEvent OnChange;
  std::recursive_mutex* OwnerLock = nullptr;  // borrowed from the canvas that owns the object

  virtual void Changed() { OnChange(this); }
  // Does nothing without an owner. The mutex is recursive, so a thread that already holds it can
  // lock again, but each Lock needs its own Unlock. OwnerLock must not change between the two.
  void Lock() {
    if (OwnerLock) OwnerLock->lock();
  }
  void Unlock() {
    if (OwnerLock) OwnerLock->unlock();
  }

 protected:
  // Returns whether the value changed. The field is written before Changed runs, so a handler of
  // OnChange already sees the new value. Setting an equal value fires no event.
  template <class T>
  bool Store(T& field, const T& value) {
    if (field == value) return false;
    field = value;
    Changed();
    return true;
  }
};

using TFontCharset = std::uint8_t;
enum class TFontPitch : std::uint8_t { fpDefault, fpVariable, fpFixed };
/// A set: combine with |.
using TFontStyles = std::uint8_t;
// Each style is a separate bit, so bold and underlined together are 1 | 4 = 5.
constexpr TFontStyles fsBold = 1, fsItalic = 2, fsUnderline = 4, fsStrikeOut = 8;

class TFont : public TGraphicsObject {
  MESHLO_CLASS(TFont, TGraphicsObject)
 public:
  TFontCharset Charset = 0;
  TFontPitch Pitch = TFontPitch::fpDefault;
  float Rotation = 0;

  void Assign(TPersistent* source) override;

  TColor Color() const { return color_; }
  void SetColor(TColor value) { Store(color_, value); }
  /// The character height in pixels, negative by convention.
  std::int32_t Height() const { return height_; }
  void SetHeight(std::int32_t value) { Store(height_, value); }
  const String& Name() const { return name_; }
  void SetName(const String& value) { Store(name_, value); }
  TFontStyles Style() const { return style_; }
  void SetStyle(TFontStyles value) { Store(style_, value); }
  std::int32_t PixelsPerInch() const { return pixelsPerInch_; }
  // The size in points has the opposite sign of the height. At 72 pixels per inch, the default
  // height of -11 gives a size of 11; at 96, a size of 12 would give a height of -16.
  std::int32_t Size() const { return -MulDiv(height_, 72, pixelsPerInch_); }
  void SetSize(std::int32_t value) { SetHeight(-MulDiv(value, pixelsPerInch_, 72)); }

 private:
  TColor color_ = 0;
  std::int32_t height_ = -11;
  std::int32_t pixelsPerInch_ = 72;
  String name_ = u"Lucida Grande";
  TFontStyles style_ = 0;
};

enum class TPenMode : std::uint8_t {
  pmBlack,
  pmWhite,
  pmNop,
  pmNot,
  pmCopy,
  pmNotCopy,
  pmMergePenNot,
  pmMaskPenNot,
  pmMergeNotPen,
  pmMaskNotPen,
  pmMerge,
  pmNotMerge,
  pmMask,
  pmNotMask,
  pmXor,
  pmNotXor
};
enum class TPenStyle : std::uint8_t { psSolid, psDash, psDot, psClear };

class TPen : public TGraphicsObject {
  MESHLO_CLASS(TPen, TGraphicsObject)
 public:
  TPenMode Mode = TPenMode::pmCopy;
  std::int32_t Width = 1;

  void Assign(TPersistent* source) override;

  float Alpha() const { return alpha_; }
  // The value is stored as given, without being limited to a range.
  void SetAlpha(float value) { Store(alpha_, value); }
  TColor Color() const { return color_; }
  void SetColor(TColor value) { Store(color_, value); }
  TPenStyle Style() const { return style_; }
  void SetStyle(TPenStyle value) { Store(style_, value); }

 private:
  float alpha_ = 1;
  TColor color_ = 0;
  TPenStyle style_ = TPenStyle::psSolid;
};

enum class TBrushStyle : std::uint8_t {
  bsSolid,
  bsClear,
  bsHorizontal,
  bsVertical,
  bsFDiagonal,
  bsBDiagonal,
  bsCross,
  bsDiagCross
};

class TBrush : public TGraphicsObject {
  MESHLO_CLASS(TBrush, TGraphicsObject)
 public:
  void Assign(TPersistent* source) override;

  float Alpha() const { return alpha_; }
  void SetAlpha(float value) { Store(alpha_, value); }
  TColor Color() const { return color_; }
  void SetColor(TColor value) { Store(color_, value); }
  TBrushStyle Style() const { return style_; }
  void SetStyle(TBrushStyle value) { Store(style_, value); }
  /// Borrowed; a canvas does not paint with it.
  TBitmap* Bitmap() const { return bitmap_; }
  // Compares pointers, not pixels: setting the same bitmap again after drawing on it fires no
  // event. The bitmap must outlive its use here, since the brush does not own it.
  void SetBitmap(TBitmap* value) { Store(bitmap_, value); }

 private:
  float alpha_ = 1;
  TBitmap* bitmap_ = nullptr;
  TColor color_ = 0xFFFFFF;
  TBrushStyle style_ = TBrushStyle::bsSolid;
};

}  // namespace meshlo
