#pragma once

#include "controls/BaseVectorForm.h"
#include "editor/PresetMenu.h"
#include "hosting/AudioPluginEditor.h"
#include "toolkit/buttons/SheetSelector.h"
#include "toolkit/text/QuickLabel.h"

namespace meshlo {

class TDropFileTarget;
class TPluginFormCallbackIntf;
class TWrapperSmpSheetFrame;

/// The window around the editor of a hosted plug-in. The editor is open while the window is shown and not rolled up;
/// the window is as large as the editor wishes, and the editor follows when the user resizes the window.
class TWrapperPluginForm : public TOVBaseVectorForm {
  MESHLO_CLASS(TWrapperPluginForm, TOVBaseVectorForm)
 public:
  TQuickBtn *SettingsBtn = nullptr, *KeyboardFocusBtn = nullptr;
  TQuickBtn *PresetSelect = nullptr, *PrevPresetBtn = nullptr, *NextPresetBtn = nullptr;
  TVectorPanel* TopPanel = nullptr;  // the tabs of the pages, for plug-ins that play a sample
  TQuickSheetSelector* SheetSelect = nullptr;
  TVectorSheet *PluginSheet = nullptr, *SmpSheet = nullptr;
  TWrapperSmpSheetFrame* SmpSheetFrame = nullptr;
  TQuickWinControl* EditorArea = nullptr;  // as large as the editor
  TQuickLabel* NoEditorLabel = nullptr;
  TPresetMenu* PresetPopup = nullptr;
  TDropFileTarget* DropFileTarget = nullptr;

  static void Form(FormReader& f);
  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;

  /// Both outlive the form, or Detach is called.
  void Attach(TBaseAudioPluginEditor& editor, TPluginFormCallbackIntf& callback);
  void Detach();

  /// Before the form is shown, which then comes with the size of the editor.
  void OpenEditor();
  /// The editor has another size, or other limits.
  void FitToEditor();
  void SetModuleCaption(StringView value);
  void SetPresetName(StringView value);
  /// In place of the editor.
  void ShowProblem();
  void UpdateSampleSheet();
  /// 0 is the plug-in's editor; the pages of its settings count from 1, with SecondEffects for the sample's.
  int GetActiveSheet() const;
  void SetActiveSheet(int sheet);
  /// The keys of the window itself; false for others.
  bool UsesKey(int key) const;
  void UseKey(int key);

  void Resize() override;
  void WndProc(TMessage& message) override;
  void KeyDown(std::uint16_t& key, TShiftState shift) override;
  void KeyUp(std::uint16_t& key, TShiftState shift) override;
  void MouseWheelHandler(TMessage& message) override;
  void DoClose(TCloseAction& action) override;

 protected:
  void DoShow() override;
  void DoHide() override;

 private:
  static constexpr int SecondEffects = 16;

  bool IsEditorShown() const { return editor_ && editor_->IsOpen; }
  bool PlaysSample() const;
  bool IsSampleShown() const { return SmpSheet->Visible(); }
  int SettingsSheet() const;  // that the tabs are at
  void UpdateEditorOpen();
  void ShowWhyNoEditor();
  bool FitIntoScreen(TPoint size);
  void FitEditor(TObject*);
  void FillPage();
  void PlaceEditor(int width, int height);
  void ReadSizeLimits();
  TPoint SpaceAroundEditor();
  int RolledUpHeight();
  void UpdateTopPanel();
  void LayOutCaptionButtons();
  void UpdateCaptionText();
  void ForwardKey(bool down, std::uint16_t& key, TShiftState shift);

  void PaintCaption(TObject*);
  void CaptionPressed(TObject*, TMouseButton button, TShiftState, int, int);
  void CaptionDoubleClicked(TObject*);
  void SettingsClicked(TObject*);
  void SheetChanged(TObject*);
  void KeyboardFocusClicked(TObject*);
  void PresetReleased(TObject*, TMouseButton button, TShiftState, int, int);
  void PresetArrowClicked(TObject* sender);
  void PresetArrowPressed(TObject* sender, TMouseButton button, TShiftState shift, int, int);
  void FilesOver(TObject*, TShiftState, TPoint, std::int32_t& effect);
  void FilesDropped(TObject*, TShiftState, TPoint, std::int32_t& effect);

  // Borrowed, both or none.
  TBaseAudioPluginEditor* editor_ = nullptr;
  TPluginFormCallbackIntf* callback_ = nullptr;
  String moduleCaption_;
  TEditorSizeLimits limits_;  // of the editor
  TEditorSizeStep step_{1, 1};
  TVectorFormStyle frame_ = fsFlat;
  bool shown_ = false;         // from OpenEditor on
  bool editorWanted_ = false;  // was opened; some plug-ins have none
  bool fitting_ = false;       // the form follows the editor, not the other way round
  bool forwarding_ = false;    // a message is with the plug-in, which may pass it back
  int lastSettingsSheet_ = 1;
};

}  // namespace meshlo
