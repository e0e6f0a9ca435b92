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

// A higher layer sets these functions at start-up.

/// Returns the scale of text in pixels per inch. Without this function it is 96.
extern std::int32_t (*TextPixelsPerInch)();
/// Shows an error message about an image that could not be read. Without this function, or if it returns false, the
/// message goes to standard error.
extern bool (*ShowImageError)(const String& message);

/// How fills, shapes and single pixels apply their color. Copying between images ignores it.
enum class TDIBPixelMode : std::uint8_t {
  pmNormal,
  pmAdd,       // saturating
  pmSubtract,  // saturating
  pmChannel    // changes only byte PixelChannel of each pixel
};

/// Flags for changes of the clip rectangle and the origin. Without ClipVector the vector renderer keeps the old ones.
constexpr int ClipImage = 1, ClipVector = 2;

/// Flags for FillRectGradient: GradientWithoutEnds starts and ends with mixed colors instead of the pure ones,
/// GradientSquared makes the second color appear later, and GradientKeepsPattern uses the origin set by
/// SetPatternOrigin.
constexpr int GradientWithoutEnds = 1, GradientSquared = 2, GradientKeepsPattern = 4;

/// Flags for ScaleImage and SetPPI. Without any, shrinking averages pixels, and enlarging keeps edges sharp.
enum TScaleFlags : int {
  ScaleNearest = 1,
  ScaleWithoutAverage = 2,
  ScaleExactly = 4,  // uses the exact factors, although the new size is rounded
  ScaleIntoTransparent = 0x10000,
  ScaleOverEdge = 0x20000,  // repeats the edge pixels outside the image
};

/// Flags for the brightness of the sectors in DrawRadialShapeAA.
enum TRadialShapeFlags : int {
  RadialPlainSectors = 1,
  RadialSquared = 2,
  RadialBumped = 4,
  RadialDarkCenter = 8,
  RadialRipples = 16,
  RadialAlongAxis = 32,  // one beam to the left and right instead of sectors
};

/// Flag for WritePNGStream: the file is larger, but written faster.
constexpr int PngUnfiltered = 2;

/// The alpha of captions. It has the same effect as 256, which is opaque, except while a menu fades in: the captions of
/// its items are opaque slightly earlier.
constexpr int CaptionAlpha = 272;

/// The software image that everything is painted on, with 24 or 32 bits per pixel (masks have 8) and rows from the top.
/// Coordinates are relative to the drawing origin, drawing is limited to ClipRect, and colors are 0xAARRGGBB. An alpha
/// of 256 is opaque. Assigned images share their pixels: drawing on one changes all of them, but a new size applies
/// only to one. Main thread only.
class TDIB : public TGraphic {
  MESHLO_CLASS(TDIB, TGraphic)
 public:
  static std::span<const Property> Published();

  // Creation

  /// Creates an empty image.
  void Create() override;
  void Destroy() override;
  /// Creates an image of at least 1 x 1 pixels, all zero.
  static Owned<TDIB> CreateDIB(std::int32_t width, std::int32_t height, int bitDepth = 32, bool memoryImage = true);
  static Owned<TDIB> CreateCopy(TDIB& source, bool copyPixels = true);
  /// Creates an image that uses pixels of the caller, which must stay valid. If width and height are MaxInt, only the
  /// clip rectangle limits drawing. If the bottom row comes first in memory, pass the address of the last row and a
  /// negative stride.
  static Owned<TDIB> CreateOnBits(void* bits, std::int32_t width, std::int32_t height, std::int64_t stride,
                                  int bitDepth = 32);

  // Size and storage

  /// Allocates new pixels, all zero, unless size and depth stay the same. A size of zero or less empties the image.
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
  /// Pixels per inch. SetPPI makes it at least 96.
  std::int32_t PPI = 96;
  bool PremultipliedAlpha = true;

  /// Returns the address of the pixel at the drawing origin.
  std::uint8_t* GetBits() const { return bits_; }
  std::uint8_t* PixelAddress(std::int32_t x, std::int32_t y) const {
    return bits_ + y * stride_ + std::int64_t{x} * bytesPerPixel_;
  }
  /// Returns the address of a row, counted from the top of the image whatever the origin is.
  std::uint8_t* ScanLine(std::int32_t y) const;
  /// Returns the size of the image's own pixels in bytes.
  std::uint32_t GetSize() const;
  void ReleasePixels();
  /// Copies the pixels if other images share them.
  void MakeStoragePrivate(bool memoryImage = true);
  /// Returns a canvas for drawing lines and TGraphic objects on this image. It is created on first use. Drawing there
  /// does not change images that shared these pixels.
  TCanvas* GetCanvas();
  /// Call this after drawing with the canvas. The pixels are then a plain memory image again, which no other image
  /// shares.
  void DropDeviceContext();
  /// Returns the colors of an image of up to 8 bits per pixel. Other images have none.
  std::span<const TPixel> ColorTable() const;
  /// Sets up to 256 colors. An empty image keeps them until it gets a size.
  void SetColorTable(std::span<const TPixel> colors);

