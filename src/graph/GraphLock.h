#pragma once

#include "platform/AudioMutex.h"

namespace meshlo {

/// The lock that a block holds from start to end, and that every change of the graph's structure takes. Re-entrant.
///
/// The audio thread waits for its workers, so a module on a worker that locks the graph must not wait for the audio
/// thread. A thread that runs modules for a block therefore counts as a holder while its Job lives: it takes an inner
/// lock that only the threads of this block share.
class GraphLock {
 public:
  GraphLock() = default;
  GraphLock(const GraphLock&) = delete;
  GraphLock& operator=(const GraphLock&) = delete;

  void lock() { ForThisThread().lock(); }
  void unlock() { ForThisThread().unlock(); }
  bool try_lock() { return ForThisThread().try_lock(); }

  class Job {
   public:
    explicit Job(GraphLock& lock);
    ~Job();
    Job(const Job&) = delete;
    Job& operator=(const Job&) = delete;

   private:
    friend class GraphLock;
    GraphLock& lock_;
    Job* const outer_;  // a module can hold a graph of its own
  };

 private:
  AudioMutex& ForThisThread();

  AudioMutex block_;
  AudioMutex workers_;
};

}  // namespace meshlo
