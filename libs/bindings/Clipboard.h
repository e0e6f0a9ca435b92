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
  /// Returns an empty string if the clipboard contains no text.
  String AsText() const;
  void SetAsText(StringView value) const;
};
TClipboard Clipboard();

/// Writes the data of a format to the stream, and sets the position of the stream to 0. If `maxSize` is not 0, writes
/// at most that many bytes. Returns the number of bytes.
std::int64_t GetClipboardDataToStream(std::uint16_t format, TStream& stream, std::int64_t maxSize = 0);
/// Puts the whole stream on the clipboard.
bool PutClipboardData(std::uint16_t format, TStream& stream);

/// Copies the number as text.
void CopyFloatToClipboard(double value);
/// Reads a plain number, a percentage or a fraction. With `percentAbove1`, a plain number above 1 is a percentage, too.
bool ParseValueText(StringView text, double& value, bool percentAbove1 = true);
bool PasteFloatFromClipboard(double& value, bool percentAbove1 = true);
/// Limits the value to the range from 0 to 1.
bool PasteUnitValueFromClipboard(double& value);

}  // namespace meshlo
