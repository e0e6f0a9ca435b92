/*
 * Opens the REX library, fills the global function pointers that the rest of the program calls,
 * and starts and stops the library. The mutex guards opening and closing, not the calls through
 * the pointers. These are not reset on closing, so a caller has to rely on the result of InitREX
 * and stop calling before UninitREX.
 */
#include "bindings/REXLibrary.h"

#include <mutex>
#include <utility>

#include "bindings/DynamicLibrary.h"
#include "platform/GuardedCall.h"

namespace meshlo {
namespace {

std::mutex binding;
LibraryHandle library = nullptr;

bool BindEntries() {
  bool complete = true;
#define MESHLO_ENTRY(name, ...)              \
  name = Entry<__VA_ARGS__>(library, #name); \
  complete &= name != nullptr;
  MESHLO_REX_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
  return complete;
}

}  // namespace

#define MESHLO_ENTRY(name, ...) std::add_pointer_t<__VA_ARGS__> name = nullptr;
MESHLO_REX_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY

String REXLibraryPath() { return GetSharedLibrariesFolder() + u"REX Shared Library.framework/REX Shared Library"; }

bool InitREX(StringView path) {
  const std::scoped_lock lock(binding);
  // A library that is already open is kept, even if `path` names another one.
  if (library) return true;
  library = LoadLibrary(path);
  if (!library) return false;
  // Differs from REXSuccess, so an initialization that is aborted counts as failed. It is not
  // attempted unless every entry was bound.
  std::int32_t result = 0;
  if (BindEntries() && TryGuardedCall([&] { result = REXInitializeDLL(); }) && result == REXSuccess) return true;
  FreeLibrary(std::exchange(library, nullptr));
  return false;
}

void UninitREX() {
  const std::scoped_lock lock(binding);
  if (!library) return;
  // Must come before the library is closed, while its code is still loaded. The guard lets the
  // closing go ahead even if this call fails.
  TryGuardedCall([] { REXUninitializeDLL(); });
  FreeLibrary(std::exchange(library, nullptr));
}

}  // namespace meshlo
