#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "raster/Canvas.h"
#include "raster/Color.h"
#include "raster/FloatGeometry.h"
#include "raster/Graphic.h"
#include "raster/Pixels.h"

namespace meshlo {

class TDIBSharedImage;
class TQuickFont;
class VectorRenderer;

// A higher layer supplies these at start-up.

/// The scale of text. Without it there is none: 96.
extern std::int32_t (*TextPixelsPerInch)();
/// Tells the user that an image could not be read. Without it, or when it answers false, standard error has the
/// message.
extern bool (*ShowImageError)(const String& message);

/// What the per-pixel operators, fills and shapes do with the colour. Blits ignore it.
enum class TDIBPixelMode : std::uint8_t {
  pmNormal,
  pmAdd,       // saturating
  pmSubtract,  // saturating
  pmChannel    // only the byte PixelChannel of the pixel
};

/// For ClipRect and origin changes: the vector renderer follows. A set.
constexpr int ClipImage = 1, ClipVector = 2;

/// For FillRectGradient: neither end shows its pure colour, the second colour comes late, the pattern starts where
/// SetTextOffsets said. A set.
constexpr int GradientWithoutEnds = 1, GradientSquared = 2, GradientKeepsPattern = 4;

/// For ScaleImage and SetPPI; without any, shrinking averages and growing keeps edges sharp. A set.
enum TScaleFlags : int {
  ScaleNearest = 1,
  ScaleWithoutAverage = 2,
  ScaleExactly = 4,  // by the factors given, though the size is whole
  ScaleIntoTransparent = 0x10000,
  ScaleOverEdge = 0x20000,  // the last pixels go on beyond it
};

/// What DrawRadialShapeAA makes of the light of its sectors. A set.
enum TRadialShapeFlags : int {
  RadialPlainSectors = 1,
  RadialSquared = 2,
  RadialBumped = 4,
  RadialDarkCenter = 8,
  RadialRipples = 16,
  RadialAlongAxis = 32,  // one beam up and down in place of sectors
};

/// For WritePNGStream: larger, and written faster.
constexpr int PngUnfiltered = 2;

/// The software image into which everything is painted: 24 or 32 bits per pixel, rows from the top. Coordinates count
/// from the drawing origin, drawing ends at ClipRect, and colours are 0xAARRGGBB. An alpha of 256 is opaque.
/// Assigned images share their pixels: drawing shows in all of them, a new size belongs to one. Main thread only.
class TDIB : public TGraphic {
  MESHLO_CLASS(TDIB, TGraphic)
 public:
  static std::span<const Property> Published();

  // Creation

  /// An empty image.
  void Create() override;
  void Destroy() override;
  /// At least 1 x 1, all zero.
  static Owned<TDIB> CreateDIB(std::int32_t width, std::int32_t height, int bitDepth = 32, bool memoryImage = true);
  static Owned<TDIB> CreateCopy(TDIB& source, bool copyPixels = true);
  /// Wraps pixels of the caller, which must outlive the image. Width and height may be MaxInt: then the clip rectangle
  /// alone limits drawing. A negative stride with `bits` at the last row shows bottom-up memory the right way up.
  static Owned<TDIB> CreateOnBits(void* bits, std::int32_t width, std::int32_t height, std::int64_t stride,
                                  int bitDepth = 32);

  // Size and storage

  /// New pixels, all zero; nothing happens when size and depth are the same. Zero or less clears the image.
  void SetSize(std::int32_t width, std::int32_t height, int bitDepth);
  using TGraphic::SetSize;
  void SetWidth(std::int32_t value) override;
  void SetHeight(std::int32_t value) override;
  /// Converts the pixels.
  void SetBitDepth(int value);
  std::int32_t GetWidth() const override { return width_; }
  std::int32_t GetHeight() const override { return height_; }
  bool GetEmpty() const override;
  int BitDepth() const { return bitDepth_; }
  int BytesPerPixel() const { return bytesPerPixel_; }
  std::int64_t Stride() const { return stride_; }
  TRect BoundsRect() const { return {0, 0, width_, height_}; }
  /// Pixels per inch, 96 at least after SetPPI.
  std::int32_t PPI = 96;
  bool PremultipliedAlpha = true;

