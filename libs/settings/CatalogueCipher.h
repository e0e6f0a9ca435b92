#pragma once

#include "settings/BigInteger.h"

namespace meshlo {

/// A public key that opens encrypted catalogues. Writing them requires the private key.
struct CatalogueKey {
  TBigInteger Modulus;
  TBigInteger Exponent;

  /// Returns the product's own key, unless the settings contain another one: "Catalogue Modulus" (hexadecimal) and
  /// "Catalogue Exponent", next to the language of the program.
  static CatalogueKey FromSettings();
};

/// Decrypts a ".moe" file. It consists of the length of the key block (4 bytes), the key block and the encrypted
/// catalogue. Throws an Exception if `key` does not open it.
std::vector<std::byte> DecryptCatalogue(std::span<const std::byte> file, const CatalogueKey& key);

}  // namespace meshlo
