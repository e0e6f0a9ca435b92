/*
 * Builds the bytes of message catalogues in memory for the tests that read them. MakeCatalogue
 * lays out a header, two tables and the texts in the gettext MO format. Encrypt scrambles such
 * bytes and puts a block in front that holds the key, raised to the private exponent, so that a
 * reader with the modulus and the exponent 17 can recover it. UseTestKey has to run before code
 * that takes its key from the settings opens the result.
 */
#pragma once

#include <map>
#include <string>

#include "bindings/Registry.h"
#include "runtime/Streams.h"
#include "settings/BigInteger.h"

// Writes plain and encrypted message catalogues. The key pair is used for tests only.

inline constexpr std::string_view TestModulus =
    "CEFBAEB03A7D69203D0C9E204D43B7380CBD6F632AC1EAD87C8B8F77C5E24C62"
    "30B83AE804CF1BDB3C9D5D24EF17FCCBFF79A15C65923CED54BF8EEB3C10FAB3";
inline constexpr std::string_view TestPrivateExponent =
    "921B11E5CEEF1D07B29F7EAD63B754279085B809C3D42D4D851738184F729044"
    "09BC0F6E1010E21D06FB1AFC235199BA98BD93E5E809F84262438F8FC0A17D91";

/// Stores the test key in the settings, so that the program can open these catalogues. Needs a HomeFolder.
inline void UseTestKey() {
  using namespace meshlo;
  TRegIniFile store(u"Software\\Corvalis\\Shared");
  store.WriteString(u"Language", u"Catalogue Modulus", ToUtf16(TestModulus));
  store.WriteInteger(u"Language", u"Catalogue Exponent", 17);
}

using Texts = std::map<std::string, std::string>;

inline const std::string Utf8Header = "Language: test\ncontent-type: text/plain; charset=utf-8\n";

/// `swapped`: in the other byte order
inline std::vector<std::byte> MakeCatalogue(const Texts& texts, const std::string& header = Utf8Header,
                                            bool swapped = false) {
  Texts all = texts;
  // The empty original carries the header. The map keeps it and the other originals sorted, as a
  // binary search in an MO file needs.
  all[""] = header;
  const auto count = static_cast<std::uint32_t>(all.size());
  constexpr std::uint32_t tables = 28;
  // The table of originals follows the seven 4-byte numbers, then come the table of translations
  // and the texts: for two entries they start at 28, 44 and 60.
  std::vector<std::uint32_t> numbers{0x950412DE, 0, count, tables, tables + 8 * count, 0, 0};
  std::string content;
  const auto add = [&](const std::string& text) {
    numbers.push_back(static_cast<std::uint32_t>(text.size()));
    numbers.push_back(static_cast<std::uint32_t>(tables + 16 * count + content.size()));
    content.append(text).push_back('\0');
  };
  for (const auto& [original, translation] : all) add(original);
  for (const auto& [original, translation] : all) add(translation);

  meshlo::TMemoryStream stream;
  for (const std::uint32_t number : numbers) stream.Put(swapped ? __builtin_bswap32(number) : number);
  stream.Put(std::as_bytes(std::span(content)));
  return stream.Take();
}

inline std::vector<std::byte> Encrypt(std::vector<std::byte> content, const std::string& keyDigits) {
  using meshlo::TBigInteger;
  // The digits themselves, as characters, form the block, not the key bytes they stand for. The
  // block must be below the modulus to be recovered.
  const auto block = TBigInteger::FromBytes(std::as_bytes(std::span(keyDigits)))
                         .PowMod(TBigInteger::FromHex(TestPrivateExponent), TBigInteger::FromHex(TestModulus))
                         .ToBytes();
  std::vector<unsigned> key;
  for (std::size_t i = 0; i < 32; i += 2) key.push_back(std::stoul(keyDigits.substr(i, 2), nullptr, 16));
  // Only whole groups of eight bytes are changed; of 21 bytes the last 5 stay plain.
  for (std::size_t i = 0; i < content.size() / 8 * 8; ++i) {
    content[i] ^= std::byte(key[i % 16]);
    // After each group one key byte is mixed with the group's number: group 1 changes key[1] by 1,
    // and group 17 changes it again by 17.
    if (i % 8 == 7) key[i / 8 % 16] ^= i / 8 % 256;
  }
  meshlo::TMemoryStream stream;
  stream.Put(static_cast<std::int32_t>(block.size()));
  stream.Put(block);
  stream.Put(content);
  return stream.Take();
}

inline std::vector<std::byte> Encrypt(std::vector<std::byte> content) {
  return Encrypt(std::move(content), "0123456789ABCDEF0123456789abcdef");
}
