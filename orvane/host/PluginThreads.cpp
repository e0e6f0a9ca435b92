#include "host/PluginThreads.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <thread>
#include <utility>

namespace meshlo::host {
namespace {

using namespace std::chrono_literals;

constexpr auto MaxPause = 200ms;  // many threads wake up every 100 ms to look for work
constexpr auto MaxPoll = 10ms;    // a thread that runs longer than this has found work
constexpr auto MaxWait = 60s;
constexpr std::int64_t MinFileSize = 1024;  // bytes; waking a thread through a pipe reads less

/// Returns whether the thread sleeps. A thread that waits for a disk or a free processor does not count as sleeping.
bool Sleeps(const std::string& thread) {
  std::ifstream file("/proc/self/task/" + thread + "/stat");
  std::string status;
  std::getline(file, status);
  const std::size_t name = status.rfind(") ");  // the name may contain any characters
  return name == std::string::npos || status[name + 2] == 'S';
}

/// Returns whether the thread waits for a disk whose driver is a program (FUSE). Such a thread also counts as sleeping.
bool WaitsForFuse(const std::string& thread) {
  std::ifstream file("/proc/self/task/" + thread + "/wchan");
  std::string kernelFunction;
  file >> kernelFunction;
  return kernelFunction == "request_wait_answer";
}

/// Returns how long the thread has run. The time in which it waited for a free processor does not count.
std::chrono::nanoseconds RunTimeOf(const std::string& thread) {
  std::ifstream file("/proc/self/task/" + thread + "/schedstat");
  std::int64_t time = 0;
  file >> time;
  return std::chrono::nanoseconds(time);
}

std::int64_t BytesReadBy(const char* task) {
  std::ifstream file(std::string("/proc/") + task + "/io");
  std::string label;
  std::int64_t bytes = 0;
  file >> label >> bytes;
  return bytes;
}

}  // namespace

std::set<std::string> PluginThreads::Running() {
  std::set<std::string> threads;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/task")) {
    threads.insert(entry.path().filename());
  }
  return threads;
}

/// Returns the bytes that all threads except this one have read, including threads that have ended.
std::int64_t PluginThreads::BytesRead() { return BytesReadBy("self") - BytesReadBy("thread-self"); }

void PluginThreads::WaitUntilIdle() {
  using Clock = std::chrono::steady_clock;
  struct Sleep {
    Clock::time_point Time;
    std::chrono::nanoseconds RunTime{};  // how long the thread had run by then
  };
  std::map<std::string, Sleep> lastSleeps;  // by thread
  const auto start = Clock::now();
  auto lastWork = start;
  for (auto now = start; now - start < MaxWait;) {
    std::this_thread::sleep_for(2ms);
    now = Clock::now();
    auto earliestSleep = now;
    for (const std::string& thread : Running()) {
      if (knownThreads_.contains(thread)) continue;
      Sleep& last = lastSleeps[thread];
      const auto runTime = RunTimeOf(thread);
      if (Sleeps(thread)) last = {now, runTime};
      if (runTime - last.RunTime > MaxPoll || WaitsForFuse(thread)) lastWork = now;
      earliestSleep = std::min(earliestSleep, last.Time);
    }
    // A thread that is still awake after the pause may have found work, but no free processor. The threads need not
    // sleep at the same time: if there are many, one of them is always awake.
    if (earliestSleep - lastWork > MaxPause) return;
  }
  knownThreads_ = Running();  // ignored from now on, because they may never end
  std::cerr << "A plug-in is still loading in the background. Its sound may be missing." << std::endl;
}

bool PluginThreads::WaitForLoading() {
  if (!std::ranges::includes(knownThreads_, Running())) WaitUntilIdle();
  return BytesRead() - std::exchange(lastBytesRead_, BytesRead()) >= MinFileSize;
}

}  // namespace meshlo::host