  /// The pixel at the drawing origin.
  std::uint8_t* GetBits() const { return bits_; }
  std::uint8_t* PixelAddress(std::int32_t x, std::int32_t y) const {
    return bits_ + y * stride_ + std::int64_t{x} * bytesPerPixel_;
  }
  /// The row from the top of the storage, whatever the origin.
  std::uint8_t* ScanLine(std::int32_t y) const;
  /// Bytes of all pixels.
  std::uint32_t GetSize() const;
  void ReleasePixels();
  /// Gives the image pixels of its own when it shares them.
  void MakeStoragePrivate(bool memoryImage = true);
  /// For lines and graphics of the window framework on this image, created on first use. What is drawn there shows in
  /// this image only.
  TCanvas* GetCanvas();
  /// Ends the work of the canvas: the pixels are a plain memory image again, and this image's own.
  void DropDeviceContext();
  /// What the indexes of an image of up to 8 bits stand for; empty for other images.
  std::span<const TPixel> ColorTable() const;
  /// Up to 256 colours. An image without pixels keeps them for its first size.
  void SetColorTable(std::span<const TPixel> colors);

  // Origin and clipping

  std::int32_t OriginX() const { return originX_; }
  std::int32_t OriginY() const { return originY_; }
  /// The whole image, counted from the origin.
  TRect AllPixels() const;
  void OffsetOrigin(std::int32_t dx, std::int32_t dy, int flags = ClipImage | ClipVector);
  const TRect& ClipRect() const { return clip_; }
  void SetClipRect(const TRect& rect, int flags = ClipImage | ClipVector);
  /// False when nothing is left.
  bool IntersectClipRect(const TRect& rect, int flags = ClipImage | ClipVector);
  void ResetClipRect();
  bool ClipToRect(TRect& rect) const;
  /// Fits a source rectangle drawn at (x, y) of the target into the target's clip.
  static bool ClipBlit(const TDIB& target, std::int32_t& x, std::int32_t& y, TRect& source);

  // Single pixels. Callers clip first.

  TDIBPixelMode PixelMode() const { return pixelMode_; }
  void SetDrawMode(TDIBPixelMode mode);
  std::int32_t PixelChannel = 0;  // byte of the pixel, for pmChannel
  TPixel GetPixel(std::int32_t x, std::int32_t y) const { return getPixel_(PixelAddress(x, y)); }
  void SetPixel(std::int32_t x, std::int32_t y, TPixel color) { setPixel_(PixelAddress(x, y), color, PixelChannel); }
  void BlendPixel(std::int32_t x, std::int32_t y, TPixel color, int alpha) {
    blendPixel_(PixelAddress(x, y), color, alpha, PixelChannel);
  }

  // Fills, frames, gradients and patterns

  void FillRectAlpha(const TRect& rect, TPixel color, int alpha = 256);
  void FrameRectAlpha(const TRect& rect, TPixel color, int alpha, int width);
  void FramedFillRect(const TRect& rect, TPixel frameColor, TPixel fillColor, int alpha, int width);
  void BevelRect(const TRect& rect, TPixel topLeft, TPixel bottomRight, int alpha, int width);
  void FillOutsideRect(const TRect& rect, TPixel color, int alpha);
  /// Edges in fractions of a pixel. Gamma 0 to 3 makes them stronger.
  void FillRectF(const TRectF& rect, TPixel color, int alpha, int gamma = 0);
  /// From the top down, dithered. 32 bits only.
  void FillRectGradient(const TRect& rect, TPixel color1, TPixel color2, int alpha, int flags = 0);
  void FillHatchRect(const TRect& rect, TPixel color1, TPixel color2, TPixel color3, int style);
  /// Where dither and hatch patterns begin.
  void SetTextOffsets(std::uint8_t x, std::uint8_t y) { patternX_ = x, patternY_ = y; }
  void ClearTextOffsets() { SetTextOffsets(0, 0); }

