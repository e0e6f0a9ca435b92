#pragma once

#include <memory>

#include "bindings/LibraryLocator.h"
#include "hosting/BaseAudioPlugin.h"
#include "hosting/GenericInterface.h"

namespace meshlo {

class TGenericPluginHost;

/// Hosts a plug-in of a format that a library serves.
class TGenericPlugin final : public TBaseAudioPlugin {
 public:
  TGenericPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings,
                 StringView libraryPath);
  ~TGenericPlugin() override;

  void NotifyLoaded() override;
  void Process(float* const* inputs, float* const* outputs, int frames) override;
  void ProcessBuffers(float* const* inputs, float* const* outputs, int frames) override;
  void FlushVoices() override;
  void Reset() override;
  void Tick() override;
  void SendMidiMessage(int port, std::uint32_t message, int frameOffset) override;
  void NoteOn(const TNoteOn& note) override;
  void NoteOff(const TNoteOff& note) override;
  void KillVoice(std::int32_t voiceIndex, std::int64_t tag, float key, std::uint8_t channel, int frameOffset) override;
  void AllNotesOff() override;
  void SetSustain(int channel, bool down) override;
  void SetSostenuto(int channel, bool down) override;
  void SetPitchBend(int bus, int channel, int cents, int frameOffset) override;
  void SetPitchBendRange(int semitones) override;

  void SetActive(bool active) override;
  void SetSampleRate(std::int32_t rate) override;
  void SetBlockSize(std::int32_t frames) override;
  void SetTempo(double tempo) override;
  void SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq) override;
  void SetPlaying(bool playing) override;
  void SetSongPosition(std::int64_t position, bool set, bool notify) override;
  void SetIOLatency(std::int32_t input, std::int32_t output) override;
  void SetHostValue20(float value) override;
  void SetHostValue21(std::int32_t value) override;
  void SetPolyphony(std::int32_t value) override;

  String GetParamName(int index) override;
  String GetParamDisplay(int index) override;
  String GetParamLabel(int index) override;
  float GetParamValue(int index) override;
  void SetParamValue(int index, float value, bool forceEditors, bool report) override;
  void SetPluginSwitch(bool value) override;
  std::int32_t GetPluginValue() override;

  int GetCurrentProgram() override;
  String GetProgramName(int index) override;
  void SetCurrentProgram(int index) override;
  void SetProgramName(int index, String& name, bool notify) override;

  bool SaveRestoreState(TStream& stream, bool save, bool paramList) override;
  bool LoadCubasePreset(TStream& stream) override;
  void SaveCubasePreset(TStream& stream, bool asProgram) override;
  bool LoadVstPreset(TStream& stream) override;
  void StoreState() override;
  void RestoreStoredState() override;
  bool LoadFile(StringView fileName, bool asData) override;

  bool MatchesPluginInfo(const TPluginRecord& record) override;
  String GetVersionString() override;
  String GetCategoryName() override;
  std::int32_t GetUniqueID() override;
  void UpdatePluginInfo() override;
  void NotifyBusesChanged() override;
  void UpdateLatency(bool force) override;

  void Idle() override;
  bool KeyDown(const TPluginKeyEvent& event) override;
  bool KeyUp(const TPluginKeyEvent& event) override;
  bool MouseWheel(int delta) override;
  bool HandlesKeyMessages() override;
  void SetSettingsVisible(bool visible) override;
  void SetEditorFlag(bool value) override;
  bool ForwardMouseWheel(int x, int y, int delta, std::uint32_t shift) override;

 private:
  friend class TGenericPluginEditor;

  bool HasPlugin() const override { return plug_ != nullptr; }
  void LoadPlugin(StringView libraryPath, const THostSettings& settings);
  void ReadInfo();
  void ReadBuses(bool input);
  String GetText(std::int32_t number);

  std::unique_ptr<TGenericPluginHost> hostObject_;
  generic::IPlugin* plug_ = nullptr;
  LibraryHandle library_ = nullptr;
};

}  // namespace meshlo
