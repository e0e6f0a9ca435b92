/*
 * Reads glyphs from a text file with one glyph per line and turns them into FreeType outlines. The
 * constructor stores each path as text, and only Load interprets it: Draw takes letters and
 * numbers from PathText, builds a Path and hands it to OutlineBuilder whenever the drawing style
 * is set and at the end. The builder scales, flips and merges the shapes, and Take returns them as
 * one outline, which FitToPixels may then align. Since the scale depends on the em size in the
 * file, all lines are read before any metric is computed.
 */
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <map>
#include <numbers>
#include <span>
#include <sstream>
#include <string_view>
#include <vector>

#include "bundle/glyphvault/GlyphSource.h"
#include "bundle/signal/VectorPath.h"

namespace meshlo {

namespace {

/// Reads the letters and numbers of a path.
class PathText {
 public:
  explicit PathText(std::string_view text) : text_(text) {}

  // Returns 0 and consumes nothing but blanks if the text has ended or something other than a
  // letter comes next.
  char Letter() {
    SkipBlanks();
    if (text_.empty() || !std::isalpha(static_cast<unsigned char>(text_[0]))) return 0;
    const char letter = text_[0];
    text_.remove_prefix(1);
    return letter;
  }
  bool MoreNumbers() {
    SkipBlanks();
    return !text_.empty() && !std::isalpha(static_cast<unsigned char>(text_[0]));
  }
  double Number() {
    SkipBlanks();
    double value = 0;
    // Numbers need no separator if a sign divides them: 1.5-2 is read as 1.5 and then -2.
    const auto [end, error] = std::from_chars(text_.data(), text_.data() + text_.size(), value);
    // If there is no number, skip a character. Otherwise a typing error would cause an endless loop.
    text_.remove_prefix(error == std::errc() ? end - text_.data() : std::min<std::size_t>(1, text_.size()));
    return value;
  }
  Point Place() {
    const double x = Number();
    return {x, Number()};
  }

 private:
  void SkipBlanks() { text_.remove_prefix(std::min(text_.find_first_not_of(" ,\t\r"), text_.size())); }
  std::string_view text_;
};

/// Collects shapes and gives them the same orientation, so that they stay filled where they overlap.
class OutlineBuilder {
 public:
  /// `scale` converts the file's coordinates to pixels. `baseline` is the y coordinate of the baseline in the file.
  OutlineBuilder(double scale, double baseline) : scale_(scale), baseline_(baseline) {}

  void AddFilled(const Path& path) {
    GlyphOutline shape = ToOutline(path);
    Append(shape.Outline);
  }

  void AddStroked(const Path& path, double width) {
    GlyphOutline shape = ToOutline(path);
    FT_Stroker stroker = nullptr;
    if (FT_Stroker_New(FreeType(), &stroker) != 0) return;
    // The stroker wants half the line width: width 2 at scale 1.5 gives a radius of 1.5 pixels.
    const auto radius = static_cast<FT_Fixed>(std::lrint(width * scale_ * UnitsPerPixel / 2));
    FT_Stroker_Set(stroker, radius, FT_STROKER_LINECAP_BUTT, FT_STROKER_LINEJOIN_MITER_FIXED, 4 << 16);
    // Each contour is stroked separately, because its two sides form one shape.
    path.ForEach([&](const Path::Contour& contour) {
      if (contour.Points.size() < 2) return;
      FT_Stroker_Rewind(stroker);
      FT_Vector place = ToVector(contour.Points[0]);
      // The last argument means open: an open line gets ends, a closed one becomes two separate
      // edges.
      FT_Stroker_BeginSubPath(stroker, &place, !contour.Closed);
      for (const Point& point : contour.Points.subspan(1)) {
        place = ToVector(point);
        FT_Stroker_LineTo(stroker, &place);
      }
      FT_Stroker_EndSubPath(stroker);
      FT_UInt points = 0, contours = 0;
      FT_Stroker_GetCounts(stroker, &points, &contours);
      GlyphOutline line(static_cast<int>(points), static_cast<int>(contours));
      // FT_Stroker_Export appends after the points already counted, so the counts start at 0 while
      // the arrays keep their size.
      line.Outline.n_points = line.Outline.n_contours = 0;
      FT_Stroker_Export(stroker, &line.Outline);
      Append(line.Outline);
    });
    FT_Stroker_Done(stroker);
  }

  GlyphOutline Take(double advance) {
    GlyphOutline glyph(static_cast<int>(points_.size()), static_cast<int>(ends_.size()));
    std::ranges::copy(points_, glyph.Outline.points);
    std::ranges::copy(tags_, glyph.Outline.tags);
    std::ranges::copy(ends_, glyph.Outline.contours);
    glyph.Advance = advance * scale_;
    return glyph;
  }

