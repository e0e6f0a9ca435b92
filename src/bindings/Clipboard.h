#pragma once

#include "runtime/Streams.h"
#include "runtime/Text.h"

namespace meshlo {

/// Standard clipboard formats; others are registered by name.
constexpr std::uint16_t CF_TEXT = 1, CF_BITMAP = 2, CF_WAVE = 12;
std::uint16_t RegisterClipboardFormat(StringView name);

/// The system's clipboard. Main thread only.
class TClipboard {
 public:
  bool HasFormat(std::uint16_t format) const;
  /// Empty when there is no text.
  String AsText() const;
  void SetAsText(StringView value) const;
};
TClipboard Clipboard();

/// Writes the data of a format into the stream and goes back to its start. At most `maxSize` bytes unless that is 0;
/// returns how many.
std::int64_t GetClipboardDataToStream(std::uint16_t format, TStream& stream, std::int64_t maxSize = 0);
/// Puts the whole stream on the clipboard.
bool PutClipboardData(std::uint16_t format, TStream& stream);

/// Numbers travel as text: plain, as a percentage or as a fraction.
void CopyFloatToClipboard(double value);
/// With `percentAbove1` a plain number above 1 counts as a percentage, too.
bool ParseValueText(StringView text, double& value, bool percentAbove1 = true);
bool PasteFloatFromClipboard(double& value, bool percentAbove1 = true);
/// The value comes out between 0 and 1.
bool PasteUnitValueFromClipboard(double& value);

}  // namespace meshlo
