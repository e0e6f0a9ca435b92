/*
 * Keeps images in memory as reference-counted pixel blocks, with a canvas that draws straight into
 * them. Assigning one bitmap to another shares the block, and Changing makes a private copy before
 * the pixels are written. That copy, resizing and format changes all go through Reshape, which
 * builds a new block and swaps it in. The canvas context holds a raw pointer into the block, so it
 * is dropped before `image_` is replaced, and CreateHandle binds a new one at the next drawing
 * call.
 */
#include "raster/Bitmap.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>
#include <utility>

#include "raster/BmpFile.h"
#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TBitmap)
MESHLO_DEFINE_CLASS(TBitmapCanvas)

namespace {

// Bytes per pixel, indexed by the value of TPixelFormat, so the order must follow that
// enumeration.
constexpr int PixelSizes[] = {4, 1, 3, 4, 4};
constexpr std::uint32_t ClipboardBitmap = 2;

std::mutex imageLock;  // protects `image_` of all bitmaps while it is replaced

TColor PixelColor(const TBitmapImage& image, std::int32_t x, std::int32_t y) {
  const std::uint8_t* pixel = image.Row(y) + std::ptrdiff_t{x} * image.BytesPerPixel;
  return image.BytesPerPixel == 1 ? RGB(*pixel, *pixel, *pixel) : RGB(pixel[0], pixel[1], pixel[2]);
}

void SetPixelColor(const TBitmapImage& image, std::int32_t x, std::int32_t y, TColor rgb) {
  std::uint8_t* pixel = image.Row(y) + std::ptrdiff_t{x} * image.BytesPerPixel;
  pixel[0] = GetRValue(rgb);
  if (image.BytesPerPixel == 1) return;
  pixel[1] = GetGValue(rgb);
  pixel[2] = GetBValue(rgb);
  if (image.BytesPerPixel == 4) pixel[3] = 255;
}

/// Copies the part that fits, converted to the format of the target. With `opaque` the source's fourth byte is ignored.
void CopyPixels(const TBitmapImage& source, bool opaque, const TBitmapImage& target) {
  const std::int32_t width = std::min(source.Width, target.Width), height = std::min(source.Height, target.Height);
  const int from = source.BytesPerPixel, to = target.BytesPerPixel;
  for (std::int32_t y = 0; y < height; ++y) {
    const std::uint8_t* in = source.Row(y);
    std::uint8_t* out = target.Row(y);
    if (from == to && !opaque) {
      std::memcpy(out, in, static_cast<std::size_t>(width) * to);
      continue;
    }
    for (std::int32_t x = 0; x < width; ++x, in += from, out += to) {
      const std::uint8_t red = in[0], green = from == 1 ? red : in[1], blue = from == 1 ? red : in[2];
      // The weights add up to 1, so white stays 255, while pure red (255, 0, 0) becomes 76.
      if (to == 1) {
        *out = static_cast<std::uint8_t>(std::lrint(0.299f * red + 0.587f * green + 0.114f * blue));
        continue;
      }
      out[0] = red;
      out[1] = green;
      out[2] = blue;
      if (to == 4) out[3] = from == 4 && !opaque ? in[3] : 255;
    }
  }
}

}  // namespace

TBitmapImage::TBitmapImage(std::int32_t width, std::int32_t height, TPixelFormat format)
    : BytesPerPixel(PixelSizes[static_cast<int>(format)]) {
  if (width < 1 || height < 1) return;
  // Rounds up to 16 bytes: 6 pixels of 3 bytes take 18 bytes and get a row of 32. The 64-bit type
  // keeps a large width from overflowing.
  const std::int64_t rowSize = (std::int64_t{width} * BytesPerPixel + 15) / 16 * 16;
  if (rowSize > MaxInt || rowSize > std::int64_t{MaxInt} / height) throw EOutOfResources("Out of memory");
  Data.reset(static_cast<std::uint8_t*>(std::calloc(height, rowSize)));
  if (!Data) throw EOutOfResources("Out of memory");
  Width = width;
  Height = height;
  BytesPerRow = static_cast<std::int32_t>(rowSize);
}

void TBitmap::Create() {
  Super::Create();
  // An empty image stands in for none, because HandleAllocated and other methods dereference
  // `image_` without a test for null.
  image_ = std::make_shared<TBitmapImage>();
}

void TBitmap::Destroy() {
  FreeAndNil(canvas_);
  image_.reset();
  Super::Destroy();
}

void TBitmap::UseImage(std::shared_ptr<TBitmapImage> image, TPixelFormat format) {
  FreeContext();
  format_ = format;
  width_ = image->Width;
  height_ = image->Height;
  const std::scoped_lock lock(imageLock);
  image_ = std::move(image);
}

