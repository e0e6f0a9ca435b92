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

constexpr auto LongestNap = 200ms;  // of threads that look for work now and then: every 100 ms is common
constexpr auto LongestLook = 10ms;  // that finds none
constexpr auto LongestWork = 60s;
constexpr std::int64_t LeastFile = 1024;  // bytes; what wakes a thread through a pipe is less

/// Ready to run counts as running: a busy machine lets it wait.
bool Sleeps(const std::string& thread) {
  std::ifstream file("/proc/self/task/" + thread + "/stat");
  std::string status;
  std::getline(file, status);
  const std::size_t name = status.rfind(") ");  // which may hold anything
  return name == std::string::npos || status[name + 2] == 'S';
}

std::int64_t BytesReadBy(const char* who) {
  std::ifstream file(std::string("/proc/") + who + "/io");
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

/// By all threads but this one, those that have ended included.
std::int64_t PluginThreads::BytesRead() { return BytesReadBy("self") - BytesReadBy("thread-self"); }

void PluginThreads::WaitUntilIdle() {
  const auto start = std::chrono::steady_clock::now();
  for (auto lastSleep = start, lastWork = start; lastWork - start < LongestWork;) {
    std::this_thread::sleep_for(2ms);
    const auto now = std::chrono::steady_clock::now();
    const auto works = [this](const std::string& thread) { return !others_.contains(thread) && !Sleeps(thread); };
    if (std::ranges::none_of(Running(), works)) lastSleep = now;
    if (now - lastSleep > LongestLook) lastWork = now;
    if (now - lastWork > LongestNap) return;
  }
  others_ = Running();  // they may never end
  std::cerr << "A plug-in is still loading in the background. Its sound may be missing." << std::endl;
}

bool PluginThreads::HaveLoaded() {
  if (!std::ranges::includes(others_, Running())) WaitUntilIdle();
  return BytesRead() - std::exchange(bytesKnown_, BytesRead()) >= LeastFile;
}

}  // namespace meshlo::host
