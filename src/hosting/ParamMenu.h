#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "runtime/Text.h"

namespace meshlo {

namespace ParamMenuFlag {
enum : std::uint64_t {
  Enabled = 1,
  Separator = 2,
  Checked = 4,
  RunByHost = 8,  // Command is an item of the host's own parameter menu
  GroupStart = 16,
};
}

/// An item of the popup menu that a plug-in or the host offers for one parameter.
struct TParamMenuInfo {
  virtual ~TParamMenuInfo() = default;

  std::int32_t Param = 0;
  std::int32_t Command = 0;
  String Caption;
  std::uint64_t Flags = 0;  // ParamMenuFlag
};

class TMenuItemList {
 public:
  TMenuItemList() = default;
  virtual ~TMenuItemList() = default;
  TMenuItemList(const TMenuItemList&) = delete;
  TMenuItemList& operator=(const TMenuItemList&) = delete;

  /// Returns the index of the new item, or -1 if CreateItem returned nullptr.
  int AddItem(std::int32_t param, std::int32_t command, StringView caption, std::uint32_t flags);
  void Delete(int index);
  /// Derived classes that override ItemRemoved must call this in their own destructor.
  void Clear();
  int Count() const { return static_cast<int>(items_.size()); }
  TParamMenuInfo* GetItem(int index) const { return items_[static_cast<std::size_t>(index)].get(); }

 protected:
  virtual std::unique_ptr<TParamMenuInfo> CreateItem() { return std::make_unique<TParamMenuInfo>(); }
  virtual void ItemAdded(int /*index*/, TParamMenuInfo& /*item*/) {}
  virtual void ItemRemoved(int /*index*/, TParamMenuInfo& /*item*/) {}

 private:
  std::vector<std::unique_ptr<TParamMenuInfo>> items_;
};

}  // namespace meshlo