// Takes over the pixels of another bitmap without copying them. A null source leaves a zeroed
// image of the current size and format, and other kinds of source are handed to the base class.
void TBitmap::Assign(TPersistent* source) {
  auto* bitmap = dynamic_cast<TBitmap*>(source);
  if (source && !bitmap) return Super::Assign(source);
  FreeContext();
  if (bitmap) {
    bitmap->FreeContext();  // its canvas is bound to a copy of the pixels when it is next used
    const std::scoped_lock lock(imageLock);
    image_ = bitmap->image_;
    width_ = bitmap->width_;
    height_ = bitmap->height_;
    format_ = bitmap->format_;
    transparent_ = bitmap->transparent_;
    transparentColor_ = bitmap->transparentColor_;
    TransparentMode = bitmap->TransparentMode;
  } else {
    NewImage();
  }
  Changed(this);
}

void TBitmap::NewImage() {
  auto image = std::make_shared<TBitmapImage>(width_, height_, format_);
  const std::scoped_lock lock(imageLock);
  image_ = std::move(image);
}

// Builds the new image while the members still describe the old one, so a failed allocation leaves
// the bitmap as it was. With unchanged arguments it serves Changing as a plain copy.
void TBitmap::Reshape(std::int32_t width, std::int32_t height, TPixelFormat format) {
  auto image = std::make_shared<TBitmapImage>(width, height, format);
  if (image_->Data && image->Data) {
    CopyPixels(*image_, format_ == TPixelFormat::pfOpaque32, *image);
    // The new area of a transparent bitmap is background, too. Its bottom left pixel may define the transparent color.
    for (std::int32_t y = 0; transparent_ && y < height; ++y) {
      // Old rows are filled from the old right edge, new rows from column 0. Growing from 10 x 10
      // to 12 x 15 fills columns 10 and 11 of rows 0 to 9, and columns 0 to 11 of rows 10 to 14.
      for (std::int32_t x = y < height_ ? width_ : 0; x < width; ++x) {
        // GetTransparentColor may read the bottom left pixel, so this has to run while `image_`
        // and `height_` are still the old ones.
        SetPixelColor(*image, x, y, GetTransparentColor());
      }
    }
  }
  FreeContext();
  width_ = width;
  height_ = height;
  format_ = format;
  const std::scoped_lock lock(imageLock);
  image_ = std::move(image);
}

// TCanvas raises OnChanging before it draws. A copy made here drops the canvas context, so the
// drawing that follows is bound to the new pixels.
void TBitmap::Changing(TObject*) {
  if (image_.use_count() > 1) Reshape(width_, height_, format_);
}

void TBitmap::SetWidth(std::int32_t value) {
  if (value != width_) Reshape(value, height_, format_);
}

void TBitmap::SetHeight(std::int32_t value) {
  if (value != height_) Reshape(width_, value, format_);
}

void TBitmap::SetPixelFormat(TPixelFormat value) {
  if (value != format_) Reshape(width_, height_, value);
}

void TBitmap::SetMonochrome(bool value) {
  if (value) SetPixelFormat(TPixelFormat::pfGray8);
}

TBitmapCanvas* TBitmap::GetCanvas() {
  if (!canvas_) {
    canvas_ = New<TBitmapCanvas>(this);
    canvas_->OnChange = On<&TBitmap::Changed>(this);
    canvas_->OnChanging = On<&TBitmap::Changing>(this);
  }
  return canvas_;
}

// The pointer is good until the pixels are replaced, for example by SetWidth. Fetch it again after
// an Assign, too, because writing through an old pointer skips the copy and would change both
// bitmaps.
std::uint8_t* TBitmap::ScanLine(std::int32_t row) {
  Changing(this);
  if (!HandleAllocated() || row < 0 || row >= height_) throw EInvalidGraphicOperation("Scan line index out of range");
  return image_->Row(row);
}

TColor TBitmap::GetTransparentColor() const {
  if (transparentColor_ != clDefault) return ColorToRGB(transparentColor_);
  if (GetMonochrome() || !HandleAllocated()) return 0xFFFFFF;
  return PixelColor(*image_, 0, height_ - 1);
}

TImageSource TBitmap::Source() const {
  TImageSource source{image_->Data.get(), image_->Width, image_->Height, image_->BytesPerRow, image_->BytesPerPixel};
  // The default format ignores its alpha if it has a transparent color.
  source.Opaque = image_->BytesPerPixel == 4 && (format_ == TPixelFormat::pfOpaque32 ||
                                                 (transparent_ && format_ == TPixelFormat::pfPremultipliedRGBA));
  if (transparent_) source.KeyColor = GetTransparentColor();
  return source;
}

void TBitmap::Draw(TCanvas& canvas, const TRect& rect) { DrawToContext(canvas.GetContext(), rect); }

void TBitmap::DrawToContext(TDrawContext& context, const TRect& rect) {
  if (HandleAllocated()) context.DrawImage(Source(), rect);
}

