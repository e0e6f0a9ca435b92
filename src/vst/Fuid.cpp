#include "vst/Fuid.h"

#include <algorithm>

namespace meshlo {
namespace {

int DigitValue(char16_t c) {
  const char16_t lower = ToLower(c);
  if (c >= u'0' && c <= u'9') return c - u'0';
  if (lower >= u'a' && lower <= u'f') return lower - u'a' + 10;
  throw EConvertError(u"\"" + String(1, c) + u"\" is not a hexadecimal digit");
}

}  // namespace

bool FUID::FromString(StringView text, IdLayout layout) {
  if (text.size() != 2 * bytes_.size()) return false;
  IdBytes id;
  for (std::size_t i = 0; i < id.size(); ++i) {
    id[i] = static_cast<std::uint8_t>(DigitValue(text[2 * i]) << 4 | DigitValue(text[2 * i + 1]));
  }
  if (layout == IdLayout::Swapped) std::swap_ranges(&id[4], &id[6], &id[6]);
  bytes_ = SwapIdOrder(id);
  return true;
}

String FUID::ToString() const {
  String text;
  for (std::uint8_t byte : SwapIdOrder(bytes_)) text += LowerCase(IntToHex(byte, 2));
  return text;
}

String FUID::ToRegistryString() const {
  const String digits = ToString();
  String text = u"{";
  for (std::size_t i = 0; i < digits.size(); ++i) {
    if (i == 8 || i == 12 || i == 16 || i == 20) text += u'-';
    text += digits[i];
  }
  return text + u"}";
}

}  // namespace meshlo
