#pragma once

#include "settings/MoFile.h"

namespace meshlo {

/// The markers around the catalogues that were appended to a library:
///
///   first marker
///     catalogues
///     directory: an entry for each catalogue, then one that begins with 0
///       position of the next entry (8 bytes)
///       position of the catalogue (8 bytes)
///       size of the catalogue (8 bytes)
///       path of the catalogue, relative to the folder of the library
///     position of the first directory entry (8 bytes)
///   second marker
///
/// Positions are relative to the end of the first marker.
struct CatalogueMarkers {
  std::string Begin, End;
  CatalogueMarkers();
};

/// Returns the catalogue with this path, which is either appended to the library or a file. A ".moe" file is decrypted.
/// Returns nothing if there is no such catalogue, and throws an Exception if it cannot be read.
std::optional<TMoFile> ReadCatalogue(StringView path, StringView libraryFile);

}  // namespace meshlo
