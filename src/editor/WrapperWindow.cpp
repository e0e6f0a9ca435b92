#include "editor/WrapperWindow.h"

#include <algorithm>
#include <limits>

#include "editor/WrapperPluginForm.h"
#include "runtime/MainQueue.h"
#include "toolkit/forms/NewCaption.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

/// Returns which part of the rectangle is covered by the other one, from 0 to 1.
double CoveredPart(const TRect& rect, const TRect& by) {
  const TRect common = Intersection(rect, by);
  return common.Empty() ? 0 : 1.0 * common.Width() / rect.Width() * common.Height() / rect.Height();
}

/// Returns the place inside `area` where a window covers the smallest parts of the `taken` rectangles, in total. If
/// several places are equally good, returns the one that is nearest to `wish`.
TRect FindPlace(const std::vector<TRect>& taken, const TRect& area, TPoint size, TPoint wish) {
  constexpr int gap = 8;
  std::vector<int> columns, rows;
  for (const TRect& rect : taken) {
    columns.insert(columns.end(), {rect.Right + gap, rect.Left - gap - size.X});
    rows.insert(rows.end(), {rect.Top, rect.Bottom + gap, rect.Top - gap - size.Y});
  }
  TRect best;
  std::pair least{std::numeric_limits<double>::max(), 0};
  for (const int column : columns) {
    for (const int row : rows) {
      const int left = std::max(std::min(column, area.Right - size.X), area.Left);
      const int top = std::max(std::min(row, area.Bottom - size.Y), area.Top);
      const TRect place{left, top, left + size.X, top + size.Y};
      double covered = 0;
      for (const TRect& rect : taken) covered += CoveredPart(rect, place);
      const std::pair cost{covered, std::abs(left - wish.X) + std::abs(top - wish.Y)};
      if (cost < least) least = cost, best = place;
    }
  }
  return best;
}

/// Returns whether the window has the same upper left corner as the rectangle, to within one pixel horizontally. For a
/// window that is rolled up or maximized, this is the corner to which it will return.
bool HasCorner(TWrapperPluginForm& form, const TRect& rect) {
  const TRect bounds = form.NormalBounds();
  return std::abs(bounds.Left - rect.Left) <= 1 && bounds.Top == rect.Top;
}

/// Lets a module control its window, which is a TWrapperPluginForm.
class TWrapperWindow final : public TPluginWindow {
 public:
  ~TWrapperWindow() override {
    form_->Hide();
    form_->Detach();
    form_->Release();  // a handler of the form may be running when the module is deleted
  }

  void Attach(TBaseAudioPluginEditor& editor, TPluginFormCallbackIntf& callback) override {
    form_->Attach(editor, callback);
  }
  TViewHandle GetHandle() const override { return reinterpret_cast<TViewHandle>(form_->NativeWindow()); }

  void OpenEditor() override { form_->OpenEditor(); }
  void Show() override { form_->Show(); }
  void ShowNoActivate() override { form_->ShowNoActivate(); }
  void Hide() override { form_->Hide(); }
  void BringToFront() override {
    form_->BringToFront();
    if (!IsFocused()) form_->SetFocus();  // otherwise, a text field of the plug-in would lose the focus
  }
  bool IsVisible() const override { return form_->Visible(); }
  bool IsFocused() const override { return form_->HoldsActiveForm(); }
  TRect GetBounds() const override { return form_->BoundsRect(); }
  std::pair<int, int> GetPosition() const override {
    const TRect bounds = form_->NormalBounds();
    return {bounds.Left, bounds.Top};
  }
  /// Moves the bounds onto a screen. The screen on which the window was before may no longer exist. If a window with
  /// the same title is already there, this one belongs to a copy of the plug-in and is shifted.
  void SetBounds(const TRect& wanted) override {
    const TRect bounds = Screen->FitIntoWorkArea(wanted);
    const bool isCopy = std::ranges::any_of(OtherWindows(), [&](TWrapperPluginForm* other) {
      return other->Caption() == form_->Caption() && HasCorner(*other, bounds);
    });
    form_->SetBoundsRect(isCopy ? StepAside(bounds) : bounds);
  }
  bool HidesAnother(const TRect& wanted) const override;
  void PlaceNextTo(TViewHandle anchor) override;

