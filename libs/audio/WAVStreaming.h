#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

namespace meshlo {

class TMappedFile;
class TWAVStreamingThread;

/// Reads a mapped file ahead of the position that is playing. One background thread serves all objects.
class TWAVStreaming {
 public:
  /// `ahead`: how many bytes to read beyond the position.
  TWAVStreaming(std::shared_ptr<const TMappedFile> file, std::int64_t ahead);
  ~TWAVStreaming();
  TWAVStreaming(const TWAVStreaming&) = delete;
  TWAVStreaming& operator=(const TWAVStreaming&) = delete;

  /// Sets the byte of the file that is playing now. Audio thread.
  void SetPosition(std::int64_t position);

 private:
  friend TWAVStreamingThread;
  bool FetchNext();

  const std::shared_ptr<const TMappedFile> file_;
  const std::int64_t ahead_;
  std::atomic<std::int64_t> position_{-1};
  std::int64_t fetchedFrom_ = 0, fetchedTo_ = 0;  // used by the background thread only
  const std::shared_ptr<TWAVStreamingThread> thread_;
};

}  // namespace meshlo
