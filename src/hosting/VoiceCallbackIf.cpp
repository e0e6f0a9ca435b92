/*
 * Keeps the listeners of a voice and tells them when it ends, on destruction or in ClearListeners.
 * One lock guards the list and the flag behind IsAbandoned.
 */
#include "hosting/VoiceCallbackIf.h"

#include <algorithm>

namespace meshlo {

TVoiceCallbackIf::~TVoiceCallbackIf() { NotifyListeners(0); }

int TVoiceCallbackIf::AddListener(TVoiceCallbackListenerIf* listener) {
  const std::scoped_lock lock(lock_);
  hadListeners_ = true;
  if (std::ranges::find(listeners_, listener) == listeners_.end()) listeners_.push_back(listener);
  return static_cast<int>(listeners_.size());
}

int TVoiceCallbackIf::RemoveListener(TVoiceCallbackListenerIf* listener, bool /*release*/) {
  const std::scoped_lock lock(lock_);
  std::erase(listeners_, listener);
  return static_cast<int>(listeners_.size());
}

bool TVoiceCallbackIf::IsAbandoned() {
  const std::scoped_lock lock(lock_);
  return hadListeners_ && listeners_.empty();
}

void TVoiceCallbackIf::NotifyListeners(int code) {
  const std::scoped_lock lock(lock_);
  // Reads the size anew at each step, because a listener may change the list during the call.
  for (std::size_t i = 0; i < listeners_.size(); ++i) listeners_[i]->Notify(code);
}

void TVoiceCallbackIf::ClearListeners() {
  const std::scoped_lock lock(lock_);
  // Takes lock_ a second time on this thread, so the lock must permit that.
  NotifyListeners(0);
  listeners_.clear();
  // Makes IsAbandoned return false again, as for a new voice.
  hadListeners_ = false;
}

}  // namespace meshlo
