#pragma once

#include <memory>
#include <vector>

#include "hosting/AudioPluginEditor.h"
#include "hosting/ForeignPlugin.h"
#include "hosting/ParamMenu.h"
#include "hosting/PluginRecord.h"
#include "hosting/ShellPluginInfo.h"
#include "runtime/Relaxed.h"
#include "runtime/Streams.h"

namespace meshlo {

namespace ParamFlag {
enum : std::int32_t {
  Automatable = 1,
  ReadOnly = 2,
  Plain = 4,  // automatable, and not the bypass
  Bypass = 8,
  SelectsProgram = 16,
  FollowsMidi = 32,  // tells where the player's wheel or pedal is, and is no setting
};
}

/// The audio buses of one direction.
struct TBusTable {
  std::vector<TBusDescription> Buses;
  std::vector<bool> Active;  // as many entries as Buses

  int Count() const { return static_cast<int>(Buses.size()); }
  /// Gives every bus from `first` on its default state.
  void Reset(int first);
};

/// What a plug-in format implements: one plug-in of it, as the wrapper (wrapper/) and the scanner use it. Its
/// TPluginFormat (plugindb) finds the plug-ins and makes these objects.
///
/// The constructor loads the plug-in, fills in what it says of itself, makes its editor and sets Valid. A plug-in that
/// stays invalid has its reason in ErrorText and is freed by its creator.
///
/// Created and freed on the main thread. Process, FlushVoices, Tick, notes, MIDI and SetParamValue run on the audio
/// thread under the owner's processing lock, everything else on the main thread. Calls into foreign code go through
/// GuardedCall. When one fails, Process, notes, Tick and everything about state and files raise EForeignCode; other
/// operations tell the owner (TAudioPluginHostIf::PluginFailed) and answer a default.
class TBaseAudioPlugin : public TForeignPlugin {
 public:
  bool Valid = false;
  bool LoadStatus = true;  // false when the library has no plug-in entry
  String ErrorText;

  // What the plug-in says of itself. The owner hears of changes through Host().
  TPluginRecord Record;
  String Name;
  String DisplayName;
  String Vendor;
  TBusTable Inputs;
  TBusTable Outputs;
  bool StereoFrames = false;  // Process takes a buffer of stereo frames for each bus, not one for each channel
  Relaxed<std::int32_t> ParamCount = 0;
  Relaxed<std::int32_t> ProgramCount = 0;
  Relaxed<std::int32_t> Latency = 0;  // samples
  Relaxed<bool> TakesNotes = false;
  bool WantsTicks = false;
  bool HasSettings = false;  // that SetSettingsVisible shows
  bool IsGenerator = false;
  bool IsShell = false;  // the library offers the ShellPlugins, and none was chosen
  TShellPluginInfoList ShellPlugins;
  std::unique_ptr<TBaseAudioPluginEditor> Editor;  // nullptr without one

  // What the owner set last. Plug-ins ask for it from any thread.
  Relaxed<bool> Active = false;
  Relaxed<std::int32_t> SampleRate;
  Relaxed<std::int32_t> BlockSize;
  Relaxed<double> Tempo;
  Relaxed<std::int32_t> StepsPerBar;
  Relaxed<std::int32_t> StepsPerBeat;
  Relaxed<std::int32_t> PPQ;
  Relaxed<double> SamplesPerTick = 1;
  Relaxed<double> TicksPerStep = 1;
  Relaxed<bool> Playing = false;
  Relaxed<std::int64_t> SongPosition = 0;  // samples
  Relaxed<std::int32_t> InputLatency = 0;
  Relaxed<std::int32_t> OutputLatency = 0;
  Relaxed<std::int32_t> ProcessMode = 512;

  TBaseAudioPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings);
  virtual ~TBaseAudioPlugin() = default;

  /// The host renders to a file, in either of its two ways.
  bool IsOffline() const { return ProcessMode & 0x12; }
  TBusTable& Buses(bool input) { return input ? Inputs : Outputs; }

  // Processing.
  virtual void Process(float* const* inputs, float* const* outputs, int frames) = 0;
  /// After each block, which may come in several pieces.
  virtual void FlushVoices() {}
  virtual void Reset() {}
  virtual void Tick() {}
  /// message: status, data 1, data 2, the first in the lowest bits.
  virtual void SendMidiMessage(int /*port*/, std::uint32_t /*message*/, int /*frameOffset*/) {}
  // These three send MIDI messages, unless the format knows better.
  virtual void NoteOn(const TNoteOn& note);
  virtual void NoteOff(const TNoteOff& note);
  virtual void SetPitchBend(int cents);

