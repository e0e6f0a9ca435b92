#include "vantic/NativePlugLibrary.h"

#include "bindings/DynamicLibrary.h"
#include "platform/Files.h"
#include "vantic/GatePlug.h"
#include "vantic/MakerPlugins.h"

namespace meshlo {
namespace {

void* hostApplication = nullptr;

/// Returns whether the library implements the interface only as function tables, as some plug-ins of the host's maker
/// do.
bool NeedsAdapters(StringView library) {
  const String& sampler = MakerPlugins().Sampler;
  return !sampler.empty() && LowerCase(ExtractFileNameNoExt(library)).find(sampler) != String::npos;
}

}  // namespace

void SetHostApplication(void* application) {
  if (!hostApplication) hostApplication = application;
}

void* HostApplication() { return hostApplication; }

String SdkLibraryName(StringView path) {
  String library = ExtractFilePath(path) + u"libVanticPlug_x64.dylib";
  return FileExistsNotDir(library) ? library : GetX64LibraryName(path);
}

TVanticPlug* LoadNativePlugLibrary(StringView path, std::int64_t tag, TVanticPlugHost& host, LibraryHandle& library,
                                   bool useSdkLibrary, bool forceAdapters) {
  if (!IsUnambiguousPath(path)) return nullptr;
  {
    // This block frees `name` before the plug-in is called. If the plug-in crashes, the guard leaves without unwinding.
    const String name = useSdkLibrary ? SdkLibraryName(path) : String(path);
    if (!library && FileExistsNotDir(name)) library = LoadLibrary(name);
    if (!library) return nullptr;
    forceAdapters |= NeedsAdapters(name);
  }
  auto* setApplication = Entry<SetExternalAppHandleFunction>(library, SetExternalAppHandleName);
  if (setApplication) setApplication(HostApplication());
  auto* create = Entry<CreatePlugInstanceFunction>(library, CreatePlugInstanceName);
  if (!create) return nullptr;
  if (setApplication && !forceAdapters) return create(&host, tag);

  auto adapter = std::make_unique<TGateWrapperHost_AbiToNative>(host);
  TVanticPlug* plug = create(adapter.get(), tag);
  return plug ? new TGateWrapperPlug_NativeToAbi(*plug, std::move(adapter)) : nullptr;
}

}  // namespace meshlo
