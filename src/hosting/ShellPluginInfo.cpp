/*
 * Keeps the plug-ins of a shell library in a vector sorted by name, without regard to letter case.
 * Position does the binary search on which both lookup and insertion rest, so every change to the
 * vector must keep that order. The entries are allocated singly, so a returned pointer survives
 * later insertions, but not Clear or Assign.
 */
#include "hosting/ShellPluginInfo.h"

#include <algorithm>

namespace meshlo {

// Returns where the name is or would be inserted. With "Alpha" and "Delta" in the list, both
// "Beta" and "delta" give 1, so IndexOf must still compare the name.
std::size_t TShellPluginInfoList::Position(StringView name) const {
  const auto place = std::lower_bound(items_.begin(), items_.end(), name, [](const auto& item, StringView key) {
    return CompareText(item->Name, key) < 0;
  });
  return static_cast<std::size_t>(place - items_.begin());
}

int TShellPluginInfoList::IndexOf(StringView name) const {
  const std::size_t position = Position(name);
  return position < items_.size() && SameText(items_[position]->Name, name) ? static_cast<int>(position) : -1;
}

TShellPluginInfo* TShellPluginInfoList::GetItem(int index) const {
  return index >= 0 && index < Count() ? items_[static_cast<std::size_t>(index)].get() : nullptr;
}

TShellPluginInfo* TShellPluginInfoList::AddOrUpdate(StringView name, std::int32_t kind, std::uint32_t uniqueId,
                                                    const TGuid& classId, std::int32_t inputs, std::int32_t outputs) {
  // An unknown name gives index -1, for which GetItem returns nullptr.
  TShellPluginInfo* info = GetItem(IndexOf(name));
  if (!info) {
    const auto place = items_.begin() + static_cast<std::ptrdiff_t>(Position(name));
    info = items_.insert(place, std::make_unique<TShellPluginInfo>())->get();
    info->Name = name;
  }
  info->Kind = kind;
  info->UniqueId = uniqueId;
  info->ClassId = classId;
  info->Inputs = inputs;
  info->Outputs = outputs;
  return info;
}

void TShellPluginInfoList::Assign(const TShellPluginInfoList* other) {
  // Must come before Clear, which would otherwise delete the entries to be copied.
  if (other == this) return;
  Clear();
  if (!other) return;
  for (const auto& item : other->items_) items_.push_back(std::make_unique<TShellPluginInfo>(*item));
}

}  // namespace meshlo
