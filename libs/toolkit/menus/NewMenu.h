#pragma once

#include <vector>

#include "toolkit/menus/QuickPopupMenu.h"
#include "toolkit/painting/QuickWinControl.h"

namespace meshlo {

/// A menu bar: shows the top-level items of a menu side by side, and opens their sub-menus. While a sub-menu is open,
/// the mouse and the arrow keys switch to the neighboring ones.
class TNewMenu : public TQuickCustomControl {
  MESHLO_CLASS(TNewMenu, TQuickCustomControl)
 public:
  TColor ExtraColor = 0;  // text color of the item whose menu is open
  TNotifyEvent OnPopup;   // called before a click opens a menu, to update its items

  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Dispatch(TMessage& message) override;
  void Notification(TComponent* component, ComponentOperation operation) override;
  void Resize() override;

  TQuickPopupMenu* MirrorMenu() const { return mirrorMenu_; }
  /// Must be called again with the same menu after its top-level items have changed.
  void SetMirrorMenu(TQuickPopupMenu* value);
  /// Returns the index of the item whose menu is open, or -1.
  int HotIndex() const { return hotIndex_; }
  /// Returns the bounds of an item in the bar.
  TRect LabelRect(int index) const;

  void PaintBackground() override;
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;

 private:
  struct TLabel {
    TWatch<TMenuItem> Ref;
    String Caption;
    int Left = 0, Right = 0;
    bool Line = false;  // a separator
  };

  void UpdateLayout();
  int LabelAt(int x, int y) const;
  bool CanOpen(int index) const;
  /// Closes the open menu, then opens the menu of this item.
  void SwitchTo(int index);
  void Step(int direction);
  void RunMenus(int index);
  void PaintOpenLabel(TDIB& image, int index);

  TQuickPopupMenu* mirrorMenu_ = nullptr;  // borrowed
  std::vector<TLabel> labels_;
  int hotIndex_ = -1, nextIndex_ = -1;
};

}  // namespace meshlo
