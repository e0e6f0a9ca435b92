#include "vst/Vst3HiddenWindow.h"

#include <cstdlib>
#include <memory>

#include "bindings/DynamicLibrary.h"
#include "runtime/MainQueue.h"
#include "vst/Vst3Editor.h"
#include "vst/Vst3Plugin.h"

namespace meshlo {

using namespace vst3;

namespace {

/// Returns whether the module imports a function that no other toolkit for plug-ins is known to use.
bool IsMadeWithVstgui(const Vst3Module& module) {
  const void* const functions = *static_cast<const void* const*>(module.Factory);
  return LibraryImports(functions, "cairo_xcb_surface_set_size");
}

/// A window that is never shown, with an edit controller of its own. The controller does not need a processor.
class HiddenWindow {
 public:
  explicit HiddenWindow(TVST3Plugin& plugin)
      : runLoop_(plugin.WindowRunLoop()), frame_(MakeVst3Object<TVST3EditorFrame>(nullptr, runLoop_)) {
    runLoop_.AddPermanentWindow();
  }
  ~HiddenWindow() {
    if (isOpen_) TryGuardedCall([&] { view_->removed(); });
    if (view_) TryGuardedCall([&] { view_->setFrame(nullptr); });
    view_.Reset();
    if (controller_) TryGuardedCall([&] { controller_->terminate(); });
    controller_.Reset();
    runLoop_.RemoveWindow();
    if (module_) TryGuardedCall([&] { module_->Release(); });
  }
  HiddenWindow(const HiddenWindow&) = delete;
  HiddenWindow& operator=(const HiddenWindow&) = delete;

  bool Open(TVST3Plugin& plugin, TViewHandle parent) {
    module_ = plugin.OpenModule();
    controller_ = plugin.CreateController(plugin.ModuleHost());
    if (!module_ || !controller_ || !panel_.Open(parent)) return false;
    GuardedCall([&] { view_ = PluginRef<IPlugView>(static_cast<IPlugView*>(module_->CreateView(controller_.Get()))); });
    if (!view_) return false;
    GuardedCall([&] { view_->setFrame(frame_.get()); });
    isOpen_ = GuardedCall([&] { return view_->attached(panel_.Id(), PlatformType); }) == kResultOk;
    if (isOpen_) panel_.Leave();  // when the process exits, it is too late to delete the native window
    return isOpen_;
  }
  /// Closes the window when the process exits. Otherwise, the module's static objects would be deleted while its window
  /// still uses them. Does nothing if the module has crashed, or if its own code has called exit().
  static void CloseAtExit(int /*code*/, void* window) {
    auto* const self = static_cast<HiddenWindow*>(window);
    const TVST3RunLoop& runLoop = self->runLoop_;
    if (MainQueue::OnMainThread() && !runLoop.HasCrashed() && !runLoop.IsServing()) delete self;
  }

 private:
  TVST3RunLoop& runLoop_;
  HostRef<TVST3EditorFrame> frame_;
  Vst3Module* module_ = nullptr;
  PluginRef<IEditController> controller_;
  TVSTPanel panel_;
  PluginRef<IPlugView> view_;
  bool isOpen_ = false;
};

}  // namespace

void KeepDisplayConnection(TVST3Plugin& plugin, TViewHandle parent) {
  const TVST3RunLoop& runLoop = plugin.WindowRunLoop();
  if (runLoop.HasPermanentWindow() || runLoop.HasCrashed() || !IsMadeWithVstgui(*plugin.Module())) return;
  auto window = std::make_unique<HiddenWindow>(plugin);
  try {
    if (!window->Open(plugin, parent)) return;
    ::on_exit(HiddenWindow::CloseAtExit, window.get());
  } catch (const EForeignCode& error) {
    // The plug-in's own window may still work, so only the hidden one is given up.
    plugin.Host().Log(u"EXCEPTION in a hidden window: " + error.Message());
  }
  KeepUntilExit(window.release());
}

}  // namespace meshlo
