#pragma once

#include <setjmp.h>

namespace meshlo {

/// A running guarded call. If the code inside fails, execution continues at Return. Lives on the stack.
struct GuardFrame {
  sigjmp_buf Return;
  GuardFrame* Outer;
  volatile int Signal;
  void* volatile Address;
  void* volatile Code;  // the instruction that failed
};

/// The guard of a library, which it shares with the plug-ins that it hosts if they guard calls as well. A single signal
/// handler then knows all guarded calls of a thread, and a signal goes to the innermost one, in whatever order the
/// libraries were loaded and unloaded.
struct GuardServices {
  /// Returns where the calling thread keeps the pointer to its innermost frame, or nullptr if there is no memory for
  /// it.
  GuardFrame** (*Innermost)();
};

}  // namespace meshlo
