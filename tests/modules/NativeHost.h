/*
 * Hosts a native plug-in in a TVanticPlugin and records what the wrapper sends outwards.
 * HostedPlugin creates the wrapper around a plug-in from a file or around an object of the test,
 * and connects it to a RecordingOwner and a RecordingModule. Tests fill Input, call Render, and
 * then read Output and the recorded lists. The recorders don't empty their lists themselves, so a
 * test clears them where earlier calls would disturb it.
 */
#pragma once

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include "hosting/PluginKinds.h"
#include "modules/VanticPlugin.h"
#include "support/Paths.h"
#include "support/RecordingHost.h"

// Fakes for both interfaces that a native plug-in's host object calls. They record the calls.

namespace meshlo::test {

// Calls whose arguments matter go into lists in the order of arrival, the others only count.
// Nothing here is locked, so calls from different threads must not overlap.
struct RecordingOwner : TAudioPluginHostIf {
  std::vector<std::pair<int, float>> Params;
  std::vector<std::pair<int, std::int32_t>> Outputs;
  std::vector<std::uint32_t> Midi;
  std::vector<TOutputNoteOn> NoteOns;
  std::vector<std::string> Failures;
  std::vector<std::string> LogLines;
  std::vector<int> Changes;
  std::vector<std::pair<int, int>> MenuCommands;
  std::vector<std::string> Hints;
  std::vector<std::string> MessageBoxes;
  int LatencyChanges = 0;
  int IOChanges = 0;
  int EditorResizes = 0;
  int NoteOffs = 0;
  int NoteKills = 0;
  bool HasListeners = true;  // the voice outputs have listeners

  void ParamChanged(int index, float value) override { Params.emplace_back(index, value); }
  void OutputParamValue(int index, std::int32_t value) override { Outputs.emplace_back(index, value); }
  void OutputMidiMessage(std::uint32_t message) override { Midi.push_back(message); }
  // The result decides whether the voice lives: on false, the plug-in's CreateOutputVoice gets -1.
  bool OutputNoteOn(const TOutputNoteOn& note) override {
    NoteOns.push_back(note);
    return HasListeners;
  }
  void OutputNoteOff(int, std::int64_t, std::uint8_t, std::uint8_t, bool, float) override { ++NoteOffs; }
  void OutputNoteKill(int, std::int64_t, std::uint8_t, float) override { ++NoteKills; }
  void LatencyChanged() override { ++LatencyChanges; }
  void EditorResized() override { ++EditorResizes; }
  void ShowHint(StringView text, int) override { Hints.push_back(ToUtf8(text)); }
  // Answers at once, so that a message can't block a test.
  int MessageBox(StringView text, int) override {
    MessageBoxes.push_back(ToUtf8(text));
    return 0;
  }
  void IOChanged() override { ++IOChanges; }
  void PluginChanged(std::uint8_t flags) override { Changes.push_back(flags); }
  void PluginFailed(StringView message) override { Failures.push_back(ToUtf8(message)); }
  void Log(StringView text, int) override { LogLines.push_back(ToUtf8(text)); }
  // Only parameter 0 has a menu, with items 0 and 1. The line is filled even when the answer is
  // false, so callers must go by the result.
  bool GetParamMenu(int index, int item, TParamMenuLine& line) override {
    line = {u"Item " + IntToText(item), 2};
    return index == 0 && item < 2;
  }
  void ParamMenuCommand(int index, int item) override { MenuCommands.emplace_back(index, item); }
};

struct RecordingModule : TOVPluginHostIf {
  RecordingHost Real;
  // Recursive, so one thread may lock it repeatedly. A check for a forgotten lock therefore has to
  // run on another thread.
  std::recursive_mutex StaticLock;
  std::uint64_t LastId = 0;
  String HostFolder = u"/host/";
  bool RawMidi = false;
  String InfoText;
  std::vector<std::string> Messages;
  String PortName;  // if empty, the module does not know its ports' names