  // Anti-aliased shapes. Pixel (x, y) is sampled at the whole coordinate; opacity is 0 to 1.

  void FillCircleAA(TPixel color, float cx, float cy, float inner, float radius, float opacity);
  void FillCircleAASubpixel(TPixel color, float cx, float cy, float inner, float radius, float opacity);
  void FillRoundRect(const TRect& rect, int radius, TPixel color, int alpha, bool roundTL = true, bool roundTR = true,
                     bool roundBL = true, bool roundBR = true);
  void FrameRoundRect(const TRect& rect, int radius, int width, TPixel color, int alpha, bool roundTL = true,
                      bool roundTR = true, bool roundBL = true, bool roundBR = true);
  void FillRoundRectGradient(const TRect& rect, int radius, TPixel color1, TPixel color2, int alpha,
                             bool roundTL = true, bool roundTR = true, bool roundBL = true, bool roundBR = true);
  void FillGlowCircleAA(TPixel color, float cx, float cy, float inner, float outer, float opacity, float curve);
  void FillSoftCircleAA(TPixel color, float cx, float cy, float inner, float outer, float opacity, bool steep);
  void FillEllipseAA(TPixel color, float cx, float cy, float radius, float aspect, float opacity, float curve);
  void DrawRadialShapeAA(TPixel color, int count, int flags, float cx, float cy, float inner, float radius,
                         float opacity, float angleOffset, float ringFrequency, float ringDepth, float bias);
  void DrawLineAA(TPixel color, std::uint32_t caps, float x1, float y1, float x2, float y2, float halfWidth,
                  float opacity);
  /// One column of a waveform: from the ramp a..b at the top to the ramp c..d at the bottom.
  void DrawWaveSpanAA(std::int32_t x, TPixel color, int gamma, int alpha, float a, float b, float c, float d);

  // Image to image. This image is the source; the source rectangle is cut to it.

  void DrawDIB(TDIB& dest, std::int32_t x, std::int32_t y, TRect source);
  /// Fades the source over the target with a constant alpha, 0 to 255.
  void CopyDIBAlpha(TDIB& dest, std::int32_t x, std::int32_t y, TRect source, int alpha);
  /// Premultiplied source over target, 256 in full; a negative alpha mixes all four channels. 32 bits only.
  void DrawDIBAlpha(TDIB& dest, std::int32_t x, std::int32_t y, TRect source, int alpha);
  void ComposeDIBAlpha(TDIB& source2, std::int32_t x2, std::int32_t y2, TDIB& dest, std::int32_t x, std::int32_t y,
                       TRect source, int alphaType, int alpha1, int alpha2);
  void CopyWithBorder(TDIB& dest, std::int32_t x, std::int32_t y, const TRect& source, TPoint topLeft,
                      TPoint bottomRight, bool replicate);
  /// Grows (or, negative, crops) the image on each side. Fill mode 0 paints the margins, 1 repeats the edge pixels.
  void ResizeCanvas(const TRect& margins, int fillMode, TPixel color);
  /// Removes empty rows and columns around a 32-bit image and adds what went to the trim offsets.
  void TrimTransparentBorders();
  TPoint TrimOffset;
  void MakeRectOpaque(TRect rect);

  // Scaling, warping and filters

