/*
 * Builds the host's menu for a parameter and runs the item that is chosen from it. RefillFromHost
 * turns the host's lines into items whose Param is the host's index and whose Command is the line
 * number; the plug-in can append items with targets of its own to a context menu. PopupMenu hands
 * the list to the host, and ExecuteParamMenuItem runs an item of it. Plug-ins that show the items
 * themselves run them through HostTarget or executeCommand instead.
 */
#include "vst/Vst3Menus.h"

#include "vst/Vst3Plugin.h"

namespace meshlo {

using namespace vst3;

namespace {

// Bits of ContextMenuItem::flags. A set bit means disabled here, but enabled in ParamMenuFlag, so
// getItem and addItem invert it.
enum MenuItemFlags : std::int32_t { kIsSeparator = 1, kIsDisabled = 2, kIsChecked = 4 };

/// Removes the "&" that marks a hot key in the host's captions.
String PlainCaption(const TParamMenuInfo& item) { return ReplaceAll(item.Caption, u"&", u""); }

void RefillFromHost(TMenuItemList& items, TVST3Plugin* plugin, ParamID param) {
  items.Clear();
  // Without a plug-in or a matching parameter, the index is -1, and the list stays empty.
  const int index = plugin ? plugin->ParamIndexOf(param) : -1;
  TParamMenuLine line;
  for (int i = 0; index >= 0 && plugin->Host().GetParamMenu(index, i, line); ++i) {
    std::uint32_t flags = ParamMenuFlag::RunByHost;
    if (!(line.Flags & ParamMenuLineFlag::Disabled)) flags |= ParamMenuFlag::Enabled;
    if (line.Flags & ParamMenuLineFlag::Checked) flags |= ParamMenuFlag::Checked;
    if (line.Text == u"-") flags |= ParamMenuFlag::Separator;
    items.AddItem(index, i, line.Text, flags);
  }
}

tresult RunHostItem(TVST3Plugin& plugin, const TParamMenuInfo& item) {
  // Both values are copied first, so the item is not needed any more if the command changes the
  // list.
  return Serve([&, param = item.Param, command = item.Command] {
    plugin.Host().ParamMenuCommand(param, command);
    return kResultOk;
  });
}

}  // namespace

tresult PopupMenu(TVST3Plugin& plugin, TMenuItemList& items, int x, int y, bool inEditor) {
  return Serve([&] {
    const TBaseAudioPluginEditor* editor = inEditor ? plugin.Editor.get() : nullptr;
    // The host expects screen coordinates. With an editor whose Left is 100, an x of 20 becomes
    // 120. Without an editor, the position is passed on unchanged.
    plugin.Host().PopupParamMenu(items, x + (editor ? editor->Left : 0), y + (editor ? editor->Top : 0));
    return kResultOk;
  });
}

void TVST3ContextMenu::Refill() {
  RefillFromHost(items_, plugin_, Param);
  // Marks where the host's items end, which addItem needs to start a new group there.
  hostItems_ = items_.Count();
}

void TVST3ContextMenu::Detach() {
  items_.Clear();
  plugin_ = nullptr;
  // The plug-in may keep its reference to the target for longer than the menu is usable.
  // executeMenuItem then finds nullptr and fails.
  hostTarget_->Menu = nullptr;
}

TVST3ContextMenu* TVST3ContextMenu::Of(TMenuItemList& list) {
  auto* items = dynamic_cast<Items*>(&list);
  return items ? &items->Menu : nullptr;
}

tresult TVST3ContextMenu::getItem(std::int32_t index, ContextMenuItem& item, IContextMenuTarget** target) {
  // Both results are reset before the index is checked, so they are defined even if it is out of
  // range.
  item = {};
  if (target) *target = nullptr;
  if (index < 0 || index >= items_.Count()) return kInvalidArgument;
  const Item& found = At(index);
  CopyText(item.name, std::size(item.name), PlainCaption(found));
  item.tag = found.Command;
  // An enabled and checked item gives 4, a disabled separator gives 3.
  item.flags = (found.Flags & ParamMenuFlag::Enabled ? 0 : kIsDisabled) |
               (found.Flags & ParamMenuFlag::Checked ? kIsChecked : 0) |
               (found.Flags & ParamMenuFlag::Separator ? kIsSeparator : 0);
  if (target) *target = found.Flags & ParamMenuFlag::RunByHost ? hostTarget_.get() : found.Target.Get();
  return kResultOk;
}

tresult TVST3ContextMenu::addItem(const ContextMenuItem& item, IContextMenuTarget* target) {
  const int param = plugin_ ? plugin_->ParamIndexOf(Param) : -1;
  if (param < 0) return kResultFalse;
  std::uint32_t flags = item.flags & kIsDisabled ? 0 : std::uint32_t{ParamMenuFlag::Enabled};
  if (item.flags & kIsChecked) flags |= ParamMenuFlag::Checked;
  if (item.flags & kIsSeparator) flags |= ParamMenuFlag::Separator;
  // Only the first item after the host's starts a group. With 3 host items, the first added one
  // finds a count of 3, the next one 4.
  if (items_.Count() == hostItems_) flags |= ParamMenuFlag::GroupStart;
  Item& added = At(items_.AddItem(param, item.tag, TextOf(item.name), flags));
  if (target) {
    // The plug-in keeps its own reference, so the item needs another, which PluginRef takes over.
    GuardedCall([&] { target->addRef(); });
    added.Target = PluginRef<IContextMenuTarget>(target);
  }
  return kResultOk;
}

tresult TVST3ContextMenu::removeItem(const ContextMenuItem& item, IContextMenuTarget*) {
  for (int i = 0; i < items_.Count(); ++i) {
    // Only the tag is compared, and the first match is removed.
    if (At(i).Command != item.tag) continue;
    items_.Delete(i);
    // Keeps the boundary right for the next addItem.
    if (i < hostItems_) --hostItems_;
    return kResultOk;
  }
  return kResultFalse;
}

tresult TVST3ContextMenu::popup(std::int32_t x, std::int32_t y) {
  if (!plugin_) return kResultFalse;
  return PopupMenu(*plugin_, items_, x, y, true);
}

void TVST3ContextMenu::Execute(int index) {
  if (index < 0 || index >= items_.Count() || !plugin_) return;
  addRef();  // the target may release the menu
  const Item& item = At(index);
  if (item.Flags & ParamMenuFlag::RunByHost) {
    plugin_->Host().ParamMenuCommand(item.Param, item.Command);
  } else if (IContextMenuTarget* target = item.Target.Get()) {
    const std::int32_t tag = item.Command;
    GuardedCall([&] { target->executeMenuItem(tag); });
  }
  // Drops the references to the plug-in's targets. The menu must be refilled before it is shown
  // again.
  items_.Clear();
  hostItems_ = 0;
  // Must come last, because this may delete the menu.
  release();
}

tresult TVST3ContextMenu::HostTarget::executeMenuItem(std::int32_t tag) {
  if (!Menu || !Menu->plugin_) return kResultFalse;
  for (int i = 0; i < Menu->items_.Count(); ++i) {
    const Item& item = Menu->At(i);
    // An item of the plug-in may have the same tag as one of the host, so the flag is checked as
    // well.
    if (item.Command != tag || !(item.Flags & ParamMenuFlag::RunByHost)) continue;
    return RunHostItem(*Menu->plugin_, item);
  }
  return kResultFalse;
}

void TVST3CommandList::Refill() { RefillFromHost(items_, plugin_, Param); }

tresult TVST3CommandList::getCommandInfo(std::int32_t index, CommandInfo& info) {
  info = {};
  if (index < 0 || index >= items_.Count()) return kResultFalse;
  const TParamMenuInfo& item = *items_.GetItem(index);
  CopyText(info.title, std::size(info.title), PlainCaption(item));
  // These bits are passed on unchanged. The others, such as RunByHost, are of no use to the
  // plug-in.
  constexpr std::uint64_t shared = ParamMenuFlag::Enabled | ParamMenuFlag::Separator | ParamMenuFlag::Checked;
  info.flags = static_cast<std::int32_t>(item.Flags & shared);
  return kResultOk;
}

// Unlike Execute, this keeps the items, so the plug-in can run further commands from the same
// list.
tresult TVST3CommandList::executeCommand(std::int32_t index) {
  if (!plugin_ || index < 0 || index >= items_.Count()) return kResultFalse;
  return RunHostItem(*plugin_, *items_.GetItem(index));
}

void TVST3Plugin::ExecuteParamMenuItem(TMenuItemList& items, int index) {
  if (index < 0 || index >= items.Count()) return;
  // Items of a context menu may have a target in the plug-in, which only the menu itself can call.
  if (TVST3ContextMenu* menu = TVST3ContextMenu::Of(items)) return menu->Execute(index);
  // A copy, because the command may refill or clear the list.
  const TParamMenuInfo item = *items.GetItem(index);
  if (item.Flags & ParamMenuFlag::RunByHost) Host().ParamMenuCommand(item.Param, item.Command);
  items.Clear();
}

}  // namespace meshlo
