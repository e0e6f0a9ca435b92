#pragma once

#include "settings/BigInteger.h"

namespace meshlo {

/// A public key for enciphered catalogues. Who has the private one can write them.
struct CatalogueKey {
  TBigInteger Modulus;
  TBigInteger Exponent;

  /// The product's own key, unless the settings store has another one: "Catalogue Modulus" (hexadecimal) and
  /// "Catalogue Exponent" beside the program's language.
  static CatalogueKey FromSettings();
};

/// The catalogue in the bytes of a ".moe" file. Raises an Exception when they hold no key that this one opens.
///
///   length of the key block (4 bytes), the key block, the enciphered catalogue
std::vector<std::byte> DecipherCatalogue(std::span<const std::byte> file, const CatalogueKey& key);

}  // namespace meshlo
