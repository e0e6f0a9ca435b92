#pragma once

#include <array>

#include "controls/BaseVectorForm.h"
#include "controls/HueField.h"
#include "controls/VectorDigiWheel.h"
#include "toolkit/painting/QuickPaintBox.h"
#include "toolkit/scrolling/VectorPanel.h"

namespace meshlo {

/// The dialog in which a colour is chosen: on a field of hues or among presets, by numbers, by its code or from those
/// chosen before.
class TPaletteEditorForm : public TOVBaseVectorForm {
  MESHLO_CLASS(TPaletteEditorForm, TOVBaseVectorForm)
 public:
  TColor CurColor = 0;
  TPoint Placement{-1, -1};  // on the screen; in its middle when X is -1

  TVectorPanel* ColorPropertiesBox = nullptr;
  TQuickPaintBox *HuePanel = nullptr, *LuminancePanel = nullptr, *PresetsPanel = nullptr;
  TQuickPaintBox *ColorPanel = nullptr, *HistoryPanel = nullptr;
  std::array<TVectorDigiWheel*, 6> Selectors{};  // by TValue
  std::array<TQuickBtn*, 3> ModeBtns{};          // by TPickerMode
  TQuickBtn *SnapBtn = nullptr, *SafeLockBtn = nullptr;
  TQuickBtn *RandomiseBtn = nullptr, *TypeInBtn = nullptr, *DefaultBtn = nullptr;
  TSysBtn *ResetBtn = nullptr, *OkBtn = nullptr;

  static void Form(FormReader& f);
  using Super::Create;
  void Create(TComponent* owner) override;

  /// True when the user accepted; CurColor is the colour then.
  bool Execute();
  const TPickedColor& Current() const { return current_; }

 private:
  enum TValue : int { Hue, Saturation, Luminance, Red, Green, Blue };
  class TDefinition;

  // Choosing
  void TakeShade(float hue, float sat, float lum);
  void TakeColor(TColor color);
  void KeepRules(TPickedColor& shade) const;
  /// The current shade with another value on one of its wheels.
  TPickedColor ShadeWith(int wheel, int value) const;
  void UpdateControls();
  void SetMode(TPickerMode mode);
  void SetSafeLock(bool value);
  void RenderHueField();
  THueField FieldOf(int width, int height, int margin, TPickerMode mode) const;

  // Handlers
  void KeyPressed(TObject*, std::uint16_t& key, TShiftState);
  void ModeClicked(TObject* sender) { SetMode(static_cast<TPickerMode>(static_cast<TControl*>(sender)->Tag)); }
  void SnapClicked(TObject*);
  void SafeLockClicked(TObject*);
  void RandomClicked(TObject*);
  void DefaultClicked(TObject*);
  void ResetClicked(TObject*);
  void TypeInClicked(TObject*);
  void Accept(TObject*) { SetModalResult(mrOk); }
  void SelectorChanged(TObject* sender);
  void SelectorPressed(TObject* sender, TMouseButton button, TShiftState, int, int);

  // The areas: what they show, and a press or drag on them
  void PaintHueField(TObject*);
  void PaintLuminance(TObject*);
  void PaintPresets(TObject*);
  void PaintColor(TObject*);
  void PaintHistory(TObject*);
  void PaintModeIcon(TObject* sender);
  void DrawModeIcons();
  void AreaPressed(TObject* sender, TMouseButton button, TShiftState, int x, int y);
  void AreaMoved(TObject* sender, TShiftState, int x, int y);
  void AreaReleased(TObject*, TMouseButton, TShiftState, int, int) { dragged_ = nullptr; }
  /// Whether something can be picked there.
  bool IsOnContent(const TObject* area, int x, int y);
  void Pick(const TObject* area, int x, int y);
  /// The rows of the strip, from light to dark.
  TRect LuminanceRows() const;
  /// Grey for an empty slot.
  static TColor HistoryColor(int slot);
  TRect HistoryCell(int slot) const;
  /// -1 beside them.
  int HistorySlotAt(int x, int y) const;
  /// As in HTML.
  static String CodeOf(TColor color);

  TPickedColor current_;
  TColor initialColor_ = 0;
  TPickerMode mode_ = HueCircle;
  const TObject* dragged_ = nullptr;
  Owned<TQuickFont> digitFont_;
  Owned<TDIB> field_;
  std::array<std::array<Owned<TDIB>, 2>, 3> icons_;  // of each mode, grey and coloured
};

}  // namespace meshlo
