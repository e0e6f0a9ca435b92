#pragma once

#include <memory>
#include <vector>

#include "hosting/AudioPluginEditor.h"
#include "hosting/ForeignPlugin.h"
#include "hosting/ParamMenu.h"
#include "hosting/PluginRecord.h"
#include "hosting/PresetFormats.h"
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
  FollowsMidi = 32,  // follows a MIDI wheel or pedal, and is not a setting
};
}

/// The audio buses of one direction.
struct TBusTable {
  std::vector<TBusDescription> Buses;
  std::vector<bool> Active;  // one entry per bus

  int Count() const { return static_cast<int>(Buses.size()); }
  /// Resets the buses from index `first` on to their default state.
  void Reset(int first);
};

/// Hosts one plug-in. Each plug-in format has a class derived from this one. The wrapper (orvane/wrapper) and the
/// scanner use it, and the format's TPluginFormat (plugindb) finds the plug-ins and creates these objects.
///
/// The constructor loads the plug-in, fills in the properties that it reports, creates its editor and sets Valid. If
/// Valid stays false, ErrorText contains the reason, and the creator deletes the object.
///
/// Created and deleted on the main thread. Process, FlushVoices, Tick, notes and MIDI messages run on the audio thread
/// under the owner's processing lock. Parameter values and the owner's settings may be set on both threads, on the
/// audio thread under the same lock. Everything else runs on the main thread. While processing is suspended, Process
/// may run there as well.
///
/// Foreign code is called through GuardedCall. If it fails, a function throws EForeignCode, or reports the failure to
/// the owner (TAudioPluginHostIf::PluginFailed) and returns a default. Process always throws it.
class TBaseAudioPlugin : public TForeignPlugin {
 public:
  bool Valid = false;
  bool HasEntryPoint = true;  // false if the library cannot be loaded or has no plug-in entry
  String ErrorText;

  // Properties that the plug-in reports. The owner is notified of changes through Host().
  TPluginRecord Record;
  String Name;
  String DisplayName;
  String Vendor;
  TBusTable Inputs;
  TBusTable Outputs;
  // Process takes one buffer of stereo frames per bus, instead of one buffer per channel.
  bool StereoFrames = false;
  Relaxed<std::int32_t> ParamCount = 0;
  Relaxed<std::int32_t> ProgramCount = 0;
  Relaxed<std::int32_t> Latency = 0;  // samples
  Relaxed<bool> TakesNotes = false;
  bool SendsNotes = false;
  bool WantsTicks = false;
  bool HasSettings = false;  // the plug-in has a settings page, see SetSettingsVisible
  bool IsGenerator = false;
  bool IsShell = false;  // the library contains several plug-ins (ShellPlugins), and none was selected
  TShellPluginInfoList ShellPlugins;
  std::unique_ptr<TBaseAudioPluginEditor> Editor;  // nullptr if the plug-in has no editor

  // The last settings from the owner. Plug-ins may request them on any thread.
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

  /// Returns whether the host is rendering to a file, in either of its two modes for that.
  bool IsOffline() const { return ProcessMode & 0x12; }
  TBusTable& Buses(bool input) { return input ? Inputs : Outputs; }

  // Processing.
  virtual void Process(float* const* inputs, float* const* outputs, int frames) = 0;
  /// Called after each block, which may be processed in several pieces.
  virtual void FlushVoices() {}
  virtual void Reset() {}
  virtual void Tick() {}
  /// message: status, data 1 and data 2, with the status in the lowest byte.
  virtual void SendMidiMessage(int /*port*/, std::uint32_t /*message*/, int /*frameOffset*/) {}
  // By default, these three send MIDI messages. Formats with note events of their own override them.
  virtual void NoteOn(const TNoteOn& note);
  virtual void NoteOff(const TNoteOff& note);
  virtual void SetPitchBend(int cents);
  /// Sets how far the plug-in's pitch wheel bends notes. Values below 1 stand for the default, 2 semitones.
  virtual void SetPitchBendRange(int /*semitones*/) {}

