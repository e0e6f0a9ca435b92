/*
 * Decodes sound files with a library that is opened at the first use and then shared by the
 * process. LoadOggFile binds it if necessary, runs the decoder, lends the samples to the callback
 * and frees them. The mutex covers binding and unloading but not decoding, so UnloadVorbixLibrary
 * must not be called while a file is being loaded.
 */
#include "bindings/OggLibrary.h"

#include <mutex>
#include <new>
#include <utility>

#include "bindings/DynamicLibrary.h"
#include "bindings/abi/OggLibrary.h"
#include "platform/GuardedCall.h"
#include "platform/Progress.h"
#include "runtime/DiskName.h"
#include "runtime/Scope.h"

namespace meshlo {
namespace {

std::mutex binding;
LibraryHandle library = nullptr;
VorbixLoadFileFunction* loadFile = nullptr;
VorbixFreeInfoFunction* freeInfo = nullptr;

bool BindEntries() {
  loadFile = Entry<VorbixLoadFileFunction>(library, "VorbixLoadFile");
  freeInfo = Entry<VorbixFreeInfoFunction>(library, "VorbixFreeInfo");
  bool complete = loadFile && freeInfo;
// Entries that are never called are checked too, so that an incomplete library is refused as a
// whole.
#define MESHLO_ENTRY(name) complete &= GetProcAddress(library, #name) != nullptr;
  MESHLO_VORBIX_UNUSED_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
  return complete;
}

void Unload() {
  FreeLibrary(std::exchange(library, nullptr));
  loadFile = nullptr;
  freeInfo = nullptr;
}

}  // namespace

bool LoadVorbixLibrary() {
  const std::scoped_lock lock(binding);
  if (library) return true;
  library = LoadCVLibrary(u"libvorbix.dylib");
  // Returns the handle as a bool: false if nothing was opened, true if all entries were bound.
  if (!library || BindEntries()) return library;
  Unload();
  return false;
}

void UnloadVorbixLibrary() {
  const std::scoped_lock lock(binding);
  Unload();
}

std::int32_t LoadOggFile(StringView fileName, float maxSeconds, FunctionRef<std::int32_t(const OggSound&)> take) {
  if (!LoadVorbixLibrary()) return OggNoLibrary;
  const std::string path = DiskName(fileName);
  const auto report = [](std::int32_t position, std::int32_t maximum) {
    ServeForeign([=] { ReportProgressValue(nullptr, position, maximum); });
  };
  VorbixInfo info{};
  info.MaxSeconds = maxSeconds;
  // Stays in place if the guarded call is aborted before it can assign a result.
  std::int32_t result = OggFailed;
  TryGuardedCall([&] { result = loadFile(path.c_str(), &info, report); });
  if (result != OggLoaded) return result;

  // Set up after a successful load, so failed loads free nothing. It runs when `take` returns or
  // throws, which is why `take` must copy any samples it wants to keep.
  const AtExit release([&] { TryGuardedCall([&] { freeInfo(&info); }); });
  try {
    const auto text = [](const char* utf8) { return utf8 ? ToUtf16(utf8) : String(); };
    return take({info.SampleRate, info.Channels, info.Frames, info.Samples, text(info.Title), text(info.Comment)});
  } catch (const std::bad_alloc&) {
    return OggFailed;
  }
}

}  // namespace meshlo
