#pragma once

#include <functional>

#include "runtime/MainQueue.h"
#include "support/ToolkitFixture.h"
#include "toolkit/menus/QuickPopupMenu.h"

namespace meshlo::testing {

/// Opens self-drawn menus and operates them.
class MenuTest : public ToolkitTest {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    Menu = New<TQuickPopupMenu>(Form);
  }

  /// Opens the menu, calls `use` while it is open, and closes it.
  void Open(const std::function<void()>& use, TPoint at = {200, 150}, TMenuItem* item = nullptr) {
    MainQueue::Queue([&] {
      Settle();
      use();
      CloseActiveQuickMenu();
    });
    Menu->PopupEx(at.X, at.Y, nullptr, item);
    Settle();  // the click of the chosen item is handled here
  }

  TQuickMenuItem* AddItem(StringView caption, TMenuItem* parent = nullptr, const TNotifyEvent& onClick = {}) {
    return InsertQuickMenuItem(parent ? parent : Menu->Items(), -1, String(caption), onClick);
  }

  TQuickPopupMenuWindow* Top() { return Menu->Windows().empty() ? nullptr : Menu->Windows().back(); }
  /// Returns a point inside an entry, in screen coordinates.
  TPoint PointOf(TQuickPopupMenuWindow* window, int index) {
    const TRect rect = window->ItemRectOnScreen(index);
    return {rect.Left + 20, (rect.Top + rect.Bottom) / 2};
  }

  /// Draws all windows of the menu that are in this area of the screen.
  Owned<TDIB> Picture(const TRect& area, TPixel ground = 0xFF2B3036) {
    auto image = TDIB::CreateDIB(area.Width(), area.Height());
    image->FillRectAlpha(image->BoundsRect(), ground);
    for (TQuickPopupMenuWindow* window : Menu->Windows())
      PaintHostToDIB(window, *image, window->Left() - area.Left, window->Top() - area.Top);
    return image;
  }

  TQuickPopupMenu* Menu = nullptr;
};

}  // namespace meshlo::testing
