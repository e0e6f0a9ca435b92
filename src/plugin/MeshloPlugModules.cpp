#include <algorithm>
#include <cmath>
#include <set>

#include "hosting/StateFile.h"
#include "platform/Files.h"
#include "plugin/MeshloPlug.h"
#include "plugindb/PluginLocator.h"
#include "plugindb/PluginScanner.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"
#include "vantic/MakerPlugins.h"

// Adding and removing hosted modules. Main thread.

namespace meshlo {
namespace {

/// Inserts the module into the connection between `a` and `b`, or into all connections of `a` if `b` is nullptr or has
/// another type. Returns the level for the connection from an output `a` into the module: that of the old connection if
/// there was only one, otherwise 100 %, because each of several connections keeps its own level.
TConnectionLevel InsertIntoConnections(const TModularModule& module, TModularIO* a, const TModularIO* b) {
  TConnectionLevel level;
  if (!a || !module.HasIOOfType(a->IOType, true, true, true)) return level;
  if (b && b->IOType != a->IOType) b = nullptr;
  const std::vector<TModularIO*> ports = module.ListIOs(a->IsInput, a->IOType);
  const bool returnsLevel = !a->IsInput && (b || a->Connections.size() == 1);
  for (std::size_t i = a->Connections.size(); i-- > 0;) {
    const TModularConnection& connection = *a->Connections[i];
    TModularIO* const other = connection.OtherEnd(a);
    if (b && b != other) continue;
    const TConnectionLevel old = connection.Level();
    if (returnsLevel) level = old;
    other->Disconnect(a);
    for (TModularIO* port : ports) port->ConnectTo(other, returnsLevel ? TConnectionLevel() : old);
  }
  return level;
}

/// Changes the placement of a module that sends no notes. The module gets the same notes as the port that it cannot
/// feed.
void ShareNotes(TModulePlacement& placement) {
  TModularIO *&a = placement.ConnectPort, *&b = placement.SecondPort;
  const auto takesNotes = [](const TModularIO* port) {
    return port && port->IsInput && port->IOType == PortType::Event;
  };
  if (takesNotes(b)) b = nullptr;
  if (takesNotes(a)) a = a->Connections.empty() ? nullptr : a->Connections.front()->Output;
}

/// Changes the placement of a module that would block a chain, such as an instrument. An instrument gets the same notes
/// as the next module in the chain. If the module was meant to follow an audio output, it is placed one line lower and
/// not connected to that output.
void PlaceInParallel(TModulePlacement& placement) {
  constexpr float lineHeight = 90;
  TModularIO *&a = placement.ConnectPort, *&b = placement.SecondPort;
  if (a && b && a->IOType == PortType::Event && a->IsConnectedTo(b)) b = nullptr;
  const auto sendsSound = [](const TModularIO* port) {
    return port && !port->IsInput && port->IOType == PortType::Audio;
  };
  if ((sendsSound(a) || sendsSound(b)) && placement.Place != AutomaticPlace) placement.Place.Y += lineHeight;
  if (sendsSound(a)) a = nullptr;
  if (sendsSound(b)) b = nullptr;
}

/// Connects `end` to all ports of the module that fit, and returns whether it made a connection.
bool ConnectAll(const TModularModule& module, TModularIO* end, TConnectionLevel level) {
  bool joined = false;
  for (TModularIO* port : module.ListIOs(!end->IsInput, end->IOType)) {
    joined |= end->ConnectTo(port, level) != nullptr;
  }
  return joined;
}

}  // namespace

void TMeshloPlug::ShowError(StringView text) {
  Request(HostRequest::MessageBox, HostText(text), MessageStyle::Warning);
}

TModularPlugin* TMeshloPlug::AddModuleFromRecord(const TLoadPluginRec& plugin, TModulePlacement placement,
                                                 std::uint64_t id) {
  Request(HostRequest::ModulesChanging);
  placement.HadState = !plugin.States.empty();
  pendingModules_.push_back(std::make_unique<TModularPlugin>(Map.get(), *pluginCallback_, id));
  TModularPlugin* const module = pendingModules_.back().get();
  module->OwnerData = std::make_unique<TModulePlacement>(std::move(placement));
  try {
    module->SetSampleRate(RenderRate.SampleRate);
    module->SetBlockSize(Map->BlockSize());
    module->SetTempo(tempo_);
    module->SetTimeSignature(signature_.StepsPerBar, signature_.StepsPerBeat, signature_.TicksPerQuarter);
    module->Load(plugin);
  } catch (...) {
    TakePending(*module);
    throw;
  }
  if (module->Loading()) return module;  // AddModuleToMap is called when the plug-in has loaded
  if (!module->Loaded()) {
    TakePending(*module);
    return nullptr;
  }
  AddModuleToMap(*module);
  if (!loading_) Request(HostRequest::ModulesChanged);
  return module;
}

std::unique_ptr<TModularPlugin> TMeshloPlug::TakePending(TModularPlugin& module) {
  const auto found = std::ranges::find(pendingModules_, &module, &std::unique_ptr<TModularPlugin>::get);
  if (found == pendingModules_.end()) return nullptr;
  std::unique_ptr<TModularPlugin> taken = std::move(*found);
  pendingModules_.erase(found);
  return taken;
}

void TMeshloPlug::AddModuleToMap(TModularPlugin& module) {
  std::unique_ptr<TModularPlugin> owned = TakePending(module);
  if (!owned) return;  // it has already been added
  if (module.Loaded()) {
    const std::unique_ptr<TOwnerData> data = std::move(module.OwnerData);
    auto& placement = static_cast<TModulePlacement&>(*data);
    ApplyHostSettings(module);
    module.SetActive(true);  // before the first block that processes the module
    if (!placement.Caption.empty()) module.SetCaption(placement.Caption);
    Editor->BeginUpdate();
    {
      // The graph locks itself only for the change, so that blocks can run while the editor loads the module's image.
      const std::scoped_lock links(linkLock_);
      Map->AddModule(std::move(owned));
      const std::scoped_lock blocks(Map->Lock());
      module.SetTempo(tempo_);  // the audio thread may have changed it before the module was in the graph
    }
    if (!loading_) {
      if (!placement.HadState) LoadDefaultPreset(module);
      if (!placement.NoAutoConnect) ConnectNewModule(module, placement);
      Editor->PlaceModule(module, placement.Place, placement.Requested);
      TModularPlugin* const opened[] = {&module};
      Editor->SetPendingEditors(opened);
      if (placement.MakeCaptionUnique) MakeCaptionUnique(module);
    }
    Editor->EndUpdate();
  }
  if (loading_) return;
  ReportThreadingAllowed();
  if (layoutPending_) Editor->PlaceHostNodes();  // another thread that saves the state cannot do this
}

void TMeshloPlug::ApplyHostSettings(TModularPlugin& module) {
  module.SetProcessMode(processMode_);
  module.SetBlockSize(Map->BlockSize());
  module.SetSampleRate(RenderRate.SampleRate);
  module.SetRenderRate(&RenderRate);
  module.SetPlaying(playing_);
  module.SetTempo(tempo_);
  module.SetTimeSignature(signature_.StepsPerBar, signature_.StepsPerBeat, signature_.TicksPerQuarter);
  module.SetIOLatency(inputLatency_, outputLatency_);
  module.NativeDispatch(PlugMessage::TickRate, 0, tickRate_);
  module.SetMidiPan(midiPan_);
  module.SetMidiVolume(midiVolume_);
  if (midiPitch_ != 0) module.SetMidiPitch(midiPitch_);
}

void TMeshloPlug::LoadDefaultPreset(TModularPlugin& module) {
  const String name = ValidateFileName(module.Name, {});
  if (name.empty()) return;
  const String file = PluginFolder + u"Data/System/Default/" + name + String(StateFileExtension);
  try {
    module.LoadPreset(file);
  } catch (...) {  // the module works without the preset
    ReportPluginMessage(FormatText(TranslateText(u"The preset %s could not be loaded: %s"),
                                   {ExtractFileName(file), CurrentExceptionMessage()}));
  }
}

void TMeshloPlug::MakeCaptionUnique(TModularPlugin& module) {
  const String base = module.Caption;
  std::set<String> taken;
  ForEachPlugin([&](TModularPlugin& other) {
    if (&other != &module) taken.insert(other.Caption);
  });
  String candidate = base;
  for (int number = 2; taken.contains(candidate); ++number) candidate = base + u" " + IntToText(number);
  if (candidate != base) module.SetCaption(candidate);
}

void TMeshloPlug::ConnectNewModule(TModularPlugin& module, TModulePlacement& placement) {
  TModularIO *&a = placement.ConnectPort, *&b = placement.SecondPort;
  // The ports may have been deleted while the user chose the plug-in, or while the plug-in was loading.
  if (!Map->HasPort(a)) a = nullptr;
  if (!Map->HasPort(b)) b = nullptr;
  const bool isMute = !module.GetProblem().empty();
  const bool parallel = isMute || (!placement.InChain && module.IsInstrument());
  const bool sendsNotes = module.SendsNotes();
  if (!sendsNotes) ShareNotes(placement);
  if (parallel) PlaceInParallel(placement);
  if (isMute) return;  // the module would silence everything that passes through it
  const bool beside = parallel || (!sendsNotes && a && a->IOType == PortType::Event);
  const TConnectionLevel level = beside ? TConnectionLevel() : InsertIntoConnections(module, a, b);
  bool inputsFree = true;
  bool outputsFree = true;
  for (TModularIO* end : {a, b}) {
    if (end && ConnectAll(module, end, end == a ? level : TConnectionLevel()))
      (end->IsInput ? outputsFree : inputsFree) = false;
  }

  const std::vector<TModularIO*> audioInputs = module.ListIOs(true, PortType::Audio);
  bool hostInputUsed = audioInputs.empty();
  if (inputsFree) {
    for (TModularIO* port : audioInputs) {
      if (!port->IsMain || !port->Connections.empty()) continue;
      TModularIO* const host = hostPorts_->FindMainPort(false, true);
      if (!host) continue;
      hostInputUsed = true;
      port->ConnectTo(host);
    }
  }
  if (outputsFree && (hostInputUsed || !module.IsEffect())) {
    for (TModularIO* port : module.ListIOs(false, PortType::Audio)) {
      if (port->IsMain) port->ConnectTo(hostPorts_->FindMainPort(true, false));
    }
  }
}

void TMeshloPlug::DeleteModule(std::size_t index, bool notify, bool clearPending) {
  if (index >= Map->Modules().size()) return;
  Request(HostRequest::ModulesChanging);
  {
    const std::scoped_lock lock(linkLock_);
    TModularModule* const module = Map->Modules()[index].get();
    for (const bool inputs : {true, false}) {
      const std::vector<TModularIO*> ports = module->ListIOs(inputs, PortType::Param);
      for (const TModularIO* port : ports) {
        ClearParamLinks(*module, port->GetPortIndex(), notify && port == ports.back());
      }
    }
    Map->RemoveModule(module);
  }
  if (clearPending) Editor->SetPendingEditors({});
  hostPorts_->ReportNoteInput();
  ReportThreadingAllowed();
  Request(HostRequest::ModulesChanged);
}

void TMeshloPlug::ReportThreadingAllowed() {
  if (destroying_) return;
  bool allowed = true;
  ForEachPlugin([&allowed](TModularPlugin& module) { allowed &= module.ThreadingAllowed; });
  Request(HostRequest::ThreadingAllowed, 0, allowed);
}

void TMeshloPlug::AddDefaultModule() {
  static bool adding = false;  // the controller plug-in may contain another instance
  if (adding) return;
  const During now(adding, true);
  const TMakerPlugins& maker = MakerPlugins();
  TLoadPluginRec plugin;
  plugin.Info = MakePluginRecord(PluginKind::NativeEffect, maker.Controller, maker.ControllerFile);
  TModularPlugin* const module = AddModuleFromRecord(plugin);
  if (!module) return;
  module->SetCaption(maker.ControllerCaption);
  const float scale = Editor->DisplayScale();
  Editor->PlaceModule(*module, {std::floor(50 * scale), std::floor(40 * scale)}, false);
}

bool TMeshloPlug::AddRequestedModule(const TWrapRequest& request) {
  Editor->BeforeModuleRequest();
  // The request is only valid for this plug-in, even if loading fails.
  const TModuleRequest wanted = std::exchange(ModuleRequest, {});
  if (wanted.Module) return wanted.Module->NativeDispatch(PlugMessage::CreateModule, 0, AddressOf(&request)) == 0;
  std::int32_t kind = request.Kind;
  if (wanted.Kinds != RequestedKinds::AsNamed && (IsVst2Kind(kind) || IsVst3Kind(kind))) {
    kind = KindFor(wanted.Kinds == RequestedKinds::Effects, kind);
  }
  TLoadPluginRec plugin;
  plugin.Info = MakePluginRecord(kind, ToUtf16(request.Name ? request.Name : ""),
                                 ToUtf16(request.FileName ? request.FileName : ""));
  TGuid& identity = plugin.Info.ClassId;
  if (request.Identity) std::memcpy(identity.data(), request.Identity, identity.size());
  if (const std::uint32_t uniqueId = GetVST2UniqueId(identity); uniqueId != 0 && IsVst2Kind(kind)) {
    plugin.Info.Flags = PluginRecordFlag::SubPlugin;
    plugin.Info.SubPluginId = static_cast<std::int32_t>(uniqueId);
    identity = {};
  }
  TModulePlacement placement;
  placement.ConnectPort = wanted.ConnectPort;
  placement.Place = wanted.Place;
  placement.MakeCaptionUnique = true;
  placement.Requested = true;
  placement.InChain = wanted.InChain;
  return AddModuleFromRecord(plugin, std::move(placement)) != nullptr;
}

bool TMeshloPlug::TryFile(StringView file, FunctionRef<bool()> load) {
  bool loaded = false;
  DelayLoading([&] {
    try {
      loaded = load();
    } catch (...) {
      ShowError(FormatText(TranslateText(u"Error|The file |%s| could not be loaded: %s"),
                           {ExtractFileName(file), CurrentExceptionMessage()}));
    }
  });
  return loaded;
}

bool TMeshloPlug::AddModuleWithParams(const TPluginLoadParams& params) {
  return TryFile(params.FileName, [&] { return AddModuleFromFile(params); });
}

bool TMeshloPlug::AddModuleFromFile(const TPluginLoadParams& params) {
  const TMakerPlugins& maker = MakerPlugins();
  const bool samplerFile =
      !maker.SamplerExtension.empty() && SameText(WideExtractFileExt(params.FileName), maker.SamplerExtension);
  TPluginPresetInfo preset;
  ReadPluginPresetInfo(samplerFile ? PluginFolder + maker.SamplerTrackPreset : params.FileName, preset);
  if (preset.PluginName.empty()) {
    ShowError(
        FormatText(TranslateText(u"Error|The file |%s| contains no preset."), {ExtractFileName(params.FileName)}));
    return false;
  }
  if (params.SkipOwnPresets && SameText(preset.PluginName, ToUtf16(Info->LongName))) return false;
  const String library = ResolvePluginFile(preset.Kind, preset.PluginName);
  if (!FileExistsNotDir(library)) {
    ReportMissingPlugin(preset.Kind, preset.PluginName);
    return false;
  }

  TLoadPluginRec plugin;
  plugin.Info = MakePluginRecord(preset.Kind, preset.PluginName, library);
  if (!preset.State.empty()) plugin.States.push_back(ShareBytes(std::move(preset.State)));
  plugin.LegacyName = preset.AdaptedFromName;
  plugin.LegacyKind = preset.AdaptedFromKind;
  TModulePlacement placement;
  placement.ConnectPort = params.ConnectPort;
  placement.SecondPort = params.SecondPort;
  placement.Place = params.Place;
  placement.NoAutoConnect = params.NoAutoConnect;
  placement.MakeCaptionUnique = true;
  if (params.CaptionFromFileName) {
    placement.Caption = ExtractFileNameNoExt(params.FileName);
  } else if (!SameText(preset.Name, WrapperPluginName)) {  // otherwise, the module gets the name of the wrapped plug-in
    placement.Caption = preset.Name;
  }
  TModularPlugin* const module = AddModuleFromRecord(plugin, std::move(placement));
  if (!module) return false;
  if (samplerFile) module->LoadFile(params.FileName, false);
  module->ChannelSample.SetSettings(preset.SampleParams);
  if (!preset.SampleFileName.empty()) module->LoadChosenSample(preset.SampleFileName);
  return true;
}

String TMeshloPlug::ResolvePluginFile(std::int32_t kind, StringView name) {
  if (name.empty() || !IsNativeKind(kind)) return {};
  if (IsUnsupportedPlugin(name)) {
    ShowError(FormatText(TranslateText(u"Error|The %s plugin |%s| is not supported in Meshlo."), {u"OV", name}));
    return {};
  }
  const String database = RequestText(HostRequest::GetFolder, HostFolder::PluginDatabase);
  const String info = String(name) + u"|name=" + String(name);
  TPluginIdentity identity;
  return ParsePluginID(LocatePlugin(database, PluginScanner()->SearchPaths, info, PluginBits::Bits64, kind), identity);
}

}  // namespace meshlo