// Places the whole bitmap so that `source` lands on `dest`, and clips away the rest. For a bitmap
// 40 wide, source columns 10 to 20 and dest 0 to 20, the scale is 2, so the bitmap is drawn from
// -20 to 60 and the clip keeps 0 to 20.
void TBitmap::DrawRect(TDrawContext& context, const TRect& source, const TRect& dest) {
  if (source == TRect{0, 0, width_, height_}) return DrawToContext(context, dest);
  const int w1 = source.Width(), h1 = source.Height(), w2 = dest.Width(), h2 = dest.Height();
  if (w1 == 0 || h1 == 0) return;
  const int left = dest.Left - MulDiv(source.Left, w2, w1);
  const int top = dest.Top - MulDiv(source.Top, h2, h1);
  context.SaveState();
  context.ClipTo(dest);
  DrawToContext(context, {left, top, left + MulDiv(width_, w2, w1), top + MulDiv(height_, h2, h1)});
  context.RestoreState();
}

void TBitmap::DrawFrom(TDrawContext& context, const TRect& dest, std::int32_t sourceX, std::int32_t sourceY) {
  DrawRect(context, {sourceX, sourceY, sourceX + dest.Width(), sourceY + dest.Height()}, dest);
}

void TBitmap::LoadFromStream(TStream& stream) {
  // The pixel offset in the file counts from its signature, and the image may begin in the middle
  // of a stream, as it does in ReadData.
  const std::int64_t start = stream.Position();
  if (stream.Get<std::uint16_t>() != 0x4D42) RaiseInvalidBitmap();
  stream.Get<std::uint64_t>();  // file size and reserved words
  const auto offset = stream.Get<std::uint32_t>();
  const BmpHeader header = ReadBmpHeader(stream);
  if (start + offset > 0) stream.SetPosition(start + offset);
  // The pixels are read before UseImage touches a member, so an invalid file leaves the old image
  // in place.
  UseImage(ReadBmpPixels(stream, header), BmpPixelFormat(header));
}

void TBitmap::SaveToStream(TStream& stream) {
  if (HandleAllocated()) WriteBmp(stream, *image_);
}

// WriteData puts the length first, and 0 stands for an empty bitmap. The value of another length
// is not used, as the BMP header describes the size.
void TBitmap::ReadData(TStream& stream) {
  if (stream.Get<std::uint32_t>() != 0) return LoadFromStream(stream);
  SetWidth(0);
  SetHeight(0);
}

void TBitmap::WriteData(TStream& stream) {
  TMemoryStream file;
  SaveToStream(file);
  stream.Put(static_cast<std::uint32_t>(file.Size()));
  stream.Put(file.Bytes());
}

void TBitmap::LoadFromClipboardFormat(std::uint32_t format, std::span<const std::byte> data) {
  if (format != ClipboardBitmap || data.empty()) throw EInvalidGraphic("Unsupported clipboard format");
  FreeContext();
  NewImage();
  Changed(this);
}

std::vector<std::byte> TBitmap::SaveToClipboardFormat(std::uint32_t&) { return {}; }

void TBitmap::FreeContext() {
  if (canvas_) canvas_->FreeContext();
}

void TBitmapCanvas::Create(TBitmap* bitmap) {
  Super::Create();
  bitmap_ = bitmap;
  ClipRect = {0, 0, bitmap->GetWidth(), bitmap->GetHeight()};
}

void TBitmapCanvas::Destroy() {
  FreeContext();
  Super::Destroy();
}

// Runs when a drawing call finds no handle, after Changing has made the pixels private.
void TBitmapCanvas::CreateHandle() {
  const std::scoped_lock lock(OwnLock());
  const TBitmapImage& image = *bitmap_->image_;
  if (!image.Data || image.BytesPerPixel == 3) {
    throw EInvalidOperation("Bitmap canvas does not support the requested format");
  }
  target_ = {image.Data.get(), image.Width, image.Height, image.BytesPerRow,
             image.BytesPerPixel == 1 ? PixelOrder::Gray : PixelOrder::RGBA};
  ClipRect = {0, 0, image.Width, image.Height};
  // Must come before GetContext, which would call CreateHandle again while there is no handle.
  SetHandle(&target_);
  GetContext().SetInterpolation(false);
  GetContext().SetAntialias(!bitmap_->GetMonochrome());
}

// Clears the state flags as well, so the pen is applied again to the next context. The lock is
// recursive, so a thread that holds it through Lock can call this.
void TBitmapCanvas::FreeContext() {
  const std::scoped_lock lock(OwnLock());
  SetHandle(nullptr);
}

void TBitmapCanvas::CopyRect(const TRect& dest, TCanvas& canvas, const TRect& source) {
  bitmap_->DrawRect(canvas.GetContext(), source, dest);
}

TColor TBitmapCanvas::GetPixel(std::int32_t x, std::int32_t y) {
  const TBitmapImage& image = *bitmap_->image_;
  return TRect{0, 0, image.Width, image.Height}.Contains({x, y}) ? PixelColor(image, x, y) : -1;
}

void TBitmapCanvas::SetPixel(std::int32_t x, std::int32_t y, TColor color) {
  // May replace `image_`, so the reference below is taken afterwards.
  Changing();
  const TBitmapImage& image = *bitmap_->image_;
  if (!TRect{0, 0, image.Width, image.Height}.Contains({x, y})) return;
  SetPixelColor(image, x, y, ColorToRGB(color));
}

}  // namespace meshlo
