#pragma once

#include <type_traits>

#include "bindings/abi/CocoaBridge.h"

namespace meshlo {

/// The entries of the Cocoa bridge, all null until BindQuenloCocoa succeeded.
struct TCocoaBridge {
#define MESHLO_ENTRY(name, ...) std::add_pointer_t<__VA_ARGS__> name = nullptr;
  MESHLO_COCOA_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
};

extern TCocoaBridge Cocoa;

/// Loads the bridge and fills the table, once; the library is never unloaded. False, with a line on standard output
/// that says what is missing, when it cannot be used: the program then stays inert.
bool BindQuenloCocoa();

}  // namespace meshlo
