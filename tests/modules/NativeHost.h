#pragma once

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include "modules/VanticPlugin.h"
#include "support/Paths.h"

// Both sides that a native plug-in's owner shows it, recording what arrives.

namespace meshlo::test {

struct RecordingOwner : TAudioPluginHostIf {
  std::vector<std::pair<int, float>> Params;
  std::vector<std::pair<int, std::int32_t>> Outputs;
  std::vector<std::uint32_t> Midi;
  std::vector<TOutputVoiceStart> VoiceStarts;
  std::vector<std::string> Failures;
  std::vector<std::string> LogLines;
  std::vector<int> Changes;
  std::vector<std::pair<int, int>> MenuCommands;
  std::vector<std::string> Hints;
  int LatencyChanges = 0;
  int IOChanges = 0;
  int EditorResizes = 0;
  int VoiceUpdates = 0;
  int VoiceReleases = 0;
  bool Listens = true;  // somebody hears the voice outputs

  void ParamChanged(int index, float value) override { Params.emplace_back(index, value); }
  void OutputParamValue(int index, std::int32_t value) override { Outputs.emplace_back(index, value); }
  void OutputMidiMessage(std::uint32_t message, bool, int) override { Midi.push_back(message); }
  bool OutputVoiceStart(const TOutputVoiceStart& voice) override {
    VoiceStarts.push_back(voice);
    return Listens;
  }
  void OutputVoiceUpdate(int, std::int64_t, std::uint8_t, std::uint8_t, bool, float) override { ++VoiceUpdates; }
  void OutputVoiceRelease(int, std::int64_t, std::uint8_t, float) override { ++VoiceReleases; }
  void LatencyChanged() override { ++LatencyChanges; }
  void EditorResized(bool) override { ++EditorResizes; }
  void ShowHint(StringView text, int) override { Hints.push_back(ToUtf8(text)); }
  void IOChanged() override { ++IOChanges; }
  void PluginChanged(std::uint8_t flags, bool) override { Changes.push_back(flags); }
  void PluginFailed(StringView message) override { Failures.push_back(ToUtf8(message)); }
  void Log(StringView text, bool, int, bool) override { LogLines.push_back(ToUtf8(text)); }
  bool GetParamMenu(int index, int item, TParamMenuLine& line) override {
    line = {u"Item " + IntToText(item), 2};
    return index == 0 && item < 2;
  }
  void ParamMenuCommand(int index, int item) override { MenuCommands.emplace_back(index, item); }
};

struct RecordingModule : TOVPluginHostIf, THostRequestsIf {
  std::recursive_mutex StaticLock;
  std::uint64_t LastId = 0;
  String HostFolder = u"/host/";
  bool RawMidi = false;
  String InfoText;
  std::vector<std::string> Messages;
  double Milliseconds = 0;  // of the song
  String PortName;          // empty: the module does not know

