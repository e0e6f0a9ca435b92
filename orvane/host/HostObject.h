#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "bindings/abi/PathManager.h"
#include "host/CallLog.h"
#include "vantic/VanticPlug.h"

namespace meshlo::host {

/// The host that the plug-in sees. It has one audio input, one audio output, and MIDI ports.
class HostObject : public TVanticPlugHost {
 public:
  CallLog Log;
  /// Shows a message to the user, without waiting for an answer. Called on any thread.
  std::function<void(const std::string& text)> Message;
  /// Shows a message box with the buttons of `style`, a MessageStyle, and returns the button that was pressed. Only set
  /// if the host has windows. Called on the main thread.
  std::function<std::int64_t(const std::string& text, std::int64_t style)> Ask;
  /// Set while the main thread works without a request from the user. Messages are then hidden, except that each
  /// problem is reported once.
  bool IsQuiet = false;
  /// Receives hints about the control under the mouse or a value that changes. Called on any thread.
  std::function<void(const std::string& text)> Hint;
  /// Handles requests that need a window. If it returns nothing, this object handles the request.
  std::function<std::optional<std::int64_t>(std::int64_t request, std::int64_t index, std::int64_t value)>
      WindowRequest;
  /// Lets the user edit a name. Returns false if the user cancels.
  std::function<bool(int x, int y, const std::string& caption, std::string& name)> EditName;
  // These paths end with "/". MainFolder replaces the others if they are empty.
  std::string MainFolder;
  std::string DatabaseFolder;  // contains two folders with a state file for each plug-in
  std::string EffectsFolder;
  std::string GeneratorsFolder;
  std::string DataFolder;  // receives the presets that the user drags out of the editor
  int Rate = 44100;
  std::atomic<std::int64_t> Position = 0;  // frames since the song's start
  std::atomic<std::int64_t> Latency = 0;   // frames, as last reported by the plug-in
  /// Set if a part of the project is missing or has failed. A message has explained it.
  std::atomic<bool> HasProblem = false;
  int Inputs = 1;
  int Outputs = 1;
  IPathManager* PathManager = nullptr;  // borrowed

  HostObject() { Version = 21001001; }
  virtual ~HostObject() = default;

  /// Shows a message to the user and returns the button that was pressed. If no message box can be opened, returns the
  /// button that changes nothing. May be called on any thread.
  std::int64_t Tell(const char* message, std::int64_t style);

  std::int64_t HandleMessage(std::int64_t tag, std::int64_t request, std::int64_t index, std::int64_t value) override;
  void NotifyParamChanged(std::int64_t tag, std::int32_t index, std::int32_t value) override;
  void ShowHint(std::int64_t tag, const char* text) override;
  void PanVolumeToLevelsInt(std::int32_t pan, float volume, float* left, float* right) override;
  void ReleaseVoice(std::int64_t voice) override;
  void DeleteVoice(std::int64_t voice, std::int64_t flags) override;
  std::int64_t HostVoiceEvent(std::int64_t voice, std::int64_t event, std::int64_t value, std::int64_t flags) override;
  void LockProcessing() override;
  void UnlockProcessing() override;
  void SendMIDIOut(std::int64_t tag, std::uint32_t message) override;
  void HostCall23(std::int64_t tag, std::uint32_t message) override;
  void AddMonoToStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                             float targetRight, float* currentLeft, float* currentRight) override;
  void AddStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                       float targetRight, float* currentLeft, float* currentRight) override;
  std::int64_t PromptText(std::int64_t tag, char* text, std::int64_t value, std::int64_t flags) override;
  std::int64_t HostCall27(std::int64_t index, std::int64_t value) override;
  std::int64_t HostCall28(std::int64_t index, std::int64_t value) override;
  std::int64_t GetSongTimeInt() override;
  double GetSongTime(std::int64_t value) override;
  std::int64_t HostCall31(std::int64_t value) override;
  void SendParamValueOut(std::int64_t tag, std::int32_t index, std::int32_t value) override;
  float* HostCall33(std::int32_t index) override;
  void HostCall34() override;
  void HostCall35() override;
  std::int64_t HostCall36(std::int64_t buffer, void* record) override;
  void RenderFromWaveTable(std::int32_t group, std::int32_t curve, float* destination, std::int32_t count, float a,
                           float b, float c) override;
  float* GetOutputBufferPtr(std::int32_t index) override;
  float* GetOutputBufferPtrEx(std::int64_t tag, std::int32_t index) override;
  std::int32_t ShowRenameDialog(std::int32_t x, std::int32_t y, const char* caption, char* name,
                                std::uint32_t* color) override;
  void HostCall41() override;
  void HostCall42() override;
  std::int64_t HostCall43(std::int64_t index, std::int64_t value, void* record) override;
  void PanVolumeToLevels(float pan, float volume, float* left, float* right) override;
  void LockVoices(std::int64_t tag) override;
  void UnlockVoices(std::int64_t tag) override;
  std::int64_t LockStatic(std::int64_t value) override;
  std::int64_t UnlockStatic(std::int64_t value) override;
  void GetInputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) override;
  void GetOutputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) override;
  std::int64_t CreateOutputVoice(TVoiceParams* params, std::int32_t output, std::int64_t plugVoice) override;
  void SendOutputNoteOff(std::int64_t voice) override;
  void ReleaseOutputVoice(std::int64_t voice) override;
  std::int64_t HostCall54() override;
  std::int64_t HostCall55(std::int64_t code, std::int64_t index, const char* text, char* buffer, std::int64_t a,
                          std::int64_t b, std::int64_t c, std::int64_t d, std::int64_t e) override;
  void SuspendProcessing() override;
  void ResumeProcessing() override;

 private:
  const std::string& FolderOf(std::int64_t index, std::int64_t value) const;
  std::int64_t Answer(std::int64_t request, std::int64_t index, std::int64_t value);
  void PrintMessage(const std::string& text);
  void PassHint(const char* text) const;

  std::recursive_mutex processLock_;
  std::set<std::string> reportedProblems_;
};

}  // namespace meshlo::host
