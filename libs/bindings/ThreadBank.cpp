#include "bindings/ThreadBank.h"

#include <new>
#include <utility>

#include "bindings/FontCacheLibrary.h"
#include "platform/SyncEvent.h"

namespace meshlo {
namespace {

ThreadBlock* BuildThreadSlots(std::int32_t count, std::int32_t firstIndex, ThreadCallback callback, void* userData) {
  void* memory = ::operator new(sizeof(ThreadBlock) + sizeof(ThreadSlot) * static_cast<std::size_t>(count));
  auto* block = new (memory) ThreadBlock{count, 2, callback, userData, nullptr, 0, {}};
  for (std::int32_t i = 0; i < count; ++i) new (block->Slots() + i) ThreadSlot{0, firstIndex + i, block, 0};
  block->Event = new TEvent(false, false);
  return block;
}

}  // namespace

IThreadBank* AcquireThreadBank(std::uint32_t kind, ThreadBlock*& block, std::int32_t count, std::int32_t firstIndex,
                               ThreadCallback callback, void* userData) {
  const auto acquire = FontCacheEntry<AcquireSharedThreadBankFunction>("AcquireSharedThreadBank");
  IThreadBank* bank = acquire ? acquire(kind, &block, count, firstIndex, callback, userData) : nullptr;
  if (!bank) return nullptr;
  if (count < 1) count = bank->ThreadCount();
  try {
    block = BuildThreadSlots(count, firstIndex, callback, userData);
  } catch (...) {
    bank->Release();
    throw;
  }
  return bank;
}

void ThreadBankRunAndWait(IThreadBank* bank, ThreadBlock* block) {
  bank->Start(block);
  bank->Wait(block);
}

void ReleaseThreadBank(IThreadBank*& bank, ThreadBlock*& block) {
  if (ThreadBlock* old = std::exchange(block, nullptr)) {
    delete static_cast<TEvent*>(old->Event);
    ::operator delete(old);
  }
  if (IThreadBank* old = std::exchange(bank, nullptr)) old->Release();
}

}  // namespace meshlo
