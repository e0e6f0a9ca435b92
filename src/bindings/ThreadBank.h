#pragma once

#include "bindings/abi/ThreadBank.h"

namespace meshlo {

enum ThreadBankKind : std::uint32_t {
  AudioThreadBank = 0,
  DrawingThreadBank = 1,
};

/// Returns the shared bank and builds the block of its batches, nullptr and no block when there is none. A count below
/// 1 takes all of the bank's threads. Free both with ReleaseThreadBank.
IThreadBank* AcquireThreadBank(std::uint32_t kind, ThreadBlock*& block, std::int32_t count, std::int32_t firstIndex,
                               ThreadCallback callback, void* userData);

/// Runs block.JobCount jobs, at most one per slot, and returns when all have returned. The calling thread takes part.
/// One batch at a time per block; no lock is taken and nothing is allocated.
void ThreadBankRunAndWait(IThreadBank* bank, ThreadBlock* block);

/// Both may be null, and are afterwards.
void ReleaseThreadBank(IThreadBank*& bank, ThreadBlock*& block);

}  // namespace meshlo
