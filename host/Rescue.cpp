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

constexpr time_t Patience = 3;    // seconds for the main thread, which may be inside of a plug-in's own dialog
constexpr unsigned Longest = 30;  // seconds: who ended the program may hold what saving waits for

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

void OnExit() {
  if (armed) armed.load()->End("A plug-in has ended the program, or the display is gone.");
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

void Rescue::Disarm() {
  if (!armed.exchange(nullptr)) return;
  OnEndSignals(SIG_DFL);
  thread_.request_stop();
  ::sem_post(&arrived);
  thread_.join();
  MainQueue::Remove(this);
  save_ = nullptr;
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
  try {
    if (const auto save = std::exchange(save_, nullptr)) save();
  } catch (const std::exception& error) {
    failed_ = true;
    std::cerr << "meshlo-host: " << error.what() << std::endl;
  }
  return !failed_;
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
  timespec end{};
  std::timespec_get(&end, TIME_UTC);
  end.tv_sec += Patience;
  while (!stop.stop_requested() && (::sem_timedwait(&arrived, &end) == 0 || errno != ETIMEDOUT)) {
  }
  if (!stop.stop_requested()) End();
}

void Rescue::End(std::string problem) {
  ::alarm(Longest);
  if (failure) problem = "A plug-in has taken the program down: "s + ::strsignal(failure) + ".";
  const bool saved = Save();
  if (!problem.empty()) {
    std::cerr << "meshlo-host: " << problem << (saved ? " All work is saved." : "") << std::endl;
  }
  std::_Exit(saved && problem.empty() ? 0 : 1);
}

}  // namespace meshlo::host
