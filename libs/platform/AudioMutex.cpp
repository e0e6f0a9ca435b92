#include "platform/AudioMutex.h"

namespace meshlo {

AudioMutex::AudioMutex() {
  pthread_mutexattr_t attributes;
  ::pthread_mutexattr_init(&attributes);
  ::pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
  ::pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
  if (::pthread_mutex_init(&mutex_, &attributes) != 0) {  // the system does not support priority inheritance
    ::pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_NONE);
    ::pthread_mutex_init(&mutex_, &attributes);
  }
  ::pthread_mutexattr_destroy(&attributes);
}

}  // namespace meshlo
