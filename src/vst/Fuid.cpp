/*
 * Converts identifiers between 32 hexadecimal digits and 16 bytes that are held in GUID order.
 */
#include "vst/Fuid.h"

#include <algorithm>

#include "runtime/Exceptions.h"

namespace meshlo {
namespace {

int DigitValue(char16_t c) {
  const int value = HexDigitValue(c);
  if (value < 0) throw EConvertError(u"\"" + String(1, c) + u"\" is not a hexadecimal digit");
  return value;
}

}  // namespace

bool FUID::FromString(StringView text, IdLayout layout) {
  if (text.size() != 2 * bytes_.size()) return false;
  // Decoded into a local array, so that an exception from DigitValue leaves bytes_ unchanged.
  IdBytes id;
  for (std::size_t i = 0; i < id.size(); ++i) {
    id[i] = static_cast<std::uint8_t>(DigitValue(text[2 * i]) << 4 | DigitValue(text[2 * i + 1]));
  }
  // Two digits make a byte, so digits 9 to 16 are bytes 4 to 7.
  if (layout == IdLayout::Swapped) std::swap_ranges(&id[4], &id[6], &id[6]);
  bytes_ = SwapIdOrder(id);
  return true;
}

String FUID::ToString() const {
  String digits = ToRegistryString();
  std::erase_if(digits, [](char16_t c) { return HexDigitValue(c) < 0; });
  return digits;
}

String FUID::ToRegistryString() const { return LowerCase(GuidToText(bytes_)); }

}  // namespace meshlo
