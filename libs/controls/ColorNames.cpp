/*
 * Finds the name of the table color that looks closest to a given one. NearestColorName converts
 * the wanted color and then each table entry with ToLab, and keeps the entry at the smallest
 * distance. Nothing is stored between calls, so every call converts the whole table again.
 * Comparing in L*a*b* instead of RGB makes the result follow what the eye sees.
 */
#include <array>
#include <cmath>
#include <limits>

#include "controls/PickedColor.h"
#include "raster/Pixels.h"

namespace meshlo {
namespace {

// An entry of the table. Pixel has red in the highest of its three bytes, the reverse of TColor:
// Crimson is 0xDC143C here and 0x3C14DC as a TColor. New entries must keep this order, or they
// will match the wrong colors.
struct NamedColor {
  std::uint32_t Pixel;
  const char16_t* Name;
};

// clang-format off
constexpr NamedColor Names[] = {
    {0xF0F8FF, u"Alien Blue"}, {0xFAEBD7, u"Antique White"}, {0x00FFFF, u"Cyan / Aqua"}, {0x7FFFD4, u"Aquamarine"},
    {0xF0FFFF, u"Azure Mist"}, {0xF5F5DC, u"Beige"}, {0xFFE4C4, u"Bisque"}, {0x000000, u"Black"},
    {0xFFEBCD, u"Blanched Almond"}, {0x0000FF, u"Blue"}, {0x8A2BE2, u"Blue Violet"}, {0xA52A2A, u"Brown"},
    {0xDEB887, u"Burly Wood"}, {0x5F9EA0, u"Cadet Blue"}, {0x7FFF00, u"Chartreuse"}, {0x370202, u"Chocolate Brown"},
    {0xFF7F50, u"Coral"}, {0x6495ED, u"Cornflower Blue"}, {0xFFF8DC, u"Cornsilk"}, {0xDC143C, u"Crimson"},
    {0x00008B, u"Dark Blue"}, {0x008B8B, u"Dark Cyan"}, {0xB8860B, u"Dark Golden"}, {0xA9A9A9, u"Dark Gray"},
    {0x006400, u"Dark Green"}, {0xBDB76B, u"Dark Khaki"}, {0x8B008B, u"Dark Magenta"},
    {0x556B2F, u"Dark Olive Green"}, {0xFF8C00, u"Dark Orange"}, {0x9932CC, u"Dark Orchid"}, {0x8B0000, u"Dark Red"},
    {0xE9967A, u"Dark Salmon"}, {0x8FBC8F, u"Dark Sea Green"}, {0x483D8B, u"Dark Slate Blue"},
    {0x2F4F4F, u"Dark Slate Gray"}, {0x00CED1, u"Dark Turquoise"}, {0x9400D3, u"Dark Violet"},
    {0xFF1493, u"Deep Pink"}, {0x00BFFF, u"Deep Sky Blue"}, {0x696969, u"Granite Gray"}, {0x1E90FF, u"Dodger Blue"},
    {0xB22222, u"Fire Brick"}, {0xFFFAF0, u"Floral White"}, {0x228B22, u"Forest Green"}, {0xFF00FF, u"My Magenta"},
    {0xDCDCDC, u"Gainsboro"}, {0xF8F8FF, u"Ghost White"}, {0xFFD700, u"Gold Fest"}, {0xDAA520, u"Golden Sky"},
    {0x808080, u"Gray"}, {0x008000, u"Green"}, {0xADFF2F, u"Green Yellow"}, {0xF0FFF0, u"Honey Dew"},
    {0xFF69B4, u"Hot Pink"}, {0xCD5C5C, u"Earth Red"}, {0x4B0082, u"Metallic Violet"}, {0xFFFFF0, u"Ivory"},
    {0xF0E68C, u"Yellow Khaki"}, {0xE6E6FA, u"Lavender"}, {0xFFF0F5, u"Lavender Blush"}, {0x7CFC00, u"Lawn Green"},
    {0xADD8E6, u"Light Blue"}, {0xF08080, u"Light Coral"}, {0xE0FFFF, u"Light Cyan"},
    {0xFAFAD2, u"Light Goldenrod Yellow"}, {0xD3D3D3, u"Light Gray"}, {0x90EE90, u"Light Green"},
    {0xFFB6C1, u"Light Pink"}, {0xFFA07A, u"Light Salmon"}, {0x20B2AA, u"Light Sea Green"},
    {0x87CEFA, u"Light Sky Blue"}, {0x778899, u"Light Slate Gray"}, {0xB0C4DE, u"Light Steel Blue"},
    {0xFFFFE0, u"Light Yellow"}, {0x00FF00, u"Lime"}, {0x32CD32, u"Lime Green"}, {0xFAF0E6, u"Linen"},
    {0x800000, u"Maroon"}, {0x66CDAA, u"Medium Aquamarine"}, {0x0000CD, u"Medium Blue"}, {0xBA55D3, u"Medium Orchid"},
    {0x9370DB, u"Medium Purple"}, {0x3CB371, u"Medium Sea Green"}, {0x7B68EE, u"Medium Slate Blue"},
    {0x00FA9A, u"Medium Spring Green"}, {0x48D1CC, u"Medium Turquoise"}, {0xBB3385, u"Medium Red Violet"},
    {0x191970, u"Bright Blue"}, {0xF5FFFA, u"Mint Cream"}, {0xFFE4E1, u"Misty Rose"}, {0xFFE4B5, u"Moccasin"},
    {0xFFDEAD, u"Light Peach"}, {0x000080, u"Navy"}, {0xFDF5E6, u"Old Lace"}, {0x808000, u"Olive"},
    {0x6B8E23, u"Drab olive"}, {0xFF681F, u"Orange"}, {0xFF4500, u"Orange Red"}, {0xDA70D6, u"Light magenta"},
    {0xEEE8AA, u"Pale Goldenrod"}, {0x98FB98, u"Pale Green"}, {0xAFEEEE, u"Pale Turquoise"},
    {0xDB7093, u"Pale Violet Red"}, {0xFFEFD5, u"Papaya Whip"}, {0xFFDAB9, u"Peach Puff"}, {0xCD853F, u"Peru"},
    {0xFFC0CB, u"Pink"}, {0xDDA0DD, u"Orchid"}, {0xB0E0E6, u"Powder Blue"}, {0x800080, u"Purple"}, {0xFF0000, u"Red"},
    {0xBC8F8F, u"Rosy Brown"}, {0x4169E1, u"Royal Blue"}, {0x8B4513, u"Saddle Brown"}, {0xFA8072, u"Salmon"},
    {0xF4A460, u"Sandy Brown"}, {0x2E8B57, u"Sea Green"}, {0xFFF5EE, u"Sea Shell"}, {0xA0522D, u"Sienna"},
    {0xC0C0C0, u"Silver"}, {0x87CEEB, u"Sky Blue"}, {0x6A5ACD, u"Slate Blue"}, {0x708090, u"Slate Grey"},
    {0xFFFAFA, u"Snow"}, {0x00FF7F, u"Spring Green"}, {0x4682B4, u"Steel Blue"}, {0xD2B48C, u"Tan"},
    {0x008080, u"Teal"}, {0xD8BFD8, u"Thistle"}, {0xFF6347, u"Tomato"}, {0x40E0D0, u"Turquoise"},
    {0xEE82EE, u"Violet"}, {0xF5DEB3, u"Wheat"}, {0xFFFFFF, u"White"}, {0xF5F5F5, u"White Smoke"},
    {0xFFFF00, u"Yellow"}, {0x9ACD32, u"Lemon Lime"},
};
// clang-format on

using Lab = std::array<double, 3>;

/// Converts to CIE L*a*b*, in which distances correspond to visible differences.
Lab ToLab(std::uint32_t pixel) {
  // Undoes the sRGB curve of one channel and returns linear light from 0 to 100. The shift selects
  // the channel: 16 is red, 8 is green, 0 is blue. A byte of 128 gives about 21.6, not 50. Bytes
  // up to 10 take the straight part of the curve.
  const auto light = [pixel](int shift) {
    const double v = (pixel >> shift & 0xFF) / 255.0;
    return 100 * (v > 0.04045 ? std::pow((v + 0.055) / 1.055, 2.4) : v / 12.92);
  };
  // A cube root, replaced near zero by a straight line, because the root becomes infinitely steep
  // there. Both parts give about 0.207 at the limit, so there is no jump between similar dark
  // colors.
  const auto root = [](double t) { return t > 0.008856 ? std::cbrt(t) : 7.787 * t + 16 / 116.0; };
  const double r = light(16), g = light(8), b = light(0);
  // The rows turn linear red, green and blue into X, Y and Z. Each is divided by its value for
  // white, so that white gives nearly 1 three times, and thus a lightness of 100 with a* and b*
  // close to 0.
  const double x = root((0.4123908 * r + 0.35758434 * g + 0.18048079 * b) / 95.047);
  const double y = root((0.21263901 * r + 0.71516868 * g + 0.07219232 * b) / 100);
  const double z = root((0.01933082 * r + 0.11919478 * g + 0.95053215 * b) / 108.883);
  // For black, each root is 16 / 116, so the lightness is 0 and both differences vanish. Grays
  // also stay close to 0 in the last two values.
  return {116 * y - 16, 500 * (x - y), 200 * (y - z)};
}

}  // namespace

StringView NearestColorName(TColor color) {
  // Swaps red and blue to match the byte order of the table. ToLab reads only the lowest three
  // bytes, so anything in the highest byte has no influence.
  const Lab wanted = ToLab(ExchangeRedBlue(static_cast<std::uint32_t>(color)));
  // Starts with the largest double, so the first entry is always accepted and the empty name never
  // remains.
  double best = std::numeric_limits<double>::max();
  const char16_t* name = u"";
  for (const NamedColor& named : Names) {
    const Lab lab = ToLab(named.Pixel);
    const double distance = std::hypot(lab[0] - wanted[0], lab[1] - wanted[1], lab[2] - wanted[2]);
    // Skips only entries that are farther away, so of two at the same distance the later one wins.
    // The order of the table therefore matters for ties.
    if (distance > best) continue;
    best = distance;
    name = named.Name;
  }
  // The name is a string literal, so its characters outlive the call.
  return name;
}

}  // namespace meshlo