  void SetPPI(std::int32_t value, int flags = 0);
  void ScaleImage(int flags, double xFactor, double yFactor);
  void ScaleImageUniform(int flags, double ratio) { ScaleImage(flags, ratio, ratio); }
  void ResampleRect(TDIB& dest, TRect source, const TRect& target, double xFactor, double yFactor, double xShift,
                    double yShift, int interpolation);
  void WarpAffineQuad(TDIB& dest, const TRect& source, const TRect& target, const TQuad& sourceQuad,
                      const TQuad& targetQuad, int interpolation);
  void WarpPerspectiveQuad(TDIB& dest, const TRect& source, const TRect& target, const TQuad& sourceQuad,
                           const TQuad& targetQuad, int interpolation);
  void MultiplyRect(TRect rect, float factor);
  void AddRect(TRect rect, int amount);
  void PremultiplyRect(TRect rect);
  void UnpremultiplyRect(TRect rect);
  void GrayscaleRect(TRect rect);
  /// This image has 8 bits per pixel and takes the source's alpha.
  void ExtractAlpha(const TDIB& source);
  /// Black with the mask as alpha.
  void AlphaFromMask(const TDIB& mask);
  /// In place; images of 8 bits are masks. The anchor is the pixel of the mask that takes the average.
  void BoxBlurRect(TRect rect, TPoint maskSize, TPoint anchor);
  void BoxFilterFrom(const TDIB& source, std::int32_t x, std::int32_t y, TRect rect, TPoint maskSize, int borderType);
  /// Puts a blurred shadow of opacity / 16 under the image, which grows by |radius| on each side.
  void AddShadow(int radius, int opacity16, std::int32_t dx, std::int32_t dy);

  // Text

  /// Measuring flags write the laid-out rectangle back.
  void DrawTextRectF(TQuickFont& font, StringView text, TRectD& rect, std::uint32_t flags, TPixel color,
                     int alpha = 256);
  void DrawTextRect(TQuickFont& font, StringView text, TRect& rect, std::uint32_t flags, TPixel color, int alpha = 256);
  void DrawTextAt(TQuickFont& font, StringView text, std::uint32_t flags, TPixel color, int alpha, double x, double y);

  // Vector renderer. Coordinates count from the drawing origin, colours are TColors: red lowest, straight alpha.

  /// Created on first use; nullptr while the host's library is missing. Draws on 32-bit images only.
  VectorRenderer* GetVectorEngine();
  void FreeVectorEngine();
  /// Transform := translation by the drawing origin. The path stays.
  void ResetVectorPath();
  // After the current transform, and undone by ResetVectorPath. What lies at the pivot ends at the pivot + (dx, dy).
  void VectorScaleAbout(float px, float py, float sx, float sy, float dx, float dy);
  void VectorRotateAbout(float px, float py, float angle, float dx, float dy);
  /// Colours of gradients: table 0 for lines, 1 for fills. Curve and flags are those of BuildGradientRamp.
  void SetVectorGradient(TColor32 color1, TColor32 color2, float curve, int flags, int table);
  /// color2 stands at entry `split` of 256.
  void SetVectorGradient3(TColor32 color1, TColor32 color2, TColor32 color3, int split, float curve1, float curve2,
                          int flags, int table);
  /// One colour, brighter by level1 at the start and by level2 at the end, in steps of 0 to 255.
  void SetVectorAlphaGradient(TColor32 color, float level1, float level2, float curve, int flags, int table);
  /// The ramp begins at entry `split`, exponentially; before it stands its first colour.
  void SetVectorAlphaGradientFrom(TColor32 color, float level1, float level2, int split, float curve, int table);
  /// A disc in the fill paint with a ring around it, `width` wide, in the line paint.
  void VectorDiscWithRing(double cx, double cy, double radius, double width);
  /// A rectangle whose sides bulge outwards. The colour is a pixel.
  void VectorFillPillow(TPixel color, int alpha, double bulge, double factor, const TRectD& rect);
  /// A new path: the outline, clockwise from the top left.
  void AddRoundedShapePath(const TCornerGeometry& geometry);

  // Graphic and files