  THostRequestsIf& RealHost() override { return *this; }
  TVanticPlug* CreateHostedPlugin(TVanticPlugHost* host, TVanticPlugin&) override {
    HostOfHosted = host;
    return Hosted;
  }
  void SetRawMidiInput(bool on) override { RawMidi = on; }
  String HostRequest14(StringView text) override { return u"/songs/" + String(text); }
  void HostRequest16(std::int64_t value, std::int64_t index) override { Note(16, value, index); }
  String HostRequest28(StringView text) override { return String(text); }
  void HostRequest32(StringView text, bool flag) override { Note(32, text, flag); }
  void HostRequest42(StringView text, std::int64_t index) override { Note(42, text, index); }
  void HostRequest43(StringView text) override { Note(43, text); }
  void ShowFileInBrowser(StringView file) override { Note(44, file); }
  void LogMessage(StringView text) override { Messages.push_back(ToUtf8(text)); }
  std::int64_t GetHostWindow() override { return 0; }
  std::int64_t HostRequest48() override { return Note(48); }
  void HostRequest49(StringView text) override { Note(49, text); }
  void SetSettingsVisible(bool visible) override { Note(55, visible); }
  String HostRequest7(StringView, std::int64_t) override { return {}; }
  void SetInfoText(StringView text) override { InfoText = text; }
  String GetInfoText() override { return InfoText; }
  void HostRequest17(std::int64_t index, std::int64_t value) override { Note(17, index, value); }
  bool HostCall26(String& text, std::int64_t, std::int64_t, std::int64_t) override {
    text = u"edited " + text;
    return true;
  }
  std::int64_t HostCall27(std::int64_t index, std::int64_t value) override { return index * 100 + value; }
  std::int64_t HostCall36(void*, std::int64_t) override { return 0; }
  std::int64_t HostCall43(void*, std::int64_t, std::int64_t) override { return 0; }
  void ShowPluginEditor(std::int64_t value) override { Note(53, value); }
  void SetThreadingAllowed(bool allowed) override { Note(33, allowed); }
  std::int64_t GetHostTimeInt() override { return 4711; }
  double GetHostTimeFloat() override { return 4711.5; }
  std::int64_t HostCall31(std::int64_t) override { return 0; }
  void LockStatic() override { StaticLock.lock(); }
  void UnlockStatic() override { StaticLock.unlock(); }
  void HostTimeQuery(int, std::int64_t, std::int64_t record) override {
    reinterpret_cast<THostTime*>(record)->Time = Milliseconds;
  }
  bool QueryHostRange(std::int64_t, std::int64_t (&range)[2]) override {
    range[0] = 1;
    range[1] = 2;
    return true;
  }
  std::uint64_t NextUniqueID() override { return ++LastId; }
  bool GetPortName(bool, int, String& name) override {
    name = PortName;
    return !PortName.empty();
  }
  void ShowPluginPicker(std::int64_t index, std::int64_t value) override { Note(57, index, value); }
  void HostRequest59() override { Note(59); }
  void HostRequest60(std::int64_t index, std::int64_t value) override { Note(60, index, value); }
  String HostRequest61(std::int64_t) override { return {}; }
  void FileDraggedOut() override { Note(63); }
  void HostRequest64() override { Note(64); }
  bool ForwardKey(int key, int flags, std::int64_t extra) override { return Note(65, key, flags, extra); }
  void HostRequest66(std::int64_t index, std::int64_t value) override { Note(66, index, value); }
  std::int64_t GetPluginMenuLayout() override { return Note(69); }
  void HostRequest70(std::int64_t index, StringView text) override { Note(70, index, text); }
  void BrowsePlugins(std::int64_t value) override { Note(15, value); }
  String GetHostPath(std::int64_t, std::int64_t) override { return HostFolder; }
  std::int64_t GetPathManager() override { return 0; }
  void SetPluginOption(bool flag) override { Note(67, flag); }
  std::int64_t HostRequest83(std::int64_t index, std::int64_t value) override { return Note(83, index, value); }
  std::int64_t HostRequest84(std::int64_t index, std::int64_t value) override { return Note(84, index, value); }
  void ReportEditorWindow(std::int64_t window, std::int64_t shown) override { Note(89, window, shown); }
  void OpenSampleFile() override {}
  String HostRequest92() override { return {}; }
  std::uint32_t GetHostValue() override { return 12; }
  bool GetIOBuffer(bool, int, TBufferInfo&) override { return false; }

  TVanticPlug* Hosted = nullptr;  // the answer for a record without a file
  TVanticPlugHost* HostOfHosted = nullptr;
  std::vector<std::string> Requests;  // that were passed on: the number, then the arguments

 private:
  static std::string TextOf(StringView text) { return ToUtf8(text); }
  static std::string TextOf(std::int64_t value) { return std::to_string(value); }
  template <class... T>
  bool Note(const T&... values) {
    std::string line;
    ((line += (line.empty() ? "" : " ") + TextOf(values)), ...);
    Requests.push_back(line);
    return true;
  }
};

/// One of the sample plug-ins, hosted and switched on.
struct HostedPlugin {
  static constexpr int Frames = 64;

  RecordingOwner Host;
  RecordingModule Module;
  std::unique_ptr<TVanticPlugin> Plugin;
  std::vector<float> Input = std::vector<float>(Frames * 2);
  std::vector<std::vector<float>> Output = std::vector<std::vector<float>>(37, std::vector<float>(Frames * 2));

  explicit HostedPlugin(const std::string& name, std::int32_t kind = 2) {
    const String path = ToUtf16(TestPluginFile(name));
    Plugin = std::make_unique<TVanticPlugin>(&Host, MakePluginRecord(kind, ToUtf16(name), path),
                                             THostSettings{.BlockSize = Frames}, Module);
    if (Plugin->Valid) Plugin->SetActive(true);
  }
  explicit HostedPlugin(TVanticPlug& plug, std::int32_t kind = 2) {
    Module.Hosted = &plug;
    Plugin = std::make_unique<TVanticPlugin>(&Host, MakePluginRecord(kind, u"Test", u""),
                                             THostSettings{.BlockSize = Frames}, Module);
    if (Plugin->Valid) Plugin->SetActive(true);
  }

  /// A plug-in of another format, inside the wrapper.
  HostedPlugin(std::int32_t kind, const String& path)
      : Plugin(TVanticPlugin::CreateVanticPlugin(&Host, MakePluginRecord(kind, u"Plug-in", path),
                                                 THostSettings{.BlockSize = Frames}, Module)) {
    if (Plugin) Plugin->SetActive(true);
  }

  /// Renders one block and returns the main output's first value.
  float Render() {
    float* inputs[] = {Input.data()};
    std::array<float*, 37> outputs;
    for (std::size_t i = 0; i < outputs.size(); ++i) outputs[i] = Output[i].data();
    Plugin->Process(inputs, outputs.data(), Frames);
    Plugin->FinishBlock();
    return Output[0][0];
  }
  float Peak() const {
    float peak = 0;
    for (const float value : Output[0]) peak = std::max(peak, std::abs(value));
    return peak;
  }
};

}  // namespace meshlo::test
