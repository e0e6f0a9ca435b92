/*
 * Loads VST 3 plug-in libraries and hands out a module object for each request. The exported
 * function finds the library file of a bundle, and Open loads it or shares the one that is already
 * in memory. Each Module holds a share of its Library, so the last Release also runs the library's
 * exit function. Loading and unloading happen under one lock.
 */
#include "platform/abi/Vst3Module.h"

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

/// A library in memory, shared by all that use a plug-in of it.
struct Library {
  void* Handle = nullptr;
  vst3::IPluginFactory* Factory = nullptr;
  bool (*Exit)() = nullptr;

  ~Library() {
    // The factory's code belongs to the library, so it goes before the exit function runs and the
    // handle is closed.
    if (Factory) Factory->release();
    if (Exit) Exit();
    if (Handle) ::dlclose(Handle);
  }
};

std::mutex lock;  // modules are entered and left one at a time

// Weak references, so that the table keeps no library loaded. An expired entry is replaced when
// its path is opened again.
std::map<std::string, std::weak_ptr<Library>>& Loaded() {
  static std::map<std::string, std::weak_ptr<Library>> libraries;
  return libraries;
}

/// The library inside a bundle folder, or the path itself.
std::string LibraryPath(const fs::path& path) {
  std::error_code ignored;
  if (!fs::is_directory(path, ignored)) return path;
  utsname system{};
  ::uname(&system);
  // On an x86_64 machine, /a/Foo.vst3 becomes /a/Foo.vst3/Contents/x86_64-linux/Foo.so.
  return path / "Contents" / (std::string(system.machine) + "-linux") / (path.stem().string() + ".so");
}

template <class Function>
Function* Find(void* library, const char* name) {
  return reinterpret_cast<Function*>(::dlsym(library, name));
}

std::shared_ptr<Library> Open(const std::string& path) {
  if (auto known = Loaded()[path].lock()) return known;
  auto library = std::make_shared<Library>();
  // Toolkits and threads of an editor may stay behind, so the code must stay, too.
  library->Handle = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  if (!library->Handle) return nullptr;
  auto* enter = Find<bool(void*)>(library->Handle, "ModuleEntry");
  auto* getFactory = Find<vst3::IPluginFactory*()>(library->Handle, "GetPluginFactory");
  if (!enter || !getFactory || !enter(library->Handle)) return nullptr;
  // Set only after ModuleEntry succeeded, so a library that failed to enter is closed without its
  // exit function.
  library->Exit = Find<bool()>(library->Handle, "ModuleExit");
  library->Factory = getFactory();
  Loaded()[path] = library;
  return library;
}

class Module final : public IVst3Module {
 public:
  explicit Module(std::shared_ptr<Library> library) : library_(std::move(library)) {
    // Read from the member, as the parameter is empty after the move. Factory is borrowed from the
    // library, while Factory2 is a reference of its own.
    Factory = library_->Factory;
    if (library_->Factory) library_->Factory->queryInterface(vst3::IPluginFactory2::Iid.data(), &Factory2);
  }

  void Reserved0() override {}
  void Reserved1() override {}
  void Reserved2() override {}
  void Reserved3() override {}
  void Reserved4() override {}
  void Reserved5() override {}
  void Reserved6() override {}
  void Reserved7() override {}
  void Reserved8() override {}
  void Reserved9() override {}
  void Reserved10() override {}
  void Reserved11() override {}
  void Reserved12() override {}
  void Reserved13() override {}
  void Reserved14() override {}
  void Reserved15() override {}
  void Reserved16() override {}
  void Reserved17() override {}
  void Reserved18() override {}
  void Reserved19() override {}
  void Reserved20() override {}
  void Reserved21() override {}
  void Reserved22() override {}
  void Reserved23() override {}
  void Reserved24() override {}

  void Release() override {
    // This must come before the delete, which may drop the last share of the library that the
    // factory lives in.
    if (Factory2) static_cast<vst3::IPluginFactory2*>(Factory2)->release();
    const std::scoped_lock guard(lock);
    delete this;
  }
  void* CreateView(void* editController) override {
    return static_cast<vst3::IEditController*>(editController)->createView("editor");
  }

 private:
  // Private, so that users end a module through Release and thus under the lock.
  ~Module() = default;

  std::shared_ptr<Library> library_;
};

}  // namespace

// Returns null when the library cannot be loaded or entered. Otherwise the caller owns the module
// until Release.
MESHLO_EXPORT IVst3Module* CreateVST3Instance(const char16_t* path) {
  const std::scoped_lock guard(lock);
  auto library = Open(LibraryPath(ToUtf8(path)));
  return library ? new Module(std::move(library)) : nullptr;
}
