#pragma once

#include <string>

#include "runtime/Text.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

/// Texts travel between a plug-in and its host as the address of a zero-terminated UTF-8 string, which lives as long as
/// this object.
class HostText {
 public:
  explicit HostText(StringView text) : utf8_(ToUtf8(text)) {}
  operator std::int64_t() const { return AddressOf(utf8_.c_str()); }

 private:
  std::string utf8_;
};

/// What came that way. Empty for an address of 0.
inline String TextAt(std::int64_t address) {
  return address ? ToUtf16(reinterpret_cast<const char*>(address)) : String();
}

}  // namespace meshlo
