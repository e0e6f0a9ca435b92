#include <algorithm>

#include "platform/FileNames.h"
#include "plugindb/InstalledPluginList.h"

// Chooses the names of plug-ins. They must be unique, because they are also file names.

namespace meshlo {
namespace {

/// The names that are in use, each by one plug-in, in the order in which they were reserved. They are not
/// case-sensitive.
class TakenNames {
 public:
  struct Entry {
    String Key;
    TInstalledPlugin* Holder;
  };

  /// Reserves the name and returns -1 if it is free, or already belongs to the plug-in. Otherwise, returns the index of
  /// the other plug-in's entry.
  int Reserve(const String& group, StringView name, TInstalledPlugin& plugin) {
    String key = LowerCase(group + String(name));
    for (std::size_t i = 0; i < entries_.size(); ++i) {
      if (entries_[i].Key == key) return entries_[i].Holder == &plugin ? -1 : static_cast<int>(i);
    }
    entries_.push_back({std::move(key), &plugin});
    return -1;
  }
  const Entry& operator[](int index) const { return entries_[static_cast<std::size_t>(index)]; }
  bool HolderHasNextEntry(int index) const {
    const auto next = static_cast<std::size_t>(index) + 1;
    return next < entries_.size() && entries_[next].Holder == (*this)[index].Holder;
  }
  void Release(int index) { entries_.erase(entries_.begin() + index); }

 private:
  std::vector<Entry> entries_;
};

/// Returns the name of the plug-in's file, without folder and extension.
String BaseName(const TInstalledPlugin& plugin) {
  String file = plugin.GetFileName(plugin.BestKind, PluginBits::Bits64);
  if (file.empty()) file = plugin.GetFileName(plugin.BestKind, PluginBits::Bits32);
  return MakeSafeFileName(ExtractFileNameNoExt(file));
}

String FindName(TInstalledPlugin& plugin, TakenNames& taken) {
  const String group = RoleKindFolder(plugin.BestKind, plugin.EffectState(), plugin.GeneratorState());
  const String display = MakeSafeFileName(plugin.Name), base = BaseName(plugin);
  for (;;) {
    const int displayHolder = taken.Reserve(group, display, plugin);
    const int baseHolder = base.empty() ? displayHolder : taken.Reserve(group, base, plugin);
    if (displayHolder < 0) return display;
    if (baseHolder < 0) return base;

    // The other plug-in may have reserved two names, its own and that of its file. It then releases one of them.
    TInstalledPlugin& holder = *taken[baseHolder].Holder;
    const String holderBase = BaseName(holder);
    const String holderKey = LowerCase(group + holderBase);
    if (taken.HolderHasNextEntry(baseHolder) && !SameText(holderBase, display) &&
        taken[baseHolder + 1].Key != LowerCase(group + display)) {
      taken.Release(baseHolder);
      holder.Name = holderBase;
    } else if (!SameText(holder.Name, holderBase) && taken[baseHolder].Key == holderKey) {
      taken.Release(baseHolder);
    } else {
      break;
    }
  }
  for (int number = 2;; ++number) {
    const String candidate = display + u"_" + IntToText(number);
    if (taken.Reserve(group, candidate, plugin) < 0) return candidate;
  }
}

}  // namespace

void TInstalledPluginList::CleanUpNames() {
  std::stable_partition(plugins_.begin(), plugins_.end(), [](const auto& plugin) { return plugin->HasUsableFile(); });
  TakenNames taken;
  for (const auto& plugin : plugins_) plugin->Name = FindName(*plugin, taken);
}

}  // namespace meshlo
