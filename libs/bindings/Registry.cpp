/*
 * Implements the settings store on registry functions that are looked up by name in the bridge
 * library. TRegistry wraps one open key and turns status codes into optionals, empty results or
 * exceptions. Its typed readers go through Read and its typed writers through Write, so the format
 * of a type is settled by its reader and writer together. TRegIniFile opens a temporary TRegistry
 * for each call, and replaces exceptions with fallbacks or false.
 */
#include "bindings/Registry.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "bindings/TesselLibrary.h"

namespace meshlo {
namespace {

/// The registry entries of the bridge library, bound at the first use. If an entry is missing, its function reports
/// that the key does not exist.
struct RegistryApi {
#define MESHLO_ENTRY(name, arguments) \
  std::int32_t(*name) arguments = [] arguments -> std::int32_t { return RegistryNotFound; };
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"
  MESHLO_REGISTRY_ENTRIES(MESHLO_ENTRY)
#pragma GCC diagnostic pop
#undef MESHLO_ENTRY

  RegistryApi() {
    const auto bind = [](auto& entry, const char* name) {
      using Function = std::remove_pointer_t<std::remove_reference_t<decltype(entry)>>;
      // Keeps the default function if the library lacks the entry.
      if (Function* found = TesselEntry<Function>(name)) entry = found;
    };
#define MESHLO_ENTRY(name, arguments) bind(name, #name);
    MESHLO_REGISTRY_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
  }
};

const RegistryApi& Api() {
  // Bound once for the process. An entry that is missing now is not looked up again.
  static const RegistryApi api;
  return api;
}

/// Lists all names that `next` returns. The longest has `longest` characters.
template <class Next>
std::vector<String> Enumerate(std::uint32_t longest, Next next) {
  std::vector<String> names;
  for (std::uint32_t index = 0;; ++index) {
    // One more character than the longest name, for the terminator. With `longest` = 5, the call
    // is offered 6 characters, and sets `length` to the characters without the terminator.
    String name(longest + 1, u'\0');
    std::uint32_t length = longest + 1;
    // Any status other than success ends the list, so running out of names and a real error look
    // the same.
    if (next(index, name.data(), &length) != RegistrySuccess) return names;
    name.resize(length);
    names.push_back(std::move(name));
  }
}

}  // namespace

bool TRegistry::OpenKey(StringView path, bool canCreate) {
  RegistryKey key = 0;
  const String name(path);
  const std::int32_t status =
      canCreate ? Api().RegCreateKeyExW(RootKey, name.c_str(), 0, nullptr, 0, 0, nullptr, &key, nullptr)
                : Api().RegOpenKeyExW(RootKey, name.c_str(), 0, 0, &key);
  if (status != RegistrySuccess) return false;
  // The old key is closed after the new one has been opened, so a failed call leaves the object as
  // it was.
  CloseKey();
  key_ = key;
  return true;
}

void TRegistry::CloseKey() {
  if (key_) Api().RegCloseKey(key_);
  key_ = 0;
}

// Uses a temporary object, so that the key open in this one is not disturbed.
bool TRegistry::KeyExists(StringView path) const { return TRegistry(RootKey).OpenKeyReadOnly(path); }

bool TRegistry::DeleteKey(StringView path) {
  TRegistry key(RootKey);
  if (!key.OpenKeyReadOnly(path)) return false;
  // Subkeys go first, by their full path below RootKey: deleting "A" with a subkey "B" deletes
  // "A\B" and then "A". The names are collected beforehand, because deleting during the
  // enumeration would shift the indexes. Failures here are not checked; the result is that of the
  // last deletion.
  for (const String& name : key.GetKeyNames()) DeleteKey(String(path) + u"\\" + name);
  return Api().RegDeleteKeyW(RootKey, String(path).c_str()) == RegistrySuccess;
}

// Asks for the size, then for the bytes. If the value grows from 10 to 20 bytes in between, the
// second call returns RegistryMoreData, and the next round starts with a buffer of 20.
std::optional<TRegistry::Data> TRegistry::Read(StringView name) const {
  const String text(name);
  Data data{};
  // Try again if another process has stored a longer value in between.
  for (std::int32_t status = RegistryMoreData; status == RegistryMoreData;) {
    std::uint32_t size = 0;
    if (Api().RegQueryValueExW(key_, text.c_str(), nullptr, &data.Type, nullptr, &size) != RegistrySuccess) return {};
    data.Bytes.resize(size);
    // An empty value is complete already. The data pointer of an empty vector may be null, which
    // would make the second call just another size query.
    if (size == 0) break;
    status = Api().RegQueryValueExW(key_, text.c_str(), nullptr, &data.Type, data.Bytes.data(), &size);
    if (status != RegistrySuccess && status != RegistryMoreData) return {};
    // Shrinks the buffer if the value became shorter. After RegistryMoreData, `size` may exceed
    // the buffer, and the minimum avoids enlarging it for nothing.
    data.Bytes.resize(std::min<std::size_t>(size, data.Bytes.size()));
  }
  return data;
}

// Reads the whole value, so a value of any type counts.
bool TRegistry::ValueExists(StringView name) const { return Read(name).has_value(); }

bool TRegistry::DeleteValue(StringView name) {
  return Api().RegDeleteValueW(key_, String(name).c_str()) == RegistrySuccess;
}

std::vector<String> TRegistry::GetKeyNames() const {
  std::uint32_t longest = 0;
  // The sixth argument receives the length of the longest subkey name.
  if (Api().RegQueryInfoKeyW(key_, nullptr, nullptr, nullptr, nullptr, &longest, nullptr, nullptr, nullptr, nullptr,
                             nullptr, nullptr) != RegistrySuccess)
    return {};
  return Enumerate(longest, [this](std::uint32_t index, char16_t* name, std::uint32_t* length) {
    return Api().RegEnumKeyExW(key_, index, name, length, nullptr, nullptr, nullptr, nullptr);
  });
}

std::vector<String> TRegistry::GetValueNames() const {
  std::uint32_t longest = 0;
  // Here the ninth argument receives the length of the longest value name.
  if (Api().RegQueryInfoKeyW(key_, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &longest, nullptr,
                             nullptr, nullptr) != RegistrySuccess)
    return {};
  return Enumerate(longest, [this](std::uint32_t index, char16_t* name, std::uint32_t* length) {
    return Api().RegEnumValueW(key_, index, name, length, nullptr, nullptr, nullptr, nullptr);
  });
}

String TRegistry::ReadString(StringView name) const {
  const std::optional<Data> data = Read(name);
  if (!data) return {};
  if (data->Type != RegistryString) throw ERegistryException(u"Invalid data type for '" + String(name) + u"'");
  // An odd last byte is dropped: 7 bytes give 3 characters. The text then ends at the first null,
  // or at its full length if it has none.
  String text(data->Bytes.size() / sizeof(char16_t), u'\0');
  std::memcpy(text.data(), data->Bytes.data(), text.size() * sizeof(char16_t));
  return text.substr(0, text.find(u'\0'));
}

std::optional<std::int32_t> TRegistry::ReadInteger(StringView name) const {
  const std::optional<Data> data = Read(name);
  std::int32_t value = 0;
  // The size must match exactly, so that a damaged value is treated as missing and not read in
  // part.
  if (!data || data->Type != RegistryInteger || data->Bytes.size() != sizeof value) return {};
  std::memcpy(&value, data->Bytes.data(), sizeof value);
  return value;
}

std::optional<bool> TRegistry::ReadBool(StringView name) const {
  const std::optional<std::int32_t> value = ReadInteger(name);
  return value ? std::optional(*value != 0) : std::nullopt;
}

// Numbers of this type are stored as the 8 raw bytes of a double, as WriteFloat does.
std::optional<double> TRegistry::ReadFloat(StringView name) const {
  const auto bytes = ReadBinaryData(name);
  double value = 0;
  if (!bytes || bytes->size() != sizeof value) return {};
  std::memcpy(&value, bytes->data(), sizeof value);
  return value;
}

// An existing but empty value gives an empty vector, not nullopt.
std::optional<std::vector<std::byte>> TRegistry::ReadBinaryData(StringView name) const {
  std::optional<Data> data = Read(name);
  if (!data || data->Type != RegistryBinary) return {};
  return std::move(data->Bytes);
}

void TRegistry::Write(StringView name, RegistryType type, const void* data, std::size_t size) {
  const std::int32_t status =
      Api().RegSetValueExW(key_, String(name).c_str(), 0, type, data, static_cast<std::uint32_t>(size));
  if (status != RegistrySuccess)
    throw ERegistryException(u"Failed to set data for '" + String(name) + u"' (" + IntToText(status) + u")");
}

void TRegistry::WriteString(StringView name, StringView value) {
  // Cuts the text at the first null, just as ReadString does. The stored size includes the
  // terminator: "ab" takes (2 + 1) * 2 = 6 bytes.
  const String text(value.substr(0, value.find(u'\0')));
  Write(name, RegistryString, text.c_str(), (text.size() + 1) * sizeof(char16_t));
}

void TRegistry::WriteInteger(StringView name, std::int32_t value) {
  Write(name, RegistryInteger, &value, sizeof value);
}

void TRegistry::WriteFloat(StringView name, double value) { Write(name, RegistryBinary, &value, sizeof value); }

void TRegistry::WriteBinaryData(StringView name, const void* data, std::size_t size) {
  Write(name, RegistryBinary, data, size);
}

String TRegIniFile::KeyOf(StringView section) const {
  // With path "A", section "B" is the key "A\B". Without a path, it is "B".
  return path_.empty() ? String(section) : path_ + u"\\" + String(section);
}

String TRegIniFile::ReadString(StringView section, StringView name, StringView fallback) const {
  TRegistry store;
  try {
    // ReadString returns an empty string for a missing value, so ValueExists is needed to tell
    // that from a stored empty string. A value of another type throws, and ends at the fallback
    // too.
    if (store.OpenKeyReadOnly(KeyOf(section)) && store.ValueExists(name)) return store.ReadString(name);
  } catch (const ERegistryException&) {
  }
  return String(fallback);
}

std::int32_t TRegIniFile::ReadInteger(StringView section, StringView name, std::int32_t fallback) const {
  TRegistry store;
  return store.OpenKeyReadOnly(KeyOf(section)) ? store.ReadInteger(name).value_or(fallback) : fallback;
}

bool TRegIniFile::ReadBool(StringView section, StringView name, bool fallback) const {
  // The fallback passes through as 0 or 1. Any stored integer except 0 is true.
  return ReadInteger(section, name, fallback) != 0;
}

namespace {

// Creates the key if necessary, and runs `write` before returning, so the string views that the
// callers' lambdas capture are still valid.
template <class Write>
bool WriteTo(const String& key, Write write) {
  TRegistry store;
  if (!store.OpenKey(key, true)) return false;
  try {
    write(store);
    return true;
  } catch (const ERegistryException&) {
    return false;
  }
}

}  // namespace

bool TRegIniFile::WriteString(StringView section, StringView name, StringView value) {
  return WriteTo(KeyOf(section), [=](TRegistry& store) { store.WriteString(name, value); });
}

bool TRegIniFile::WriteInteger(StringView section, StringView name, std::int32_t value) {
  return WriteTo(KeyOf(section), [=](TRegistry& store) { store.WriteInteger(name, value); });
}

}  // namespace meshlo
