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

/// The window around the editor of a hosted plug-in. The editor is open while the window is shown and not rolled up.
/// The window takes the size that the editor requests, and the editor is resized when the user resizes the window.
class TWrapperPluginForm : public TOVBaseVectorForm {
  MESHLO_CLASS(TWrapperPluginForm, TOVBaseVectorForm)
 public:
  TQuickBtn *SettingsBtn = nullptr, *KeystrokePriorityBtn = nullptr;
  TQuickBtn *PresetSelect = nullptr, *PrevPresetBtn = nullptr, *NextPresetBtn = nullptr;
  TVectorPanel* TopPanel = nullptr;  // tabs of the settings pages, for plug-ins that play a sample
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

  /// Both must outlive the form, unless Detach is called before.
  void Attach(TBaseAudioPluginEditor& editor, TPluginFormCallbackIntf& callback);
  void Detach();

  /// Opens the plug-in's editor before the form is shown, so that the form appears in its final size.
  void OpenEditor();
  /// Adapts the form after the editor's size or its limits changed.
  void FitToEditor();
  void SetModuleCaption(StringView value);
  void SetPresetName(StringView value);
  /// Shows the plug-in's problem in place of its editor, or the editor again if the problem has been solved.
  void UpdateProblem();
  void UpdateSampleSheet();
  /// Returns 0 for the plug-in's editor, otherwise the number of a settings page, from 1 on. SecondEffects is added
  /// while the sample page shows its second page of effects.
  int GetActiveSheet() const;
  void SetActiveSheet(int sheet);
  /// Returns whether the window itself handles the key.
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
  int SettingsSheet() const;  // number of the selected settings page
  void UpdateEditorOpen();
  void UpdateNoEditorLabel();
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
  void KeystrokePriorityClicked(TObject*);
  void PresetReleased(TObject*, TMouseButton button, TShiftState, int, int);
  void PresetArrowClicked(TObject* sender);
  void PresetArrowPressed(TObject* sender, TMouseButton button, TShiftState shift, int, int);
  void FilesOver(TObject*, TShiftState, TPoint, std::int32_t& effect);
  void FilesDropped(TObject*, TShiftState, TPoint, std::int32_t& effect);

  // Borrowed. Either both are set or neither.
  TBaseAudioPluginEditor* editor_ = nullptr;
  TPluginFormCallbackIntf* callback_ = nullptr;
  String moduleCaption_;
  TEditorSizeLimits limits_;  // the editor's size limits
  TEditorSizeStep step_{1, 1};
  TVectorFormStyle frame_ = fsFlat;
  bool shown_ = false;         // set by OpenEditor, until the form is hidden
  bool editorWanted_ = false;  // should be open; some plug-ins have no editor
  bool fitting_ = false;       // the form is adapting to the editor, which must not follow
  bool forwarding_ = false;    // the plug-in is handling a message, and may send it back
  int lastSettingsSheet_ = 1;
};

}  // namespace meshlo
