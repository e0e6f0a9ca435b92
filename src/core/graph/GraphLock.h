#pragma once

#include <mutex>

namespace meshlo {

/// The lock that a block holds from start to end, and every change of the graph's structure. Re-entrant.
///
/// A worker that runs a module for the block counts as a holder: for as long as its Job lives it takes an inner lock,
/// which only the threads of this block share, instead of waiting for the audio thread, which waits for the worker.
class GraphLock {
 public:
  void lock();
  void unlock();

  class Job {
   public:
    explicit Job(GraphLock& lock);
    ~Job();
    Job(const Job&) = delete;
    Job& operator=(const Job&) = delete;

   private:
    const GraphLock* outer_;
  };

 private:
  std::recursive_mutex block_;
  std::recursive_mutex workers_;
};

}  // namespace meshlo
