/*
 * Maps a whole file read-only and gives the system read-ahead hints for parts of it. An empty span
 * stands for an empty file.
 */
#include "platform/MappedFile.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>

#include "runtime/Exceptions.h"

namespace meshlo {

TMappedFile::TMappedFile(int file) {
  struct stat info {};
  if (::fstat(file, &info) != 0) throw EReadError("The file cannot be read");
  // mmap rejects a length of zero. The span stays empty, so the destructor has nothing to unmap.
  if (info.st_size == 0) return;
  const auto size = static_cast<std::size_t>(info.st_size);
  void* memory = ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
  if (memory == MAP_FAILED) throw EReadError("The file cannot be mapped");
  bytes_ = {static_cast<const std::byte*>(memory), size};
}

TMappedFile::~TMappedFile() {
  if (!bytes_.empty()) ::munmap(const_cast<std::byte*>(bytes_.data()), bytes_.size());
}

void TMappedFile::Prefetch(std::int64_t offset, std::int64_t count) const {
#ifdef __x86_64__
  constexpr std::int64_t pageSize = 4096;
#else
  constexpr std::int64_t pageSize = 65536;  // the largest page size on ARM, and a multiple of the others
#endif
  // The end is computed before the offset is limited, so offset -100 with count 300 ends at 200.
  const std::int64_t end = std::min(offset + count, static_cast<std::int64_t>(bytes_.size()));
  // madvise needs a page boundary: with 4096-byte pages, offset 5000 becomes 4096.
  offset = std::max<std::int64_t>(offset, 0) / pageSize * pageSize;
  if (offset >= end) return;
  ::madvise(const_cast<std::byte*>(bytes_.data()) + offset, static_cast<std::size_t>(end - offset), MADV_WILLNEED);
}

}  // namespace meshlo
