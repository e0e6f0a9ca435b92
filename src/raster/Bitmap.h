#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <vector>

#include "raster/Canvas.h"
#include "raster/Graphic.h"

namespace meshlo {

/// Four-byte pixels are red, green, blue, alpha in memory, premultiplied.
enum class TPixelFormat : std::uint8_t {
  pfPremultipliedRGBA,
  pfGray8,
  pfRGB24,  // can be drawn, not painted into
  pfOpaque32,
  pfPremultiplied32
};

/// Pixel memory shared by bitmaps: rows from the top, each starting on a multiple of 16 bytes, at first all zero.
struct TBitmapImage {
  TBitmapImage() = default;
  /// Raises EOutOfResources when there is no memory for it.
  TBitmapImage(std::int32_t width, std::int32_t height, TPixelFormat format);

  std::uint8_t* Row(std::int32_t y) const { return Data.get() + std::int64_t{y} * BytesPerRow; }

  std::int32_t Width = 0;
  std::int32_t Height = 0;
  std::int32_t BytesPerPixel = 4;
  std::int32_t BytesPerRow = 0;
  std::unique_ptr<std::uint8_t[], decltype(&std::free)> Data{nullptr, &std::free};  // none below a size of 1 x 1
};

class TBitmapCanvas;

/// An image in memory. Assigned bitmaps share their pixels until one of them is written to.
class TBitmap : public TGraphic {
  MESHLO_CLASS(TBitmap, TGraphic)
 public:
  void Create() override;
  void Destroy() override;
  void Assign(TPersistent* source) override;

  void Draw(TCanvas& canvas, const TRect& rect) override;
  bool GetEmpty() const override { return !HandleAllocated(); }
  std::int32_t GetHeight() const override { return height_; }
  std::int32_t GetWidth() const override { return width_; }
  void SetHeight(std::int32_t value) override;
  void SetWidth(std::int32_t value) override;
  TPixelFormat PixelFormat() const { return format_; }
  void SetPixelFormat(TPixelFormat value);
  bool GetMonochrome() const { return format_ == TPixelFormat::pfGray8; }
  void SetMonochrome(bool value);
  bool HandleAllocated() const { return image_->Data != nullptr; }

  /// Created on first use, owned by the bitmap.
  TBitmapCanvas* GetCanvas();
  /// The row's pixels, to be written to; raises EInvalidGraphicOperation when there is no such row.
  std::uint8_t* ScanLine(std::int32_t row);
  const TBitmapImage& Image() const { return *image_; }
  /// Makes the pixels this bitmap's own before they are written to.
  void Changing(TObject* sender);
  void Dormant() { Changing(this); }

  std::uint8_t TransparentMode = 0;  // kept only
  TColor TransparentColor() const { return transparentColor_; }
  void SetTransparentColor(TColor value) { transparentColor_ = value; }
  /// The colour that is left out when the bitmap is transparent.
  TColor GetTransparentColor() const;

  void DrawToContext(TDrawContext& context, const TRect& rect);
  /// The part `source` stretched into `dest`.
  void DrawRect(TDrawContext& context, const TRect& source, const TRect& dest);
  /// An unscaled copy of one cell.
  void DrawFrom(TDrawContext& context, const TRect& dest, std::int32_t sourceX, std::int32_t sourceY);

  void LoadFromStream(TStream& stream) override;
  void SaveToStream(TStream& stream) override;
  void ReadData(TStream& stream) override;
  void WriteData(TStream& stream) override;
  void LoadFromClipboardFormat(std::uint32_t format, std::span<const std::byte> data) override;
  std::vector<std::byte> SaveToClipboardFormat(std::uint32_t& format) override;
  void FreeContext();

 private:
  friend class TBitmapCanvas;

  friend class TIcon;

  void NewImage();
  void UseImage(std::shared_ptr<TBitmapImage> image, TPixelFormat format);
  /// Takes an image of its own with the old content. Nothing changes when there is no memory for it.
  void Reshape(std::int32_t width, std::int32_t height, TPixelFormat format);
  TImageSource Source() const;

  std::shared_ptr<TBitmapImage> image_;
  TBitmapCanvas* canvas_ = nullptr;  // owned
  std::int32_t height_ = 0;
  std::int32_t width_ = 0;
  TPixelFormat format_ = TPixelFormat::pfPremultipliedRGBA;
  TColor transparentColor_ = clDefault;
};

/// Paints into a bitmap.
class TBitmapCanvas : public TCanvas {
  MESHLO_CLASS(TBitmapCanvas, TCanvas)
 public:
  void Create(TBitmap* bitmap);
  void Destroy() override;

  void CopyRect(const TRect& dest, TCanvas& canvas, const TRect& source) override;
  /// -1 outside the bitmap.
  TColor GetPixel(std::int32_t x, std::int32_t y) override;
  void SetPixel(std::int32_t x, std::int32_t y, TColor color) override;
  void FreeContext();

 protected:
  void CreateHandle() override;

 private:
  TBitmap* bitmap_ = nullptr;  // borrowed
  TPaintContext target_;
};

}  // namespace meshlo
