#pragma once

#include <vector>

#include "controls/VectorWheel.h"
#include "controls/WAVScope.h"
#include "hosting/ChannelSampleParams.h"
#include "toolkit/buttons/CellSelector.h"
#include "toolkit/buttons/CheckBoxes.h"
#include "toolkit/buttons/QuickCombo.h"
#include "toolkit/forms/VectorForm.h"
#include "toolkit/scrolling/VectorPanel.h"
#include "toolkit/text/QuickLabel.h"

namespace meshlo {

class TChannelSample;
class TDropFileSourceEx;
class TPluginFormCallbackIntf;

/// The position of a setting in the record of a module's sample.
struct TSampleField {
  std::size_t Offset, Size;
  std::uint32_t Bits = 0;  // for a switch: its bits in the field

  std::uint32_t Read(const TSave_ChannelSampleParams& params) const;
  void Write(TSave_ChannelSampleParams& params, std::uint32_t value) const;
};

/// The page on which the user loads and edits the sample of a module. All settings are stored in the sample.
class TWrapperSmpSheetFrame : public TWPFrame {
  MESHLO_CLASS(TWrapperSmpSheetFrame, TWPFrame)
 public:
  static constexpr TPoint Size{558, 306};  // at 96 pixels per inch

  THQWAVScope* WAVScope = nullptr;
  TQuickLabel *FileLabel = nullptr, *FileNameLabel = nullptr, *AutoStretchModeLabel = nullptr;
  TQuickBtn *OpenBtn = nullptr, *FindInBrowserBtn = nullptr, *RemoveBtn = nullptr;
  TVectorWheel *PitchShiftWheel = nullptr, *StretchMulWheel = nullptr, *StretchTimeWheel = nullptr;
  TQuickCombo* StretchModeSelect = nullptr;
  TVectorWheel *SmpStartWheel = nullptr, *SmpEndWheel = nullptr;
  TPaintBoxSelector* EffectsPageSelect = nullptr;
  TVectorPanel* FXLegacyPanel = nullptr;
  TSwitchSelector* RevTypeSelect = nullptr;
  TQuickPopupMenu *WheelMenu = nullptr, *StretchTimeMenu = nullptr;
  TDropFileSourceEx* DropFileSource = nullptr;

  static void Form(FormReader& f);
  /// Ends the names of wheels with an ellipsis if the translation is too long.
  void FitLabels();

  /// The callback and its sample must outlive the sheet, unless nullptr is attached before.
  void AttachCallback(TPluginFormCallbackIntf* callback);
  void UpdateFromSample();

 private:
  /// Tags of the menu for the stretch time. Other tags are a number of beats, or BarsFrom plus a number of bars.
  enum : int { NoStretchTime = 0, OwnTempo = -1, ProjectTempo = -2, BarsFrom = 100 };

  template <class Control>
  struct TBound {
    Control* What;
    TSampleField Field;
  };

  void AddLabel(FormReader& f, StringView name, int center, int top, StringView text);
  void AddEffects(FormReader& f);
  void AddLegacyEffects(FormReader& f);
  void AddStretching(FormReader& f);
  void AddFileBox(FormReader& f);
  TVectorWheel* AddWheel(FormReader& f, StringView name, TRect bounds, StringView hint, int min, int max, int value);
  TVectorWheel* BindWheel(FormReader& f, StringView name, TRect bounds, StringView hint, int min, int max, int value,
                          TSampleField field);
  void BindBox(FormReader& f, StringView name, TRect bounds, StringView caption, StringView hint, TSampleField field);

  /// Returns nullptr if there is no module.
  TChannelSample* Channel() const;
  /// Announces a change to the host, once for each drag.
  void BeforeSampleChange(bool continuous);
  /// Applies settings. If processing the sample is slow, as for long or stretched samples, the settings are applied at
  /// the end of the drag.
  void Change(const TSave_ChannelSampleParams& params, bool continuous);
  void ApplyPending();
  void ShowValue(TObject* wheel);
  void WheelHovered(TObject* wheel);
  String HintText(const TVectorWheel& wheel) const;
  String ValueText(const TVectorWheel& wheel) const;
  String StretchTimeText(int value) const;
  void UpdateFileLabel();
  void UpdateAutoStretchLabel();

  void OpenClicked(TObject*);
  void FindClicked(TObject*);
  void RemoveClicked(TObject*);
  void WheelChanged(TObject* wheel);
  void WheelReleased(TObject*);
  void BoxClicked(TObject* box);
  void ReverbTypeChanged(TObject*);
  void StretchingChanged(TObject* sender);
  void StretchTimeChosen(TObject* item);
  void EffectsPageChanged(TObject*);
  void PaintEffectsPage(TObject*, int cell, float level, const TRect& rect);
  void WheelMenuOpens(TObject*);
  void ScopePressed(TObject*, TMouseButton, TShiftState, int x, int y);
  void ScopeDragged(TObject*, TShiftState shift, int x, int y);
  void PaintScope(TObject*);
  void PaintSample(TDIB& image, const TRect& bounds, bool bare);
  void PaintFormat(TDIB& image, TRect at);

  TPluginFormCallbackIntf* callback_ = nullptr;  // borrowed
  std::vector<TBound<TVectorWheel>> wheels_;
  std::vector<TBound<TVectorCheckBox>> boxes_;
  std::vector<TQuickLabel*> labels_;  // names below the wheels
  TSave_ChannelSampleParams pending_;
  bool isPending_ = false;
  bool announceNext_ = true;  // the next change starts a new drag
  Owned<TQuickFont> titleFont_{New<TQuickFont>()};
};

}  // namespace meshlo
