#pragma once

#include <pthread.h>

#include <mutex>  // for those who lock it

namespace meshlo {

/// A re-entrant lock that the audio thread takes. While it waits, the holder runs with its priority: else the holder
/// could lose its processor to others, and the sound would stop until they are done.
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
