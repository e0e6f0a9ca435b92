/*
 * Builds the context menus of a module and of a port, and the menu for a wire dropped on a module,
 * and carries out the commands chosen in them. Building a menu stores its target in module_ and
 * port_; most handlers fetch it again through Module() or Port(), which give nullptr once the
 * scene no longer knows it. What an item acts on travels in its Tag: an alignment, a port's
 * IndexOrID or a port's address, while the commands of a port category read the Tag of their
 * submenu. Switches are ticked before their handler runs, so a handler reads the tick as the
 * wanted state and then makes the graph match it.
 */
#include "editor/ModularSceneMenus.h"

#include <algorithm>

#include "editor/ModuleVisualObject.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"
#include "settings/Translation.h"
#include "window/WindowApi.h"

namespace meshlo {

// One group of ports that gets its own submenu under Inputs or Outputs. ParamKind matters only if
// Type is Param, and CanAddOne only if HasCommands is set, because AddCategory looks at it in that
// branch alone.
struct TPortCategory {
  StringView Caption;
  PortType Type;
  std::uint32_t ParamKind = 0;
  bool HasCommands = true;  // false for parameters: a plug-in can have thousands
  bool CanAddOne = false;

  // Parameters and controllers share the type Param, so for these the kind encoded in IndexOrID
  // has to match as well. For other types, IndexOrID is not examined.
  bool Has(const TModularPotentialIO& entry) const {
    return entry.IOType == Type &&
           (Type != PortType::Param || ParamPort::KindOf(static_cast<std::uint32_t>(entry.IndexOrID)) == ParamKind);
  }
};

namespace {

// The submenus appear in this order. The position of an entry is also part of the Tag of its
// submenu, so every TCategoryTag has to refer to this very array.
constexpr TPortCategory PortCategories[] = {
    {.Caption = u"Audio", .Type = PortType::Audio, .CanAddOne = true},
    {.Caption = u"Events", .Type = PortType::Event},
    {.Caption = u"Parameters", .Type = PortType::Param, .ParamKind = ParamPort::Parameter, .HasCommands = false},
    {.Caption = u"Controllers", .Type = PortType::Param, .ParamKind = ParamPort::OutputController},
};

/// The content of the Tag of a category's menu.
struct TCategoryTag {
  bool IsInput;
  std::size_t Index;  // in PortCategories

