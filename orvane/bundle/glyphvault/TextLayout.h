#pragma once

#include <cstdint>
#include <vector>

#include "bundle/glyphvault/GlyphFont.h"

namespace meshlo {

/// Breaks text into lines, puts them into the request's rectangle and draws them.
class TextLayout {
 public:
  TextLayout(GlyphFont& font, TQFTextRequest& request);

  void Run();

 private:
  struct Item {
    char32_t Code;
    std::int32_t Index;  // first code unit in the text
    std::int32_t Length;
    double Advance;
    double X = 0;  // from the line's start
    std::uint8_t Opacity;
    bool Underlined;
  };
  struct Line {
    std::size_t First, End;
    double Width = 0;
    double Left = 0;
    bool EndsParagraph = true;
  };
  struct Ink {
    int Left, Top, Right, Bottom;
  };

  void Decode();
  void BreakLines();
  void Measure(Line& line);
  void Shorten(Line& line);
  void Justify(Line& line);
  void PlaceLines();
  double BlockTop();
  /// Returns the bounds of the pixels that the text covers.
  Ink InkBox();
  int BaselineOf(std::size_t line) const;
  void Draw();
  void DrawGlyph(const GlyphBitmap& glyph, int x, int y, int opacity);
  void WritePositions();
  void WriteRectangle();

  bool Has(std::uint32_t flags) const { return request_.Flags & flags; }
  double RectWidth() const { return request_.Right - request_.Left; }

  GlyphFont& font_;
  TQFTextRequest& request_;
  std::vector<Item>& items_;
  std::vector<Line>& lines_;
  std::int32_t length_ = 0;  // code units of the text
  double lineHeight_;
  double top_ = 0;
};

}  // namespace meshlo
