#pragma once

#include "platform/AudioMutex.h"

namespace meshlo {

/// Protects the structure of the graph. The audio thread holds this recursive lock while it processes a block.
///
/// The audio thread also waits for its workers, so a module on a worker would deadlock if it locked the graph and had
/// to wait for the audio thread. Each thread that runs modules for a block therefore creates a Job. While the Job
/// exists, the thread takes a second lock instead, which only the threads of this block use.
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
    Job* const outer_;  // a module can contain a graph of its own
  };

 private:
  AudioMutex& ForThisThread();

  AudioMutex block_;
  AudioMutex workers_;
};

}  // namespace meshlo
