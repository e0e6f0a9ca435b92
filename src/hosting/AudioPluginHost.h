#pragma once

#include <cstdint>

#include "hosting/PluginRecord.h"
#include "hosting/VoiceCallbackIf.h"
#include "runtime/Text.h"

namespace meshlo {

class TMenuItemList;

/// The program-wide host information record.
struct THostInfo {
  std::int32_t Reserved[3] = {};
  float DisplayScale = 1.0f;
};

/// One line of the host's menu for a plug-in parameter.
struct TParamMenuLine {
  String Text;
  std::uint32_t Flags = 0;  // ParamMenuLineFlag
};
namespace ParamMenuLineFlag {
enum : std::uint32_t { Disabled = 1, Checked = 2 };
}

/// A note that a plug-in starts on one of its voice outputs.
struct TOutputNoteOn {
  std::int32_t Output = 0;
  std::int64_t Tag = 0;
  std::uint8_t Velocity = 0;
  std::uint8_t Channel = 0;  // 0 to 15
  std::int32_t Length = -1;  // samples, -1 if unknown
  bool IsLive = false;
  TVoiceCallbackIf* Source = nullptr;
  float Key = 0;    // a whole number
  float Pitch = 0;  // a key number, with fractions
};

/// Flags of PluginChanged: what the host must read again.
namespace PluginChangeFlag {
enum : std::uint8_t { Display = 1, ParamCount = 2, Refresh4 = 4, InfoText = 8, Controllers = 16, VoiceOutputs = 32 };
}

/// The interface through which a hosted plug-in of any format calls its owner. The base class does nothing and returns
/// defaults. Output is sent on the thread that processes the block, parameter changes are reported on the audio or the
/// main thread, and most other functions are called on the main thread.
class TAudioPluginHostIf {
 public:
  virtual ~TAudioPluginHostIf() = default;

  /// value: 0 to 1.
  virtual void ParamChanged(int /*index*/, float /*value*/) {}
  virtual void EditorResized() {}
  virtual void ShowHint(StringView /*text*/, int /*direct*/) {}
  virtual void GetTimeInfo(std::uint32_t /*request*/, TTimeInfo& info) { info = {}; }
  /// message: status, data 1, data 2 and port, with the status in the lowest byte.
  virtual void OutputMidiMessage(std::uint32_t /*message*/) {}
  virtual void OutputSysex(int /*port*/, int /*count*/, const void* /*data*/) {}
  /// Returns whether the output is connected. Only then does the caller keep the voice.
  virtual bool OutputNoteOn(const TOutputNoteOn& /*note*/) { return false; }
  virtual void OutputNoteOff(int /*output*/, std::int64_t /*tag*/, std::uint8_t /*velocity*/, std::uint8_t /*channel*/,
                             bool /*isLive*/, float /*key*/) {}
  virtual void OutputNoteKill(int /*output*/, std::int64_t /*tag*/, std::uint8_t /*channel*/, float /*key*/) {}
  virtual void ShowProgress(int /*percent*/) {}
  virtual void PluginLoaded() {}
  /// Reports a failure of the plug-in's own code, for functions that do not throw EForeignCode. The owner then stops
  /// using the plug-in.
  virtual void PluginFailed(StringView message) { Log(message); }
  static constexpr int TicksPerQuarter = 960;
  /// Converts between these ticks and samples.
  virtual int ConvertTime(bool /*toSamples*/, int /*amount*/) { return 0; }
  /// indentStep: 1 at the start of an operation, -1 at its end.
  virtual void Log(StringView /*text*/, int /*indentStep*/ = 0) {}
  /// Enters (true) or leaves (false) the lock under which the plug-in processes audio.
  virtual void LockProcessing(bool /*lock*/) {}
  /// Silences the plug-in from the next block on (true), or lets it play again (false).
  virtual void SuspendProcessing(bool /*suspend*/) {}
  /// Lets the plug-in process a block of silence on the main thread, so that it receives all changes now. Must be
  /// called while processing is suspended.
  virtual void ProcessSilence() {}
  virtual void PluginChanged(std::uint8_t /*flags*/) {}
  virtual bool IsBusConnected(int /*index*/, bool /*input*/) { return true; }
  virtual void LatencyChanged() {}
  virtual void IOChanged() {}
  /// text: a title and a message, separated by a vertical bar. Returns the button that the user pressed.
  virtual int MessageBox(StringView /*text*/, int /*flags*/) { return 0; }
  /// value: 0 to 2^30.
  virtual void OutputParamValue(int /*index*/, std::int32_t /*value*/) {}
  virtual void ParamsAdded(int /*first*/, int /*count*/) {}
  /// Reads an item of the parameter's menu. Returns whether it exists.
  virtual bool GetParamMenu(int /*index*/, int /*item*/, TParamMenuLine& line) {
    line = {};
    return false;
  }
  virtual void ParamMenuCommand(int /*index*/, int /*item*/) {}
  virtual bool SupportsEditorResize() { return false; }
  virtual void PopupParamMenu(TMenuItemList& /*items*/, int /*x*/, int /*y*/) {}
  virtual bool ResizesEditorAtOnce() { return false; }
  virtual const THostInfo& GetHostInfo();
  /// kind: 1 index, 2 color (red in the lowest byte), 3 selected, 4 focused, 5 main, 6 volume and 7 pan (float bits),
  /// 8 mute and solo, 9 number of sends, 10 level of the send, 11 and 12 maximum volume and send level.
  virtual std::int32_t GetChannelValue(int /*kind*/, int /*send*/ = 0) { return 0; }
  virtual String GetChannelName() { return {}; }
  virtual void SetChannelValue(int /*kind*/, std::int64_t /*value*/) {}
};

/// The base of owners that host a plug-in without a graph.
class TBaseAudioPluginHost : public TAudioPluginHostIf {
 public:
  bool IsBusConnected(int, bool) override { return false; }
  bool SupportsEditorResize() override { return true; }
};

/// The host of a plug-in that was created without one.
class TDummyHost final : public TBaseAudioPluginHost {};

}  // namespace meshlo
