/*
 * Builds Qt menus from bridge handles and reports chosen items as events. Menus and items are
 * separate objects, each of which holds its Qt counterpart as a member; adding an item or a
 * submenu only links them. A popup is answered by a caption from QNPrepareMenu or by the user, and
 * either way the item's triggered signal sends FiredEvent.
 */
#include <QAction>
#include <QMenu>

#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/Dialogs.h"
#include "bundle/cocoa/KeyWindow.h"

namespace meshlo::cocoa {

namespace {

PreparedAnswers<QString>& MenuAnswers() {
  static auto* answers = new PreparedAnswers<QString>;
  return *answers;
}

class Menu : public Object {
 public:
  QMenu Native;
};

// Key 83 with modifiers 3 gives Ctrl+Shift+S. Keys 112 to 135 are moved to Qt's function keys, so
// 116 becomes F5; others are passed on as Qt key codes. Key 0 means no shortcut.
QKeySequence KeySequenceOf(const BridgeKeyEquivalent& equivalent) {
  if (equivalent.Key == 0) return {};
  Qt::KeyboardModifiers modifiers;
  if (equivalent.Modifiers & 1) modifiers |= Qt::ControlModifier;
  if (equivalent.Modifiers & 2) modifiers |= Qt::ShiftModifier;
  if (equivalent.Modifiers & 4) modifiers |= Qt::AltModifier;
  constexpr int FirstFunctionKey = 112, LastFunctionKey = 135;
  const auto key = static_cast<int>(equivalent.Key);
  const bool function = key >= FirstFunctionKey && key <= LastFunctionKey;
  return QKeySequence(
      QKeyCombination(modifiers, static_cast<Qt::Key>(function ? Qt::Key_F1 + key - FirstFunctionKey : key)));
}

class MenuItem : public Object {
 public:
  // Qt reads a single & as the mark of a mnemonic, so it is doubled to appear as text; FindAction
  // undoes this. A leading '-' makes a separator: "-Tools" is one with the text "Tools".
  explicit MenuItem(const QString& caption) : Native(QString(caption).replace('&', "&&")) {
    if (caption.startsWith('-')) {
      Native.setSeparator(true);
      Native.setText(Native.text().mid(1));
    }
    QObject::connect(&Native, &QAction::triggered, &Native, [this] { Send(FiredEvent); });
  }

  QAction Native;

  void SetProperty(int id, const PropertyBuffer& buffer) override {
    switch (id) {
      case MenuItemProp::Enabled:
        return Native.setEnabled(buffer.TakeBool());
      case MenuItemProp::Checked: {
        const bool checked = buffer.Take<std::int64_t>() != 0;
        // Qt ignores setChecked(true) on an action that is not checkable, so this comes first.
        Native.setCheckable(checked);
        return Native.setChecked(checked);
      }
      case MenuItemProp::Submenu: {
        auto* menu = FindAs<Menu>(buffer.Take<BridgeHandle>());
        // A handle that reaches no menu takes the submenu away.
        return Native.setMenu(menu ? &menu->Native : nullptr);
      }
      case MenuItemProp::KeyEquivalent:
        return Native.setShortcut(KeySequenceOf(buffer.Take<BridgeKeyEquivalent>()));
      default:
        return Object::SetProperty(id, buffer);
    }
  }
};

// Searches depth first and returns the first match, so an item comes before those in its own
// submenu and in later items.
QAction* FindAction(const QMenu& menu, const QString& caption) {
  for (QAction* action : menu.actions()) {
    if (action->text().replace("&&", "&") == caption) return action;
    if (QAction* inside = action->menu() ? FindAction(*action->menu(), caption) : nullptr) return inside;
  }
  return nullptr;
}

}  // namespace

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

BridgeHandle QNMenuCreate() { return StartApplication() ? (new Menu)->Handle() : nullptr; }

BridgeHandle QNMenuItemCreate(BridgeString* caption) {
  return StartApplication() ? (new MenuItem(FromBridge(caption)))->Handle() : nullptr;
}

void QNMenuAddItem(BridgeHandle menu, BridgeHandle item) {
  auto* found = FindAs<Menu>(menu);
  auto* added = FindAs<MenuItem>(item);
  if (found && added) found->Native.addAction(&added->Native);
}

void QNMenuClear(BridgeHandle menu) {
  auto* found = FindAs<Menu>(menu);
  if (!found) return;
  // actions() returns a copy, so removing during the loop does not disturb it. The items live on
  // and can be added again.
  for (QAction* action : found->Native.actions()) found->Native.removeAction(action);
}

void QNMenuPopup(BridgeHandle menu, double x, double y) {
  auto* found = FindAs<Menu>(menu);
  if (!found) return;
  if (const auto answer = MenuAnswers().Take()) {
    QAction* action = FindAction(found->Native, *answer);
    // An unknown caption or a disabled item fires nothing, but the prepared answer is used up.
    if (action && action->isEnabled()) action->trigger();
    return;
  }
  if (IsOffscreen()) return;
  AttachTo(found->Native, nullptr);
  // The position is in screen coordinates, with fractions cut off. The returned action is not
  // needed, because its signal has already reported the choice.
  found->Native.exec(QPoint(static_cast<int>(x), static_cast<int>(y)));
  ReclaimKeyboard();
}

void QNPrepareMenu(BridgeString* caption) { MenuAnswers().Add(FromBridge(caption)); }

}  // namespace meshlo
