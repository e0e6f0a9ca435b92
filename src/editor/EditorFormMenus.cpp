/*
 * Builds the editor's popup menus from constant tables and carries out their commands. The tag of
 * an item holds its command, which links the tables, the state shown in the menu and the action.
 * When a menu opens, UpdateCommands sets the check marks from IsOn and the enabled state from
 * CanRun; Run then uses IsOn again to find the state to switch to. The entries for a linked
 * parameter work differently: the host supplies them, and their tags are the host's indices.
 */
#include <algorithm>

#include "editor/EditorForm.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"
#include "platform/Version.h"
#include "settings/Translation.h"
#include "vantic/VanticPlug.h"
#include "window/WindowApi.h"

// The editor's menus and their commands.

namespace meshlo {

/// An item of a menu. If its level is higher than that of the previous item, it is in the submenu of the previous item.
struct TCommandLine {
  // May exceed the level of the previous line by at most 1, since AddCommands descends one submenu
  // per line.
  int Level;
  StringView Caption;
  // None marks separators and items that just open a submenu; they get no click handler.
  TEditorCommand Command = TEditorCommand::None;
  bool Switches = false;
  // Zero means that the item is not a radio item.
  std::uint8_t RadioGroup = 0;
  TShortCut ShortCut = 0;
};

namespace {

using enum TEditorCommand;

// Maps minimap commands onto the values from FirstMinimapCommand upward. Other editor commands
// must stay below that value, because IsOn, CanRun and Run recognize the range by a single
// comparison.
constexpr TEditorCommand MinimapItem(TMinimapCommand command) {
  return static_cast<TEditorCommand>(static_cast<int>(FirstMinimapCommand) + command);
}

// Undoes MinimapItem, so it is meaningful just for commands from FirstMinimapCommand upward.
constexpr TMinimapCommand MinimapCommandOf(TEditorCommand item) {
  return static_cast<TMinimapCommand>(static_cast<int>(item) - static_cast<int>(FirstMinimapCommand));
}

constexpr TCommandLine RootLines[] = {
    {0, u"Show plugin picker", ShowPluginPicker, false, 0, VK_F8},
    {0, u"Add &plugin", AddPlugin},
    {0, u"-"},
    {0, u"View"},
    {1, u"Audio", Audio, true},
    {1, u"Events", Events, true},
    {1, u"Parameters", Parameters, true},
    {1, u"-"},
    {1, u"Activity", Activity, true},
    {1, u"Labels", Labels, true},
    {1, u"Latency", Latency, true},
    {1, u"Performance", Performance, true},
    {1, u"-"},
    {1, u"&Minimap", Minimap, true},
    {1, u"Zoom"},
    {2, u"Zoom out", ZoomOut, true},
    {2, u"Next zoom area", NextZoomArea},
    {0, u"Auto-arrange modules", AutoArrange},
    {0, u"Hide all plugin windows", HideAllPluginWindows},
    {0, u"-Visual"},
    {0, u"Remember tab sizes", RememberTabSizes, true},
    {0, u"Hide all plugin windows on close", HidePluginsOnClose, true},
    {0, u"-Processing"},
    {0, u"Link velocity", LinkVelocity, true},
    {0, u"Multithread plugins on this map", Multithreading, true},
    {0, u"-"},
    {0, u"&About"},
    {1, u"Meshlo v%s", About},
};

// Separate groups let a size and a corner be checked at the same time.
constexpr std::uint8_t SizeGroup = 1, PlaceGroup = 2;
constexpr TCommandLine MinimapLines[] = {
    {0, u"Minimap", Minimap, true, 0, u'M'},
    {0, u"-Size"},
    {0, u"Tiny", MinimapItem(mcTiny), true, SizeGroup},
    {0, u"Medium", MinimapItem(mcMedium), true, SizeGroup},
    {0, u"Large", MinimapItem(mcLarge), true, SizeGroup},
    {0, u"-Position"},
    {0, u"Top Left", MinimapItem(mcTopLeft), true, PlaceGroup, u'1'},
    {0, u"Top Right", MinimapItem(mcTopRight), true, PlaceGroup, u'2'},
    {0, u"Bottom Right", MinimapItem(mcBottomRight), true, PlaceGroup, u'3'},
    {0, u"Bottom Left", MinimapItem(mcBottomLeft), true, PlaceGroup, u'4'},
};

/// Returns 0 if the command does not switch a view option.
constexpr TViewOptions ViewOptionOf(TEditorCommand command) {
  const auto* const found = std::ranges::find(ViewSwitches, command, &TViewSwitch::Command);
  return found == std::end(ViewSwitches) ? 0 : found->Option;
}

}  // namespace

// Nothing here clears the menus first, so a second call would add the items again.
void TSynthEditorForm::BuildMenus() {
  AddCommands(*RootPopup, RootLines);
  AddCommands(*MinimapPopup, MinimapLines);
}

void TSynthEditorForm::AddCommands(TQuickPopupMenu& menu, std::span<const TCommandLine> lines) {
  TMenuItem* parent = menu.Items();
  TMenuItem* last = parent;
  int level = 0;
  for (const TCommandLine& line : lines) {
    // A deeper line goes into the item added last; a shallower one climbs one parent per level.
    // After "Next zoom area" at level 2, "Auto-arrange modules" at level 0 climbs twice, from Zoom
    // to View to the root.
    if (line.Level > level) parent = last;
    for (; line.Level < level; --level) parent = parent->Parent();
    level = line.Level;
    // A caption of one character is a plain separator and is not translated.
    String caption = line.Caption.size() > 1 ? TranslateText(line.Caption) : String(line.Caption);
    // Replaces the caption set above with the untranslated text, in which the version takes the
    // place of %s.
    if (line.Command == About) caption = FormatText(line.Caption, {GetOwnProductVersion()});
    TQuickMenuItem& item = *InsertQuickMenuItem(parent, -1, caption, {});
    item.Tag = static_cast<std::int64_t>(line.Command);
    // AddPlugin gets no handler because RootPopupOpens fills it as a submenu.
    if (line.Command != None && line.Command != AddPlugin && line.Command != About)
      item.OnClick = On<&TSynthEditorForm::CommandClicked>(this);
    // UpdateCommands also reads this flag to decide which items receive a check mark.
    item.AutoCheck = line.Switches;
    item.SetRadioItem(line.RadioGroup != 0);
    item.SetGroupIndex(line.RadioGroup);
    item.SetShortCut(line.ShortCut);
    last = &item;
  }
}

// Commands that are not switches yield false, which makes Run see them as being turned on.
bool TSynthEditorForm::IsOn(TEditorCommand command) const {
  if (const TViewOptions option = ViewOptionOf(command)) return (Scene->ViewOptions() & option) != 0;
  const TMinimap& minimap = *Scene->Minimap();
  if (command >= FirstMinimapCommand) {
    const TMinimapCommand place = MinimapCommandOf(command);
    // Size commands start at mcTiny and share their numbers with the size modes. Corners are
    // numbered one higher than their commands, so command 0 matches corner 1.
    return place >= mcTiny ? static_cast<int>(minimap.SizeMode()) == place
                           : static_cast<int>(minimap.Corner()) == place + 1;
  }
  switch (command) {
    case Activity:
      return showActivity_;
    case Labels:
      return Scene->Has(soCaptions);
    case Minimap:
      return minimap.Visible();
    case ZoomOut:
      return Scene->IsFitAllOnTop();
    case RememberTabSizes:
      return rememberTabSizes_;
    case HidePluginsOnClose:
      return hidePluginsOnClose_;
    case LinkVelocity:
      return main_->GetLinkVelocity();
    case Multithreading:
      return main_->GetMap().ThreadingEnabled();
    default:
      return false;
  }
}

bool TSynthEditorForm::CanRun(TEditorCommand command) const {
  // The size and corner items need a visible minimap. The Minimap switch itself lies below this
  // range, so it can still turn the minimap on.
  if (command >= FirstMinimapCommand) return Scene->Minimap()->Visible();
  if (command == NextZoomArea) return Scene->CanZoomBack();
  if (command != HideAllPluginWindows) return true;
  // Needs at least one open window of a plug-in that is not a control plug-in. Modules of other
  // kinds give a null cast and are passed over.
  return std::ranges::any_of(main_->GetMap().Modules(), [](const auto& module) {
    const auto* plugin = dynamic_cast<const TModularPlugin*>(module.get());
    return plugin && !plugin->IsControlPlugin() && plugin->FormCallback().IsOpen();
  });
}

void TSynthEditorForm::Run(TEditorCommand command) {
  // Must be read before anything changes: for a switch, this is the new state.
  const bool on = !IsOn(command);
  if (const TViewOptions option = ViewOptionOf(command)) {
    const TViewOptions options = Scene->ViewOptions();
    Scene->SetViewOptions(on ? options | option : options & ~option, true);
    if (on && (option & (voLatency | voPerformance))) Scene->SeparateItems();
    return;
  }
  if (command >= FirstMinimapCommand) return Scene->Minimap()->Command(MinimapCommandOf(command));
  switch (command) {
    case ShowPluginPicker:
      if (GetCaptureControl()) return;  // while a menu is open, the drag would not receive the release
      Scene->SetPendingPlacement(AutomaticPlace);
      // The place from the last menu is used once and then reset, so that a later shortcut does
      // not put a plug-in at an old position.
      return pluginMenu_->ShowPicker({.Place = std::exchange(menuPlace_, AutomaticPlace)}, pkEffects | pkGenerators);
    case Activity:
      showActivity_ = on;
      return UpdateActivity();
    case Labels:
      Scene->SetOptions(on ? Scene->Options() | soCaptions : Scene->Options() & ~soCaptions);
      Scene->UpdateAllItems();
      return Scene->RefreshContent();
    case Minimap:
      return Scene->Minimap()->Command(mcToggleShown);
    case ZoomOut:
      return Scene->ToggleZoomAll(on);
    case NextZoomArea:
      return Scene->ZoomBack();
    case AutoArrange:
      return Scene->AutoArrange();
    case HideAllPluginWindows:
      return HidePluginWindows();
    case RememberTabSizes:
      rememberTabSizes_ = on;
      // Switching in either direction clears the stored sizes except that of the active tab.
      // Entries are indexed like the tabs of MainSelector.
      for (std::size_t i = 0; i < tabSizes_.size(); ++i) {
        if (static_cast<int>(i) != MainSelector->GetActiveIndex()) tabSizes_[i] = {};
      }
      return;
    case HidePluginsOnClose:
      hidePluginsOnClose_ = on;
      return;
    case LinkVelocity:
      return main_->SetLinkVelocity(on);
    case Multithreading:
      return main_->GetMap().SetThreadingEnabled(on);
    default:
      return;
  }
}

// Works through the submenus recursively, including those under items without a command, such as
// View.
void TSynthEditorForm::UpdateCommands(TMenuItem& items) {
  for (int i = 0; i < items.Count(); ++i) {
    TMenuItem& item = *items[i];
    const auto command = static_cast<TEditorCommand>(item.Tag);
    // Skips the submenu too: pluginMenu_ builds its items, so their tags are not read as editor
    // commands.
    if (command == AddPlugin) continue;
    if (item.AutoCheck) item.SetChecked(IsOn(command));
    if (command != None) item.SetEnabled(CanRun(command));
    UpdateCommands(item);
  }
}

void TSynthEditorForm::RootPopupOpens(TObject*) {
  TMenuItem& items = *RootPopup->Items();
  UpdateCommands(items);
  const TPoint at = RootPopup->PopupPoint();
  // The point -1, -1 counts as no position, and new plug-ins are then placed automatically.
  const bool overScene = RootPopup->PopupComponent() == Scene && at != TPoint{-1, -1};
  menuPlace_ = overScene ? Scene->PlaceAt(Scene->ScreenToClient(at)) : AutomaticPlace;
  // Searches the top level alone, so the AddPlugin line must stay at level 0. The submenu is built
  // at each opening because it depends on the place.
  for (int i = 0; i < items.Count(); ++i) {
    if (static_cast<TEditorCommand>(items[i]->Tag) != AddPlugin) continue;
    pluginMenu_->Build(*items[i], {.Place = menuPlace_}, pkEffects | pkGenerators);
  }
}

void TSynthEditorForm::MinimapPopupOpens(TObject*, TPoint&) { UpdateCommands(*MinimapPopup->Items()); }

// --- The host's commands for a linked parameter

void TSynthEditorForm::AddParamMenu(TMenuItem& items, TModularIO& port) {
  {
    // The lock covers just the lookup and is released before the host is asked for entries. The
    // index is kept for ParamMenuClicked; a negative one means that the port is not linked.
    const std::scoped_lock lock(main_->LinkLock());
    menuParam_ = main_->IndexOfParamLink(&port);
  }
  if (menuParam_ < 0) return;
  // Bounds the loop in case the host does not end its list.
  constexpr int maxEntries = 1000;
  for (int i = 0; i < maxEntries; ++i) {
    const auto* entry =
        reinterpret_cast<const TParamMenuEntry*>(main_->AskHost(HostRequest::ParamMenuEntry, menuParam_, i));
    // A null entry, a null text or an empty text ends the list.
    if (!entry || !entry->Text || !*entry->Text) return;
    TQuickMenuItem& item =
        *InsertQuickMenuItem(&items, -1, ToUtf16(entry->Text), On<&TSynthEditorForm::ParamMenuClicked>(this));
    item.SetEnabled(!(entry->Flags & HostMenuFlag::Disabled));
    item.SetChecked((entry->Flags & HostMenuFlag::Checked) != 0);
    // The host's index of the entry, sent back by ParamMenuClicked.
    item.Tag = i;
  }
}

void TSynthEditorForm::ParamMenuClicked(TObject* item) {
  if (menuParam_ >= 0) main_->AskHost(HostRequest::ParamMenuCommand, menuParam_, static_cast<TMenuItem*>(item)->Tag);
}

}  // namespace meshlo
