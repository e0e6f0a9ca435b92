/*
 * Implements the registry entry points that a program calls with a handle. A handle stands for a
 * stored path, not for a node of the store, so it remains open when its key is deleted and reaches
 * the key again if that is created anew. Apart from RegCloseKey, the entries go through WithKey,
 * whose Call takes the process-wide lock, reads the changes of other processes and turns the
 * handle into a path. The body then works on the Registry with this path, still under the lock,
 * and its status goes back to the caller.
 */
#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "bundle/Export.h"
#include "bundle/tessel/Registry.h"

using namespace meshlo;

namespace {

constexpr RegistryKey FirstHandle = 0x100;
constexpr std::uint32_t CreatedNewKey = 1, OpenedExistingKey = 2;

// Mutex guards the other members. They are used only while it is held.
struct State {
  std::mutex Mutex;
  Registry Store;
  std::map<RegistryKey, String> Open;  // the paths of the open keys
  // Only counts up, so closing a key does not free its number for the next one.
  RegistryKey NextHandle = FirstHandle;
};

/// Never freed: entries may still be called while the process ends.
State& Shared() {
  static State* state = new State;
  return *state;
}

/// The context of one call. Locks the store and brings it up to date.
class Call {
 public:
  // The members declared before lock_ are initialized without the lock. That is harmless for
  // Store, which only binds a reference. The shared data is first read in the body.
  explicit Call(RegistryKey key) : lock_(Shared().Mutex) {
    Shared().Store.Refresh();
    if (key == CurrentUserRoot || key == MachineRoot) {
      // A root's path is its number as text, so root 2 becomes "2", the first element of
      // "2\Software".
      Path = IntToText(static_cast<std::int64_t>(key));
      Valid = true;
    } else if (const auto open = Shared().Open.find(key); open != Shared().Open.end()) {
      Path = open->second;
      Valid = true;
    }
  }

  bool Valid = false;
  String Path;
  Registry& Store = Shared().Store;

  /// Returns the full path of a subkey. Empty elements of `path` are ignored.
  String Below(const char16_t* path) const {
    // With Path "2\Software", the argument "\Corvalis//Data" gives "2\Software\Corvalis\Data". A
    // null argument gives the key's own path.
    String full = Path;
    for (StringView rest = path ? path : u""; !rest.empty();) {
      // Without another separator the search returns npos, and the minimum is then the rest of the
      // text. The last element has no separator to skip either, hence the second minimum below.
      const std::size_t end = std::min(rest.size(), rest.find_first_of(u"\\/"));
      if (end > 0) full.append(u"\\").append(rest.substr(0, end));
      rest.remove_prefix(std::min(rest.size(), end + 1));
    }
    return full;
  }
  RegistryKey OpenKey(String path) const {
    // Opening the same path twice gives two handles, and each has to be closed.
    Shared().Open[Shared().NextHandle] = std::move(path);
    return Shared().NextHandle++;
  }

 private:
  std::scoped_lock<std::mutex> lock_;
};

/// Writes a value's type, size and data to the arguments that are not null.
RegistryStatus GiveData(const RegistryValue& value, std::uint32_t* type, void* data, std::uint32_t* size) {
  const auto needed = static_cast<std::uint32_t>(value.Data.size());
  if (type) *type = value.Type;
  if (!size) return data ? RegistryInvalidParameter : RegistrySuccess;
  // The caller learns the needed size even if its buffer is too small. With room for 4 bytes and
  // 10 stored, *size becomes 10, `data` stays untouched and the result is RegistryMoreData.
  const std::uint32_t room = std::exchange(*size, needed);
  if (!data) return RegistrySuccess;
  if (room < needed) return RegistryMoreData;
  std::memcpy(data, value.Data.data(), needed);
  return RegistrySuccess;
}

/// `length` is the size of `name` in characters, including the terminating zero. It becomes the length without the
/// zero.
RegistryStatus GiveName(StringView text, char16_t* name, std::uint32_t* length) {
  if (!name || !length) return RegistryInvalidParameter;
  // A name of 5 characters needs a length of at least 6. Unlike GiveData, a failure leaves the
  // length as it was.
  if (*length <= text.size()) return RegistryMoreData;
  *std::copy(text.begin(), text.end(), name) = 0;
  *length = static_cast<std::uint32_t>(text.size());
  return RegistrySuccess;
}

// For results that the caller may decline with a null pointer.
void Give(std::uint32_t* target, std::size_t value) {
  if (target) *target = static_cast<std::uint32_t>(value);
}

/// Calls `body` with the context of the call if the key is valid. No exception may leave the library.
template <class Body>
std::int32_t WithKey(RegistryKey key, Body body) {
  try {
    // Lives until `body` has returned, which keeps the lock. A body must therefore not call
    // another entry: the mutex is not recursive.
    const Call call(key);
    return call.Valid ? body(call) : RegistryInvalidHandle;
  } catch (...) {
    return RegistryWriteFault;
  }
}

}  // namespace

