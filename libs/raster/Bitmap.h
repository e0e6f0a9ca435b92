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
  pfRGB24,  // can be drawn, but not drawn on
  pfOpaque32,
  pfPremultiplied32
};

/// Pixel memory that bitmaps share. Rows are stored from the top, each starts at a multiple of 16 bytes, and all pixels
/// are zero at first.
struct TBitmapImage {
  TBitmapImage() = default;
  /// Throws EOutOfResources if there is not enough memory.
  TBitmapImage(std::int32_t width, std::int32_t height, TPixelFormat format);

  std::uint8_t* Row(std::int32_t y) const { return Data.get() + std::int64_t{y} * BytesPerRow; }

  std::int32_t Width = 0;
  std::int32_t Height = 0;
  std::int32_t BytesPerPixel = 4;
  std::int32_t BytesPerRow = 0;
  // Null if the image is smaller than 1 x 1.
  std::unique_ptr<std::uint8_t[], decltype(&std::free)> Data{nullptr, &std::free};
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

  /// Returns the canvas, which is created on first use and owned by the bitmap.
  TBitmapCanvas* GetCanvas();
  /// Returns the pixels of a row for writing. Throws EInvalidGraphicOperation if there is no such row.
  std::uint8_t* ScanLine(std::int32_t row);
  const TBitmapImage& Image() const { return *image_; }
  /// Copies the pixels if other bitmaps share them. Call it before writing to them.
  void Changing(TObject* sender);
  void Dormant() { Changing(this); }

  std::uint8_t TransparentMode = 0;  // stored and copied, but not used
  TColor TransparentColor() const { return transparentColor_; }
  void SetTransparentColor(TColor value) { transparentColor_ = value; }
  /// Returns the color that is left out when a transparent bitmap is drawn.
  TColor GetTransparentColor() const;

  void DrawToContext(TDrawContext& context, const TRect& rect);
  /// Draws the part `source`, stretched into `dest`.
  void DrawRect(TDrawContext& context, const TRect& source, const TRect& dest);
  /// Fills `dest` with the part that begins at the source position, without scaling.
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
  /// Replaces the image by one with the old content, as far as it fits. Throws EOutOfResources, and changes nothing, if
  /// there is not enough memory.
  void Reshape(std::int32_t width, std::int32_t height, TPixelFormat format);
  TImageSource Source() const;

  std::shared_ptr<TBitmapImage> image_;
  TBitmapCanvas* canvas_ = nullptr;  // owned
  std::int32_t height_ = 0;
  std::int32_t width_ = 0;
  TPixelFormat format_ = TPixelFormat::pfPremultipliedRGBA;
  TColor transparentColor_ = clDefault;
};

/// Draws on a bitmap.
class TBitmapCanvas : public TCanvas {
  MESHLO_CLASS(TBitmapCanvas, TCanvas)
 public:
  void Create(TBitmap* bitmap);
  void Destroy() override;

  void CopyRect(const TRect& dest, TCanvas& canvas, const TRect& source) override;
  /// Returns -1 outside the bitmap.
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
