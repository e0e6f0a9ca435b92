#include "bundle/cocoa/Entries.h"

// The host's library has these entries, too, and a module may insist on their presence. None is called.

namespace meshlo {

extern "C" {

__attribute__((visibility("default"))) std::int64_t QNIsProcessAlive() { return 0; }

#define MESHLO_ENTRY(name) __attribute__((visibility("default"), alias("QNIsProcessAlive"))) std::int64_t name();
MESHLO_COCOA_UNUSED_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
}

}  // namespace meshlo
