#pragma once

#include <cstddef>
#include <memory>

namespace meshlo {

/// Scratch memory that is kept from one use to the next.
class TGrowBuffer {
 public:
  /// At least `size` bytes. Growing loses the contents; new memory is not cleared.
  void* Reserve(std::size_t size) {
    constexpr std::size_t spare = 512;
    if (size > size_) {
      Release();
      data_ = std::make_unique_for_overwrite<std::byte[]>(size + spare);
      size_ = size + spare;
    }
    return data_.get();
  }
  void Release() {
    data_.reset();
    size_ = 0;
  }
  std::size_t Size() const { return size_; }

 private:
  std::unique_ptr<std::byte[]> data_;
  std::size_t size_ = 0;
};

}  // namespace meshlo