  void SetCaption(StringView caption) override { form_->SetModuleCaption(caption); }
  void FitToEditor() override { form_->FitToEditor(); }
  void SetPresetName(StringView name) override { form_->SetPresetName(name); }
  void UpdateProblem() override { form_->UpdateProblem(); }
  void UpdateSampleSheet() override { form_->UpdateSampleSheet(); }
  int GetActiveSheet() const override { return form_->GetActiveSheet(); }
  void SetActiveSheet(int sheet) override { form_->SetActiveSheet(sheet); }

  /// Handles the key later, because the plug-in is still handling it, and the key may close the plug-in's editor.
  bool ForwardKey(bool down, int key, TShiftState, std::int64_t) override {
    if (!down || !form_->UsesKey(key)) return false;
    MainQueue::Queue([form = form_, key] { form->UseKey(key); }, form_);
    return true;
  }

 private:
  /// Returns the other plug-in windows that are on a screen.
  std::vector<TWrapperPluginForm*> OtherWindows() const;
  TRect StepAside(TRect bounds) const;

  TWrapperPluginForm* const form_ = New<TWrapperPluginForm>(nullptr);  // deletes itself after Release
};

std::vector<TWrapperPluginForm*> TWrapperWindow::OtherWindows() const {
  std::vector<TWrapperPluginForm*> windows;
  for (TCustomForm* form : Screen->CustomForms()) {
    auto* const other = dynamic_cast<TWrapperPluginForm*>(form);
    if (other && other != form_ && other->Visible() && other->WindowState() != wsMinimized) windows.push_back(other);
  }
  return windows;
}

/// Returns whether the window would hide another plug-in window at this place, or have the same upper left corner.
/// One pixel does not count, because some window managers move a window that is wider than the screen to its edge.
bool TWrapperWindow::HidesAnother(const TRect& wanted) const {
  const TRect bounds = Screen->FitIntoWorkArea(wanted);
  return std::ranges::any_of(OtherWindows(), [&](TWrapperPluginForm* other) {
    return HasCorner(*other, bounds) || Intersection(other->BoundsRect(), Grown(bounds, 1)) == other->BoundsRect();
  });
}

/// Shifts the window, within the screen, until it hides no other plug-in window completely.
TRect TWrapperWindow::StepAside(TRect bounds) const {
  const TRect area = Screen->MonitorFromRect(bounds)->WorkAreaRect();
  const int step = form_->NewCaption->Height();
  const int right = bounds.Right + step <= area.Right ? step : -step;
  const int down = bounds.Bottom + step <= area.Bottom ? step : -step;
  // A window that is larger than one of two monitors can jump back and forth between them.
  for (int tries = 0; tries < 100 && HidesAnother(bounds); ++tries)
    bounds = Screen->FitIntoWorkArea(bounds.Moved(right, down));
  return bounds;
}

/// Places the window to the right of the editor that has this view. If there is not enough room, the window goes where
/// it covers as little as possible of the editor and of other plug-in windows.
void TWrapperWindow::PlaceNextTo(TViewHandle anchor) {
  const auto view = reinterpret_cast<BridgeHandle>(anchor);
  const BridgeHandle window = Cocoa.QNViewGetWindow(view);
  if (!window || form_->Maximized()) return;
  const TRect editor = GetWindowRect(view);
  std::vector<TRect> taken{ObjectGetPropRect(window, WindowProp::Frame)};
  taken.front().Top -= form_->NewCaption->Height();  // the title bar, which the window manager adds
  // The higher a part of the editor is, the more often it counts, because the modules of a new song are at the top.
  for (int fifths = 1; fifths <= 5; ++fifths)
    taken.push_back({editor.Left, editor.Top, editor.Right, editor.Top + editor.Height() * fifths / 5});
  for (TWrapperPluginForm* other : OtherWindows()) taken.push_back(other->BoundsRect());
  TRect area = Screen->MonitorFromRect(editor)->WorkAreaRect();
  // Some window managers center a window that is placed at (0, 0).
  if (area.Left == 0 && area.Top == 0) area.Left = 1;
  const TPoint size{form_->Width(), form_->Height()};
  const TRect place = FindPlace(taken, area, size, {editor.Right, editor.Top}), aside = StepAside(place);
  form_->SetBoundsRect(HidesAnother(aside) ? place : aside);
}

}  // namespace

std::unique_ptr<TPluginWindow> CreateWrapperWindow() { return std::make_unique<TWrapperWindow>(); }

}  // namespace meshlo
