/*
 * Declares the vocabulary for calling a registry-style settings store: key handles, the two roots,
 * status codes, value types and one macro that lists the entries. A caller starts from a root,
 * gets a key through the last arguments of the open or create entry, and passes that key to the
 * value and enumeration entries until it is closed. The argument lists keep their parentheses, so
 * an expansion can put one directly after a name to form a function type or declaration. The list
 * carries no result type, so the expansion has to supply it.
 */
#pragma once

#include <cstdint>

// The settings store of the platform bridge library, reached through entries with the signatures and status codes of
// the Windows registry. Names are UTF-16 with a terminating zero; "\" and "/" separate the keys of a path.

namespace meshlo {

using RegistryKey = std::uintptr_t;

// The underlying type is RegistryKey, so a root converts implicitly wherever a parent key is
// expected. These are small numbers, not the predefined HKEY values of Windows, so the two sets
// can't be exchanged.
enum RegistryRoot : RegistryKey { CurrentUserRoot = 2, MachineRoot = 3 };

// The numbers equal the Windows error codes of the same meaning. Success is 0, so a status tested
// as a condition is true on failure.
enum RegistryStatus : std::int32_t {
  RegistrySuccess = 0,
  RegistryNotFound = 2,
  RegistryAccessDenied = 5,
  RegistryInvalidHandle = 6,
  RegistryWriteFault = 29,
  RegistryLocked = 33,
  RegistryInvalidParameter = 87,
  // By the Windows convention, the buffer was too small and the size argument receives the room
  // needed, so a caller can enlarge the buffer and repeat the call.
  RegistryMoreData = 234,
  // Ends an enumeration rather than reporting a fault: by the Windows convention, with three
  // subkeys the indexes 0 to 2 succeed and index 3 gives this.
  RegistryNoMoreItems = 259,
  // In Windows, this means that the handle is still open but its key has been deleted, unlike
  // RegistryNotFound, where the name doesn't exist.
  RegistryKeyDeleted = 1018,
};

// The numbers are those of REG_NONE, REG_SZ, REG_BINARY and REG_DWORD. Data sizes count bytes in
// the Windows signatures: the string "ab" takes 6, including its terminating zero. Queries write
// the type through a std::uint32_t pointer, to which a RegistryType pointer doesn't convert.
enum RegistryType : std::uint32_t { RegistryNone = 0, RegistryString = 1, RegistryBinary = 3, RegistryInteger = 4 };

// The entries, as MESHLO_ENTRY(name, arguments). Each returns a RegistryStatus. Arguments that have no effect here may
// be null or 0.
#define MESHLO_REGISTRY_ENTRIES(MESHLO_ENTRY)                                                                          \
  MESHLO_ENTRY(RegOpenKeyExW, (RegistryKey parent, const char16_t* path, std::uint32_t options, std::uint32_t access,  \
                               RegistryKey* key))                                                                      \
  MESHLO_ENTRY(RegCreateKeyExW, (RegistryKey parent, const char16_t* path, std::uint32_t reserved, char16_t* keyClass, \
                                 std::uint32_t options, std::uint32_t access, void* security, RegistryKey* key,        \
                                 std::uint32_t* disposition))                                                          \
  MESHLO_ENTRY(RegCloseKey, (RegistryKey key))                                                                         \
  MESHLO_ENTRY(RegFlushKey, (RegistryKey key))                                                                         \
  MESHLO_ENTRY(RegSetValueExW, (RegistryKey key, const char16_t* name, std::uint32_t reserved, std::uint32_t type,     \
                                const void* data, std::uint32_t size))                                                 \
  MESHLO_ENTRY(RegQueryValueExW, (RegistryKey key, const char16_t* name, std::uint32_t* reserved, std::uint32_t* type, \
                                  void* data, std::uint32_t* size))                                                    \
  MESHLO_ENTRY(RegDeleteKeyW, (RegistryKey parent, const char16_t* path))                                              \
  MESHLO_ENTRY(RegDeleteKeyExW,                                                                                        \
               (RegistryKey parent, const char16_t* path, std::uint32_t access, std::uint32_t reserved))               \
  MESHLO_ENTRY(RegDeleteValueW, (RegistryKey key, const char16_t* name))                                               \
  MESHLO_ENTRY(RegEnumKeyExW,                                                                                          \
               (RegistryKey key, std::uint32_t index, char16_t* name, std::uint32_t* nameLength,                       \
                std::uint32_t* reserved, char16_t* keyClass, std::uint32_t* classLength, std::uint64_t* written))      \
  MESHLO_ENTRY(RegEnumValueW, (RegistryKey key, std::uint32_t index, char16_t* name, std::uint32_t* nameLength,        \
                               std::uint32_t* reserved, std::uint32_t* type, void* data, std::uint32_t* size))         \
  MESHLO_ENTRY(RegQueryInfoKeyW, (RegistryKey key, char16_t* keyClass, std::uint32_t* classLength,                     \
                                  std::uint32_t* reserved, std::uint32_t* subKeys, std::uint32_t* longestSubKey,       \
                                  std::uint32_t* longestClass, std::uint32_t* values, std::uint32_t* longestName,      \
                                  std::uint32_t* longestData, std::uint32_t* security, std::uint64_t* written))

}  // namespace meshlo