  // The owner's settings. Overrides call the base first.
  virtual void SetActive(bool active) { Active = active; }
  virtual void SetSampleRate(std::int32_t rate);
  virtual void SetBlockSize(std::int32_t frames) { BlockSize = frames; }
  virtual void SetTempo(double tempo);
  /// Refuses steps or ticks below 1.
  virtual void SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq);
  virtual void SetPlaying(bool playing) { Playing = playing; }
  /// hasJumped: other than by playing.
  virtual void SetSongPosition(std::int64_t samples, bool hasJumped);
  virtual void SetProcessMode(std::int32_t mode);
  virtual void SetIOLatency(std::int32_t input, std::int32_t output);
  virtual void SetHostValue20(float /*value*/) {}
  virtual void SetTickRate(std::int32_t /*value*/) {}
  virtual void SetPolyphony(std::int32_t /*voices*/) {}
  virtual void SetBusActive(bool input, int index, bool active);

  // Parameters. Values are 0 to 1.
  virtual String GetParamName(int /*index*/) { return {}; }
  virtual String GetParamDisplay(int /*index*/) { return {}; }
  /// The text for a value that the parameter need not have; empty from plug-ins that cannot tell.
  virtual String GetParamDisplayFor(int /*index*/, float /*value*/) { return {}; }
  virtual String GetParamLabel(int /*index*/) { return {}; }
  virtual std::int32_t GetParamFlags(int /*index*/) { return ParamFlag::Automatable | ParamFlag::Plain; }
  virtual float GetParamValue(int /*index*/) { return 0; }
  /// updateEditor: the plug-in's editor shows it at once, otherwise a little later. report: to the owner, too.
  virtual void SetParamValue(int index, float value, bool updateEditor, bool report) = 0;
  /// The user chose an item of a menu that the plug-in had the host show.
  virtual void ExecuteParamMenuItem(TMenuItemList& /*items*/, int /*index*/) {}
  virtual String GetNoteName(int /*note*/) { return {}; }

  // Programs.
  virtual String GetProgramName(int /*index*/) { return {}; }
  virtual void SetCurrentProgram(int /*index*/) {}

  // State and files. Problems with outside data are raised as Exception.
  /// False when the plug-in failed to give or to take its state. The user has heard of it then.
  virtual bool SaveRestoreState(TStream& stream, bool save) = 0;
  /// The state of the VST 2 plug-in that this one replaces.
  virtual bool LoadVst2Chunk(TStream& /*stream*/, std::int32_t /*uniqueId*/, std::int32_t /*version*/) { return false; }
  /// The endings of the preset files that it writes, as ".fxp.fxb".
  virtual const char* PresetFileTypes() const { return ""; }
  // Files for other plug-ins are answered with false, of which the owner tells the user.
  virtual bool LoadCubasePreset(TStream& /*stream*/) { return false; }
  virtual void SaveCubasePreset(TStream& /*stream*/, bool /*asProgram*/) {}
  virtual bool LoadVstPreset(TStream& /*stream*/) { return false; }
  virtual bool SaveVstPreset(TStream& /*stream*/) { return false; }

  // Identity.
  virtual String GetCategoryName() { return {}; }
  virtual std::int32_t GetUniqueID() { return 0; }

  /// Some change it and do not tell. notify: tell the owner.
  virtual void UpdateLatency(bool /*notify*/) {}
  /// How many buffers Process reads or writes, unless it takes stereo frames.
  virtual int ChannelCount(bool input);

  // The user.
  virtual void Idle() {}
  virtual bool KeyDown(const TPluginKeyEvent& /*event*/) { return false; }
  virtual bool KeyUp(const TPluginKeyEvent& /*event*/) { return false; }
  /// delta: WheelNotch for a step of the wheel.
  virtual bool MouseWheel(int /*delta*/) { return false; }
  virtual void SetSettingsVisible(bool /*visible*/) {}
  virtual void SetEditorFlag(bool /*value*/) {}

 protected:
  void Log(StringView text, int indentStep = 0) { Host().Log(text, indentStep); }
  /// Advises the user to restart the host after a plug-in failed in a way that may have damaged its data.
  void ShowRestartWarning(StringView text);
  /// Two texts in English; "%s" in the first one stands for the plug-in.
  void ReportStateError(StringView what, StringView consequence);

 private:
  void UpdateTiming();
};

}  // namespace meshlo
