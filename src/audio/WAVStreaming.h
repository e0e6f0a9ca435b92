#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

namespace meshlo {

class TMappedFile;
class TWAVStreamingThread;

/// Has a part of a file read into memory before it is played. One thread in the background serves them all.
class TWAVStreaming {
 public:
  /// `ahead`: how many bytes beyond the position.
  TWAVStreaming(std::shared_ptr<const TMappedFile> file, std::int64_t ahead);
  ~TWAVStreaming();
  TWAVStreaming(const TWAVStreaming&) = delete;
  TWAVStreaming& operator=(const TWAVStreaming&) = delete;

  /// The byte of the file that is played now. Audio thread.
  void SetPosition(std::int64_t position);

 private:
  friend TWAVStreamingThread;
  bool FetchNext();

  const std::shared_ptr<const TMappedFile> file_;
  const std::int64_t ahead_;
  std::atomic<std::int64_t> position_{-1};
  std::int64_t fetchedFrom_ = 0, fetchedTo_ = 0;  // of the thread
  const std::shared_ptr<TWAVStreamingThread> thread_;
};

}  // namespace meshlo
