#include <algorithm>
#include <array>

#include "editor/SampleSheet.h"
#include "editor/WrapperPluginForm.h"
#include "modules/PluginWindow.h"
#include "raster/SystemColors.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"
#include "toolkit/forms/NewCaption.h"
#include "window/Screen.h"

// How the window and the editor in it adapt to each other's size, and which buttons fit into the title bar.

namespace meshlo {
namespace {

constexpr TPoint NoEditorSize{320, 64}, ProblemSize{420, 110}, MinSizeableEditor{200, 100};
constexpr int MinWidth = 59, RolledUpWidth = 200;

}  // namespace

// --- The editor

void TWrapperPluginForm::UpdateEditorOpen() {
  const bool wanted = shown_ && !RolledUp();
  if (!editor_ || std::exchange(editorWanted_, wanted) == wanted) return;
  if (wanted && !callback_->GetProblem().empty()) return UpdateProblem();
  {
    const During busy(fitting_, true);  // the editor reports sizes while it opens
    if (wanted) {
      const AtExit done([cursor = Screen->Cursor()] { Screen->SetCursor(cursor); });
      Screen->SetCursor(crHourGlass);  // large editors take seconds
      EditorArea->SetVisible(true);
      editor_->Open(reinterpret_cast<TViewHandle>(EditorArea->GetNSView()), 0, 0);
      callback_->SetSettingsVisible(SettingsBtn->Down() && PluginSheet->Visible());
    } else if (editor_->IsOpen) {
      editor_->Close();
    }
  }
  if (wanted) UpdateNoEditorLabel();
}

void TWrapperPluginForm::UpdateProblem() {
  if (!callback_ || callback_->GetProblem().empty()) {
    if (!EditorArea->Visible()) editorWanted_ = false;  // so that UpdateEditorOpen opens the editor again
    return UpdateEditorOpen();
  }
  if (IsEditorShown()) {
    const During busy(fitting_, true);
    editor_->Close();
  }
  EditorArea->SetVisible(false);  // the plug-in may not have removed its own window
  if (editorWanted_) UpdateNoEditorLabel();
}

void TWrapperPluginForm::UpdateNoEditorLabel() {
  const String problem = callback_ ? callback_->GetProblem() : String();
  NoEditorLabel->SetCaption(problem.empty() ? TranslateText(u"This plugin has no editor") : problem);
  NoEditorLabel->SetVisible(!IsEditorShown());
  FitToEditor();
}

void TWrapperPluginForm::ReadSizeLimits() {
  if (!IsEditorShown() || IsSampleShown()) {
    const bool hasProblem = callback_ && !callback_->GetProblem().empty();
    const TPoint size = IsSampleShown() ? TWrapperSmpSheetFrame::Size : hasProblem ? ProblemSize : NoEditorSize;
    const int width = DispMetrics().ScaleFloor(size.X), height = DispMetrics().ScaleFloor(size.Y);
    limits_ = {width, height, width, height};
    step_ = {1, 1};
    return;
  }
  limits_ = {editor_->Width, editor_->Height, editor_->Width, editor_->Height};
  step_ = {1, 1};
  callback_->GetEditorSizeLimits(limits_, step_);
  if (!callback_->KnowsMinimumEditorSize() && limits_.MinWidth < limits_.MaxWidth &&
      limits_.MinHeight < limits_.MaxHeight) {
    limits_.MinWidth = std::min(limits_.MinWidth, DispMetrics().ScaleFloor(MinSizeableEditor.X));
    limits_.MinHeight = std::min(limits_.MinHeight, DispMetrics().ScaleFloor(MinSizeableEditor.Y));
  }
  limits_.MinWidth = std::clamp(limits_.MinWidth, 0, Unlimited);
  limits_.MinHeight = std::clamp(limits_.MinHeight, 0, Unlimited);
  limits_.MaxWidth = std::clamp(limits_.MaxWidth, limits_.MinWidth, Unlimited);
  limits_.MaxHeight = std::clamp(limits_.MaxHeight, limits_.MinHeight, Unlimited);
  step_ = {std::max(step_.X, 1), std::max(step_.Y, 1)};
}

TPoint TWrapperPluginForm::SpaceAroundEditor() {
  const TVectorSheet& page = IsSampleShown() ? *SmpSheet : *PluginSheet;
  const TMargins& margins = page.Margins;
  return {margins.Left() + margins.Right(), page.Top() - GetInnerRect().Top + margins.Bottom()};
}

/// Returns the height of a window that is rolled up. The window ends above the controls below the caption, which would
/// cover its frame.
int TWrapperPluginForm::RolledUpHeight() {
  const int below = TopPanel->Visible() ? TopPanel->Top() : PluginSheet->Top();
  return below - FrameMargins().Bottom - GetInnerRect().Top;
}

void TWrapperPluginForm::FitToEditor() {
  if (!editor_ || !shown_ || fitting_ || RolledUp()) return;
  {
    const During fitting(fitting_, true);
    const TPoint before{Width(), Height()};
    ReadSizeLimits();
    const bool isFixed = limits_.MinWidth == limits_.MaxWidth && limits_.MinHeight == limits_.MaxHeight;
    if (isFixed && Maximized()) SetMaximized(false);
    if (const TVectorFormStyle style = isFixed ? fsFlat : fsSizeable; std::exchange(frame_, style) != style) {
      const TPoint corner{Left(), Top()};
      ApplyStyleMetrics(style);
      SetBounds(corner.X, corner.Y, Width(), Height());
    }
    const TDispMetrics& metrics = DispMetrics();
    const TPoint around = SpaceAroundEditor();
    const int min = metrics.ScaleFloor(MinWidth);
    SetSizeLimits({std::max(limits_.MinWidth + around.X, min), limits_.MinHeight + around.Y},
                  {std::max(limits_.MaxWidth + around.X, min), limits_.MaxHeight + around.Y}, {step_.X, step_.Y});
    SetRolledUpSize({metrics.ScaleFloor(RolledUpWidth), RolledUpHeight()});
    const bool hasEditor = IsEditorShown() && !IsSampleShown();
    const int width = hasEditor ? editor_->Width : limits_.MinWidth;
    const int height = hasEditor ? editor_->Height : limits_.MinHeight;
    const bool fillsScreen = !Maximized() && FitIntoScreen({width + around.X, height + around.Y});
    // If the user has moved the window partly off the screen, it comes back only along the side that grew.
    const TRect inside = Screen->FitIntoWorkArea(BoundsRect());
    SetBounds(Width() > before.X ? inside.Left : Left(), Height() > before.Y ? inside.Top : Top(), Width(), Height());
    if (!IsSampleShown()) PlaceEditor(width, height);
    const bool isCut = PluginSheet->Width() < width || PluginSheet->Height() < height;
    if (hasEditor && !isFixed && (fillsScreen || isCut)) FillPage();
  }
  LayOutCaptionButtons();
}

/// Resizes the window as far as the screen allows. If the size fits in neither direction, the window was maximized when
/// it was saved, or comes from a larger screen. It is maximized then, and the function returns true.
bool TWrapperPluginForm::FitIntoScreen(TPoint size) {
  const TRect area = GetMonitor()->WorkAreaRect(), &frame = FrameMargins();
  TPoint max{area.Width() - frame.Left - frame.Right, area.Height() - frame.Top - frame.Bottom};
  const bool fillsScreen = CanBeMaximized() && size.X > max.X && size.Y > max.Y;
  if (fillsScreen) max = {max.X * 3 / 4, max.Y * 3 / 4};  // the size after the user restores the window
  SetInnerBoundsState(MaxInt, MaxInt, ClampInnerWidth(std::min(size.X, max.X)),
                      ClampInnerHeight(std::min(size.Y, max.Y)));
  if (fillsScreen) {
    SetBoundsRect(Screen->FitIntoWorkArea(BoundsRect()));
    SetMaximized(true);
  }
  return fillsScreen;
}

/// Places the editor, in the middle if the window is wider.
void TWrapperPluginForm::PlaceEditor(int width, int height) {
  EditorArea->SetBounds(std::max((PluginSheet->Width() - width) / 2, 0), 0, width, height);
}

/// Called when the page has another size.
void TWrapperPluginForm::FitEditor(TObject*) {
  if (!fitting_ && !RolledUp() && IsEditorShown() && callback_ && !IsSampleShown()) FillPage();
}

/// Gives the editor the largest size that fits into the page.
void TWrapperPluginForm::FillPage() {
  const auto fit = [](int size, int min, int max, int step) {
    return std::clamp(size - (size - min) % step, min, max);
  };
  const int width = fit(PluginSheet->Width(), limits_.MinWidth, limits_.MaxWidth, step_.X);
  const int height = fit(PluginSheet->Height(), limits_.MinHeight, limits_.MaxHeight, step_.Y);
  PlaceEditor(width, height);
  callback_->SetEditorBounds(0, 0, width, height);
}

void TWrapperPluginForm::Resize() {
  Super::Resize();
  if (!editor_ || !shown_ || fitting_) return;
  UpdateEditorOpen();
  LayOutCaptionButtons();
}

// --- The title bar

/// Places the buttons from the right. If there is not enough room, the leftmost buttons are hidden first. The close
/// button always stays.
void TWrapperPluginForm::LayOutCaptionButtons() {
  if (!callback_) return;
  const TDispMetrics& metrics = DispMetrics();
  const bool hasPresets = callback_->HasPresets(false);
  const bool canMaximize = MaxSize().X >= Unlimited;
  MaxBtn->SetCaption(Maximized() ? u"p" : u"o");
  const int side = CloseBtn->Width();

  bool showsName = false;
  if (hasPresets) {
    const int room = Width() - NewCaption->GetTextRight() - 2 * side - NextPresetBtn->Width() - PrevPresetBtn->Width() -
                     metrics.ScaleFloor(18) - (canMaximize ? MaxBtn->Width() : 0);
    showsName = metrics.ScaleFloor(45) < room;
    if (showsName) PresetSelect->SetWidth(std::min(room, PresetSelect->GetCaptionWidth() + metrics.ScaleFloor(12)));
  }
  struct TPlace {
    TQuickBtn* Button;
    bool Wanted;
  };
  const std::array<TPlace, 7> buttons{{{KeystrokePriorityBtn, callback_ && callback_->GetKeystrokePriority()},
                                       {PresetSelect, showsName},
                                       {PrevPresetBtn, hasPresets},
                                       {NextPresetBtn, hasPresets},
                                       {RollUpBtn, true},
                                       {MaxBtn, canMaximize},
                                       {CloseBtn, true}}};
  const auto wanted = std::ranges::count_if(buttons, &TPlace::Wanted);
  const int min = metrics.ScaleFloor(128) - (hasPresets && wanted >= 5 ? side : 0);
  int right = NewCaption->Width() - metrics.ScaleFloor(1);
  for (int i = static_cast<int>(buttons.size()) - 1; i >= 0; --i) {
    const auto& [button, isWanted] = buttons[static_cast<std::size_t>(i)];
    const bool fits = button == CloseBtn || Width() - (static_cast<int>(buttons.size()) - i) * side >= min;
    button->SetVisible(isWanted && fits);
    if (!button->Visible()) continue;
    right -= button->Width();
    button->SetBounds(right, (NewCaption->Height() - button->Height()) / 2, button->Width(), button->Height());
    if (button == RollUpBtn) right -= metrics.ScaleFloor(4);
  }
  NewCaption->TextRightGap = NewCaption->Width() - right;
  NewCaption->Invalidate();
}

/// Paints a plate behind the preset buttons.
void TWrapperPluginForm::PaintCaption(TObject*) {
  if (!PresetSelect->Visible()) return;
  const auto unit = [this](float length) { return DispMetrics().ScaleFloor(length); };
  const TPixel plate = SwapRedBlueOpaque(ColorAddBrightness(RGBOf(GetBackgroundColor()), -8));
  const TRect rect{PresetSelect->Left() - unit(2), unit(2), NextPresetBtn->Left() + NextPresetBtn->Width() + unit(1),
                   NewCaption->Height() - unit(2)};
  NewCaption->QuickCanvas().DIB->FillRoundRect(rect, unit(3), plate, 256);
}

void TWrapperPluginForm::CaptionPressed(TObject*, TMouseButton button, TShiftState, int, int) {
  if (!callback_) return;
  if (button == mbRight) {
    callback_->ShowGraph();
    ReleaseQuickCapture(NewCaption);
  } else if (button == mbMiddle) {
    callback_->RenameRequested();
  }
}

/// Rolls the window up or down. If it can be maximized, a double click does that instead.
void TWrapperPluginForm::CaptionDoubleClicked(TObject*) {
  if (!CanBeMaximized()) SetRolledUp(!RolledUp());
}

}  // namespace meshlo
