#pragma once

#include <cstdint>

#include "hosting/Guid.h"
#include "runtime/Text.h"

namespace meshlo {

/// The 16 bytes of an identifier, in one of two orders:
/// - GUID order: a 32-bit and two 16-bit numbers in the machine's byte order, then 8 bytes. Used for storage.
/// - interface order: the order of the text, in which plug-ins receive and return identifiers.
using IdBytes = TGuid;

/// Converts from one order to the other, in either direction.
constexpr IdBytes SwapIdOrder(IdBytes id) {
  return {id[3], id[2], id[1],  id[0],  id[5],  id[4],  id[7],  id[6],
          id[8], id[9], id[10], id[11], id[12], id[13], id[14], id[15]};
}

/// Returns a published identifier, which is given as four 32-bit words, in interface order.
constexpr IdBytes InterfaceId(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
  IdBytes id{};
  const std::uint32_t words[] = {a, b, c, d};
  for (std::size_t i = 0; i < id.size(); ++i) id[i] = static_cast<std::uint8_t>(words[i / 4] >> (24 - 8 * (i % 4)));
  return id;
}

/// Whether digits 9 to 12 and 13 to 16 of an identifier's text are exchanged. Both layouts occur in preset files.
enum class IdLayout { Guid, Swapped };

/// A class identifier, in GUID order.
class FUID {
 public:
  constexpr FUID() = default;
  constexpr explicit FUID(const IdBytes& guidOrder) : bytes_(guidOrder) {}

  /// Returns false and changes nothing if the text does not have exactly 32 characters. Throws EConvertError if one of
  /// them is not a hexadecimal digit.
  bool FromString(StringView text, IdLayout layout);
  /// Returns 32 lower-case digits.
  String ToString() const;
  /// Returns the same digits with hyphens, in braces.
  String ToRegistryString() const;

  const IdBytes& GetData() const { return bytes_; }
  bool operator==(const FUID&) const = default;

 private:
  IdBytes bytes_{};
};

}  // namespace meshlo
