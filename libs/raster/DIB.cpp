/*
 * Manages the storage, origin and clipping of TDIB. The pixels lie either in a TDIBSharedImage,
 * which several images can hold at once, or in memory of the caller. SetSharedImage exchanges the
 * storage and refreshes what depends on it: size, stride, pixel address, clip rectangle, canvas
 * and vector renderer. Methods that need pixels of their own duplicate the storage first and pass
 * the copy to SetSharedImage. Drawing coordinates are relative to the origin, which is already
 * included in bits_, while ScanLine ignores it.
 */
#include "raster/DIB.h"

#include <algorithm>
#include <cstring>

#include "raster/JPEGImage.h"
#include "raster/Picture.h"
#include "raster/SharedImage.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TDIB)

namespace {

/// Returns the image that all empty TDIBs share.
const std::shared_ptr<TDIBSharedImage>& EmptySharedDIB() {
  // Never destroyed, because EndLook still uses images after the destructors of static objects.
  static const auto& empty = *new std::shared_ptr(std::make_shared<TDIBSharedImage>());
  return empty;
}

std::int32_t Saturate(std::int64_t value) {
  // The lower limit is -MaxInt, so that the negated result fits into 32 bits too.
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, -std::int64_t{MaxInt}, MaxInt));
}

/// Moves a rectangle without overflow, because the edges of clip rectangles can be at MaxInt.
TRect MovedSaturating(const TRect& rect, std::int64_t dx, std::int64_t dy) {
  return {Saturate(rect.Left + dx), Saturate(rect.Top + dy), Saturate(rect.Right + dx), Saturate(rect.Bottom + dy)};
}

}  // namespace

std::span<const Property> TDIB::Published() {
  static constexpr Property list[] = {PublishedProperty<&TDIB::StoredForm, &TDIB::SetStoredForm>("DIB")};
  return list;
}

void TDIB::Create() {
  Super::Create();
  // From here until Destroy shared_ is not null, even for external pixels, so other methods use it
  // without a check.
  SetSharedImage(EmptySharedDIB());
}

void TDIB::Destroy() {
  FreeVectorEngine();
  // The canvas refers to the pixels through canvasContext_, so it goes before the storage.
  FreeAndNil(canvas_);
  shared_.reset();
  Super::Destroy();
}

Owned<TDIB> TDIB::CreateDIB(std::int32_t width, std::int32_t height, int bitDepth, bool memoryImage) {
  Owned<TDIB> image(New<TDIB>());
  image->SetSharedImage(
      std::make_shared<TDIBSharedImage>(std::max(width, 1), std::max(height, 1), bitDepth, memoryImage));
  return image;
}

Owned<TDIB> TDIB::CreateCopy(TDIB& source, bool copyPixels) {
  Owned<TDIB> copy =
      CreateDIB(source.width_, source.height_, std::max(source.bitDepth_, 1), source.Shared().MemoryImage);
  copy->PPI = source.PPI;
  copy->PremultipliedAlpha = source.PremultipliedAlpha;
  if (copyPixels && !source.GetEmpty()) {
    copy->shared_->ColorTable = source.shared_->ColorTable;
    copy->shared_->Masks = source.shared_->Masks;
    // Rounds up to whole bytes: 10 pixels of 1 bit take 2 bytes. Rows are copied one by one,
    // because the strides can differ and that of the source can be negative.
    const std::size_t rowBytes = (std::size_t(source.width_) * source.bitDepth_ + 7) / 8;
    for (std::int32_t y = 0; y < source.height_; ++y) std::memcpy(copy->ScanLine(y), source.ScanLine(y), rowBytes);
  }
  return copy;
}

Owned<TDIB> TDIB::CreateOnBits(void* bits, std::int32_t width, std::int32_t height, std::int64_t stride, int bitDepth) {
  Owned<TDIB> image(New<TDIB>());
  image->external_ = static_cast<std::uint8_t*>(bits);
  image->width_ = width;
  image->height_ = height;
  image->stride_ = stride;
  image->bitDepth_ = bitDepth;
  image->bytesPerPixel_ = bitDepth / 8;
  // External pixels bypass SetSharedImage, so its steps are repeated here. They need the fields
  // above, and ResetClipRect needs the size.
  image->UpdateBits();
  image->SetDrawMode(TDIBPixelMode::pmNormal);
  image->ResetClipRect();
  return image;
}

bool TDIB::GetEmpty() const { return !external_ && shared_->Empty(); }

std::uint32_t TDIB::GetSize() const { return shared_->Size(); }

std::uint8_t* TDIB::ScanLine(std::int32_t y) const {
  return (external_ ? external_ : shared_->Memory.get()) + y * stride_;
}