 private:
  FT_Vector ToVector(Point p) const {
    // The file's y axis points down and FreeType's up: with baseline 13 and scale 1.5, y = 3 lies
    // 15 pixels above the baseline.
    return {std::lrint(p.X * scale_ * UnitsPerPixel), std::lrint((baseline_ - p.Y) * scale_ * UnitsPerPixel)};
  }

  GlyphOutline ToOutline(const Path& path) const {
    std::vector<FT_Vector> points;
    std::vector<short> ends;
    path.ForEach([&](const Path::Contour& contour) {
      if (contour.Points.size() < 3) return;
      for (const Point& point : contour.Points) points.push_back(ToVector(point));
      ends.push_back(static_cast<short>(points.size() - 1));
    });
    GlyphOutline shape(static_cast<int>(points.size()), static_cast<int>(ends.size()));
    std::ranges::copy(points, shape.Outline.points);
    std::fill_n(shape.Outline.tags, points.size(), FT_CURVE_TAG_ON);
    std::ranges::copy(ends, shape.Outline.contours);
    return shape;
  }

  void Append(FT_Outline& shape) {
    // Contour ends are stored as short, which reaches 32767. A shape that would pass the limit is
    // left out whole, never cut.
    if (shape.n_points == 0 || points_.size() + shape.n_points > 32000) return;
    // Reversing the whole shape keeps a hole opposite to its outer edge.
    if (FT_Outline_Get_Orientation(&shape) == FT_ORIENTATION_POSTSCRIPT) FT_Outline_Reverse(&shape);
    const auto first = static_cast<short>(points_.size());
    points_.insert(points_.end(), shape.points, shape.points + shape.n_points);
    tags_.insert(tags_.end(), shape.tags, shape.tags + shape.n_points);
    // The ends count from the shape's own first point: with 10 points present, end 3 becomes 13.
    for (int i = 0; i < shape.n_contours; ++i) ends_.push_back(static_cast<short>(first + shape.contours[i]));
  }

  double scale_, baseline_;
  std::vector<FT_Vector> points_;
  std::vector<char> tags_;
  std::vector<short> ends_;
};

/// The glyphs of a text file. Their outlines are computed on request.
class GlyphFile final : public GlyphSource {
 public:
  GlyphFile(std::istream& file, const TQFFontParams& params) {
    for (std::string line; std::getline(file, line);) ReadLine(line);
    scale_ = params.Height / em_;
    // For example, Height 24 and em 16 give scale 1.5, and twice that is whole.
    hinted_ = params.Hinting == QFH_Internal && std::fmod(2 * scale_, 1) == 0;
    // With em 16, baseline 13 and scale 1.5, the ascent is 19.5, the descent 4.5 and the capital
    // height 15.
    metrics_.Ascent = baseline_ * scale_;
    metrics_.Descent = (em_ - baseline_) * scale_;
    metrics_.LineSpacing = metrics_.EmWidth = params.Height;
    // The capital height leaves the same margin at the top as there is below the baseline.
    metrics_.CapitalHeight = std::max(2 * baseline_ - em_, 0.0) * scale_;
  }

  const GlyphMetrics& Metrics() const override { return metrics_; }

  bool Load(char32_t code, GlyphOutline& glyph) override {
    const auto found = glyphs_.find(code);
    if (found == glyphs_.end()) return false;
    OutlineBuilder builder(scale_, baseline_);
    Draw(found->second.Path, builder);
    glyph = builder.Take(found->second.Advance);
    // Comes last, because it has to see the edges of stroked lines, too, which exist only in the
    // finished outline.
    if (hinted_) FitToPixels(glyph.Outline);
    return true;
  }

 private:
  struct Glyph {
    double Advance;
    std::string Path;
  };

  // A line such as "em 16 baseline 13" sets the dimensions; its third word is skipped. Other lines
  // hold a name, an advance and a path, and are ignored if no number follows the name. If a
  // character occurs twice, the last line counts.
  void ReadLine(const std::string& line) {
    std::istringstream words(line);
    std::string name;
    if (!(words >> name) || name.starts_with("//")) return;
    if (name == "em") {
      words >> em_ >> name >> baseline_;
      return;
    }
    Glyph glyph;
    if (!(words >> glyph.Advance)) return;
    std::getline(words, glyph.Path);
    // A name is one ASCII character or a hexadecimal code: U+41 is the same as A.
    std::uint32_t code = static_cast<unsigned char>(name[0]);
    if (name.starts_with("U+")) std::from_chars(name.data() + 2, name.data() + name.size(), code, 16);
    glyphs_[code] = std::move(glyph);
  }

