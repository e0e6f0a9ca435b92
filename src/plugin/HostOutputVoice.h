#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "hosting/VoiceCallbackIf.h"

namespace meshlo {

class TModularConnection;
class TModularIO;

/// A held note that the graph has sent to the host. It listens to the voice that started the note, if there is one.
class THostOutputVoice final : public TVoiceCallbackListenerIf {
 public:
  std::int64_t Tag = -1;
  std::uint8_t Note = 0;
  std::uint8_t Channel = 0;
  const TModularConnection* Connection = nullptr;  // carried the note to its MIDI port

  ~THostOutputVoice() override { Attach(nullptr); }

  /// Listens to this voice instead of the current one. nullptr releases the current voice.
  void Attach(TVoiceCallbackIf* voice);
  void Notify(int code) override;

 private:
  std::atomic<TVoiceCallbackIf*> voice_ = nullptr;
};

/// The held notes that the graph has sent to the host. The owner protects the pool with a lock. The pool can grow, but
/// it frees no memory before it is deleted.
class TOutputVoicePool {
 public:
  TOutputVoicePool();
  THostOutputVoice& Start(const TModularConnection* connection, std::int64_t tag);
  THostOutputVoice* Find(const TModularConnection* connection, std::int64_t tag) const;
  /// Returns the note that the connection started last, or nullptr.
  THostOutputVoice* FindLast(const TModularConnection* connection) const;
  /// Returns whether any connection to the port holds the key.
  bool Holds(const TModularIO* port, std::uint8_t channel, std::uint8_t note) const;
  void End(THostOutputVoice& voice);

 private:
  std::vector<std::unique_ptr<THostOutputVoice>> voices_;  // the active ones first
  std::size_t active_ = 0;
};

}  // namespace meshlo