void TDIB::SetSharedImage(std::shared_ptr<TDIBSharedImage> image) {
  if (image == shared_ && !external_) return;  // without resetting the clip rectangle
  // Detached before the next line can free the old pixels. BindCanvas attaches the canvas to the
  // new ones at the end.
  if (canvas_) canvas_->SetHandle(nullptr);
  shared_ = std::move(image);
  external_ = nullptr;
  width_ = shared_->Width;
  height_ = shared_->Height;
  stride_ = shared_->Stride;
  bitDepth_ = shared_->BitCount;
  bytesPerPixel_ = bitDepth_ / 8;
  UpdateBits();
  SetDrawMode(pixelMode_);
  if (vector_) AttachVectorEngine();
  // Also passes the clip rectangle to the vector renderer, so it comes after AttachVectorEngine.
  // The origin survives the exchange, but a narrower clip rectangle is lost.
  ResetClipRect();
  if (canvas_) BindCanvas();
}

void TDIB::UpdateBits() {
  std::uint8_t* base = external_ ? external_ : shared_->Memory.get();
  // Can point outside the pixels if the origin does. Below 8 bits per pixel bytesPerPixel_ is 0,
  // so the horizontal origin has no effect here.
  bits_ = base ? base + originY_ * stride_ + std::int64_t{originX_} * bytesPerPixel_ : nullptr;
}

void TDIB::SetSize(std::int32_t width, std::int32_t height, int bitDepth) {
  if (width < 1 || height < 1) return ReleasePixels();
  if (width == width_ && height == height_ && bitDepth == bitDepth_ && !external_) return;
  auto image = std::make_shared<TDIBSharedImage>(width, height, bitDepth, shared_->MemoryImage);
  // Carries over colors that SetColorTable stored while the image was empty.
  image->ColorTable = shared_->ColorTable;
  if (bitDepth == bitDepth_) image->Masks = shared_->Masks;
  SetSharedImage(std::move(image));
}

// An empty image becomes 8 bits deep and at least one row high, so that width and height can be
// set one after the other.
void TDIB::SetWidth(std::int32_t value) { SetSize(value, std::max(height_, 1), GetEmpty() ? 8 : bitDepth_); }

void TDIB::SetHeight(std::int32_t value) { SetSize(std::max(width_, 1), value, GetEmpty() ? 8 : bitDepth_); }

void TDIB::SetBitDepth(int value) {
  if (value == bitDepth_) return;
  if (value < 1) return ReleasePixels();
  if (GetEmpty()) return SetSize(std::max(width_, 1), std::max(height_, 1), value);

  // The loop reads through TDIBSharedImage, so external pixels are copied into one first.
  const std::shared_ptr<TDIBSharedImage> old = external_ ? CreateCopy(*this)->shared_ : shared_;
  auto image = std::make_shared<TDIBSharedImage>(width_, height_, value, old->MemoryImage);
  // From 8 bits or fewer to a smaller depth, the indexes and their table are carried over.
  // Otherwise an indexed result gets the standard table, and pixels are matched by color.
  const bool keepIndexes = value < old->BitCount && old->BitCount <= 8;
  if (value <= 8) image->ColorTable = keepIndexes ? old->ColorTable : StandardColorTable(value);
  for (std::int32_t y = 0; y < height_; ++y) {
    for (std::int32_t x = 0; x < width_; ++x) {
      if (value <= 8) {
        image->SetIndexAt(x, y, keepIndexes ? old->IndexAt(x, y) : StandardColorIndex(value, old->ColorAt(x, y)));
      } else {
        const TPixel color = old->ColorAt(x, y) | 0xFF000000;
        const std::uint32_t stored = value == 16 ? PackMaskedRGB(image->Masks, color) : color;
        std::memcpy(image->Row(y) + std::int64_t{x} * (value / 8), &stored, value / 8);
      }
    }
  }
  // Images that shared the old storage keep it, with its old depth.
  SetSharedImage(std::move(image));
}

void TDIB::ReleasePixels() {
  SetSharedImage(EmptySharedDIB());
  Changed(this);
}

void TDIB::MakeStoragePrivate(bool memoryImage) {
  if (external_ || GetEmpty()) return;
  // A use count below 2 means that no other image holds these pixels. Otherwise the exchange below
  // resets the clip rectangle and makes earlier pixel addresses stale.
  if (shared_->MemoryImage == memoryImage && shared_.use_count() < 2) return;
  SetSharedImage(shared_->Duplicate(memoryImage && shared_->MemoryImage));
}

TCanvas* TDIB::GetCanvas() {
  // BindCanvas accepts 32 bits only. An empty image gets its canvas too, which is bound once
  // SetSharedImage brings in pixels of that depth.
  if (!GetEmpty()) SetBitDepth(32);
  if (!canvas_) {
    MakeStoragePrivate(false);
    canvas_ = New<TCanvas>();
    canvas_->OnChanging = On<&TDIB::CanvasChanging>(this);
    BindCanvas();
  }
  return canvas_;
}

void TDIB::DropDeviceContext() {
  if (external_ || GetEmpty() || shared_->MemoryImage) return;
  // The flag belongs to the shared storage, so setting it without a copy would change it for the
  // other images as well.
  if (shared_.use_count() > 1) SetSharedImage(shared_->Duplicate(true));
  shared_->MemoryImage = true;
}

std::span<const TPixel> TDIB::ColorTable() const {
  return std::span(shared_->ColorTable).first(static_cast<std::size_t>(shared_->ColorTableCount()));
}

