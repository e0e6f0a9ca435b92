#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "hosting/VoiceCallbackIf.h"

namespace meshlo {

class TModularConnection;
class TModularIO;

/// A note that the graph has started at the host. It follows the voice that it came from.
class THostOutputVoice final : public TVoiceCallbackListenerIf {
 public:
  std::int64_t Tag = -1;
  std::uint8_t Note = 0;
  std::uint8_t Channel = 0;
  const TModularConnection* Wire = nullptr;  // that brought it to a MIDI port

  ~THostOutputVoice() override { Attach(nullptr); }

  /// nullptr lets the voice go.
  void Attach(TVoiceCallbackIf* voice);
  void Notify(int code) override;

 private:
  std::atomic<TVoiceCallbackIf*> voice_ = nullptr;
};

/// The notes that sound at the host. Guarded by its owner; grows but never frees while the graph plays.
class TOutputVoicePool {
 public:
  TOutputVoicePool();
  THostOutputVoice& Start(const TModularConnection* wire, std::int64_t tag);
  THostOutputVoice* Find(const TModularConnection* wire, std::int64_t tag) const;
  /// The last one of a wire.
  THostOutputVoice* FindLast(const TModularConnection* wire) const;
  /// Whether a wire to that port holds the key.
  bool Holds(const TModularIO* port, std::uint8_t channel, std::uint8_t note) const;
  void End(THostOutputVoice& voice);

 private:
  std::vector<std::unique_ptr<THostOutputVoice>> voices_;  // the active ones first
  std::size_t active_ = 0;
};

}  // namespace meshlo