  // Origin and clipping

  std::int32_t OriginX() const { return originX_; }
  std::int32_t OriginY() const { return originY_; }
  /// Returns the bounds of the image, relative to the drawing origin.
  TRect AllPixels() const;
  void OffsetOrigin(std::int32_t dx, std::int32_t dy, int flags = ClipImage | ClipVector);
  const TRect& ClipRect() const { return clip_; }
  void SetClipRect(const TRect& rect, int flags = ClipImage | ClipVector);
  /// Returns whether any part of the clip rectangle is left.
  bool IntersectClipRect(const TRect& rect, int flags = ClipImage | ClipVector);
  void ResetClipRect();
  bool ClipToRect(TRect& rect) const;
  /// Clips the source rectangle, and its position (x, y) in the target, to the clip rectangle of the target.
  static bool ClipBlit(const TDIB& target, std::int32_t& x, std::int32_t& y, TRect& source);

  // Single pixels, without clipping.

  TDIBPixelMode PixelMode() const { return pixelMode_; }
  void SetDrawMode(TDIBPixelMode mode);
  std::int32_t PixelChannel = 0;  // index of the byte that pmChannel changes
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
  /// Fills a rectangle with fractional coordinates. Gamma 1 to 3 makes partially covered edges stronger.
  void FillRectF(const TRectF& rect, TPixel color, int alpha, int gamma = 0);
  /// Draws a dithered gradient from color1 at the top to color2 at the bottom. 32 bits only.
  void FillRectGradient(const TRect& rect, TPixel color1, TPixel color2, int alpha, int flags = 0);
  void FillHatchRect(const TRect& rect, TPixel color1, TPixel color2, TPixel color3, int style);
  /// Sets the position where dither and hatch patterns begin.
  void SetPatternOrigin(std::uint8_t x, std::uint8_t y) { patternX_ = x, patternY_ = y; }
  void ClearPatternOrigin() { SetPatternOrigin(0, 0); }

  // Anti-aliased shapes. The center of a pixel has whole coordinates; opacity is 0 to 1.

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
  /// Draws one column of a waveform, which fades in from a to b at the top and out from c to d at the bottom.
  void DrawWaveSpanAA(std::int32_t x, TPixel color, int gamma, int alpha, float a, float b, float c, float d);

  // Copying between images. This image is the source, and the source rectangle is limited to its size.

  void DrawDIB(TDIB& dest, std::int32_t x, std::int32_t y, TRect source);
  /// Fades the source over the target with a constant alpha, 0 to 255.
  void CopyDIBAlpha(TDIB& dest, std::int32_t x, std::int32_t y, TRect source, int alpha);
  /// Draws the premultiplied source over the target, with an alpha of up to 256. If the alpha is negative, all four
  /// channels are mixed by -alpha / 256 instead. 32 bits only.
  void DrawDIBAlpha(TDIB& dest, std::int32_t x, std::int32_t y, TRect source, int alpha);
  void ComposeDIBAlpha(TDIB& source2, std::int32_t x2, std::int32_t y2, TDIB& dest, std::int32_t x, std::int32_t y,
                       TRect source, int alphaType, int alpha1, int alpha2);
  void CopyWithBorder(TDIB& dest, std::int32_t x, std::int32_t y, const TRect& source, TPoint topLeft,
                      TPoint bottomRight, bool replicate);
  /// Adds a margin on each side or, if it is negative, crops the image. Fill mode 0 paints the margins, 1 repeats the
  /// edge pixels.
  void ResizeCanvas(const TRect& margins, int fillMode, TPixel color);
  /// Removes empty rows and columns around a 32-bit image. TrimOffset counts those removed at the left and at the top.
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
  /// Copies the alpha of a 32-bit source into this image, which must have 8 bits per pixel.
  void ExtractAlpha(const TDIB& source);
  /// Makes this image black, with the mask as its alpha.
  void AlphaFromMask(const TDIB& mask);
  /// Blurs the pixels in place, also those of an 8-bit mask. Each result is the average of a box of `maskSize` pixels,
  /// and the anchor is its position in this box.
  void BoxBlurRect(TRect rect, TPoint maskSize, TPoint anchor);
  void BoxFilterFrom(const TDIB& source, std::int32_t x, std::int32_t y, TRect rect, TPoint maskSize, int borderType);
  /// Draws a blurred shadow of opacity16 / 16 under the image, which grows by |radius| on each side.
  void AddShadow(int radius, int opacity16, std::int32_t dx, std::int32_t dy);

  // Text

