/*
 * Loads VST3 plug-in modules and gives callers an object with the module's factories and a table
 * of functions. CreateVST3Instance turns the path into that of a library, and Open finds this in a
 * table of weak references or loads and enters it. The resulting Module holds a share of the
 * Library. When the last share goes, the Library's destructor releases the factory, calls the
 * module's exit function and closes the handle, in this order, because each step needs what the
 * next one takes away.
 */
#include "bindings/abi/Vst3Module.h"

#include <dlfcn.h>
#include <sys/utsname.h>

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "bundle/Export.h"
#include "runtime/Text.h"
#include "vst/Vst3Abi.h"

using namespace meshlo;

namespace {

namespace fs = std::filesystem;

/// A loaded library, shared by all users of its plug-ins.
struct Library {
  void* Handle = nullptr;
  vst3::IPluginFactory* Factory = nullptr;
  bool (*Exit)() = nullptr;

  ~Library() {
    if (Factory) Factory->release();
    if (Exit) Exit();
    if (Handle) ::dlclose(Handle);
  }
};

std::mutex lock;  // protects the table; never held during calls into a module, which might not return

std::map<std::string, std::weak_ptr<Library>>& Loaded() {
  static std::map<std::string, std::weak_ptr<Library>> libraries;
  return libraries;
}

/// Returns the library inside a bundle folder, or the path itself.
std::string LibraryPath(const fs::path& path) {
  std::error_code ignored;
  if (!fs::is_directory(path, ignored)) return path;
  utsname system{};
  ::uname(&system);
  // On x86-64, a folder /a/Echo.vst3 gives /a/Echo.vst3/Contents/x86_64-linux/Echo.so.
  return path / "Contents" / (std::string(system.machine) + "-linux") / (path.stem().string() + ".so");
}

template <class Function>
Function* Find(void* library, const char* name) {
  return reinterpret_cast<Function*>(::dlsym(library, name));
}

std::shared_ptr<Library> Open(const std::string& path) {
  {
    const std::scoped_lock guard(lock);
    // For a new path, the index operator adds an empty reference, whose lock() gives null just as
    // after the last user has gone.
    if (auto known = Loaded()[path].lock()) return known;
  }
  auto library = std::make_shared<Library>();
  // An editor may leave threads and toolkits behind, so their code must stay in memory.
  library->Handle = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  if (!library->Handle) return nullptr;
  auto* enter = Find<bool(void*)>(library->Handle, "ModuleEntry");
  auto* getFactory = Find<vst3::IPluginFactory*()>(library->Handle, "GetPluginFactory");
  if (!enter || !getFactory || !enter(library->Handle)) return nullptr;
  // Looked up only after the entry function has succeeded, so that the destructor does not call
  // the exit function of a module that refused to start.
  library->Exit = Find<bool()>(library->Handle, "ModuleExit");
  library->Factory = getFactory();
  const std::scoped_lock guard(lock);
  Loaded()[path] = library;
  return library;
}

struct Module final : Vst3Module {
  std::shared_ptr<Library> Owner;
};

void ReleaseModule(Vst3Module* module) {
  // This reference must go while Owner still holds the library, because the delete may run the
  // module's exit function.
  if (module->Factory2) static_cast<vst3::IPluginFactory2*>(module->Factory2)->release();
  delete static_cast<Module*>(module);
}

void* CreateView(Vst3Module*, void* editController) {
  return static_cast<vst3::IEditController*>(editController)->createView("editor");
}

constexpr Vst3ModuleEntries ModuleEntries{{}, ReleaseModule, CreateView};

}  // namespace

MESHLO_EXPORT Vst3Module* CreateVST3Instance(const char16_t* path) {
  auto library = Open(LibraryPath(ToUtf8(path)));
  if (!library) return nullptr;
  void* factory2 = nullptr;
  if (library->Factory) library->Factory->queryInterface(vst3::IPluginFactory2::Iid.data(), &factory2);
  // Members are initialized from left to right, so the factory is read before the pointer to the
  // library is moved away.
  return new Module{{&ModuleEntries, library->Factory, factory2}, std::move(library)};
}
