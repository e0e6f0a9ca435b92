#pragma once

#include <atomic>
#include <functional>
#include <thread>
#include <utility>

/// Processes blocks in a separate thread as long as the object exists.
class AudioThread {
 public:
  explicit AudioThread(std::function<void()> block)
      : thread_([this, block = std::move(block)] {
          while (!stop_) {
            block();
            ++Blocks;
          }
        }) {}
  ~AudioThread() {
    stop_ = true;
    thread_.join();
  }
  /// Waits until this many new blocks have been processed from beginning to end.
  void Await(int blocks) {
    const int end = Blocks + blocks + 1;
    while (Blocks < end) std::this_thread::yield();
  }

  std::atomic<int> Blocks{0};

 private:
  std::atomic<bool> stop_{false};
  std::thread thread_;
};
