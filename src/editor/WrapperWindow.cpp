#include "editor/WrapperWindow.h"

#include <algorithm>

#include "editor/WrapperPluginForm.h"
#include "runtime/MainQueue.h"
#include "toolkit/forms/NewCaption.h"
#include "window/Screen.h"

namespace meshlo {
namespace {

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
  Bounds GetBounds() const override {
    const TRect rect = form_->BoundsRect();
    return {rect.Left, rect.Top, rect.Right, rect.Bottom};
  }
  std::pair<int, int> GetPosition() const override {
    const TRect bounds = form_->NormalBounds();
    return {bounds.Left, bounds.Top};
  }
  /// Moves the bounds onto a screen. The screen on which the window was before may no longer exist. If a window with
  /// the same title is already there, this one belongs to a copy of the plug-in and is shifted.
  void SetBounds(const Bounds& b) override {
    const TRect bounds = Screen->FitIntoWorkArea({b.Left, b.Top, b.Right, b.Bottom});
    form_->SetBoundsRect(HidesWindow(bounds, true) ? StepAside(bounds) : bounds);
  }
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
  bool HidesWindow(const TRect& bounds, bool sameTitle) const;
  TRect StepAside(TRect bounds) const;

  TWrapperPluginForm* const form_ = New<TWrapperPluginForm>(nullptr);  // deletes itself after Release
};

/// Returns whether the window would hide another plug-in window at this place. `sameTitle`: considers only windows with
/// the same title.
bool TWrapperWindow::HidesWindow(const TRect& bounds, bool sameTitle) const {
  return std::ranges::any_of(Screen->CustomForms(), [&](TCustomForm* form) {
    auto* const other = dynamic_cast<TWrapperPluginForm*>(form);
    if (!other || other == form_ || !other->Visible()) return false;
    const TRect covered = other->NormalBounds();
    return covered.Left == bounds.Left && covered.Top == bounds.Top &&
           (!sameTitle || other->Caption() == form_->Caption());
  });
}

/// Shifts the window, within the screen, until it hides no other plug-in window completely.
TRect TWrapperWindow::StepAside(TRect bounds) const {
  const TRect area = Screen->MonitorFromRect(bounds)->WorkAreaRect();
  const int step = form_->NewCaption->Height();
  const int right = bounds.Right + step <= area.Right ? step : -step;
  const int down = bounds.Bottom + step <= area.Bottom ? step : -step;
  // A window that is larger than one of two monitors can jump back and forth between them.
  for (int tries = 0; tries < 100 && HidesWindow(bounds, false); ++tries)
    bounds = Screen->FitIntoWorkArea(bounds.Moved(right, down));
  return bounds;
}

/// Places the window beside the one that contains the view, on a side where the screen has room, otherwise over its
/// middle. A window that would hide another plug-in window completely is shifted.
void TWrapperWindow::PlaceNextTo(TViewHandle anchor) {
  constexpr int gap = 8;
  const BridgeHandle window = Cocoa.QNViewGetWindow(reinterpret_cast<BridgeHandle>(anchor));
  if (!window) return;
  const TRect around = ObjectGetPropRect(window, WindowProp::Frame);
  const TRect area = Screen->MonitorFromRect(around)->WorkAreaRect();
  const int width = form_->Width(), height = form_->Height();
  const TPoint sides[] = {{around.Right + gap, around.Top},
                          {around.Left - gap - width, around.Top},
                          {around.Left, around.Bottom + gap},
                          {around.Left, around.Top - gap - height}};
  const auto hasRoom = [&](TPoint p) {
    return p.X >= area.Left && p.Y >= area.Top && p.X + width <= area.Right && p.Y + height <= area.Bottom;
  };
  const auto side = std::ranges::find_if(sides, hasRoom);
  const TPoint middle{(around.Left + around.Right - width) / 2, (around.Top + around.Bottom - height) / 2};
  const TPoint at = side != std::end(sides) ? *side : middle;
  form_->SetBoundsRect(StepAside(Screen->FitIntoWorkArea({at.X, at.Y, at.X + width, at.Y + height})));
}

}  // namespace

std::unique_ptr<TPluginWindow> CreateWrapperWindow() { return std::make_unique<TWrapperWindow>(); }

}  // namespace meshlo
