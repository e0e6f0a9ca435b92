#pragma once

#include <cstdint>
#include <vector>

#include "platform/AudioMutex.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

class TVoiceCallbackListenerIf {
 public:
  virtual ~TVoiceCallbackListenerIf() = default;
  /// Code 0: the voice has ended and must not be used any more.
  virtual void Notify(int code) = 0;
};

/// A voice that other modules can follow. While it sounds, the plug-in that plays it provides its length, color and
/// levels. Any thread.
class TVoiceCallbackIf {
 public:
  TVoiceCallbackIf() { listeners_.reserve(8); }  // AddListener runs on the audio thread
  virtual ~TVoiceCallbackIf();
  TVoiceCallbackIf(const TVoiceCallbackIf&) = delete;
  TVoiceCallbackIf& operator=(const TVoiceCallbackIf&) = delete;

  virtual std::int32_t GetLength() { return 0; }
  virtual std::int32_t GetColor() { return 0; }
  virtual float GetVelocity() { return 0; }
  virtual float GetReleaseVelocity() { return 0; }
  virtual float GetReleaseTime() { return 0; }
  virtual TVoiceInfo GetInfo() { return {}; }
  /// Returns the cents that the owner adds to the pitch of the voice.
  virtual float GetPitchOffset() { return 0; }
  /// Returns the current levels, or with `cached` those at the start of the voice. nullptr if there are none.
  virtual const TVoiceParams* GetParams(bool /*cached*/) { return nullptr; }

  /// AddListener and RemoveListener return the new number of listeners.
  int AddListener(TVoiceCallbackListenerIf* listener);
  /// release: the voice may end if this was its last listener.
  virtual int RemoveListener(TVoiceCallbackListenerIf* listener, bool release);
  /// Returns whether the last listener has been removed. False if there has never been one.
  bool IsAbandoned();

  void NotifyListeners(int code);
  /// Notifies all listeners that the voice has ended, and removes them.
  void ClearListeners();

 private:
  AudioMutex lock_;
  std::vector<TVoiceCallbackListenerIf*> listeners_;  // borrowed
  bool hadListeners_ = false;
};

}  // namespace meshlo
