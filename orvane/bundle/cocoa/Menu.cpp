/*
 * Shows pop-up menus and tells the program which item was chosen. The program creates menus and
 * items separately, joins them with QNMenuAddItem or a submenu property, and calls QNMenuPopup,
 * which blocks while the menu is open. Choosing an item only records its handle; QNMenuPopup then
 * looks that up and sends the event. A caption given to QNPrepareMenu beforehand replaces the
 * user's choice, and no menu is shown.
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

/// The item that was chosen in the open menu. Its event is sent after the menu has closed, because the handler may
/// delete both.
BridgeHandle chosen = nullptr;

class Menu : public Object {
 public:
  QMenu Native;
};

/// Keys that Qt does not identify by a character, with the codes that the program uses for them.
constexpr std::pair<int, Qt::Key> NamedKeys[] = {
    {8, Qt::Key_Backspace}, {9, Qt::Key_Tab},   {13, Qt::Key_Return}, {27, Qt::Key_Escape}, {33, Qt::Key_PageUp},
    {34, Qt::Key_PageDown}, {35, Qt::Key_End},  {36, Qt::Key_Home},   {37, Qt::Key_Left},   {38, Qt::Key_Up},
    {39, Qt::Key_Right},    {40, Qt::Key_Down}, {45, Qt::Key_Insert}, {46, Qt::Key_Delete},
};

// Function keys are shifted as one range: 116 becomes Qt::Key_F1 + 4, which is F5. Codes in
// neither the range nor the table pass unchanged, because Qt numbers letters and digits by their
// characters: 67 is already Qt::Key_C.
int KeyOf(int code) {
  constexpr int FirstFunctionKey = 112, LastFunctionKey = 135;
  if (code >= FirstFunctionKey && code <= LastFunctionKey) return Qt::Key_F1 + code - FirstFunctionKey;
  const auto named = std::ranges::find(NamedKeys, code, &std::pair<int, Qt::Key>::first);
  return named == std::end(NamedKeys) ? code : int{named->second};
}

QKeySequence KeySequenceOf(const BridgeKeyEquivalent& equivalent) {
  // The empty sequence removes a shortcut that was set before.
  if (equivalent.Key == 0) return {};
  Qt::KeyboardModifiers modifiers;
  if (equivalent.Modifiers & 1) modifiers |= Qt::ControlModifier;
  if (equivalent.Modifiers & 2) modifiers |= Qt::ShiftModifier;
  if (equivalent.Modifiers & 4) modifiers |= Qt::AltModifier;
  return QKeySequence(QKeyCombination(modifiers, static_cast<Qt::Key>(KeyOf(static_cast<int>(equivalent.Key)))));
}

class MenuItem : public Object {
 public:
  // Qt reads a single & as the mark of a shortcut letter, so each one is doubled: "Cut & Paste" is
  // stored as "Cut && Paste". FindAction reverses this.
  explicit MenuItem(const QString& caption) : Native(QString(caption).replace('&', "&&")) {
    if (caption.startsWith('-')) {
      Native.setSeparator(true);
      Native.setText(Native.text().mid(1));
    }
    QObject::connect(&Native, &QAction::triggered, &Native, [this] { chosen = Handle(); });
  }

  QAction Native;

  void SetProperty(int id, const PropertyBuffer& buffer) override {
    switch (id) {
      case MenuItemProp::Enabled:
        return Native.setEnabled(buffer.TakeBool());
      case MenuItemProp::Checked: {
        // An unchecked item is not checkable either, so Qt does not check it by itself when it is
        // chosen.
        const bool checked = buffer.Take<std::int64_t>() != 0;
        Native.setCheckable(checked);
        return Native.setChecked(checked);
      }
      case MenuItemProp::Submenu: {
        auto* menu = FindAs<Menu>(buffer.Take<BridgeHandle>());
        return Native.setMenu(menu ? &menu->Native : nullptr);
      }
      case MenuItemProp::KeyEquivalent:
        return Native.setShortcut(KeySequenceOf(buffer.Take<BridgeKeyEquivalent>()));
      default:
        return Object::SetProperty(id, buffer);
    }
  }
};

// Searches depth first and returns the first match in menu order. An item that opens a submenu is
// compared before the items inside.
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
  // The loop runs over a copy of the list, so removing actions does not disturb it. The items
  // themselves stay alive.
  for (QAction* action : found->Native.actions()) found->Native.removeAction(action);
}

void QNMenuPopup(BridgeHandle menu, double x, double y) {
  auto* found = FindAs<Menu>(menu);
  if (!found) return;
  chosen = nullptr;
  if (const auto answer = MenuAnswers().Take()) {
    QAction* action = FindAction(found->Native, *answer);
    // A disabled or unknown item leaves `chosen` empty, so no event is sent.
    if (action && action->isEnabled()) action->trigger();
  } else if (!IsOffscreen()) {
    AttachTo(found->Native, nullptr);
    found->Native.exec(QPoint(static_cast<int>(x), static_cast<int>(y)));
    ReclaimKeyboard();
  }
  // `chosen` is cleared before the handler runs, because the handler may open another menu. An
  // item that was deleted meanwhile is not found.
  if (auto* item = FindAs<MenuItem>(std::exchange(chosen, nullptr))) item->Send(FiredEvent);
}

void QNPrepareMenu(BridgeString* caption) { MenuAnswers().Add(FromBridge(caption)); }

}  // namespace meshlo
