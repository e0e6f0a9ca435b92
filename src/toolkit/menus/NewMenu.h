#pragma once

#include <vector>

#include "toolkit/menus/QuickPopupMenu.h"
#include "toolkit/painting/QuickWinControl.h"

namespace meshlo {

/// A menu bar: the entries of a menu side by side, each of which opens its own below. While one is open, the mouse and
/// the arrow keys go from one to the next.
class TNewMenu : public TQuickCustomControl {
  MESHLO_CLASS(TNewMenu, TQuickCustomControl)
 public:
  TColor ExtraColor = 0;  // of the open entry's text
  TNotifyEvent OnPopup;   // the menu may be brought up to date

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Dispatch(TMessage& message) override;
  void Notification(TComponent* component, ComponentOperation operation) override;
  void Resize() override;

  TQuickPopupMenu* MirrorMenu() const { return mirrorMenu_; }
  /// Again with the same menu after its entries changed.
  void SetMirrorMenu(TQuickPopupMenu* value);
  /// The entry whose menu is open; -1 for none.
  int HotIndex() const { return hotIndex_; }
  /// Where an entry lies.
  TRect LabelRect(int index) const;

  void PaintBackground() override;
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;

 private:
  struct TLabel {
    TWatch<TMenuItem> Ref;
    String Caption;
    int Left = 0, Right = 0;
    bool Line = false;  // between two groups
  };

  void UpdateLayout();
  int LabelAt(int x, int y) const;
  bool CanOpen(int index) const;
  /// Closes the menu that is open, and goes on with this one.
  void SwitchTo(int index);
  void Step(int direction);
  void RunMenus(int index);
  void PaintOpenLabel(TDIB& image, int index);

  TQuickPopupMenu* mirrorMenu_ = nullptr;  // borrowed
  std::vector<TLabel> labels_;
  int hotIndex_ = -1, nextIndex_ = -1;
};

}  // namespace meshlo
