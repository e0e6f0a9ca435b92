#include "settings/CatalogueCipher.h"

#include <array>

#include "bindings/Registry.h"
#include "runtime/Streams.h"
#include "settings/MoFile.h"

namespace meshlo {
namespace {

constexpr StringView OwnModulus =
    u"BE785612F766B30C7A70E50E1CD183A160ACA1C2130A45CED6CDA2D4B117EC33A6EBC32A84AF8B3AC561F1FF7BCEC900"
    u"3438BA635D779B04D15157B51A06AEE1FEAA0C497F2A35125E412D20D631FEAEFF625A14E7AF9A6FDE75FE6C2E2F63DF"
    u"D57FEB187AF287FD71CC508C7460C09C4A7085F2156AAFFD12D5993F926CF76E2B8D83DC93345230C272887C2AC48020"
    u"F021216F017F71FFF4FB0674C336D65E1F18A2E798C0F2F144ED506317FB335906BF15F0C99DFB138E81A23A699E7FDC"
    u"9A1C4CDD9C23BC975B272AEFF88D7522FF8AA4EC791ED027654659FF9F7759EDA1F68991ADE0C81474CF64B78F488CA2"
    u"31C0E4C8787EFF26B9B2338E6B7AD389";
constexpr std::int32_t OwnExponent = 17;

// Limits, so that damaged files and settings cannot cause hours of computation.
constexpr std::uint32_t LongestKeyBlock = 1024;
constexpr std::size_t MinModulusBits = 256;

using ContentKey = std::array<std::byte, 16>;

/// Applies the public key to a number. If it is larger than the modulus, it is split into smaller numbers, whose
/// results are joined in reverse order.
TBigInteger OpenKeyBlock(TBigInteger block, const CatalogueKey& key) {
  TBigInteger result;
  while (!block.IsZero()) {
    auto [rest, digit] = block.DivMod(key.Modulus);
    result = result * key.Modulus;
    result += digit.PowMod(key.Exponent, key.Modulus);
    block = std::move(rest);
  }
  return result;
}

/// Reads the key for the catalogue from the opened block, which contains hexadecimal digits as text.
ContentKey ReadContentKey(std::span<const std::byte> digits) {
  ContentKey key;
  if (digits.size() < key.size() * 2) throw ETranslationIO("The catalogue's key is too short");
  for (std::size_t i = 0; i < key.size(); ++i) {
    const int high = HexDigitValue(std::to_integer<char16_t>(digits[i * 2]));
    const int low = HexDigitValue(std::to_integer<char16_t>(digits[i * 2 + 1]));
    if (high < 0 || low < 0) throw ETranslationIO("The catalogue was encrypted with another key");
    key[i] = static_cast<std::byte>(high << 4 | low);
  }
  return key;
}

}  // namespace

CatalogueKey CatalogueKey::FromSettings() {
  const TRegIniFile store(u"Software\\Corvalis\\Shared");
  const auto exponent = store.ReadInteger(u"Language", u"Catalogue Exponent", OwnExponent);
  return {TBigInteger::FromHex(ToUtf8(store.ReadString(u"Language", u"Catalogue Modulus", OwnModulus))),
          TBigInteger(static_cast<std::uint32_t>(exponent))};
}

std::vector<std::byte> DecryptCatalogue(std::span<const std::byte> file, const CatalogueKey& key) {
  if (key.Modulus.BitCount() < MinModulusBits) throw ETranslationIO("The key for catalogues is too short");
  ByteReader reader(file);
  const auto length = reader.Get<std::uint32_t>();
  if (length > LongestKeyBlock || length > reader.Remaining()) throw ETranslationIO("The catalogue has no key");
  ContentKey contentKey = ReadContentKey(OpenKeyBlock(TBigInteger::FromBytes(reader.Take(length)), key).ToBytes());

  const auto rest = reader.Take(reader.Remaining());
  std::vector<std::byte> content(rest.begin(), rest.end());
  constexpr std::size_t wordSize = 8;
  for (std::size_t word = 0; word < content.size() / wordSize; ++word) {
    for (std::size_t i = 0; i < wordSize; ++i) content[word * wordSize + i] ^= contentKey[word % 2 * wordSize + i];
    contentKey[word % contentKey.size()] ^= static_cast<std::byte>(word);
  }
  return content;
}

}  // namespace meshlo
