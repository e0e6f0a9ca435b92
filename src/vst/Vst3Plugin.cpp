/*
 * Loads a VST3 plug-in, connects its parts and takes it down again. The constructor runs Load,
 * which opens the module, picks a class, creates component and controller, links them and prepares
 * the editor and processing; a failure ends up in ErrorText, with Valid set to false. The
 * destructor undoes this through Unload or, if the plug-in has failed, leaves it in memory through
 * Abandon. Plug-ins from the same module file share a ModuleContext with its run loops, but each
 * has its own host object.
 */
#include "vst/Vst3Plugin.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <string>
#include <system_error>

#include "bindings/DynamicLibrary.h"
#include "bindings/FontCacheLibrary.h"
#include "runtime/DiskName.h"
#include "settings/Translation.h"
#include "vst/Vst3Classes.h"
#include "vst/Vst3Editor.h"
#include "window/Messages.h"

namespace meshlo {

using namespace vst3;

namespace {

constexpr std::size_t MaxPreparedQueues = 512;  // for parameters that change in the same block

/// The host object for a module's factory, and the run loops of all plug-ins of the module.
struct ModuleContext {
  // Must be declared first, because the other two members are constructed from it.
  TVST3RunLoop RunLoop;
  TVST3RunLoop WindowRunLoop{&RunLoop};
  TVST3Host Host{nullptr, RunLoop};
};

/// Returns the same context for all links to a module. Contexts are never deleted, because some factories keep theirs
/// without a reference.
ModuleContext& ContextOf(const TPluginRecord& record) {
  // The returned references stay valid, because a std::map does not move its elements when others
  // are added.
  static auto& contexts = *new std::map<std::string, ModuleContext>;
  std::error_code ignored;  // a module that cannot be found cannot be loaded either
  // Two links to one file resolve to the same path, and so to the same context. On an error the
  // path is empty, so modules that cannot be found share one entry.
  const auto file = std::filesystem::canonical(DiskName(GetRecordText(record.Path)), ignored);
  const auto [context, isNew] = contexts.try_emplace(file.native());
  if (isNew) KeepUntilExit(&context->second);
  return context->second;
}

}  // namespace

TVST3Plugin::TVST3Plugin(TAudioPluginHostIf* host, const TPluginRecord& record, const THostSettings& settings)
    : TBaseAudioPlugin(host, record, settings),
      runLoop_(ContextOf(record).RunLoop),
      windowRunLoop_(ContextOf(record).WindowRunLoop),
      hostObject_(MakeVst3Object<TVST3Host>(this, runLoop_)),
      pendingChanges_(MakeVst3Object<TVST3ParameterChanges>()),
      inputChanges_(MakeVst3Object<TVST3ParameterChanges>()),
      outputChanges_(MakeVst3Object<TVST3ParameterChanges>()),
      pendingEvents_(MakeVst3Object<TVST3EventList>()),
      inputEvents_(MakeVst3Object<TVST3EventList>()),
      outputEvents_(MakeVst3Object<TVST3EventList>()) {
  Log(u"TVST3Plugin.Create", 1);
  runLoop_.AddPlugin(*this);
  try {
    Valid = Load();
  } catch (const Exception& e) {
    Log(u"EXCEPTION! \"" + e.Message() + u"\"");
    Log(u"Finished early 5", -1);
    ErrorText = e.Message();
    Valid = false;
  }
  if (!Valid) Unload();
  try {
    if (Valid && component_) {
      UpdateProcessor();
      UpdatePrograms();
    }
  } catch (const Exception& e) {
    ErrorText = e.Message();
    Valid = false;
  }
  {
    const std::scoped_lock lock(inputLock_);  // the plug-in may have threads that set parameters
    for (const auto& changes : {pendingChanges_.get(), inputChanges_.get(), outputChanges_.get()}) {
      // A plug-in with 2000 parameters gets 512 queues in each of the three lists.
      changes->Reserve(std::min<std::size_t>(params_.size(), MaxPreparedQueues));
    }
  }
  Log(u"Finished (TVST3Plugin.Create)", -1);
}

TVST3Plugin::~TVST3Plugin() {
  Log(u"TVST3Plugin.Destroy", 1);
  hostObject_->Enabled = false;
  // After a crash in a window, the module may hold its locks forever. While a handler is running, the plug-in's code is
  // on the call stack.
  if (runLoop_.HasCrashed() || runLoop_.IsServing() || windowRunLoop_.IsServing()) GiveUp();
  if (HasFailed()) {
    Abandon();
  } else {
    try {
      SetProcessingActive(false);
    } catch (const Exception& e) {
      Log(u"EXCEPTION! \"" + e.Message() + u"\"");
    }
    Unload();
  }
  // The plug-in may still hold references to the host object, which then outlives this object and
  // must not lead back to it.
  hostObject_->Detach();
  // An abandoned plug-in may still call the host object, so the creator's reference is given up
  // without a release.
  if (HasFailed()) KeepUntilExit(hostObject_.release());
  Log(u"Finished (TVST3Plugin.Destroy)", -1);
}

// Takes over the reference that the factory returns. The cast holds because the object was
// requested by T's interface ID.
template <class T>
PluginRef<T> TVST3Plugin::CreateInstance(const std::uint8_t* classId) {
  auto* factory = static_cast<IPluginFactory*>(module_->Factory);
  void* object = nullptr;
  const tresult result = GuardedCall([&] { return factory->createInstance(classId, T::Iid.data(), &object); });
  return PluginRef<T>(result == kResultOk ? static_cast<T*>(object) : nullptr);
}

bool TVST3Plugin::Load() {
  const auto fail = [&](StringView trace, StringView reason) {
    Log(trace, -1);
    // ChooseClass may already have stored a more precise reason, which the general one must not
    // replace.
    if (ErrorText.empty()) ErrorText = reason;
    return false;
  };
  Log(u"TVST3Plugin.LoadPlugin", 1);
  HasEntryPoint = FontCacheEntry<CreateVst3InstanceFunction>("CreateVST3Instance") != nullptr;
  if (!HasEntryPoint) return fail(u"LoadHostDLL failed - EXIT", TranslateText(u"The host cannot load VST3 plug-ins"));
  module_ = OpenModule();
  if (!module_)
    return fail(u"InstanceInfo not assigned - EXIT", LastLibraryError(TranslateText(u"The module cannot be loaded")));
  if (!module_->Factory)
    return fail(u"InstanceInfo.Factory not assigned - EXIT", TranslateText(u"The module has no plug-ins"));

  if (const auto factory = QueryInterface<IPluginFactory3>(static_cast<IPluginFactory*>(module_->Factory))) {
    // The plug-in's own hostObject_ would not do here, because the factory may keep its context
    // longer than this plug-in lives.
    IHostApplication* const context = &ModuleHost();
    GuardedCall([&] { factory->setHostContext(context); });
  }
  // For a shell, loading ends here with success. The module is already released, and there is no
  // component, controller or editor.
  if (ChooseClass()) {
    Log(u"Finished early 1", -1);
    return true;
  }
  if (!CreateComponent()) return fail(u"Finished early 2", TranslateText(u"The module cannot create the plug-in"));
  controller_ = component_.Query<IEditController>();
  // One object then plays both parts. CreateComponent has already initialized it, so it is not
  // initialized again, and Unload terminates it only once.
  singleComponent_ = static_cast<bool>(controller_);
  if (!singleComponent_) controller_ = CreateController(*hostObject_);
  if (!controller_) return fail(u"Finished early 3", TranslateText(u"The plug-in has no edit controller"));
  processor_ = component_.Query<IAudioProcessor>();
  if (!processor_) return fail(u"Finished early 4", TranslateText(u"The plug-in does not process audio"));

  GuardedCall([&] { controller_->setComponentHandler(hostObject_.get()); });
  ConnectComponents();
  if (!singleComponent_) {
    const auto state = MakeVst3Object<TVST3BStream>();
    if (GuardedCall([&] { return component_->getState(state.get()); }) == kResultOk) {
      // Writing the state left the position at its end, where the controller would find nothing to
      // read.
      state->Memory.SetPosition(0);
      GuardedCall([&] { controller_->setComponentState(state.get()); });
    }
  }
  Editor = std::make_unique<TVST3Editor>(*this);
  SetupProcessing();
  SendChannelInfo();
  // Set when everything above is in place. The destructor clears it before it takes anything down.
  hostObject_->Enabled = true;
  Log(u"Finished (TVST3Plugin.LoadPlugin)", -1);
  return true;
}

Vst3Module* TVST3Plugin::OpenModule() const {
  auto* create = FontCacheEntry<CreateVst3InstanceFunction>("CreateVST3Instance");
  const String path = ToUtf16(DiskName(GetRecordText(Record.Path)));
  return GuardedCall([&] { return create(path.c_str()); });
}

/// Selects the class to host. Returns whether the object is a shell instead, because there are several classes and none
/// was selected.
bool TVST3Plugin::ChooseClass() {
  const auto classes =
      ListVST3Classes(static_cast<IPluginFactory*>(module_->Factory), static_cast<IPluginFactory2*>(module_->Factory2));
  const TVST3ClassInfo* chosen = nullptr;
  // Without a class ID, a single class is chosen, several make the object a shell, and an empty
  // module leaves nothing chosen. If nothing is chosen, or the wanted ID is missing, the function
  // returns false and Load goes on to CreateComponent.
  if (IsEmptyGuid(Record.ClassId)) {
    if (classes.size() > 1) {
      for (const TVST3ClassInfo& c : classes) ShellPlugins.AddOrUpdate(c.Name, c.Kind, 0, c.ClassId, 0, 0);
      IsShell = true;
    } else if (!classes.empty()) {
      chosen = &classes.front();
    }
  } else {
    const auto found = std::ranges::find(classes, Record.ClassId, &TVST3ClassInfo::ClassId);
    if (found != classes.end()) {
      chosen = &*found;
    } else if (!classes.empty()) {
      ErrorText = FormatText(TranslateText(u"Its file \"%s\" now contains another plug-in, \"%s\"."),
                             {GetRecordText(Record.Path), classes.front().Name});
    }
  }
  auto* factory = static_cast<IPluginFactory*>(module_->Factory);
  PFactoryInfo info{};
  if (GuardedCall([&] { return factory->getFactoryInfo(&info); }) == kResultOk) Vendor = TextOf(info.vendor);
  if (chosen) {
    // CreateComponent and CreateController read the ID from the record, which had none if the only
    // class was chosen by default.
    Record.ClassId = chosen->ClassId;
    Record.Kind = chosen->Kind;
    SetRecordText(Record.Name, chosen->Name);
    Name = DisplayName = chosen->Name;
    category_ = chosen->Category;
    if (!chosen->Vendor.empty()) Vendor = chosen->Vendor;
  }
  if (IsShell) {
    module_->Release();
    // Keeps Unload from releasing the module a second time.
    module_ = nullptr;
  }
  return IsShell;
}

bool TVST3Plugin::CreateComponent() {
  // The record holds the ID in a different byte order from the one passed to the factory. An ID
  // that the component returns, as in CreateController, is used unchanged.
  component_ = CreateInstance<IComponent>(SwapIdOrder(Record.ClassId).data());
  auto* context = static_cast<IHostApplication*>(hostObject_.get());
  // A component that fails to initialize is released at once, so Unload finds none and does not
  // terminate it.
  if (component_ && GuardedCall([&] { return component_->initialize(context); }) != kResultOk) component_.Reset();
  return static_cast<bool>(component_);
}

PluginRef<IEditController> TVST3Plugin::CreateController(TVST3Host& host) {
  IdBytes id{};
  if (singleComponent_) {
    id = SwapIdOrder(Record.ClassId);
  } else if (GuardedCall([&] { return component_->getControllerClassId(id.data()); }) != kResultOk || IsEmptyGuid(id)) {
    return {};
  }
  auto controller = CreateInstance<IEditController>(id.data());
  IHostApplication* const context = &host;
  if (controller && GuardedCall([&] { return controller->initialize(context); }) != kResultOk) controller.Reset();
  return controller;
}

TVST3Host& TVST3Plugin::ModuleHost() const { return ContextOf(Record).Host; }

void TVST3Plugin::ConnectComponents() {
  componentPoint_ = component_.Query<IConnectionPoint>();
  programData_ = component_.Query<IProgramListData>();
  unitInfo_ = controller_.Query<IUnitInfo>();
  midiMapping_ = controller_.Query<IMidiMapping>();
  controllerPoint_ = controller_.Query<IConnectionPoint>();
  if (singleComponent_ || !componentPoint_ || !controllerPoint_) return;
  if (GuardedCall([&] { return componentPoint_->connect(controllerPoint_.Get()); }) == kResultOk) {
    GuardedCall([&] { controllerPoint_->connect(componentPoint_.Get()); });
  }
}

/// Leaves a failed plug-in in memory, with all objects that it may use. It may hold its locks forever, and its threads
/// may still be running.
void TVST3Plugin::Abandon() {
  Editor.reset();
  runLoop_.RemovePlugin(*this);
  // Empties the references without calling release, so that their destructors do not call the
  // plug-in either.
  const auto leave = [](auto&... interfaces) { (interfaces.Leave(), ...); };
  leave(component_, processor_, controller_, componentPoint_, controllerPoint_, unitInfo_, midiMapping_, programData_);
  KeepUntilExit(std::exchange(module_, nullptr));
}

// This may run after a load that stopped halfway, and again from the destructor, so each step must
// accept parts that are missing. Connections are undone while both points are still held, and both
// halves are terminated before their last references go.
void TVST3Plugin::Unload() {
  if (Editor) Editor->Close();
  Editor.reset();
  programData_.Reset();
  if (!singleComponent_ && componentPoint_ && controllerPoint_) {
    TryGuardedCall([&] { componentPoint_->disconnect(controllerPoint_.Get()); });
    TryGuardedCall([&] { controllerPoint_->disconnect(componentPoint_.Get()); });
  }
  componentPoint_.Reset();
  controllerPoint_.Reset();
  unitInfo_.Reset();
  midiMapping_.Reset();
  if (controller_) {
    TryGuardedCall([&] { controller_->setComponentHandler(nullptr); });
    if (!singleComponent_) TryGuardedCall([&] { controller_->terminate(); });
  }
  controller_.Reset();
  processor_.Reset();
  if (component_) TryGuardedCall([&] { component_->terminate(); });
  component_.Reset();
  runLoop_.RemovePlugin(*this);
  // The module goes last, because the calls above run its code.
  if (Vst3Module* module = std::exchange(module_, nullptr)) TryGuardedCall([&] { module->Release(); });
}

void TVST3Plugin::ViewFailed(StringView reason) {
  GiveUp();
  Host().PluginFailed(reason);
  // The run loop is shared with the module's other plug-ins, whose destructors ask it whether
  // there was a crash.
  runLoop_.ReportCrash(reason);
}

void TVST3Plugin::Idle() {
  indexesInUse_ = true;
  // Comes before the restart, because reading the parameter list again discards values that still
  // wait in the slots.
  FlushEditorParams();
  // Takes and clears the requests in one step, so that one arriving during Restart is kept for the
  // next call.
  if (const std::int32_t flags = restartRequests_.exchange(0)) Restart(flags);
  if (EditorResizePending.exchange(false)) Host().EditorResized();
}

bool TVST3Plugin::KeyDown(const TPluginKeyEvent& event) {
  // Load stores a TVST3Editor here, so the cast holds. A shell has no editor, and the key counts
  // as not handled.
  auto* editor = static_cast<TVST3Editor*>(Editor.get());
  return editor && editor->HandleKey(true, event);
}

bool TVST3Plugin::KeyUp(const TPluginKeyEvent& event) {
  auto* editor = static_cast<TVST3Editor*>(Editor.get());
  return editor && editor->HandleKey(false, event);
}

bool TVST3Plugin::MouseWheel(int delta) {
  auto* editor = static_cast<TVST3Editor*>(Editor.get());
  // Converting before the division keeps parts of a notch: a delta of half a WheelNotch gives 0.5.
  return editor && editor->HandleWheel(static_cast<float>(delta) / WheelNotch);
}

}  // namespace meshlo