MESHLO_EXPORT std::int32_t RegOpenKeyExW(RegistryKey parent, const char16_t* path, std::uint32_t, std::uint32_t,
                                         RegistryKey* key) {
  return WithKey(parent, [=](const Call& call) {
    if (!key) return RegistryInvalidParameter;
    const String full = call.Below(path);
    if (!call.Store.Find(full)) return RegistryNotFound;
    *key = call.OpenKey(full);
    return RegistrySuccess;
  });
}

MESHLO_EXPORT std::int32_t RegCreateKeyExW(RegistryKey parent, const char16_t* path, std::uint32_t, char16_t*,
                                           std::uint32_t, std::uint32_t, void*, RegistryKey* key,
                                           std::uint32_t* disposition) {
  return WithKey(parent, [=](const Call& call) {
    if (!key) return RegistryInvalidParameter;
    const String full = call.Below(path);
    // Has to be asked before CreateKey, after which a new key looks like an old one. If creating
    // fails, neither the disposition nor the handle is written.
    const bool exists = call.Store.Find(full);
    if (!exists) {
      if (const RegistryStatus status = call.Store.CreateKey(full)) return status;
    }
    Give(disposition, exists ? OpenedExistingKey : CreatedNewKey);
    *key = call.OpenKey(full);
    return RegistrySuccess;
  });
}

MESHLO_EXPORT std::int32_t RegCloseKey(RegistryKey key) {
  // The roots are not in the table of open keys, so there is nothing to remove.
  if (key == CurrentUserRoot || key == MachineRoot) return RegistrySuccess;
  // Closing concerns only the table of handles, so the log is not read as it would be by a Call.
  const std::scoped_lock lock(Shared().Mutex);
  return Shared().Open.erase(key) ? RegistrySuccess : RegistryInvalidHandle;
}

MESHLO_EXPORT std::int32_t RegFlushKey(RegistryKey key) {
  return WithKey(key, [](const Call& call) { return call.Store.Flush() ? RegistrySuccess : RegistryWriteFault; });
}

MESHLO_EXPORT std::int32_t RegSetValueExW(RegistryKey key, const char16_t* name, std::uint32_t, std::uint32_t type,
                                          const void* data, std::uint32_t size) {
  return WithKey(key, [=](const Call& call) {
    if (!data && size > 0) return RegistryInvalidParameter;
    // The data is copied by its size in bytes, so zeros within it are kept.
    return call.Store.SetValue(call.Path, {name ? name : u"", type, {static_cast<const char*>(data), size}});
  });
}

MESHLO_EXPORT std::int32_t RegQueryValueExW(RegistryKey key, const char16_t* name, std::uint32_t*, std::uint32_t* type,
                                            void* data, std::uint32_t* size) {
  return WithKey(key, [=](const Call& call) {
    const RegistryKeyData* stored = call.Store.Find(call.Path);
    // The key may have been deleted since the handle was opened, here or by another process.
    if (!stored) return RegistryKeyDeleted;
    // Values are found by their names in lower case. The spelling to show is in
    // RegistryValue::Name.
    const auto value = stored->Values.find(LowerCase(name ? name : u""));
    return value == stored->Values.end() ? RegistryNotFound : GiveData(value->second, type, data, size);
  });
}

