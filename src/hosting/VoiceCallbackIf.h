#pragma once

#include <cstdint>
#include <vector>

#include "platform/AudioMutex.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

class TVoiceCallbackListenerIf {
 public:
  virtual ~TVoiceCallbackListenerIf() = default;
  /// Code 0: the voice source goes away and must not be used any more.
  virtual void Notify(int code) = 0;
};

/// A voice that others can follow: where it came from answers for its length, colour and levels while it sounds.
/// Any thread.
class TVoiceCallbackIf {
 public:
  TVoiceCallbackIf() { listeners_.reserve(8); }  // they come on the audio thread
  virtual ~TVoiceCallbackIf();
  TVoiceCallbackIf(const TVoiceCallbackIf&) = delete;
  TVoiceCallbackIf& operator=(const TVoiceCallbackIf&) = delete;

  virtual std::int32_t GetLength() { return 0; }
  virtual std::int32_t GetColor() { return 0; }
  virtual float GetVelocity() { return 0; }
  virtual float QueryEvent4() { return 0; }
  virtual float QueryEvent5() { return 0; }
  virtual TVoiceInfo GetInfo() { return {}; }
  /// Cents that the owner adds to the pitch of the voice.
  virtual float GetOwnerValue() { return 0; }
  /// The levels as they are now, or the copy that was taken when the voice started. nullptr when there are none.
  virtual const TVoiceParams* GetParams(bool /*cached*/) { return nullptr; }

  /// Both return the number of listeners.
  int AddListener(TVoiceCallbackListenerIf* listener);
  /// With `release`, the source may end the voice when nobody listens any more.
  virtual int RemoveListener(TVoiceCallbackListenerIf* listener, bool release);
  /// Somebody listened, and nobody does any more.
  bool IsAbandoned();

  void NotifyListeners(int code);
  /// Tells all listeners that the voice is gone, and forgets them.
  void ClearListeners();

 private:
  AudioMutex lock_;
  std::vector<TVoiceCallbackListenerIf*> listeners_;  // borrowed
  bool wasHeard_ = false;
};

}  // namespace meshlo