  // The owner's settings. Overrides call the base first.
  virtual void SetActive(bool active) { Active = active; }
  virtual void SetSampleRate(std::int32_t rate);
  virtual void SetBlockSize(std::int32_t frames) { BlockSize = frames; }
  virtual void SetTempo(double tempo);
  /// Ignores steps or ticks below 1.
  virtual void SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq);
  virtual void SetPlaying(bool playing) { Playing = playing; }
  /// hasJumped: the position changed other than by playing.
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
  /// Returns the text for any value, not only the current one. Empty if the plug-in cannot provide it.
  virtual String GetParamDisplayFor(int /*index*/, float /*value*/) { return {}; }
  virtual String GetParamLabel(int /*index*/) { return {}; }
  virtual std::int32_t GetParamFlags(int /*index*/) { return ParamFlag::Automatable | ParamFlag::Plain; }
  virtual float GetParamValue(int /*index*/) { return 0; }
  /// updateEditor: updates the plug-in's editor immediately, otherwise a little later. report: also notifies the owner.
  virtual void SetParamValue(int index, float value, bool updateEditor, bool report) = 0;
  /// Sets the value only if it differs, because some plug-ins sound different once a default value has been set again.
  void ChangeParam(int index, float value, bool report) {
    if (GetParamValue(index) != value) SetParamValue(index, value, false, report);
  }
  /// Takes over the indexes of the parameters from `other`, which this plug-in is about to replace, if both are
  /// versions of the same plug-in and have parameters in common.
  virtual void KeepParamIndexes(const TBaseAudioPlugin& /*other*/) {}
  /// Runs the item that the user has chosen in a menu of the plug-in. The host shows these menus.
  virtual void ExecuteParamMenuItem(TMenuItemList& /*items*/, int /*index*/) {}
  virtual String GetNoteName(int /*note*/) { return {}; }

  // Programs.
  virtual String GetProgramName(int /*index*/) { return {}; }
  virtual void SetCurrentProgram(int /*index*/) {}
  /// Renames a program if the plug-in allows it. Otherwise, `name` receives the old name. notify: notifies the owner.
  virtual void SetProgramName(int index, String& name, bool /*notify*/) { name = GetProgramName(index); }

  // State and files. Errors in stored data may be thrown as Exception.
  /// Returns false if the plug-in failed to save or restore its state. The user has already seen a message about it.
  virtual bool SaveRestoreState(TStream& stream, bool save) = 0;
  /// Stores the current state in memory for RestoreStoredState.
  virtual void StoreState();
  virtual void RestoreStoredState();
  /// Restores the state of the VST 2 plug-in that this one replaces.
  virtual bool LoadVst2Chunk(TStream& /*stream*/, std::int32_t /*uniqueId*/, std::int32_t /*version*/) { return false; }
  /// The formats of the preset files that the plug-in can save.
  virtual TPresetFormats PresetFormats() const { return 0; }
  // The load functions return false for presets of other plug-ins. The owner then informs the user.
  virtual bool LoadCubasePreset(TStream& /*stream*/) { return false; }
  virtual void SaveCubasePreset(TStream& /*stream*/, bool /*asProgram*/) {}
  virtual bool LoadVstPreset(TStream& /*stream*/) { return false; }
  virtual bool SaveVstPreset(TStream& /*stream*/) { return false; }

  // Identity.
  virtual String GetCategoryName() { return {}; }
  virtual std::int32_t GetUniqueID() { return 0; }
  /// Returns the identifier that the plug-in itself reports, even if the record has selected another one.
  virtual std::int32_t GetReportedID() { return GetUniqueID(); }
  /// Notifies the plug-in that a property of its mixer channel has changed. kind: see GetChannelValue.
  virtual void ChannelInfoChanged(int /*kind*/) {}

  /// Reads the latency again, because some plug-ins change it without reporting that. notify: notifies the owner of a
  /// change.
  virtual void UpdateLatency(bool /*notify*/) {}
  /// Returns the number of buffers that Process reads or writes, unless the plug-in takes stereo frames.
  virtual int ChannelCount(bool input);

  // User interface.
  virtual void Idle() {}
  virtual bool KeyDown(const TPluginKeyEvent& /*event*/) { return false; }
  virtual bool KeyUp(const TPluginKeyEvent& /*event*/) { return false; }
  /// delta: WheelNotch for each step of the wheel.
  virtual bool MouseWheel(int /*delta*/) { return false; }
  virtual void SetSettingsVisible(bool /*visible*/) {}
  virtual void SetEditorFlag(bool /*value*/) {}
  /// Advises the user to restart the host, after a plug-in failed in a way that may have damaged the host's data.
  void ShowRestartWarning(StringView text);

 protected:
  void Log(StringView text, int indentStep = 0) { Host().Log(text, indentStep); }
  /// Shows a warning in the user's language. Both strings are in English; "%s" in the first one stands for the
  /// plug-in's name.
  void ReportStateError(StringView what, StringView consequence);

 private:
  void UpdateTiming();

  std::vector<std::byte> storedState_;  // empty if none is stored
};

}  // namespace meshlo