  void Assign(TPersistent* source) override;
  /// False when there is no picture on the clipboard, or none that can be read.
  bool PasteFromClipboard();
  bool CopyToClipboard();
  /// Nothing is drawn: images are painted by DrawDIB and its like.
  void Draw(TCanvas&, const TRect&) override {}
  /// BMP, PNG, TGA, WEBP and whatever a picture can load; at least 24 bits per pixel. Raises when it cannot.
  void LoadFromFile(StringView fileName) override;
  /// PNG by its extension, else BMP.
  void SaveToFile(StringView fileName) override;
  void LoadFromStream(TStream& stream) override;
  void SaveToStream(TStream& stream) override;
  void ReadData(TStream& stream) override;
  void WriteData(TStream& stream) override;
  void ReadPNGStream(TStream& stream);
  /// Three channels, without alpha.
  void WritePNGStream(TStream& stream, int flags = 0);
  /// What WriteData writes: the published property "DIB", by which forms hold their images.
  std::vector<std::byte> StoredForm();
  void SetStoredForm(const std::vector<std::byte>& data);
  void LoadFromClipboardFormat(std::uint32_t format, std::span<const std::byte> data) override;
  std::vector<std::byte> SaveToClipboardFormat(std::uint32_t& format) override;

 protected:
  /// Cells are scaled apart, so that they do not run into each other; a plain image is one.
  virtual std::vector<TRect> Cells() const { return {BoundsRect()}; }
  virtual void CellsScaled(std::int32_t) {}

 private:
  TDIBSharedImage& Shared() const { return *shared_; }
  void SetSharedImage(std::shared_ptr<TDIBSharedImage> image);
  void UpdateBits();
  void BindCanvas();
  void CanvasChanging(TObject*) { MakeStoragePrivate(false); }
  void AttachVectorEngine();
  void SetVectorClip(const TRect& rect);
  void LoadPNGFile(StringView fileName);
  void LoadTGAFile(StringView fileName);
  void LoadVideoLibraryImage(StringView fileName);
  void LoadThroughPicture(StringView fileName);
  void TakeStored(std::shared_ptr<TDIBSharedImage> image);
  void TakePixels(std::int32_t width, std::int32_t height, const TPixel* pixels);
  void TakePixels(std::shared_ptr<TDIBSharedImage> image);
  bool ClipSource(const TDIB& dest, std::int32_t& x, std::int32_t& y, TRect& source) const;
  template <class Alpha>
  void BlendSpan(std::int32_t left, std::int32_t right, std::int32_t y, TPixel color, Alpha alphaAt);
  template <class Work>
  void Inside(const TRect& part, Work draw);
  template <class Warp>
  void WarpQuad(Warp warp, TDIB& dest, const TRect& source, const TRect& target, const TQuad& sourceQuad,
                const TQuad& targetQuad, int interpolation);
  template <class Work>
  void MapPixels(const TRect& rect, Work work);
  void WritePatternRow(const TRect& row, const TPixel pattern[4], int alpha);

  std::shared_ptr<TDIBSharedImage> shared_;
  std::uint8_t* bits_ = nullptr;
  std::uint8_t* external_ = nullptr;  // pixels that belong to the caller
  std::int64_t stride_ = 0;
  std::int32_t width_ = 0;
  std::int32_t height_ = 0;
  int bitDepth_ = 0;
  int bytesPerPixel_ = 0;
  std::int32_t originX_ = 0;
  std::int32_t originY_ = 0;
  TRect clip_;
  TDIBPixelMode pixelMode_ = TDIBPixelMode::pmNormal;
  std::uint8_t patternX_ = 0;
  std::uint8_t patternY_ = 0;
  TPixel (*getPixel_)(const std::uint8_t* pixel) = nullptr;
  void (*setPixel_)(std::uint8_t* pixel, TPixel color, int channel) = nullptr;
  void (*blendPixel_)(std::uint8_t* pixel, TPixel color, int alpha, int channel) = nullptr;
  VectorRenderer* vector_ = nullptr;  // owned
  TCanvas* canvas_ = nullptr;         // owned
  TPaintContext canvasContext_;
};

}  // namespace meshlo
