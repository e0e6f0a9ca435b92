#pragma once

#include <pthread.h>

#include <mutex>  // std::scoped_lock, for the users of AudioMutex

namespace meshlo {

/// A recursive mutex for data that the audio thread also uses. While the audio thread waits for it, the holder inherits
/// the audio thread's priority. Otherwise less important threads could take the holder's processor, and delay the
/// audio.
class AudioMutex {
 public:
  AudioMutex();
  ~AudioMutex() { ::pthread_mutex_destroy(&mutex_); }
  AudioMutex(const AudioMutex&) = delete;
  AudioMutex& operator=(const AudioMutex&) = delete;

  void lock() { ::pthread_mutex_lock(&mutex_); }
  void unlock() { ::pthread_mutex_unlock(&mutex_); }
  bool try_lock() { return ::pthread_mutex_trylock(&mutex_) == 0; }

 private:
  pthread_mutex_t mutex_;
};

}  // namespace meshlo
