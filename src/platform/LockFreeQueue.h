#pragma once

#include <atomic>
#include <climits>
#include <cstdint>
#include <mutex>
#include <utility>

#include "platform/AudioMutex.h"

namespace meshlo {

/// Hands values from one writer thread to one reader thread without a lock. A ring of nodes; a writer that finds it
/// full adds a node, so steady traffic allocates nothing.
template <class T>
class TLFFIFO {
 public:
  explicit TLFFIFO(int initialNodes, int maxNodes = INT_MAX) : maxNodes_(maxNodes) {
    Node* first = new Node;
    first->Next = first;
    readPos_ = first;
    writePos_ = first;
    for (int i = 1; i < initialNodes; ++i) Grow(first);
  }
  ~TLFFIFO() {
    Node* const first = writePos_;
    for (Node* node = first->Next; node != first;) delete std::exchange(node, node->Next);
    delete first;
  }
  TLFFIFO(const TLFFIFO&) = delete;
  TLFFIFO& operator=(const TLFFIFO&) = delete;

  /// The writer. False when the ring is full and may not grow.
  bool Post(T value) {
    Node* const last = writePos_.load(std::memory_order_relaxed);
    // The node that the reader took last may still be in its hands.
    if (last->Next == readPos_.load(std::memory_order_acquire) && !Grow(last)) return false;
    last->Next->Value = std::move(value);
    writePos_.store(last->Next, std::memory_order_release);
    return true;
  }

  /// The reader. Hands over what was there when the call began; true when that was anything.
  template <class Handle>
  bool Drain(Handle handle) {
    // Kept in the queue, so that a drain from inside a handler ends the outer one, too.
    readLimit_ = writePos_.load(std::memory_order_acquire);
    bool any = false;
    for (Node* node; (node = readPos_.load(std::memory_order_relaxed)) != readLimit_; any = true) {
      // From here on the old node is the writer's, its link included.
      node = node->Next;
      readPos_.store(node, std::memory_order_release);
      handle(node->Value);
    }
    return any;
  }

  /// The writer. True when a value for which `test` answers true still waits.
  template <class Test>
  bool Pending(Test test) const {
    const Node* const last = writePos_.load(std::memory_order_relaxed);
    for (const Node* node = readPos_.load(std::memory_order_acquire); node != last;) {
      node = node->Next;
      if (test(node->Value)) return true;
    }
    return false;
  }

  /// The writer. Nodes beyond the first.
  int NodeCount() const { return nodeCount_; }

 private:
  struct Node {
    Node* Next = nullptr;
    T Value{};
  };

  /// Behind the last node filled, where the reader does not come before it is filled, too.
  bool Grow(Node* after) {
    if (nodeCount_ >= maxNodes_) return false;
    after->Next = new Node{after->Next, {}};
    ++nodeCount_;
    return true;
  }

  std::atomic<Node*> readPos_;   // the last node that the reader took
  std::atomic<Node*> writePos_;  // the last node that was filled
  Node* readLimit_ = nullptr;    // the reader's own
  int nodeCount_ = 0;
  const int maxNodes_;
};

/// The same for several writers. The reader takes no lock.
template <class T>
class TLFFIFO_MW : public TLFFIFO<T> {
 public:
  using TLFFIFO<T>::TLFFIFO;

  bool Post(T value) {
    const std::scoped_lock lock(writers_);
    return TLFFIFO<T>::Post(std::move(value));
  }

 protected:
  AudioMutex writers_;
};

struct TLFFIFOMsg {
  std::int64_t Id = 0;
  std::int64_t Param = 0;
  std::int64_t Extra = 0;
};

/// Messages of which each waits once only.
class TLFMsgHandler_MW : public TLFFIFO_MW<TLFFIFOMsg> {
 public:
  using TLFFIFO_MW::TLFFIFO_MW;

  /// Any thread. False when the same pair still waits.
  bool PostUnique(std::int64_t id, std::int64_t param) {
    const std::scoped_lock lock(writers_);
    const auto same = [=](const TLFFIFOMsg& message) { return message.Id == id && message.Param == param; };
    return !Pending(same) && TLFFIFO::Post({id, param, 0});
  }
};

}  // namespace meshlo
