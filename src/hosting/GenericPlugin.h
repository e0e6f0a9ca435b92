/*
 * Declares the adapter between the host's audio plug-in class and a plug-in reached through
 * generic::IPlugin. The public overrides receive the host's requests, and the private methods read
 * the plug-in's properties back into the base class. The host object given to the plug-in and the
 * editor are friends, so they can use those private methods when the plug-in reports a change.
 * Loading happens in the constructor.
 */
#pragma once

#include <memory>

#include "bindings/LibraryLocator.h"
#include "hosting/BaseAudioPlugin.h"
#include "hosting/GenericInterface.h"

namespace meshlo {

class TGenericPluginHost;

/// Hosts a plug-in of a format that a library of the host adds.
class TGenericPlugin final : public TBaseAudioPlugin {
 public:
  // Does not throw EForeignCode when loading fails that way; Valid and ErrorText carry the result
  // instead.
  TGenericPlugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings,
                 StringView libraryPath);
  // Defined in the .cpp file, because the unique_ptr below can only delete TGenericPluginHost
  // where that type is complete.
  ~TGenericPlugin() override;

  void Process(float* const* inputs, float* const* outputs, int frames) override;
  void FlushVoices() override;
  void Reset() override;
  void Tick() override;
  void SendMidiMessage(int port, std::uint32_t message, int frameOffset) override;
  void NoteOn(const TNoteOn& note) override;
  void NoteOff(const TNoteOff& note) override;
  void SetPitchBend(int cents) override;
  void SetPitchBendRange(int semitones) override;

  void SetActive(bool active) override;
  void SetSampleRate(std::int32_t rate) override;
  void SetBlockSize(std::int32_t frames) override;
  void SetTempo(double tempo) override;
  void SetTimeSignature(std::int32_t stepsPerBar, std::int32_t stepsPerBeat, std::int32_t ppq) override;
  void SetPlaying(bool playing) override;
  void SetSongPosition(std::int64_t samples, bool hasJumped) override;
  void SetIOLatency(std::int32_t input, std::int32_t output) override;
  void SetHostValue20(float value) override;
  void SetTickRate(std::int32_t value) override;
  void SetPolyphony(std::int32_t voices) override;

  String GetParamName(int index) override;
  String GetParamDisplay(int index) override;
  String GetParamLabel(int index) override;
  float GetParamValue(int index) override;
  void SetParamValue(int index, float value, bool updateEditor, bool report) override;

  String GetProgramName(int index) override;
  void SetCurrentProgram(int index) override;
  // `name` is also an output: it returns holding the name that the plug-in reports afterwards.
  void SetProgramName(int index, String& name, bool notify) override;

  bool SaveRestoreState(TStream& stream, bool save) override;
  void StoreState() override;
  void RestoreStoredState() override;
  bool LoadCubasePreset(TStream& stream) override;
  void SaveCubasePreset(TStream& stream, bool asProgram) override;
  bool LoadVstPreset(TStream& stream) override;

  String GetCategoryName() override;
  std::int32_t GetUniqueID() override;
  void UpdateLatency(bool force) override;

  void Idle() override;
  bool KeyDown(const TPluginKeyEvent& event) override;
  bool KeyUp(const TPluginKeyEvent& event) override;
  bool MouseWheel(int delta) override;
  void SetSettingsVisible(bool visible) override;
  void SetEditorFlag(bool value) override;

 private:
  friend class TGenericPluginEditor;
  friend class TGenericPluginHost;

  bool HasPlugin() const override { return plug_ != nullptr; }
  void LoadPlugin(StringView libraryPath, const THostSettings& settings);
  /// Called when a plug-in has finished loading in the background.
  void FinishLoading();
  void ReadNameAndEditor();
  void UpdatePluginInfo();
  void UpdateBuses();
  void ReadBuses(bool input);
  // Defined in the .cpp file, so it can only be used there.
  template <class Read>
  String ReadText(Read read);
  String GetText(std::int32_t number);

  // The plug-in holds a plain pointer to this object, which must therefore live until the plug-in
  // is destroyed.
  std::unique_ptr<TGenericPluginHost> hostObject_;
  // Null until creation succeeds. It is released by Close and a later Destroy, not by delete.
  generic::IPlugin* plug_ = nullptr;
  // Contains the plug-in's code, so it may be freed only after Destroy has returned.
  LibraryHandle library_ = nullptr;
};

}  // namespace meshlo
