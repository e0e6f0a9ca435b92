#pragma once

#include <cstddef>
#include <cstdint>

// The fonts of the host's font-cache library, which measures text and draws it into 32-bit premultiplied pixels.

namespace meshlo {

enum TQFFilter : std::uint16_t {
  QFF_None,
  QFF_Default,
  QFF_Sharper,
  QFF_Smoother,
  QFF_Greyscale,
  QFF_Blur,
  QFF_LightShadow,
  QFF_StrongShadow,
  QFF_Glow,
  QFF_OutGlow
};

enum TQFHinting : std::uint16_t { QFH_None, QFH_Default, QFH_Light, QFH_Internal, QFH_LCD };

constexpr std::uint32_t FontFlagGlyphs = 0x20, FontFlagSymbols = 0x100;

/// How text is laid out and drawn. These flags are part of each request.
enum TextFlag : std::uint32_t {
  TextLeft = 0,
  TextRight = 1,
  TextHCenter = 2,
  TextHorizontalMask = 3,
  TextTop = 0,
  TextBaseline = 8,  // baseline at the top of the rectangle
  TextBottom = 16,
  TextVCenter = 24,
  TextVCenterCapitals = 32,
  TextVCenterGlyph = 40,
  TextVerticalMask = 0x38,
  TextEndEllipsis = 0x40,
  TextStartEllipsis = 0x80,  // with TextEndEllipsis
  TextMidEllipsis = 0x100,
  TextCharBreak = 0x400,
  TextWordBreak = 0x800,
  TextFillWidth = 0x2000,
  TextFillWords = 0x4000,      // with TextFillWidth: widens only spaces, and not in the last line of a paragraph
  TextNoAccelerator = 0x8000,  // shows "&"; without this flag, "&" underlines the next character
  TextOnTransparent = 0x20000,
  TextClip = 0x40000,
  TextMeasureOnly = 0x80000,
  TextReturnRect = 0x100000,
  TextReturnCovered = 0x200000,  // returns the box of the drawn pixels; with TextReturnRect, of pixels and lines
  TextKeepInside = 0x2000000,
  TextFullAccess = 0x4000000,
  TextCharPositions = 0x8000000,
};

/// Control characters in texts. U+E500 to U+E5FF set the opacity of the characters that follow, from 0 to 255.
constexpr char16_t FainterText = 0xE5A0, NormalText = 0xE5FF;

#pragma pack(push, 1)

struct TQFFontParams {
  std::uint32_t Reserved = 0;
  float Height = 16;       // of the em square, in pixels
  float Aspect = 1;        // horizontal stretch
  float Weight = 0;        // added thickness in pixels, for fonts of 12 pixels
  float WeightAspect = 0;  // part of the weight that is also added vertically
  float Italic = 0;        // 0.5 is an ordinary italic
  float Sharpness = 1;
  TQFFilter Filter = QFF_Default;
  TQFHinting Hinting = QFH_Default;
  std::uint32_t FontFlags = 0;
  bool operator==(const TQFFontParams&) const = default;
};
static_assert(sizeof(TQFFontParams) == 36);

struct TQFCharPos {
  float Left = 0;
  float Right = 0;
  float Top = 0;
};
static_assert(sizeof(TQFCharPos) == 12);

struct TQFTextRequest {
  std::uint32_t Reserved = 0;
  void* Pixels = nullptr;  // at the clip rectangle's top left corner
  std::uint32_t Stride = 0;
  std::int32_t ClipWidth = 0;
  std::int32_t ClipHeight = 0;
  double Left = 0, Top = 0, Right = 0, Bottom = 0;  // relative to the clip's corner; receives the result
  const char16_t* Text = nullptr;                   // zero-terminated
  std::uint32_t Color = 0;                          // pixel value
  std::int32_t Alpha = 0;                           // 0 to 256
  std::uint32_t Flags = 0;
  double XSpacing = 0, YSpacing = 1, MaxXSpacing = 0;
  TQFCharPos* Positions = nullptr;  // with TextCharPositions: one for each code unit, and one for the end
};
static_assert(sizeof(TQFTextRequest) == 108);
static_assert(offsetof(TQFTextRequest, Left) == 24 && offsetof(TQFTextRequest, Text) == 56);
static_assert(offsetof(TQFTextRequest, XSpacing) == 76 && offsetof(TQFTextRequest, Positions) == 100);

struct TQFMetrics {
  std::uint32_t Reserved = 0;
  std::int32_t Ascent = 0;
  float LineSpacing = 0;
  float CapitalHeight = 0;
  float EmWidth = 0;
};
static_assert(sizeof(TQFMetrics) == 20);

#pragma pack(pop)

/// One font with its parameters. Main thread.
class IGlyphFont {
 public:
  virtual void Release() = 0;
  /// Draws the text, unless TextMeasureOnly is set. Writes the resulting rectangle into the request.
  virtual void Layout(TQFTextRequest* request) = 0;
  virtual void GetMetrics(TQFMetrics* metrics) = 0;

 protected:
  ~IGlyphFont() = default;
};

/// The library's entry "FontCache_AcquireFont". `file` is a UTF-8 path. Always returns a font, even if the file is
/// missing.
using FontCacheAcquireFontFunction = IGlyphFont*(const char* file, const TQFFontParams* params);

}  // namespace meshlo
