#include "host/PluginThreads.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <thread>
#include <utility>

namespace meshlo::host {
namespace {

using namespace std::chrono_literals;

constexpr auto MaxPause = 200ms;  // many threads wake up every 100 ms to look for work
constexpr auto MaxPoll = 10ms;    // a thread that runs longer than this has found work
constexpr auto MaxWait = 60s;
constexpr std::int64_t MinFileSize = 1024;  // bytes; waking a thread through a pipe reads less

/// Returns whether the thread sleeps. A thread that waits for a free processor does not count as sleeping.
bool Sleeps(const std::string& thread) {
  std::ifstream file("/proc/self/task/" + thread + "/stat");
  std::string status;
  std::getline(file, status);
  const std::size_t name = status.rfind(") ");  // the name may contain any characters
  return name == std::string::npos || status[name + 2] == 'S';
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
  const auto start = std::chrono::steady_clock::now();
  for (auto lastSleep = start, lastWork = start; lastWork - start < MaxWait;) {
    std::this_thread::sleep_for(2ms);
    const auto now = std::chrono::steady_clock::now();
    const auto works = [this](const std::string& thread) { return !knownThreads_.contains(thread) && !Sleeps(thread); };
    if (std::ranges::none_of(Running(), works)) lastSleep = now;
    if (now - lastSleep > MaxPoll) lastWork = now;
    if (now - lastWork > MaxPause) return;
  }
  knownThreads_ = Running();  // ignored from now on, because they may never end
  std::cerr << "A plug-in is still loading in the background. Its sound may be missing." << std::endl;
}

bool PluginThreads::HaveLoaded() {
  if (!std::ranges::includes(knownThreads_, Running())) WaitUntilIdle();
  return BytesRead() - std::exchange(lastBytesRead_, BytesRead()) >= MinFileSize;
}

}  // namespace meshlo::host
