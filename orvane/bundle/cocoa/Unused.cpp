#include "bundle/cocoa/Entries.h"

// Entries that the host's library also has. They are never called, but a module may refuse to load without them.

namespace meshlo {

extern "C" {

__attribute__((visibility("default"))) std::int64_t QNIsProcessAlive() { return 0; }

#define MESHLO_ENTRY(name) __attribute__((visibility("default"), alias("QNIsProcessAlive"))) std::int64_t name();
MESHLO_COCOA_UNUSED_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
}

}  // namespace meshlo
