#pragma once

#include <span>

#include "runtime/Units.h"

namespace meshlo {

/// All units of the library that need a start or an end, in the order of their start.
std::span<const Unit> LibraryUnits();

}  // namespace meshlo
