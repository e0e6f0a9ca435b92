#pragma once

#include <setjmp.h>

namespace meshlo {

/// One running guarded call: where a failure inside it is to continue. Lives on the stack.
struct GuardFrame {
  sigjmp_buf Return;
  GuardFrame* Outer;
  volatile int Signal;
  void* volatile Address;
  void* volatile Code;  // the instruction that failed
};

/// The guard of a library, for plug-ins that it hosts and that guard calls themselves. One handler then knows all
/// frames of a thread, and the innermost one takes the signal, whatever the order in which libraries came and went.
struct GuardServices {
  /// The calling thread's place for its innermost frame; nullptr when there is no memory for it.
  GuardFrame** (*Innermost)();
};

}  // namespace meshlo
