#pragma once

#include <atomic>
#include <functional>
#include <thread>
#include <utility>

/// A thread that processes blocks as long as it lives.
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
  /// Waits for whole blocks that start from now on.
  void Await(int blocks) {
    const int end = Blocks + blocks + 1;
    while (Blocks < end) std::this_thread::yield();
  }

  std::atomic<int> Blocks{0};

 private:
  std::atomic<bool> stop_{false};
  std::thread thread_;
};
