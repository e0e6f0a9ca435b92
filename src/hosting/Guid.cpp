#include "hosting/Guid.h"

#include <cstddef>

namespace meshlo {

namespace {

// The place in memory of each byte of the text. The first three groups are numbers, stored with the lowest byte first.
constexpr std::array<std::size_t, 16> ByteOrder{3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};

constexpr bool DashBefore(std::size_t byte) { return byte == 4 || byte == 6 || byte == 8 || byte == 10; }

}  // namespace

String GuidToText(const TGuid& guid) {
  String text = u"{";
  for (std::size_t i = 0; i < guid.size(); ++i) {
    if (DashBefore(i)) text += u'-';
    text += IntToHex(guid[ByteOrder[i]], 2);
  }
  return text + u'}';
}

bool TextToGuid(StringView text, TGuid& guid) {
  guid = {};
  if (text.size() == 38 && text.front() == u'{' && text.back() == u'}') text = text.substr(1, 36);
  if (text.size() != 36) return false;
  TGuid result{};
  std::size_t position = 0;
  for (std::size_t i = 0; i < guid.size(); ++i) {
    if (DashBefore(i) && text[position++] != u'-') return false;
    const int high = HexDigitValue(text[position++]);
    const int low = HexDigitValue(text[position++]);
    if (high < 0 || low < 0) return false;
    result[ByteOrder[i]] = static_cast<std::uint8_t>(high * 16 + low);
  }
  guid = result;
  return true;
}

}  // namespace meshlo