  // Reverses Of: the lowest bit is the side and the remaining bits are the index. A Tag of 7 gives
  // an input and index 3, which is Controllers.
  explicit TCategoryTag(std::int64_t tag) : IsInput((tag & 1) != 0), Index(static_cast<std::size_t>(tag >> 1)) {}
  // The category must be an element of PortCategories itself, not a copy, because its index comes
  // from pointer arithmetic. Events has index 1, so its outputs get 1 * 2 + 0 = 2 and its inputs
  // 3.
  static std::int64_t Of(bool isInput, const TPortCategory& category) {
    return (&category - PortCategories) * 2 + isInput;
  }
};

// Returns the module's own list, not a copy. Callers refresh it first, and must not keep
// references to its entries while they switch ports.
std::vector<TModularPotentialIO>& Potentials(TModularModule& module, bool isInput) {
  return isInput ? module.PotentialInputs : module.PotentialOutputs;
}

void AddLine(TMenuItem& parent) { InsertQuickMenuItem(&parent, -1, u"-", {}); }

TQuickMenuItem& AddSubMenu(TMenuItem& parent, StringView caption) {
  return *InsertQuickMenuItem(&parent, -1, TranslateText(caption), {});
}

/// Turns the item into a switch. Its name comes from a plug-in or a module and is shown as it is. A click with the
/// right button leaves the menu open.
void MakeSwitch(TQuickMenuItem& item, const String& name, bool checked) {
  item.Flags = qmfNormalCaption | qmfNoClose;
  item.SetCaption(name);
  // The menu flips the tick before it calls the handler, which is why SwitchPort and
  // ConnectAsTicked treat Checked() as the state to reach.
  item.AutoCheck = true;
  item.SetChecked(checked);
}

}  // namespace

// The handler is a template argument, so each command gets its own instance of Click, which casts
// the sender to the menu item and passes it on. The caption is translated here, so names from
// plug-ins go through MakeSwitch instead.
template <void (TModularSceneMenus::*Handler)(TMenuItem&)>
TQuickMenuItem& TModularSceneMenus::Add(TMenuItem& parent, StringView caption) {
  return *InsertQuickMenuItem(&parent, -1, TranslateText(caption), On<&TModularSceneMenus::Click<Handler>>(this));
}

// --- Modules

void TModularSceneMenus::BuildModuleMenu(TQuickPopupMenu& menu, TModuleVisualObject& box) {
  using Menus = TModularSceneMenus;
  TModularModule& module = box.Module();
  module_ = &module;
  // Port() must not return the port of an earlier menu while this one is in use.
  port_ = nullptr;
  TMenuItem& items = *menu.Items();
  auto* const plugin = dynamic_cast<TModularPlugin*>(&module);
  // The two end nodes of the map, FromNode and ToNode, stand for the host. They get no commands to
  // rename, save or delete them.
  const bool isHost = &module == module.Map->FromNode.get() || &module == module.Map->ToNode.get();
  if (plugin) {
    TQuickMenuItem& editor = Add<&Menus::ShowEditor>(items, u"Show editor");
    editor.AutoCheck = true;
    editor.SetChecked(plugin->FormCallback().IsOpen());
    AddLine(items);
  }
  if (!isHost) {
    Add<&Menus::Rename>(items, u"Rename...");
    if (plugin) Add<&Menus::SavePreset>(items, u"Save preset as...").Flags = qmfDraggable;
    AddLine(items);
  }
  Add<&Menus::Disconnect>(items, u"Disconnect").SetEnabled(module.HasConnections());
  if (!isHost) Add<&Menus::Delete>(items, u"Delete");
  if (scene_.Selection().size() > 1) {
    // The order has to match TScene::TAlignment, because the index is stored in Tag and cast back
    // in Align. Left, for example, is stored as 1.
    constexpr StringView captions[] = {u"Top", u"Left", u"Bottom", u"Right", u"Center Vertical", u"Center Horizontal"};
    AddLine(items);
    TMenuItem& align = AddSubMenu(items, u"Align");
    for (std::size_t i = 0; i < std::size(captions); ++i) {
      if (i == static_cast<std::size_t>(TScene::TAlignment::CenterX)) AddLine(align);
      Add<&Menus::Align>(align, captions[i]).Tag = static_cast<std::int64_t>(i);
    }
  }
  AddLine(items);
  AddSide(items, true);
  AddSide(items, false);
  if (plugin) {
    AddLine(items);
    TQuickMenuItem& threads = Add<&Menus::AllowThreads>(items, u"Allow threaded processing");
    threads.AutoCheck = true;
    // The tick needs both the setting and the permission, so a module that may not use threads
    // shows an unticked, disabled item even if Threaded() is true.
    threads.SetChecked(module.Threaded() && module.ThreadingAllowed);
    threads.SetEnabled(module.ThreadingAllowed);
  }
}

/// Shows or hides the module's editor. Other editors stay open.
void TModularSceneMenus::ShowEditor(TMenuItem& item) {
  auto* const plugin = dynamic_cast<TModularPlugin*>(Module());
  if (!plugin) return;
  if (item.Checked()) {
    scene_.OnOpenModule(*plugin);
  } else {
    scene_.OnCloseModuleEditor(*plugin, true);
  }
}

void TModularSceneMenus::Rename(TMenuItem&) {
  if (TModularModule* module = Module()) scene_.OnRenameModule(*module);
}

void TModularSceneMenus::SavePreset(TMenuItem&) {
  if (auto* plugin = dynamic_cast<TModularPlugin*>(Module()))
    scene_.OnSaveModulePreset(*plugin, ScenePopupMenu().Dragging);
}

void TModularSceneMenus::Disconnect(TMenuItem&) {
  if (TModularModule* module = Module()) module->DisconnectAll();
}

void TModularSceneMenus::Delete(TMenuItem&) {
  if (TModularModule* module = Module()) scene_.OnDeleteModule(*module);
}

void TModularSceneMenus::Align(TMenuItem& item) {
  // The box of the module whose menu was opened is the reference for the alignment. Looking it up
  // by module_ also covers the case that the module has gone, as no box is found then.
  const TModuleVisualObject* box = scene_.FindBox(module_);
  if (!box) return;
  scene_.AlignSelection(static_cast<TScene::TAlignment>(item.Tag), *box);
  scene_.RefreshContent();
}

void TModularSceneMenus::AllowThreads(TMenuItem& item) {
  if (TModularModule* module = Module()) module->SetThreaded(item.Checked());
}

// --- The ports of a module, by category

void TModularSceneMenus::AddSide(TMenuItem& menu, bool isInput) {
  // The list has to be current before it is read. AddCategory relies on this call and does not
  // refresh again.
  module_->RefreshPotentialIOs();
  const std::vector<TModularPotentialIO>& entries = Potentials(*module_, isInput);
  const TModularModule::Stats stats = module_->GetStats();
  const bool canAddOne = isInput ? stats.InCount < stats.InLimit : stats.OutCount < stats.OutLimit;
  TMenuItem* side = nullptr;
  for (const TPortCategory& category : PortCategories) {
    // Empty categories are left out, and the submenu for the side is created only when the first
    // category has a port. A module without inputs therefore gets no Inputs entry at all.
    if (std::ranges::none_of(entries, [&](const auto& entry) { return category.Has(entry); })) continue;
    if (!side) side = &AddSubMenu(menu, isInput ? u"Inputs" : u"Outputs");
    AddCategory(*side, isInput, category, canAddOne);
  }
}

void TModularSceneMenus::AddCategory(TMenuItem& side, bool isInput, const TPortCategory& category, bool canAddOne) {
  using Menus = TModularSceneMenus;
  TMenuItem& menu = AddSubMenu(side, category.Caption);
  // The commands and switches below find their side and category through item.Parent()->Tag, so
  // they have to be direct children of this menu.
  menu.Tag = TCategoryTag::Of(isInput, category);
  // These pointers refer to the module's own list. They are valid only while the menu is being
  // built, so the items keep IndexOrID and not a pointer.
  std::vector<const TModularPotentialIO*> entries;
  for (const TModularPotentialIO& entry : Potentials(*module_, isInput)) {
    if (category.Has(entry)) entries.push_back(&entry);
  }
  if (category.HasCommands) {
    const auto isActive = [](const auto* entry) { return entry->Enabled; };
    // AddSide guarantees at least one entry, so all_of cannot be true for an empty list. With one
    // of three ports active, both activating and deactivating are offered; with three of three,
    // only deactivating.
    const bool any = std::ranges::any_of(entries, isActive), all = std::ranges::all_of(entries, isActive);
    Add<&Menus::ActivateAll>(menu, u"Activate all").SetEnabled(!all);
    Add<&Menus::DeactivateAll>(menu, u"Deactivate all").SetEnabled(any);
    Add<&Menus::DeactivateUnused>(menu, u"Deactivate unused").SetEnabled(any);
    if (category.CanAddOne) Add<&Menus::AddOne>(menu, u"Add one").SetEnabled(canAddOne);
  } else {
    // LastTweaked is 0 for the parameter that was changed last. If there is none, the item stays a
    // disabled command without a tick.
    const auto last = std::ranges::find(entries, 0, &TModularPotentialIO::LastTweaked);
    TQuickMenuItem& item = Add<&Menus::SwitchPort>(menu, u"Last tweaked");
    item.SetEnabled(last != entries.end());
    if (last != entries.end()) {
      MakeSwitch(item, item.Caption() + u" (" + (*last)->Name + u")", (*last)->Enabled);
      item.Tag = static_cast<std::int64_t>((*last)->IndexOrID);
    }
  }
  AddLine(menu);
  for (const TModularPotentialIO* entry : entries) {
    TQuickMenuItem& item = Add<&Menus::SwitchPort>(menu, {});
    MakeSwitch(item, entry->Name, entry->Enabled);
    // Removable ports can be deleted when one of them is switched off, so the menu has to close.
    const TModularIO* port = module_->FindIO(isInput, entry->PortID);
    // This replaces the flags from MakeSwitch, which would keep the menu open. A port that FindIO
    // does not find keeps those flags.
    if (port && port->Removable) item.Flags = qmfNormalCaption | qmfCloseOnAutoCheck;
    item.SetDefault(entry->IsMain);
    item.Tag = static_cast<std::int64_t>(entry->IndexOrID);
  }
}

// Brings each port of the category into the state that `wanted` returns for it. The callback runs
// while the list is being read, so it must not switch ports itself; all changes follow in a second
// pass.
void TModularSceneMenus::SwitchPorts(TMenuItem& item, FunctionRef<bool(const TModularPotentialIO&)> wanted) {
  TModularModule* const module = Module();
  if (!module) return;
  const TCategoryTag tag(item.Parent()->Tag);
  module->RefreshPotentialIOs();
  std::vector<TModularPotentialIO> changes;  // a copy, because switching a port can change the module's list
  for (const TModularPotentialIO& entry : Potentials(*module, tag.IsInput)) {
    if (PortCategories[tag.Index].Has(entry) && wanted(entry) != entry.Enabled) changes.push_back(entry);
  }
  // Only ports whose state differs were collected, so inverting Enabled gives the wanted state.
  for (TModularPotentialIO& entry : changes) module->EnablePotentialIO(entry, tag.IsInput, !entry.Enabled);
}

void TModularSceneMenus::ActivateAll(TMenuItem& item) {
  SwitchPorts(item, [](const TModularPotentialIO&) { return true; });
}

void TModularSceneMenus::DeactivateAll(TMenuItem& item) {
  SwitchPorts(item, [](const TModularPotentialIO&) { return false; });
}

void TModularSceneMenus::DeactivateUnused(TMenuItem& item) {
  SwitchPorts(item, [&](const TModularPotentialIO& entry) {
    // module_ can be used directly here, because SwitchPorts has already checked through Module()
    // that it still exists.
    const TModularIO* port = module_->FindIO(TCategoryTag(item.Parent()->Tag).IsInput, entry.PortID);
    // Testing Enabled first means that this command can only switch ports off. An active port
    // stays on if it has at least one connection.
    return entry.Enabled && port && !port->Connections.empty();
  });
}

void TModularSceneMenus::AddOne(TMenuItem& item) {
  if (TModularModule* module = Module()) module->AddPortGroup(TCategoryTag(item.Parent()->Tag).IsInput);
}

void TModularSceneMenus::SwitchPort(TMenuItem& item) {
  SwitchPorts(item, [&](const TModularPotentialIO& entry) {
    // Every other port is asked to keep its present state, so SwitchPorts collects at most the
    // clicked one.
    return entry.IndexOrID == static_cast<std::uint64_t>(item.Tag) ? item.Checked() : entry.Enabled;
  });
  // The parameter that was changed last has two items in the menu.
  TMenuItem& menu = *item.Parent();
  for (int i = 0; i < menu.Count(); ++i) {
    // Only switches are compared, since a plain command could carry the same Tag by chance.
    if (menu[i]->AutoCheck && menu[i]->Tag == item.Tag) menu[i]->SetChecked(item.Checked());
  }
}

// --- Ports

void TModularSceneMenus::BuildPortMenu(TQuickPopupMenu& menu, TModularIO& port) {
  using Menus = TModularSceneMenus;
  port_ = &port;
  module_ = port.Module;
  // The stored levels belong to the wires of the port whose menu was open before. Without this, a
  // new wire to the same target could get a level from another port's wire.
  removedLevels_.clear();
  menu.OnOpenWindow = On<&Menus::Tint>(this);
  TMenuItem& items = *menu.Items();
  Add<&Menus::DeactivatePort>(items, u"Deactivate");
  if (port.IOType != PortType::Param && scene_.OnInsertPlugin) {
    // An instrument fits before an audio input, and after an output for notes.
    const bool wantsGenerators = port.IsInput == (port.IOType == PortType::Audio);
    scene_.OnInsertPlugin(static_cast<TQuickMenuItem&>(AddSubMenu(items, u"Insert plugin")), port,
                          wantsGenerators ? pkEffects | pkGenerators : pkEffects,
                          scene_.PlaceAt(scene_.PointBeside(port)));
  }
  Add<&Menus::DisconnectPort>(items, u"Disconnect all").SetEnabled(!port.Connections.empty());
  if (port.IOType == PortType::Param && scene_.OnParameterMenu) {
    AddLine(items);
    scene_.OnParameterMenu(items, port);
  }
  AddTargets(items, port);
}

/// Adds a second column with the ports to which this port can be connected, below the names of their modules.
void TModularSceneMenus::AddTargets(TMenuItem& menu, TModularIO& port) {
  std::vector<TModularIO*> targets;
  port.ListConnectableIOs(&targets, true);
  const TModularModule* module = nullptr;
  int number = 0;
  for (TModularIO* target : targets) {
    // A title is added whenever the module changes from one target to the next, so a module gets a
    // single title only if its ports are adjacent in the list.
    if (target->Module != module) {
      const bool isFirst = !module;
      module = target->Module;
      number = 0;
      TMenuItem& title = *InsertQuickMenuItem(&menu, -1, u"-" + EscapeHotkeys(module->Caption), {});
      // Only the first title starts a new column; the modules after it continue in the same one.
      if (isFirst) title.SetBreak(mbBreak);
    }
    ++number;
    TQuickMenuItem& item = Add<&TModularSceneMenus::SwitchWire>(menu, {});
    // The number counts all listed ports of the module, named ones too. If the first input has a
    // name and the second has none, the second is shown as "Input 2".
    const String name = target->Name.empty()
                            ? TranslateText(target->IsInput ? u"Input" : u"Output") + u" " + IntToText(number)
                            : target->Name;
    MakeSwitch(item, name, port.IsConnectedTo(target));
    item.Tag = reinterpret_cast<std::int64_t>(target);
  }
}

void TModularSceneMenus::DeactivatePort(TMenuItem&) {
  if (TModularIO* port = Port()) port->Module->HideIO(port);
}

void TModularSceneMenus::DisconnectPort(TMenuItem&) {
  if (TModularIO* port = Port()) port->DisconnectAll();
}

void TModularSceneMenus::SwitchWire(TMenuItem& item) {
  TModularIO* const port = Port();
  auto* const target = reinterpret_cast<TModularIO*>(item.Tag);
  // The target may have been deleted while the menu was open, so its address is looked up in the
  // scene before it is dereferenced.
  if (port && scene_.FindPort(target)) ConnectAsTicked(item, *port, nullptr, *target);
}

/// Connects the ports if the item is ticked, and disconnects them otherwise. A wire that is ticked again while the menu
/// stays open gets its old level back.
void TModularSceneMenus::ConnectAsTicked(TMenuItem& item, TModularIO& port, TModularIO* pulledOff, TModularIO& target) {
  if (item.Checked()) {
    // For a target that was not unticked before, the map creates a default level here. MoveWire
    // uses this level only if there is no wire to `pulledOff`; otherwise the new wire takes over
    // the level of that one.
    scene_.MoveWire(port, pulledOff, target, removedLevels_[&target]);
  } else if (const TModularConnection* wire = port.FindConnection(&target)) {
    // The level has to be read before Disconnect, which ends the connection that `wire` points to.
    removedLevels_[&target] = wire->Level();
    port.Disconnect(&target);
  }
  // The tick follows the actual result, because ConnectTo can refuse the connection.
  item.SetChecked(port.IsConnectedTo(&target));
}

void TModularSceneMenus::Tint(TObject*, TQuickPopupMenuWindow* window) {
  if (const TModularIO* port = Port()) window->Prop.TintColors(SwapRedBlueOpaque(IOTypeColors(port->IOType).Base));
}

// --- A wire that was dropped on a module

void TModularSceneMenus::ShowPotentialIOMenu(TModularIO& port, TModularIO* pulledOff, TModularModule& module) {
  if (!scene_.FindPort(&port) || !scene_.FindBox(&module) || port.IsReachableFrom(&module)) return;
  if (!dropMenu_) {
    dropMenu_ = New<TQuickPopupMenu>(&scene_);
    dropMenu_->OnOpenWindow = On<&TModularSceneMenus::Tint>(this);
  }
  port_ = &port;
  pulledOff_ = pulledOff;
  module_ = &module;
  removedLevels_.clear();
  TMenuItem& items = *dropMenu_->Items();
  items.Clear();
  module.RefreshPotentialIOs();
  // A wire joins an output to an input, so a wire from an output is offered the module's inputs
  // and the other way round.
  for (const TModularPotentialIO& entry : Potentials(module, !port.IsInput)) {
    if (entry.IOType != port.IOType) continue;
    TQuickMenuItem& item = Add<&TModularSceneMenus::SwitchPotentialWire>(items, {});
    const TModularIO* const end = module.FindIO(!port.IsInput, entry.PortID);
    // The port off which the wire was pulled is shown without a tick, although the wire is still
    // connected there.
    MakeSwitch(item, entry.Name, entry.Enabled && end != pulledOff && port.IsConnectedTo(end));
    item.SetDefault(entry.IsMain);
    item.Tag = static_cast<std::int64_t>(entry.IndexOrID);
  }
  if (items.Count() == 0) return;
  const TPoint at = GetCursorPos();
  dropMenu_->PopupEx(at.X, at.Y, &scene_, nullptr);
}

/// Connects or disconnects a port of the module. If the port is hidden, it is shown first.
void TModularSceneMenus::SwitchPotentialWire(TMenuItem& item) {
  TModularIO* const port = Port();
  TModularModule* const module = Module();
  if (!port || !module) return;
  // The list may have changed since the menu was built, so the entry is searched again by type and
  // IndexOrID.
  module->RefreshPotentialIOs();
  const auto& entries = Potentials(*module, !port->IsInput);
  const auto found = std::ranges::find_if(entries, [&](const TModularPotentialIO& entry) {
    return entry.IOType == port->IOType && entry.IndexOrID == static_cast<std::uint64_t>(item.Tag);
  });
  if (found == entries.end()) return;
  // A copy, because showing the port can change the list to which `found` points.
  TModularPotentialIO entry = *found;
  if (!entry.Enabled) module->EnablePotentialIO(entry, !port->IsInput, true);
  TModularIO* const end = module->FindIO(!port->IsInput, entry.PortID);
  if (!end) return item.SetChecked(false);
  // `pulledOff_` is checked again as well. If that port has gone, the wire is simply connected and
  // nothing is taken off.
  ConnectAsTicked(item, *port, scene_.FindPort(pulledOff_) ? pulledOff_ : nullptr, *end);
}

}  // namespace meshlo
