#pragma once

#include <type_traits>

#include "bindings/abi/CocoaBridge.h"

namespace meshlo {

/// The entries of the Cocoa bridge. All are null until BindQuenloCocoa has succeeded.
struct TCocoaBridge {
#define MESHLO_ENTRY(name, ...) std::add_pointer_t<__VA_ARGS__> name = nullptr;
  MESHLO_COCOA_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
};

extern TCocoaBridge Cocoa;

/// Loads the bridge library and binds all entries, unless that has already succeeded. The library is never unloaded. If
/// the library or an entry is missing, prints its name to standard output and returns false. The plug-in then does not
/// start.
bool BindQuenloCocoa();

}  // namespace meshlo
