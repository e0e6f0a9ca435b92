#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "hosting/VoiceCallback.h"

namespace meshlo {

class TTestEventInput;

/// A note that the graph has started at the host. It follows the voice that it came from.
class TTestOutputVoice final : public TVoiceCallbackListenerIf {
 public:
  std::int64_t Tag = -1;
  std::uint8_t Note = 0;
  std::uint8_t Channel = 0;
  const TTestEventInput* Port = nullptr;  // through which it went out

  ~TTestOutputVoice() override { Attach(nullptr); }

  /// nullptr lets the voice go.
  void Attach(TVoiceCallbackIf* voice);
  void Notify(int code) override;

 private:
  std::atomic<TVoiceCallbackIf*> voice_ = nullptr;
};

/// The notes that sound at the host. Guarded by its owner; grows but never frees while the graph plays.
class TOutputVoicePool {
 public:
  TTestOutputVoice& Start(const TTestEventInput* port, std::int64_t tag);
  TTestOutputVoice* Find(const TTestEventInput* port, std::int64_t tag) const;
  /// The last one of a port.
  TTestOutputVoice* FindLast(const TTestEventInput* port) const;
  void End(TTestOutputVoice& voice);

 private:
  std::vector<std::unique_ptr<TTestOutputVoice>> voices_;  // the active ones first
  std::size_t active_ = 0;
};

}  // namespace meshlo
