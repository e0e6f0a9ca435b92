#pragma once

#include <array>
#include <vector>

#include "audio/ChannelSampleParams.h"
#include "controls/VectorWheel.h"
#include "controls/WAVScope.h"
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

/// A setting of a module's sample, by its place in the record.
struct TSampleField {
  std::size_t Offset, Size;
  std::uint32_t Bits = 0;  // of a switch

  std::uint32_t Read(const TSave_ChannelSampleParams& params) const;
  void Write(TSave_ChannelSampleParams& params, std::uint32_t value) const;
};

/// The page on which the user loads, sees and changes the sample of a module. The sample holds all settings.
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
  TPaintBoxSelector* EffectsTargetSelect = nullptr;  // which of the two pages of effects shows
  TVectorPanel* FXLegacyPanel = nullptr;
  TSwitchSelector* RevTypeSelect = nullptr;
  TQuickPopupMenu *NAWheelMenu = nullptr, *StretchTimeMenu = nullptr;
  TDropFileSourceEx* DropFileSource = nullptr;

  static void Form(FormReader& f);
  /// Names of wheels that a translation makes too long end with an ellipsis.
  void FitLabels();

  /// Both outlive the sheet, or it is given nullptr.
  void AttachCallback(TPluginFormCallbackIntf* callback);
  void UpdateFromSample();

 private:
  /// The entries of the menu for the stretch time; other numbers are beats, and bars above BarsFrom.
  enum : int { NoStretchTime = 0, OwnTempo = -1, ProjectTempo = -2, BarsFrom = 100 };

  template <class Control>
  struct TBound {
    Control* What;
    TSampleField Field;
  };

  void AddLabel(FormReader& f, StringView name, int centre, int top, StringView text);
  void AddEffects(FormReader& f);
  void AddLegacyEffects(FormReader& f);
  void AddStretching(FormReader& f);
  void AddFileBox(FormReader& f);
  TVectorWheel* AddWheel(FormReader& f, StringView name, TRect bounds, StringView hint, int min, int max, int value);
  TVectorWheel* BindWheel(FormReader& f, StringView name, TRect bounds, StringView hint, int min, int max, int value,
                          TSampleField field);
  void BindBox(FormReader& f, StringView name, TRect bounds, StringView caption, StringView hint, TSampleField field);

  /// nullptr without a module.
  TChannelSample* Channel() const;
  /// Tells the host once for each drag.
  void BeforeSampleChange(bool continuous);
  /// Processing takes long for long samples, and for stretched ones: then it waits for the end of the drag.
  void Change(const TSave_ChannelSampleParams& params, bool continuous);
  void ApplyPending();
  void ShowValue(TObject* wheel);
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
  std::vector<TQuickLabel*> labels_;  // below the wheels
  TSave_ChannelSampleParams pending_;
  bool isPending_ = false;
  bool announceNext_ = true;     // the next step of a drag is its first one
  double lastApplySeconds_ = 0;  // how long the sample took to change
  Owned<TQuickFont> titleFont_{New<TQuickFont>()};
};

}  // namespace meshlo
