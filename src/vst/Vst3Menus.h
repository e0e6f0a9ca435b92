#pragma once

#include "hosting/ParamMenu.h"
#include "vst/Vst3Objects.h"

namespace meshlo {

class TVST3Plugin;

/// Lets the host show the items as a menu. The position is relative to the editor's view if `inEditor` is set,
/// otherwise to the screen.
vst3::tresult PopupMenu(TVST3Plugin& plugin, TMenuItemList& items, int x, int y, bool inEditor);

/// The popup menu of one parameter: the host's items first, then those that the plug-in adds.
class TVST3ContextMenu final : public Vst3Object<vst3::IContextMenu> {
 public:
  TVST3ContextMenu(TVST3Plugin& plugin, vst3::ParamID param) : Param(param), plugin_(&plugin) {}

  const vst3::ParamID Param;
  /// Replaces all items by the host's current items.
  void Refill();
  void Detach();
  /// Runs the chosen item, then removes all items.
  void Execute(int index);

  std::int32_t getItemCount() override { return items_.Count(); }
  /// No reference is added to the target.
  vst3::tresult getItem(std::int32_t index, vst3::ContextMenuItem& item, vst3::IContextMenuTarget** target) override;
  vst3::tresult addItem(const vst3::ContextMenuItem& item, vst3::IContextMenuTarget* target) override;
  vst3::tresult removeItem(const vst3::ContextMenuItem& item, vst3::IContextMenuTarget* target) override;
  vst3::tresult popup(std::int32_t x, std::int32_t y) override;

 private:
  /// Runs the host's items for plug-ins that show the menu themselves.
  class HostTarget final : public Vst3Object<vst3::IContextMenuTarget> {
   public:
    explicit HostTarget(TVST3ContextMenu& menu) : Menu(&menu) {}
    TVST3ContextMenu* Menu;
    vst3::tresult executeMenuItem(std::int32_t tag) override;
  };

  struct Item : TParamMenuInfo {
    PluginRef<vst3::IContextMenuTarget> Target;  // only for items that the plug-in added
  };
  class Items final : public TMenuItemList {
   public:
    explicit Items(TVST3ContextMenu& menu) : Menu(menu) {}
    ~Items() override { Clear(); }
    TVST3ContextMenu& Menu;

   protected:
    std::unique_ptr<TParamMenuInfo> CreateItem() override { return std::make_unique<Item>(); }
  };

 public:
  /// Returns the menu to which the list belongs. nullptr if it is not the list of a context menu.
  static TVST3ContextMenu* Of(TMenuItemList& list);

 private:
  Item& At(int index) const { return static_cast<Item&>(*items_.GetItem(index)); }

  TVST3Plugin* plugin_;
  Items items_{*this};
  HostRef<HostTarget> hostTarget_ = MakeVst3Object<HostTarget>(*this);
  int hostItems_ = 0;
};

/// The host's menu of one parameter, for plug-ins that show its commands in menus of their own.
class TVST3CommandList final : public Vst3Object<vst3::ICommandList> {
 public:
  TVST3CommandList(TVST3Plugin& plugin, vst3::ParamID param) : Param(param), plugin_(&plugin) {}

  const vst3::ParamID Param;
  void Refill();
  void Detach() { plugin_ = nullptr; }
  TMenuItemList& Items() { return items_; }

  std::int32_t getCommandCount() override { return items_.Count(); }
  vst3::tresult getCommandInfo(std::int32_t index, vst3::CommandInfo& info) override;
  vst3::tresult executeCommand(std::int32_t index) override;

 private:
  TVST3Plugin* plugin_;
  TMenuItemList items_;
};

}  // namespace meshlo
