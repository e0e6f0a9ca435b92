#pragma once

#include "bindings/abi/SignalTypes.h"
#include "bundle/Export.h"
#include "platform/Vectorized.h"

namespace meshlo {

#define ENTRY(Result, Name, Arguments) MESHLO_EXPORT Result Name Arguments;
#include "bindings/abi/SignalEntries.inc"

/// Calls op(index) for each element. The loop is vectorized, so the buffers that op uses must be identical or must not
/// overlap.
template <class Op>
MESHLO_INLINE IppStatus Each(int count, Op op) {
#pragma GCC ivdep
  for (int i = 0; i < count; ++i) op(i);
  return count >= 0 ? ippStsNoErr : ippStsSizeErr;
}

}  // namespace meshlo