  /// With TextReturnRect or TextReturnCovered, `rect` receives the area of the text.
  void DrawTextRectF(TQuickFont& font, StringView text, TRectD& rect, std::uint32_t flags, TPixel color,
                     int alpha = 256);
  void DrawTextRect(TQuickFont& font, StringView text, TRect& rect, std::uint32_t flags, TPixel color, int alpha = 256);
  void DrawTextAt(TQuickFont& font, StringView text, std::uint32_t flags, TPixel color, int alpha, double x, double y);

  // Vector renderer. Coordinates are relative to the drawing origin. Colors have red in the lowest byte, like TColor,
  // and are not premultiplied.

  /// Creates the renderer on first use. Returns nullptr if the host's library is missing. Draws on 32-bit images only.
  VectorRenderer* GetVectorEngine();
  void FreeVectorEngine();
  /// Resets the transform to a translation by the drawing origin. The path is kept.
  void ResetVectorPath();
  // Both are applied after the current transform, and undone by ResetVectorPath. The pivot (px, py) itself moves by
  // (dx, dy).
  void VectorScaleAbout(float px, float py, float sx, float sy, float dx, float dy);
  void VectorRotateAbout(float px, float py, float angle, float dx, float dy);
  /// Sets the colors of gradients: table 0 for lines, 1 for fills. Curve and flags are those of BuildGradientRamp.
  void SetVectorGradient(TColor32 color1, TColor32 color2, float curve, int flags, int table);
  /// Sets a gradient of three colors, with color2 at entry `split` of 256.
  void SetVectorGradient3(TColor32 color1, TColor32 color2, TColor32 color3, int split, float curve1, float curve2,
                          int flags, int table);
  /// Sets a gradient of one color, made brighter by level1 at the start and by level2 at the end. Levels are -255 to
  /// 255, and negative ones darken.
  void SetVectorAlphaGradient(TColor32 color, float level1, float level2, float curve, int flags, int table);
  /// Like SetVectorAlphaGradient, with an exponential ramp that starts at entry `split`. Entries before it have its
  /// first color.
  void SetVectorAlphaGradientFrom(TColor32 color, float level1, float level2, int split, float curve, int table);
  /// Draws a disc in the fill paint and, around it, a ring in the line paint that is `width` wide.
  void VectorDiscWithRing(double cx, double cy, double radius, double width);
  /// Fills a rectangle whose sides bulge outwards. The color has the format of a pixel.
  void VectorFillPillow(TPixel color, int alpha, double bulge, double factor, const TRectD& rect);
  /// Begins a new path with the outline of the shape, clockwise from the top left.
  void AddRoundedShapePath(const TCornerGeometry& geometry);

  // Graphic and files

  void Assign(TPersistent* source) override;
  /// Replaces the image by that on the clipboard. Returns false if there is none, or it cannot be read.
  bool PasteFromClipboard();
  bool CopyToClipboard();
  /// Does nothing: images are drawn with DrawDIB and similar functions.
  void Draw(TCanvas&, const TRect&) override {}
  /// Loads BMP, PNG, TGA, WEBP and the formats of TPicture, with at least 24 bits per pixel. Throws an exception if a
  /// BMP, TGA or WEBP file cannot be read. For other formats the user gets a message, and the image stays as it is.
  void LoadFromFile(StringView fileName) override;
  /// Saves a PNG file if the name ends with ".png", otherwise a BMP file.
  void SaveToFile(StringView fileName) override;
  void LoadFromStream(TStream& stream) override;
  void SaveToStream(TStream& stream) override;
  void ReadData(TStream& stream) override;
  void WriteData(TStream& stream) override;
  void ReadPNGStream(TStream& stream);
  /// Writes red, green and blue, but no alpha.
  void WritePNGStream(TStream& stream, int flags = 0);
  /// Returns what WriteData writes. Form definitions store images like this, as the published property "DIB".
  std::vector<std::byte> StoredForm();
  void SetStoredForm(const std::vector<std::byte>& data);
  void LoadFromClipboardFormat(std::uint32_t format, std::span<const std::byte> data) override;
  std::vector<std::byte> SaveToClipboardFormat(std::uint32_t& format) override;

 protected:
  /// Returns the areas that ScaleImage scales separately, so that cells do not blend into each other. A plain image has
  /// one.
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
  void DrawInside(const TRect& part, Work draw);
  template <class Warp>
  void WarpQuad(Warp warp, TDIB& dest, const TRect& source, const TRect& target, const TQuad& sourceQuad,
                const TQuad& targetQuad, int interpolation);
  template <class Work>
  void MapPixels(const TRect& rect, Work work);
  void WritePatternRow(const TRect& row, const TPixel pattern[4], int alpha);

  std::shared_ptr<TDIBSharedImage> shared_;
  std::uint8_t* bits_ = nullptr;
  std::uint8_t* external_ = nullptr;  // pixels of the caller, or null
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
