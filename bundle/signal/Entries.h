#pragma once

#include "bindings/abi/SignalTypes.h"
#include "bundle/Export.h"
#include "platform/Vectorized.h"

namespace meshlo {

#define ENTRY(Result, Name, Arguments) MESHLO_EXPORT Result Name Arguments;
#include "bindings/abi/SignalEntries.inc"

/// Calls op(index) for each element. Buffers are either the same or apart.
template <class Op>
MESHLO_INLINE IppStatus Each(int count, Op op) {
#pragma GCC ivdep
  for (int i = 0; i < count; ++i) op(i);
  return count >= 0 ? ippStsNoErr : ippStsSizeErr;
}

}  // namespace meshlo
