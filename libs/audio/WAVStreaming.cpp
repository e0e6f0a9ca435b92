/*
 * Reads mapped WAV data ahead of playback. SetPosition stores the playing position and raises a
 * counter, without taking a lock; one shared background thread then asks each registered object
 * for one step per round, until a round fetches nothing, and sleeps until the counter changes.
 * Objects register in their constructor and unregister in their destructor.
 */
#include "audio/WAVStreaming.h"

#include <algorithm>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/MappedFile.h"

namespace meshlo {

/// The background thread. It runs as long as there is a TWAVStreaming.
class TWAVStreamingThread {
 public:
  static std::shared_ptr<TWAVStreamingThread> Get() {
    static std::mutex lock;
    // Weak, so that the thread ends with the last object that uses it and a later object starts a
    // new one.
    static std::weak_ptr<TWAVStreamingThread> current;
    const std::scoped_lock locked(lock);
    std::shared_ptr<TWAVStreamingThread> thread = current.lock();
    if (!thread) current = thread = std::make_shared<TWAVStreamingThread>();
    return thread;
  }

  TWAVStreamingThread() : thread_([this] { Run(); }) {}
  ~TWAVStreamingThread() {
    stopping_ = true;
    Wake();
    thread_.join();
  }

  void Add(TWAVStreaming* request) {
    const std::scoped_lock locked(lock_);
    requests_.push_back(request);
  }
  void Remove(TWAVStreaming* request) {
    // Waits for a running round, so the object is not in use once this returns.
    const std::scoped_lock locked(lock_);
    std::erase(requests_, request);
  }
  /// Does not lock.
  void Wake() {
    signals_.fetch_add(1);
    signals_.notify_one();
  }

 private:
  void Run() {
    while (!stopping_) {
      // Read before the round, so that a Wake during it makes the wait below return at once.
      const unsigned seen = signals_;
      bool fetched = false;
      {
        const std::scoped_lock locked(lock_);
        for (TWAVStreaming* request : requests_) fetched |= request->FetchNext();
      }
      if (!fetched) signals_.wait(seen);
    }
  }

  std::mutex lock_;  // never taken by the audio thread
  std::vector<TWAVStreaming*> requests_;
  std::atomic<unsigned> signals_{0};
  std::atomic<bool> stopping_{false};
  // Declared last, because Run uses the other members as soon as the thread starts.
  std::thread thread_;
};

TWAVStreaming::TWAVStreaming(std::shared_ptr<const TMappedFile> file, std::int64_t ahead)
    : file_(std::move(file)), ahead_(ahead), thread_(TWAVStreamingThread::Get()) {
  thread_->Add(this);
}

TWAVStreaming::~TWAVStreaming() { thread_->Remove(this); }

void TWAVStreaming::SetPosition(std::int64_t position) {
  position_ = position;
  thread_->Wake();
}

/// Reads one step ahead. Returns false if everything that is needed has been read.
bool TWAVStreaming::FetchNext() {
  constexpr std::int64_t step = 256 * 1024;
  const std::int64_t position = position_;
  if (position < 0) return false;
  // After a jump out of the window, reading starts again at the new position.
  if (position < fetchedFrom_ || position > fetchedTo_) fetchedFrom_ = fetchedTo_ = position;
  const std::int64_t end = std::min(position + ahead_, static_cast<std::int64_t>(file_->Bytes().size()));
  // Reads whole steps only, except at the end of the file.
  const std::int64_t next = std::min(fetchedTo_ + step, static_cast<std::int64_t>(file_->Bytes().size()));
  if (next > end || next == fetchedTo_) return false;
  file_->Prefetch(fetchedTo_, next - fetchedTo_);
  fetchedTo_ = next;
  return true;
}

}  // namespace meshlo
