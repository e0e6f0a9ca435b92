#pragma once

#include <cstddef>
#include <cstdint>

// The bank of worker threads that all plug-ins of a process share. It is part of the host's font-cache library.

namespace meshlo {

struct ThreadBlock;

/// One job of a batch. `Index` counts from the first index given when the bank was acquired.
struct ThreadSlot {
  std::uint64_t Reserved0;
  std::int64_t Index;
  ThreadBlock* Block;
  std::uint64_t Reserved1;
};

/// Runs on several workers at the same time, each with a slot of its own.
using ThreadCallback = void (*)(void* userData, ThreadSlot* slot);

/// A batch of jobs, followed in memory by the slots. It belongs to the client.
struct ThreadBlock {
  std::int32_t JobCount;  // may be lowered before each batch
  std::int32_t Version;   // always 2
  ThreadCallback Callback;
  void* UserData;
  void* Event;          // for the client's own use
  std::uint64_t Batch;  // set by the bank while a batch runs
  std::uint8_t Reserved[24];

  ThreadSlot* Slots() { return reinterpret_cast<ThreadSlot*>(this + 1); }
};

static_assert(sizeof(ThreadSlot) == 32 && offsetof(ThreadSlot, Index) == 8 && offsetof(ThreadSlot, Block) == 16);
static_assert(sizeof(ThreadBlock) == 64 && offsetof(ThreadBlock, Callback) == 8 && offsetof(ThreadBlock, Event) == 24);

class IThreadBank {
 public:
  virtual void Release() = 0;
  virtual std::int32_t ThreadCount() = 0;
  virtual void Start(ThreadBlock* block) = 0;
  virtual void Wait(ThreadBlock* block) = 0;
};

/// The library's entry "AcquireSharedThreadBank". `*block` may be null, because the client can create the block later.
using AcquireSharedThreadBankFunction = IThreadBank*(std::uint32_t flag, ThreadBlock** block, std::int32_t count,
                                                     std::int32_t firstIndex, ThreadCallback callback, void* userData);

}  // namespace meshlo
