/*
 * Stands in for the plug-in module and its editor when a plug-in window is tested. A test sets the
 * fields that the window will ask for, operates the window, and then checks what the window
 * changed or which entries it left in the call log. Requests that have no field behind them are
 * ignored or get a fixed answer.
 */
#pragma once

#include <functional>
#include <optional>

#include "hosting/ChannelSample.h"
#include "modules/PluginWindow.h"

namespace meshlo::testing {

/// An editor that only stores its size.
class FakeEditor final : public TBaseAudioPluginEditor {
 public:
  TPoint Size{300, 200};
  // When false, opening is still counted but leaves the editor closed, like a plug-in without an
  // editor.
  bool Exists = true;
  int Opened = 0;

  void Open(TViewHandle parent, int x, int y) override {
    // The base class goes first, so that the values set below are the ones that remain.
    TBaseAudioPluginEditor::Open(parent, x, y);
    ++Opened;
    IsOpen = Exists;
    Width = Size.X;
    Height = Size.Y;
  }
};

/// Replaces the module behind a plug-in window. It has a real sample.
class FakeModule final : public TPluginFormCallbackIntf {
 public:
  std::vector<String> Programs;
  String Problem;
  std::optional<TEditorSizeLimits> Limits;
  // Handed out only together with Limits.
  TEditorSizeStep Step;
  std::vector<int> Keys;
  std::vector<std::string> Calls;
  // Must be set before the window asks for a rename, because calling an empty function throws.
  std::function<void()> OnRename;
  int Preset = 0;
  String Hint, DataPath;
  TChannelSample Sample;
  FakeEditor Editor;
  bool Settings = false, ShowsSettings = false, HasSample = false;

  void WindowClosed() override { Calls.push_back("close"); }
  void WindowHidden() override { Calls.push_back("hide"); }
  void RenameRequested() override { OnRename(); }
  String GetProblem() override { return Problem; }
  bool HasPresets(bool) override { return !Programs.empty(); }
  void GetPresetInfo(std::vector<String>& programs, std::vector<String>&) override { programs = Programs; }
  // The index is not kept within Programs, so a step of -1 from 0 gives -1.
  void StepPreset(int delta) override { Preset += delta; }
  void SelectPreset(int index) override { Preset = index; }
  int GetCurrentPreset() override { return Preset; }
  void SavePresetAs(TQuickPopupMenu*) override {}
  bool GetMenuAsTree() override { return false; }
  void SetMenuAsTree(bool) override {}
  void ShowPluginInBrowser() override {}
  bool HasSettings() override { return Settings; }
  void SetSettingsVisible(bool visible) override { ShowsSettings = visible; }
  bool PlaysSample() override { return HasSample; }
  bool IsDebugMode() override { return false; }
  std::optional<bool> GetKeystrokePriority() override { return std::nullopt; }
  void SetKeystrokePriority(bool) override {}
  bool KnowsMinimumEditorSize() override { return true; }
  void GetEditorSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override {
    // Without limits, the caller's own values stay as they were.
    if (!Limits) return;
    limits = *Limits;
    step = Step;
  }
  void SetEditorBounds(int, int, int width, int height) override {
    Editor.Width = width;
    Editor.Height = height;
  }
  void ForwardWindowMessage(TMessage&) override {}
  // Claims releases as well as presses, but records only presses.
  bool OfferKey(bool down, int key, TShiftState, std::int64_t) override {
    if (down) Keys.push_back(key);
    return true;
  }
  void ShowHint(StringView text, bool) override { Hint = text; }
  void ShowGraph() override {}
  // The comparison is case-sensitive: "a.wav" is accepted and "a.WAV" is not.
  bool AcceptsFile(StringView fileName) override { return fileName.ends_with(u".wav"); }
  void LoadFile(StringView fileName) override { Calls.push_back("load " + ToUtf8(String(fileName))); }
  TChannelSample& GetChannelSample() override { return Sample; }
  void ChooseSample() override { Calls.push_back("open sample"); }
  void ShowSampleInBrowser() override {}
  bool ClearSample() override { return Sample.RemoveSample(); }
  void BeforeChange() override { Calls.push_back("change"); }
  String GetDataPath() override { return DataPath; }
};

}  // namespace meshlo::testing
