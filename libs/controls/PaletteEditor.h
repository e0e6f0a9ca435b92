#pragma once

#include <array>

#include "controls/BaseVectorForm.h"
#include "controls/HueField.h"
#include "controls/VectorDigiWheel.h"
#include "toolkit/painting/QuickPaintBox.h"
#include "toolkit/scrolling/VectorPanel.h"
#include "toolkit/text/QuickLabel.h"

namespace meshlo {

/// A dialog for selecting a color: on a field of hues, among presets, by numbers, by its code, or from earlier
/// colors.
class TPaletteEditorForm : public TOVBaseVectorForm {
  MESHLO_CLASS(TPaletteEditorForm, TOVBaseVectorForm)
 public:
  TColor CurColor = 0;
  TPoint Placement{-1, -1};  // on the screen; centered if X is -1

  TVectorPanel* ColorPropertiesBox = nullptr;
  TQuickPaintBox *HuePanel = nullptr, *LuminancePanel = nullptr, *PresetsPanel = nullptr;
  TQuickPaintBox *ColorPanel = nullptr, *HistoryPanel = nullptr;
  TQuickLabel* HueLabel = nullptr;
  std::array<TVectorDigiWheel*, 6> Selectors{};  // indexed by TValue
  std::array<TQuickBtn*, 3> ModeBtns{};          // indexed by TPickerMode
  TQuickBtn *SnapBtn = nullptr, *SafeLockBtn = nullptr;
  TQuickBtn *RandomiseBtn = nullptr, *TypeInBtn = nullptr, *DefaultBtn = nullptr;
  TSysBtn *ResetBtn = nullptr, *OkBtn = nullptr;

  static void Form(FormReader& f);
  using Super::Create;
  void Create(TComponent* owner) override;

  /// Returns whether the user accepted. CurColor is then the selected color.
  bool Execute();
  const TPickedColor& Current() const { return current_; }

 private:
  enum TValue : int { Hue, Saturation, Luminance, Red, Green, Blue };
  class TDefinition;

  // Selection
  void SelectShade(float hue, float sat, float lum);
  void SelectColor(TColor color);
  void ApplyRestrictions(TPickedColor& shade) const;
  /// Returns the shade that results if this wheel is set to `value`.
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

  // Painting of the areas, and mouse actions in them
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
  /// Returns whether there is a color to select at this point.
  bool IsOnContent(const TObject* area, int x, int y);
  void Pick(const TObject* area, int x, int y);
  /// Returns the area of the luminance strip, in which rows go from light to dark.
  TRect LuminanceRows() const;
  /// Returns gray for an empty slot.
  static TColor HistoryColor(int slot);
  TRect HistoryCell(int slot) const;
  /// Returns -1 if there is no slot at this point.
  int HistorySlotAt(int x, int y) const;
  /// Returns the color as in HTML: "#RRGGBB".
  static String CodeOf(TColor color);

  TPickedColor current_;
  TColor initialColor_ = 0;
  TPickerMode mode_ = HueCircle;
  const TObject* dragged_ = nullptr;
  Owned<TQuickFont> digitFont_;
  Owned<TDIB> field_;
  std::array<std::array<Owned<TDIB>, 2>, 3> icons_;  // for each mode, gray and colored
};

}  // namespace meshlo
