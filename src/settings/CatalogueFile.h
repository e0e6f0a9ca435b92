#pragma once

#include "settings/MoFile.h"

namespace meshlo {

/// Stand around the catalogues that were appended to a library:
///
///   first marker
///     catalogues
///     directory: for each catalogue the place of the next entry, the place and the size of the catalogue (8 bytes
///       each), and its path from the library's folder; an entry that has 0 for the next one ends it
///     place of the directory's first entry (8 bytes)
///   second marker
///
/// Places count from the end of the first marker.
struct CatalogueMarkers {
  std::string Begin, End;
  CatalogueMarkers();
};

/// The catalogue of this path: one that was appended to the library, else a file, which is deciphered when it is a
/// ".moe" file. Nothing when there is none; raises an Exception when it cannot be read.
std::optional<TMoFile> ReadCatalogue(StringView path, StringView libraryFile);

}  // namespace meshlo
