#include "platform/GuardedCall.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <malloc.h>
#include <pthread.h>
#include <signal.h>
#include <sys/mman.h>
#include <time.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <new>
#include <string_view>
#include <vector>

#include "platform/FloatingPoint.h"

namespace meshlo {

namespace {

constexpr std::size_t SignalStackSize = 64 * 1024;
#ifdef __SANITIZE_THREAD__
constexpr int SaveSignalMask = 1;  // the sanitizer blocks all signals while a handler runs
#else
constexpr int SaveSignalMask = 0;
#endif

/// A crash inside the allocator leaves the heap locked, so the next allocation would deadlock. The process ends if the
/// heap is still locked after this time.
constexpr time_t HeapTimeoutSeconds = 3;
constexpr int HeapTimeoutMark = 0x48454150;  // identifies the signal that ends the process after this time

/// Stored at the start of the memory that is mapped for the thread's signal stack. It is found through a pthread key
/// instead of a thread_local variable: the signal handler may run on a thread that has never made a guarded call, and
/// must not allocate memory there.
struct ThreadState {
  GuardFrame* Innermost = nullptr;
  bool OwnsStack = false;
};

std::atomic<bool> started{false};
std::atomic<const GuardServices*> services{nullptr};  // shared by the host; nullptr if there are none
std::mutex startLock;
pthread_key_t stateKey;
std::array<struct sigaction, GuardedSignals.size()> previousActions;

void FreeThreadState(void* value) {
  auto* state = static_cast<ThreadState*>(value);
  if (state->OwnsStack) {
    stack_t off{};
    off.ss_flags = SS_DISABLE;
    sigaltstack(&off, nullptr);
  }
  munmap(state, SignalStackSize);
}

/// Maps memory instead of using the heap, because the first guarded call of a thread may be on the audio thread.
ThreadState* MakeThreadState() {
  void* memory = mmap(nullptr, SignalStackSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  auto* state = new (memory) ThreadState;
  stack_t current{};
  sigaltstack(nullptr, &current);
  if (current.ss_flags & SS_DISABLE) {
    // After a stack overflow, the thread's own stack has no room for the signal handler.
    stack_t stack{};
    stack.ss_sp = static_cast<char*>(memory) + sizeof(ThreadState);
    stack.ss_size = SignalStackSize - sizeof(ThreadState);
    state->OwnsStack = sigaltstack(&stack, nullptr) == 0;
  }
  pthread_setspecific(stateKey, state);
  return state;
}

void CallPrevious(int signal, siginfo_t* info, void* context) {
  std::size_t index = 0;
  while (GuardedSignals[index] != signal) ++index;
  const struct sigaction& action = previousActions[index];
  if (action.sa_flags & SA_SIGINFO) {
    action.sa_sigaction(signal, info, context);
  } else if (action.sa_handler == SIG_DFL || action.sa_handler == SIG_IGN) {
    // Restore the earlier action, which applies when the failed instruction is repeated after this handler returns. A
    // signal that was sent is not repeated, so send it again.
    sigaction(signal, &action, nullptr);
    if (info->si_code <= 0) raise(signal);
  } else {
    action.sa_handler(signal);
  }
}

[[noreturn]] void EndWithLockedHeap(int signal, siginfo_t* info, void* context) {
  constexpr std::string_view message =
      "The program's memory is damaged, probably by a plug-in. The program has to exit.\n";
  (void)!::write(STDERR_FILENO, message.data(), message.size());
  info->si_value.sival_int = 0;  // other libraries with this handler must not report it again
  CallPrevious(signal, info, context);
  ::signal(signal, SIG_DFL);
  raise(signal);
  _exit(128 + signal);
}

/// Returns whether code belongs to the library that contains the allocator. The library is found through mallinfo2,
/// because programs can replace malloc.
bool IsInAllocatorsLibrary(const void* code) {
  Dl_info allocator, place;
  return dladdr(reinterpret_cast<const void*>(&mallinfo2), &allocator) && dladdr(code, &place) &&
         place.dli_fbase == allocator.dli_fbase;
}

/// Ends the process if a failure has left the heap locked.
void CheckHeap(const void* failedCode) {
  sigevent alarm{};
  alarm.sigev_notify = SIGEV_SIGNAL;
  alarm.sigev_signo = SIGABRT;
  alarm.sigev_value.sival_int = HeapTimeoutMark;
  timer_t timer;
  if (timer_create(CLOCK_MONOTONIC, &alarm, &timer) != 0) return;
  const itimerspec end{.it_interval = {}, .it_value = {.tv_sec = HeapTimeoutSeconds, .tv_nsec = 0}};
  timer_settime(timer, 0, &end, nullptr);
  if (IsInAllocatorsLibrary(failedCode)) mallinfo2();  // blocks if the heap is locked
  timer_delete(timer);
}

/// Returns whether the signal was caused by the code on this thread, and not sent by another process or by kill().
bool IsCausedByThisThread(int signal, const siginfo_t& info) {
  const bool isRaised = (signal == SIGABRT || signal == SIGTRAP) && info.si_code == SI_TKILL;
  return info.si_code > 0 || (isRaised && info.si_pid == getpid());
}

void* InterruptedCode(const mcontext_t& registers) {
#ifdef __x86_64__
  return reinterpret_cast<void*>(registers.gregs[REG_RIP]);
#else
  return reinterpret_cast<void*>(registers.pc);
#endif
}

void OnSignal(int signal, siginfo_t* info, void* context) {
  if (info->si_code == SI_TIMER && info->si_value.sival_int == HeapTimeoutMark)
    EndWithLockedHeap(signal, info, context);
  auto* state = static_cast<ThreadState*>(pthread_getspecific(stateKey));
  // Catch only one failure per call. If leaving the call fails as well, catching that would repeat it forever.
  if (!IsCausedByThisThread(signal, *info) || !state || !state->Innermost || state->Innermost->Signal != 0) {
    CallPrevious(signal, info, context);
    return;
  }
  GuardFrame* frame = state->Innermost;
  frame->Signal = signal;
  frame->Address = info->si_addr;
  frame->Code = InterruptedCode(static_cast<const ucontext_t*>(context)->uc_mcontext);
  siglongjmp(frame->Return, 1);
}

String Describe(int signal, void* address) {
  const String place = u" at " + IntToHex(reinterpret_cast<std::uintptr_t>(address), 16);
  switch (signal) {
    case SIGFPE:
      return u"Division by zero" + place;
    case SIGILL:
      return u"Invalid instruction" + place;
    case SIGABRT:
      return u"Abort, for example after a failed assertion";
    case SIGTRAP:
      return u"Trap, for example after a fatal error in a library";
    default:
      return u"Access violation" + place;
  }
}

void ResetFloatingPoint() {
  ResetFPUState();
  ResetSSEState();
}

/// Makes a guarded call the innermost one of its thread while it runs.
class ActiveFrame {
 public:
  ActiveFrame(GuardFrame*& innermost, GuardFrame& frame) : innermost_(innermost) {
    frame.Outer = innermost;
    frame.Signal = 0;
    innermost = &frame;
    ResetFloatingPoint();
  }
  ~ActiveFrame() {
    innermost_ = innermost_->Outer;
    ResetFloatingPoint();
  }

 private:
  GuardFrame*& innermost_;
};

GuardFrame** OwnInnermost() {
  if (!started.load(std::memory_order_acquire) && !StartGuardedCalls()) return nullptr;
  auto* state = static_cast<ThreadState*>(pthread_getspecific(stateKey));
  if (!state) state = MakeThreadState();
  return state ? &state->Innermost : nullptr;
}

}  // namespace

bool StartGuardedCalls() {
  const std::scoped_lock lock(startLock);
  if (started.load(std::memory_order_relaxed)) return true;
  if (pthread_key_create(&stateKey, FreeThreadState) != 0) return false;
  struct sigaction action {};
  action.sa_sigaction = OnSignal;
  // SA_NODEFER, because the handler is left by a jump, after which the signal would stay blocked.
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
  sigemptyset(&action.sa_mask);
  for (std::size_t i = 0; i < GuardedSignals.size(); ++i) sigaction(GuardedSignals[i], &action, &previousActions[i]);
  started.store(true, std::memory_order_release);
  return true;
}

void EndGuardedCalls() {
  const std::scoped_lock lock(startLock);
  if (!started.load(std::memory_order_relaxed)) return;
  for (std::size_t i = 0; i < GuardedSignals.size(); ++i) {
    // Keep handlers that were installed after ours.
    struct sigaction current {};
    sigaction(GuardedSignals[i], nullptr, &current);
    if (current.sa_sigaction == OnSignal) sigaction(GuardedSignals[i], &previousActions[i], nullptr);
  }
  // Other threads keep their signal stacks, because they may be using them. They only cost memory.
  if (void* state = pthread_getspecific(stateKey)) FreeThreadState(state);
  pthread_key_delete(stateKey);
  started.store(false, std::memory_order_release);
}

const GuardServices* OwnGuardServices() {
  static constexpr GuardServices own{OwnInnermost};
  const GuardServices* outer = services.load(std::memory_order_acquire);
  return outer ? outer : &own;
}

SavedSignalHandlers::SavedSignalHandlers() {
  GuardedCall([] {});  // the first guarded call installs the handlers
  for (std::size_t i = 0; i < GuardedSignals.size(); ++i) sigaction(GuardedSignals[i], nullptr, &handlers_[i]);
}
SavedSignalHandlers::~SavedSignalHandlers() {
  for (std::size_t i = 0; i < GuardedSignals.size(); ++i) sigaction(GuardedSignals[i], &handlers_[i], nullptr);
}

HostGuard::HostGuard(const GuardServices* services) : services_(services) { Register(true); }
HostGuard::~HostGuard() { Register(false); }

void HostGuard::Register(bool adding) {
  static std::mutex lock;
  static auto& hosts = *new std::vector<const GuardServices*>;  // an entry for each plug-in
  if (!services_) return;
  const std::scoped_lock locked(lock);
  if (adding) {
    hosts.push_back(services_);
  } else {
    hosts.erase(std::ranges::find(hosts, services_));
  }
  services.store(hosts.empty() ? nullptr : hosts.back(), std::memory_order_release);
}

void KeepUntilExit(const void* object) {
  if (!object) return;
  static std::mutex lock;
  static auto& objects = *new std::vector<const void*>;
  const std::scoped_lock locked(lock);
  objects.push_back(object);
  Dl_info library;
  if (objects.size() == 1 && ::dladdr(reinterpret_cast<const void*>(&KeepUntilExit), &library)) {
    ::dlopen(library.dli_fname, RTLD_NOW | RTLD_NOLOAD | RTLD_NODELETE);
  }
}

void detail::RunGuarded(void (*call)(void*), void* data) {
  const GuardServices* outer = services.load(std::memory_order_acquire);
  GuardFrame** innermost = outer ? outer->Innermost() : OwnInnermost();
  if (!innermost) throw EOutOfResources("Foreign code cannot be guarded.");

  GuardFrame frame;
  const ActiveFrame active(*innermost, frame);
  if (sigsetjmp(frame.Return, SaveSignalMask) != 0) {
    CheckHeap(frame.Code);
    throw EForeignCode(Describe(frame.Signal, frame.Address));
  }
  try {
    call(data);
  } catch (const abi::__forced_unwind&) {
    throw;  // the thread exits
  } catch (const std::exception& error) {
    // Copy the message, because the class of the exception may belong to a library that is about to be unloaded.
    throw EForeignCode(std::string_view(error.what()));
  } catch (...) {
    throw EForeignCode("Unknown exception");
  }
}

}  // namespace meshlo