  /// Moves horizontal and vertical edges to whole pixels. Used only at scales at which a line of width 2 is a whole
  /// number of pixels wide, such as one and a half times the usual size. Other shapes, such as circles, are moved but
  /// keep their form.
  void FitToPixels(FT_Outline& outline) const {
    const auto fit = [this](FT_Pos position) {
      const double place = static_cast<double>(position) / UnitsPerPixel / scale_, line = std::floor(place);
      const double before = std::floor(line * scale_ + 0.5), after = std::floor((line + 1) * scale_ + 0.5);
      return std::lrint((before + (after - before) * (place - line)) * UnitsPerPixel);
    };
    std::span points(outline.points, static_cast<std::size_t>(outline.n_points));
    std::size_t first = 0;
    for (const short last : std::span(outline.contours, static_cast<std::size_t>(outline.n_contours))) {
      const std::span contour = points.subspan(first, static_cast<std::size_t>(last) + 1 - first);
      first = static_cast<std::size_t>(last) + 1;
      // Starting from the last point includes the edge that closes the contour.
      FT_Vector low = contour[0], from = contour.back();
      bool straight = false;
      for (const FT_Vector& to : contour) {
        const FT_Pos across = std::abs(to.x - from.x), up = std::abs(to.y - from.y);
        straight |= std::min(across, up) == 0 && std::max(across, up) >= UnitsPerPixel;
        low = {std::min(low.x, to.x), std::min(low.y, to.y)};
        from = to;
      }
      const FT_Vector shift = {fit(low.x) - low.x, fit(low.y) - low.y};
      for (FT_Vector& point : contour) {
        point = straight ? FT_Vector{fit(point.x), fit(point.y)} : FT_Vector{point.x + shift.x, point.y + shift.y};
      }
    }
  }

  void Draw(std::string_view text, OutlineBuilder& builder) const {
    PathText reader(text);
    Path path;
    // In file units, this is 0.02 pixels at every scale.
    path.SetTolerance(0.02 / scale_);
    double width = 0;  // line width, or 0 to fill
    // S and F apply to what follows them, so the path collected so far must be drawn with the old
    // width first.
    const auto finish = [&] {
      width > 0 ? builder.AddStroked(path, width) : builder.AddFilled(path);
      path.Clear();
    };
    while (const char letter = reader.Letter()) {
      if (letter == 'S' || letter == 'F') {
        finish();
        width = letter == 'S' ? reader.Number() : 0;
        continue;
      }
      if (letter == 'Z') path.Close();
      // One letter serves several groups of numbers: L 1 2 3 4 draws two lines.
      while (reader.MoreNumbers()) {
        switch (letter) {
          case 'M':
            path.MoveTo(reader.Place());
            break;
          case 'L':
            path.LineTo(reader.Place());
            break;
          case 'H':
            path.LineTo({reader.Number(), path.Current().Y});
            break;
          case 'V':
            path.LineTo({path.Current().X, reader.Number()});
            break;
          case 'Q': {
            // Read into a variable first, because C++ does not fix the order in which arguments
            // are evaluated.
            const Point control = reader.Place();
            path.QuadTo(control, reader.Place());
            break;
          }
          case 'C': {
            const Point first = reader.Place(), second = reader.Place();
            path.CubicTo(first, second, reader.Place());
            break;
          }
          case 'A': {
            const Point radius = reader.Place();
            const double rotation = reader.Number() * std::numbers::pi / 180;
            const bool large = reader.Number() != 0, sweep = reader.Number() != 0;
            path.ArcTo(radius.X, radius.Y, rotation, large, sweep, reader.Place());
            break;
          }
          case 'O': {
            const Point center = reader.Place();
            const double radius = reader.Number();
            path.AddEllipse(center, std::abs(radius), std::abs(radius), radius > 0);
            break;
          }
          default:
            // Skips the numbers of unknown letters and any after Z; without this the loop would
            // not end.
            reader.Number();
        }
      }
    }
    finish();
  }

  double em_ = 16, baseline_ = 16, scale_ = 1;
  bool hinted_ = false;
  std::map<char32_t, Glyph> glyphs_;
  GlyphMetrics metrics_;
};

}  // namespace

std::unique_ptr<GlyphSource> OpenGlyphFile(const std::string& path, const TQFFontParams& params) {
  std::ifstream file(path);
  if (!file) return nullptr;
  return std::make_unique<GlyphFile>(file, params);
}

}  // namespace meshlo
