/*
 * Imitates a plug-in window without showing anything: it stores what it is told and reports it
 * back. Attach must come before showing or hiding, since both reach through the stored editor.
 * Tests find the window through a static pointer, as the code under test may be what creates it.
 */
#pragma once

#include "modules/ModularPluginFormCallback.h"

namespace meshlo {

/// Replaces the window of a plug-in. Like the real one, it keeps the editor open as long as it is visible.
class FakeWindow final : public TPluginWindow {
 public:
  static inline FakeWindow* Last = nullptr;
  // Static, so a value set by one test stays until it is changed.
  static inline TRect Taken;  // the place of another window

  TPluginFormCallbackIntf* Callback = nullptr;
  TBaseAudioPluginEditor* Editor = nullptr;
  TRect Place{0, 0, 300, 200};
  bool Visible = false;
  int Sheet = 0;
  TViewHandle Neighbor = 0;
  String PresetName;

  FakeWindow() { Last = this; }
  ~FakeWindow() override { Last = nullptr; }

  void Attach(TBaseAudioPluginEditor& editor, TPluginFormCallbackIntf& callback) override {
    Editor = &editor;
    Callback = &callback;
  }
  TViewHandle GetHandle() const override { return 1; }
  void OpenEditor() override {}
  void Show() override { SetVisible(true); }
  void ShowNoActivate() override { SetVisible(true); }
  void Hide() override {
    // Visible is cleared before the callback, so hiding again from within it, or a second time
    // later, reports nothing. The editor still counts as open during the callback.
    if (std::exchange(Visible, false)) Callback->WindowHidden();
    SetVisible(false);
  }
  void BringToFront() override {}
  bool IsVisible() const override { return Visible; }
  bool IsFocused() const override { return Visible; }
  TRect GetBounds() const override { return Place; }
  std::pair<int, int> GetPosition() const override { return {Place.Left, Place.Top}; }
  void SetBounds(const TRect& bounds) override { Place = bounds; }
  // Only exactly equal bounds count as hidden, not overlapping ones.
  bool HidesAnother(const TRect& bounds) const override { return bounds == Taken; }
  void PlaceNextTo(TViewHandle anchor) override { Neighbor = anchor; }
  void SetCaption(StringView) override {}
  void FitToEditor() override {}
  void SetPresetName(StringView name) override { PresetName = name; }
  void UpdateProblem() override {}
  void UpdateSampleSheet() override {}
  int GetActiveSheet() const override { return Sheet; }
  void SetActiveSheet(int sheet) override { Sheet = sheet; }
  bool ForwardKey(bool, int, TShiftState, std::int64_t) override { return false; }

 private:
  void SetVisible(bool visible) {
    Visible = visible;
    Editor->IsOpen = visible;
    Editor->Width = 300;
    Editor->Height = 200;
  }
};

}  // namespace meshlo