MESHLO_EXPORT std::int32_t RegDeleteKeyW(RegistryKey parent, const char16_t* path) {
  return WithKey(parent, [=](const Call& call) {
    const String full = call.Below(path);
    // A path without a backslash is a root, such as "2", and cannot be deleted. A null `path` on
    // any other handle deletes that handle's own key.
    return full.find(u'\\') == String::npos ? RegistryAccessDenied : call.Store.DeleteKey(full);
  });
}

MESHLO_EXPORT std::int32_t RegDeleteKeyExW(RegistryKey parent, const char16_t* path, std::uint32_t, std::uint32_t) {
  return RegDeleteKeyW(parent, path);
}

MESHLO_EXPORT std::int32_t RegDeleteValueW(RegistryKey key, const char16_t* name) {
  return WithKey(key, [=](const Call& call) { return call.Store.DeleteValue(call.Path, name ? name : u""); });
}

MESHLO_EXPORT std::int32_t RegEnumKeyExW(RegistryKey key, std::uint32_t index, char16_t* name,
                                         std::uint32_t* nameLength, std::uint32_t*, char16_t*, std::uint32_t*,
                                         std::uint64_t*) {
  return WithKey(key, [=](const Call& call) {
    // The list is made anew for each call. If a program deletes the key at index 0, the next one
    // moves to index 0, so counting up while deleting skips keys.
    const std::vector<String> names = call.Store.SubKeys(call.Path);
    return index < names.size() ? GiveName(names[index], name, nameLength) : RegistryNoMoreItems;
  });
}

MESHLO_EXPORT std::int32_t RegEnumValueW(RegistryKey key, std::uint32_t index, char16_t* name,
                                         std::uint32_t* nameLength, std::uint32_t*, std::uint32_t* type, void* data,
                                         std::uint32_t* size) {
  return WithKey(key, [=](const Call& call) {
    const RegistryKeyData* stored = call.Store.Find(call.Path);
    if (!stored) return RegistryKeyDeleted;
    // Must come before std::next, which does not stop at the end of the map.
    if (index >= stored->Values.size()) return RegistryNoMoreItems;
    const RegistryValue& value = std::next(stored->Values.begin(), index)->second;
    const RegistryStatus named = GiveName(value.Name, name, nameLength);
    // If only the data does not fit, the name is already written and *nameLength holds its length
    // without the zero. The caller has to set it to the buffer's size again before another
    // attempt.
    return named ? named : GiveData(value, type, data, size);
  });
}

MESHLO_EXPORT std::int32_t RegQueryInfoKeyW(RegistryKey key, char16_t*, std::uint32_t*, std::uint32_t*,
                                            std::uint32_t* subKeys, std::uint32_t* longestSubKey, std::uint32_t*,
                                            std::uint32_t* values, std::uint32_t* longestName,
                                            std::uint32_t* longestData, std::uint32_t*, std::uint64_t*) {
  return WithKey(key, [=](const Call& call) {
    const RegistryKeyData* stored = call.Store.Find(call.Path);
    if (!stored) return RegistryKeyDeleted;
    const std::vector<String> names = call.Store.SubKeys(call.Path);
    // The longest names are counted in characters without the terminating zero, so a buffer for
    // RegEnumKeyExW needs one more. The data is counted in bytes. All three stay 0 for an empty
    // key.
    std::size_t subKey = 0, name = 0, data = 0;
    for (const String& text : names) subKey = std::max(subKey, text.size());
    for (const auto& [id, value] : stored->Values) {
      name = std::max(name, value.Name.size());
      data = std::max(data, value.Data.size());
    }
    Give(subKeys, names.size());
    Give(longestSubKey, subKey);
    Give(values, stored->Values.size());
    Give(longestName, name);
    Give(longestData, data);
    return RegistrySuccess;
  });
}