  // The 5 comes back in the recorded calls as "HandleMessage 5 ...", which shows that the wrapper
  // passes it on.
  TRealHost RealHost() override { return {Real, 5}; }
  std::int64_t RequestForModule(std::int64_t request, std::int64_t index, std::int64_t value) override {
    return Note(request, index, value);
  }
  // Keeps the host object, so that tests can call it as the plug-in would.
  TVanticPlug* CreateHostedPlugin(TVanticPlugHost* host, TVanticPlugin&) override {
    HostOfHosted = host;
    return Hosted;
  }
  void SetRawMidiInput(bool on) override { RawMidi = on; }
  void LogMessage(StringView text) override { Messages.push_back(ToUtf8(text)); }
  void SetSettingsVisible(bool visible) override { Note(55, visible); }
  void SetInfoText(StringView text) override { InfoText = text; }
  String GetInfoText() override { return InfoText; }
  void ShowPluginEditor(std::int64_t value) override { Note(53, value); }
  void SetThreadingAllowed(bool allowed) override { Note(33, allowed); }
  void LockStatic() override { StaticLock.lock(); }
  void UnlockStatic() override { StaticLock.unlock(); }
  // Counts before returning, so the first ID is 1 and not 0.
  std::uint64_t NextUniqueID() override { return ++LastId; }
  bool GetPortName(bool, int, String& name) override {
    name = PortName;
    return !PortName.empty();
  }
  bool ForwardKey(int key, int flags, std::int64_t extra) override { return Note(65, key, flags, extra); }
  String GetHostPath(std::int64_t, std::int64_t) override { return HostFolder; }
  std::int64_t GetPathManager() override { return 0; }
  void SetKeystrokePriority(bool value) override { Note(67, value); }

  TVanticPlug* Hosted = nullptr;  // returned for a record without a file
  TVanticPlugHost* HostOfHosted = nullptr;
  std::vector<std::string> Requests;  // forwarded requests: the number, then the arguments

 private:
  static std::string TextOf(StringView text) { return ToUtf8(text); }
  static std::string TextOf(std::int64_t value) { return std::to_string(value); }
  // Joins the values with single spaces, so Note(65, 65, 2, 8) records "65 65 2 8" and a bool
  // becomes 0 or 1. The result is true in all cases, and requests that return it are answered with
  // 1.
  template <class... T>
  bool Note(const T&... values) {
    std::string line;
    ((line += (line.empty() ? "" : " ") + TextOf(values)), ...);
    Requests.push_back(line);
    return true;
  }
};

/// Hosts one of the native test plug-ins and switches it on.
struct HostedPlugin {
  static constexpr int Frames = 64;

  // Host and Module come before Plugin, so they exist when the wrapper is created and are still
  // there when it is destroyed.
  RecordingOwner Host;
  RecordingModule Module;
  std::unique_ptr<TVanticPlugin> Plugin;
  // Two values for each frame, which makes 128 for a block of 64.
  std::vector<float> Input = std::vector<float>(Frames * 2);
  // Render has a pointer array of the same length and takes one buffer for each entry, so both
  // numbers must change together.
  std::vector<std::vector<float>> Output = std::vector<std::vector<float>>(37, std::vector<float>(Frames * 2));

  explicit HostedPlugin(const std::string& name, std::int32_t kind = PluginKind::NativeEffect) {
    const String path = ToUtf16(TestPluginFile(name));
    Plugin = std::make_unique<TVanticPlugin>(&Host, MakePluginRecord(kind, ToUtf16(name), path),
                                             THostSettings{.BlockSize = Frames}, Module);
    // A plug-in that failed to load stays off, and the test can still read its ErrorText.
    if (Plugin->Valid) Plugin->SetActive(true);
  }
  explicit HostedPlugin(TVanticPlug& plug, std::int32_t kind = PluginKind::NativeEffect) {
    // Must be set before the wrapper is created, which asks the module for the plug-in while it is
    // being constructed. The plug-in still belongs to the caller and must outlive this object.
    Module.Hosted = &plug;
    Plugin = std::make_unique<TVanticPlugin>(&Host, MakePluginRecord(kind, u"Test", u""),
                                             THostSettings{.BlockSize = Frames}, Module);
    if (Plugin->Valid) Plugin->SetActive(true);
  }

  /// Hosts a plug-in of another format inside the wrapper.
  HostedPlugin(std::int32_t kind, const String& path)
      : Plugin(TVanticPlugin::CreateVanticPlugin(&Host, MakePluginRecord(kind, u"Plug-in", path),
                                                 THostSettings{.BlockSize = Frames}, Module)) {
    // The factory may return null, so tests have to check Plugin before they render.
    if (Plugin) Plugin->SetActive(true);
  }

  /// Renders one block and returns the main output's first value.
  float Render() {
    float* inputs[] = {Input.data()};
    std::array<float*, 37> outputs;
    for (std::size_t i = 0; i < outputs.size(); ++i) outputs[i] = Output[i].data();
    Plugin->Process(inputs, outputs.data(), Frames);
    // Belongs to each block: voices that have lost their last listener are ended here, not in
    // Process.
    Plugin->FinishBlock();
    return Output[0][0];
  }
  // Looks only at the main output of the last block, so a new Render replaces what it measures.
  float Peak() const {
    float peak = 0;
    for (const float value : Output[0]) peak = std::max(peak, std::abs(value));
    return peak;
  }
};

}  // namespace meshlo::test
