#pragma once

#include <atomic>
#include <climits>
#include <cstdint>
#include <mutex>
#include <utility>

#include "platform/AudioMutex.h"

namespace meshlo {

/// Passes values from one writer thread to one reader thread without a lock. The nodes form a ring. The writer only
/// allocates a node when the ring is full, which is rare.
template <class T>
class TLockFreeQueue {
 public:
  explicit TLockFreeQueue(int initialNodes, int maxNodes = INT_MAX) : maxNodes_(maxNodes) {
    Node* first = new Node;
    first->Next = first;
    readPos_ = first;
    writePos_ = first;
    for (int i = 1; i < initialNodes; ++i) Grow(first);
  }
  ~TLockFreeQueue() {
    Node* const first = writePos_;
    for (Node* node = first->Next; node != first;) delete std::exchange(node, node->Next);
    delete first;
  }
  TLockFreeQueue(const TLockFreeQueue&) = delete;
  TLockFreeQueue& operator=(const TLockFreeQueue&) = delete;

  /// Adds a value. Returns false if the ring is full and has no room for another node. Writer thread only.
  bool Post(T value) {
    Node* const last = writePos_.load(std::memory_order_relaxed);
    // The reader may still be using the last node that it took, so that node cannot be filled yet.
    if (last->Next == readPos_.load(std::memory_order_acquire) && !Grow(last)) return false;
    last->Next->Value = std::move(value);
    writePos_.store(last->Next, std::memory_order_release);
    return true;
  }

  /// Calls `handle` for all values that were in the queue when the call began. Returns whether there were any. Reader
  /// thread only.
  template <class Handle>
  bool Drain(Handle handle) {
    // The limit is a member because `handle` can call Drain itself. That call moves both the limit and readPos_, so the
    // outer loop ends as well.
    readLimit_ = writePos_.load(std::memory_order_acquire);
    bool any = false;
    for (Node* node; (node = readPos_.load(std::memory_order_relaxed)) != readLimit_; any = true) {
      // Read the link first: as soon as readPos_ has moved on, the writer may change the old node.
      node = node->Next;
      readPos_.store(node, std::memory_order_release);
      handle(node->Value);
    }
    return any;
  }

  /// Returns whether the queue contains a value for which `test` returns true. Writer thread only.
  template <class Test>
  bool Pending(Test test) const {
    const Node* const last = writePos_.load(std::memory_order_relaxed);
    for (const Node* node = readPos_.load(std::memory_order_acquire); node != last;) {
      node = node->Next;
      if (test(node->Value)) return true;
    }
    return false;
  }

  /// Returns the number of nodes beyond the first. Writer thread only.
  int NodeCount() const { return nodeCount_; }

 private:
  struct Node {
    Node* Next = nullptr;
    T Value{};
  };

  /// Adds a node after the last one that was filled. The reader does not go there before the new node is filled.
  bool Grow(Node* after) {
    if (nodeCount_ >= maxNodes_) return false;
    after->Next = new Node{after->Next, {}};
    ++nodeCount_;
    return true;
  }

  std::atomic<Node*> readPos_;   // the last node that the reader took
  std::atomic<Node*> writePos_;  // the last node that was filled
  Node* readLimit_ = nullptr;    // used by the reader only
  int nodeCount_ = 0;
  const int maxNodes_;
};

/// A TLockFreeQueue for several writer threads, which share a lock. The reader takes no lock.
template <class T>
class TMultiWriterQueue : public TLockFreeQueue<T> {
 public:
  using TLockFreeQueue<T>::TLockFreeQueue;

  bool Post(T value) {
    const std::scoped_lock lock(writers_);
    return TLockFreeQueue<T>::Post(std::move(value));
  }

 protected:
  AudioMutex writers_;
};

struct TQueuedMessage {
  std::int64_t Id = 0;
  std::int64_t Param = 0;
  std::int64_t Extra = 0;
};

/// A queue that contains each message only once.
class TMessageQueue : public TMultiWriterQueue<TQueuedMessage> {
 public:
  using TMultiWriterQueue::TMultiWriterQueue;

  /// Adds a message unless the queue already contains one with the same ID and parameter. Returns whether it was added.
  /// May be called on any thread.
  bool PostUnique(std::int64_t id, std::int64_t param) {
    const std::scoped_lock lock(writers_);
    const auto same = [=](const TQueuedMessage& message) { return message.Id == id && message.Param == param; };
    return !Pending(same) && TLockFreeQueue::Post({id, param, 0});
  }
};

}  // namespace meshlo
