/*
 * Chooses the mutex by walking the thread's chain of nested Jobs, so an outer graph's Job still
 * counts inside an inner graph.
 */
#include "graph/GraphLock.h"

namespace meshlo {

static thread_local GraphLock::Job* currentJob = nullptr;

GraphLock::Job::Job(GraphLock& lock) : lock_(lock), outer_(currentJob) { currentJob = this; }
GraphLock::Job::~Job() { currentJob = outer_; }

AudioMutex& GraphLock::ForThisThread() {
  for (const Job* job = currentJob; job; job = job->outer_) {
    if (&job->lock_ == this) return workers_;
  }
  return block_;
}

}  // namespace meshlo
