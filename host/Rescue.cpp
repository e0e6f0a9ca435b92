#include "host/Rescue.h"

#include <semaphore.h>
#include <setjmp.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <exception>
#include <iostream>
#include <utility>

#include "bindings/BridgeObjects.h"
#include "host/EndSignals.h"
#include "host/Heap.h"
#include "platform/GuardedCall.h"
#include "runtime/MainQueue.h"
#include "window/Application.h"

namespace meshlo::host {
namespace {

using namespace std::string_literals;

// In seconds.
constexpr time_t ForLoop = 3;        // the main thread may be inside of a plug-in's own dialog
constexpr unsigned ForPlugins = 10;  // they may write files of their own at the end
constexpr unsigned ForRescue = 15;   // who ended the program may hold what saving waits for

std::atomic<Rescue*> armed = nullptr;

// What signal handlers touch.
sem_t arrived;
std::atomic<int> failure = 0;
std::atomic<bool> inLoop = false;
sigjmp_buf afterLoop;

void OnFailure(int signal) {
  if (!armed) {
    std::signal(signal, SIG_DFL);
    std::raise(signal);
    return;
  }
  LeaveHeap();
  failure = signal;
  // What was interrupted may hold locks of the graph, which let only the main thread through.
  if (MainQueue::OnMainThread() && inLoop.exchange(false)) ::siglongjmp(afterLoop, 1);
  ::sem_post(&arrived);
  while (true) ::pause();  // the thread has nothing to go on with
}

/// A call of a plug-in that never returns may hold what saving waits for. On the main thread it fails now.
void OnAlarm(int signal) {
  std::signal(signal, SIG_DFL);
  ::alarm(ForPlugins);
  std::raise(SIGABRT);
}

void OnExit() {
  static std::atomic<bool> ends = false;
  if (!armed) return;
  if (ends.exchange(true)) std::abort();  // asked for its settings, it does so again: only this call fails
  std::atexit(OnExit);
  armed.load()->End("A plug-in has ended the program, or the display is gone.");
}

}  // namespace

Rescue::Rescue() {
  for (const int signal : GuardedSignals) std::signal(signal, OnFailure);
}

void Rescue::Arm(std::function<void()> save) {
  save_ = std::move(save);
  armed = this;
  std::atexit(OnExit);
  thread_ = std::jthread([this](const std::stop_token& stop) { Watch(stop); });
  OnEndSignals([](int) { ::sem_post(&arrived); });
}

Rescue::~Rescue() {
  if (!armed.exchange(nullptr)) return;
  OnEndSignals(SIG_DFL);
  thread_.request_stop();
  ::sem_post(&arrived);
  thread_.join();
  MainQueue::Remove(this);
}

void Rescue::Run(FunctionRef<void()> loop) noexcept {
  if (sigsetjmp(afterLoop, 1) != 0) End();
  inLoop = true;
  loop();
  inLoop = false;
}

void Rescue::EndProgram() {
  {
    const std::scoped_lock hold(lock_);
    save_ = nullptr;
  }
  ::sem_post(&arrived);
}

bool Rescue::Save() {
  const std::scoped_lock hold(lock_);
  if (save_) {
    try {
      save_();
      saved_ = true;
    } catch (const std::exception& error) {
      saved_ = false;
      std::cerr << "meshlo-host: " << error.what() << std::endl;
    }
    save_ = nullptr;  // only now: a plug-in may cut it short
  }
  return saved_.value_or(true);
}

void Rescue::Watch(const std::stop_token& stop) {
  while (::sem_wait(&arrived) != 0) {
  }
  if (stop.stop_requested()) return;
  MainQueue::Queue(
      [this] {
        if (failure) End();
        Save();
        Cocoa.QNApplicationTerminate(Application->Handle());
      },
      this);
  // False when it has ended meanwhile. Once the loop has, nothing goes on after a failure.
  const auto runsFor = [&stop](time_t seconds) {
    timespec end{};
    std::timespec_get(&end, TIME_UTC);
    end.tv_sec += seconds;
    while (!stop.stop_requested() && (inLoop || !failure) &&
           (::sem_timedwait(&arrived, &end) == 0 || errno != ETIMEDOUT)) {
    }
    return !stop.stop_requested();
  };
  if (!runsFor(ForLoop)) return;
  if (inLoop) End();
  if (runsFor(ForPlugins)) End("A plug-in keeps the program from ending.");
}

void Rescue::End(std::string problem) {
  std::signal(SIGALRM, OnAlarm);
  ::alarm(ForRescue);
  if (failure) problem = "A plug-in has taken the program down: "s + ::strsignal(failure) + ".";
  const bool done = Save() && problem.empty();
  if (!problem.empty()) {
    std::cerr << "meshlo-host: " << problem << (saved_.value_or(false) ? " The project is saved." : "") << std::endl;
  }
  std::_Exit(done ? 0 : 1);
}

}  // namespace meshlo::host
