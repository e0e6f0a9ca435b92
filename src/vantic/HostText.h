#pragma once

#include <string>

#include "runtime/Text.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

/// A string that is passed to a host or a plug-in. It converts to the address of a zero-terminated UTF-8 string, which
/// is valid as long as this object exists.
class HostText {
 public:
  explicit HostText(StringView text) : utf8_(ToUtf8(text)) {}
  operator std::int64_t() const { return AddressOf(utf8_.c_str()); }

 private:
  std::string utf8_;
};

/// Returns the string at such an address, or an empty string if the address is 0.
inline String TextAt(std::int64_t address) {
  return address ? ToUtf16(reinterpret_cast<const char*>(address)) : String();
}

}  // namespace meshlo
