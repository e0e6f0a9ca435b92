#pragma once

#include "bindings/abi/ThreadBank.h"

namespace meshlo {

enum ThreadBankKind : std::uint32_t {
  AudioThreadBank = 0,
  DrawingThreadBank = 1,
};

/// Returns the shared bank, and creates `block` for its batches. Returns nullptr and creates no block if there is no
/// bank. A count below 1 stands for all threads of the bank. Free both with ReleaseThreadBank.
IThreadBank* AcquireThreadBank(std::uint32_t kind, ThreadBlock*& block, std::int32_t count, std::int32_t firstIndex,
                               ThreadCallback callback, void* userData);

/// Runs block.JobCount jobs, at most one per slot, and returns when all are finished. The calling thread also runs
/// jobs. A block can run one batch at a time. This function takes no lock and allocates nothing.
void ThreadBankRunAndWait(IThreadBank* bank, ThreadBlock* block);

/// Both arguments may be null. Sets both to null.
void ReleaseThreadBank(IThreadBank*& bank, ThreadBlock*& block);

}  // namespace meshlo