void TDIB::SetColorTable(std::span<const TPixel> colors) {
  if (external_) return;
  // Applies to empty images too, because EmptySharedDIB holds a reference itself. Without the
  // copy, the colors would appear in the other empty images.
  if (shared_.use_count() > 1) SetSharedImage(shared_->Duplicate(shared_->MemoryImage));
  TDIBSharedImage::Colors& table = shared_->ColorTable;
  // Surplus colors are ignored, and a short list leaves the remaining entries as they were.
  std::ranges::copy(colors.first(std::min(colors.size(), table.size())), table.begin());
}

void TDIB::BindCanvas() {
  if (GetEmpty() || bitDepth_ != 32) return;
  // Starts at row 0, so canvas coordinates ignore the drawing origin. The context is a member
  // because the canvas gets its address.
  canvasContext_ = {ScanLine(0), width_, height_, static_cast<std::int32_t>(stride_)};
  canvas_->SetHandle(&canvasContext_);
  canvas_->ClipRect = BoundsRect();
}

void TDIB::Assign(TPersistent* source) {
  if (!source) return ReleasePixels();
  // Must be tested before TGraphic: TDIB is one as well, but its Draw does nothing.
  if (auto* image = dynamic_cast<TDIB*>(source)) {
    PPI = image->PPI;
    PremultipliedAlpha = image->PremultipliedAlpha;
    if (!image->external_) {
      SetSharedImage(image->shared_);
    } else {
      // Pixels of a caller cannot be shared, because their lifetime is not under control here, so
      // they are copied.
      SetSharedImage(std::make_shared<TDIBSharedImage>(image->width_, image->height_, image->bitDepth_));
      image->DrawDIB(*this, 0, 0, image->BoundsRect());
    }
    Changed(this);
  } else if (auto* jpeg = dynamic_cast<TJPEGImage*>(source)) {
    if (jpeg->GetEmpty()) return ReleasePixels();
    TakePixels(jpeg->GetWidth(), jpeg->GetHeight(), jpeg->GetBits().data());
  } else if (auto* picture = dynamic_cast<TPicture*>(source)) {
    // Unwraps the picture. If it holds no graphic, the nested call empties the image.
    Assign(picture->Graphic());
  } else if (auto* graphic = dynamic_cast<TGraphic*>(source)) {
    // Without this, SetSize would keep the old pixels if size and depth match, and they would show
    // wherever the graphic does not paint.
    ReleasePixels();
    SetSize(graphic->GetWidth(), graphic->GetHeight(), 32);
    if (!GetEmpty()) graphic->Draw(*GetCanvas(), BoundsRect());
    Changed(this);
  } else {
    Super::Assign(source);
  }
}

void TDIB::OffsetOrigin(std::int32_t dx, std::int32_t dy, int flags) {
  originX_ += dx;
  originY_ += dy;
  UpdateBits();
  // The clip rectangle moves the other way, so it covers the same pixels as before: with dx = 10,
  // a left edge of 0 becomes -10.
  clip_ = MovedSaturating(clip_, -std::int64_t{dx}, -std::int64_t{dy});
  if (vector_ && flags & ClipVector) ResetVectorPath();
}

void TDIB::SetClipRect(const TRect& rect, int flags) {
  clip_ = rect;
  // The renderer gets its clip rectangle in image coordinates, so the origin is added.
  if (vector_ && flags & ClipVector) SetVectorClip(MovedSaturating(rect, originX_, originY_));
}

bool TDIB::IntersectClipRect(const TRect& rect, int flags) {
  SetClipRect(Intersection(clip_, rect), flags);
  return !clip_.Empty();
}

TRect TDIB::AllPixels() const {
  return MovedSaturating(BoundsRect(), -std::int64_t{originX_}, -std::int64_t{originY_});
}

void TDIB::ResetClipRect() { SetClipRect(AllPixels()); }

bool TDIB::ClipToRect(TRect& rect) const {
  // The rectangle is changed even if nothing is left of it.
  rect = Intersection(rect, clip_);
  return !rect.Empty();
}

bool TDIB::ClipBlit(const TDIB& target, std::int32_t& x, std::int32_t& y, TRect& source) {
  // 64 bits, because the target can extend to MaxInt.
  const TRect& clip = target.clip_;
  std::int64_t left = source.Left, top = source.Top, right = source.Right, bottom = source.Bottom;
  std::int64_t toX = x, toY = y;
  if (clip.Left > toX) left += clip.Left - toX, toX = clip.Left;
  if (clip.Top > toY) top += clip.Top - toY, toY = clip.Top;
  // Uses the left edge and position already moved above. With a clip from 0 to 100, a source from
  // 0 to 50 placed at 80 ends at 20.
  right = std::min(right, clip.Right - toX + left);
  bottom = std::min(bottom, clip.Bottom - toY + top);
  // Returns before the arguments are written, so they stay unchanged if nothing is visible.
  if (left >= right || top >= bottom) return false;
  source = {Saturate(left), Saturate(top), Saturate(right), Saturate(bottom)};
  x = static_cast<std::int32_t>(toX);
  y = static_cast<std::int32_t>(toY);
  return true;
}

}  // namespace meshlo
