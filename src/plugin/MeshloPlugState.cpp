#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "platform/FloatingPoint.h"
#include "platform/OleStream.h"
#include "plugin/MeshloPlug.h"
#include "plugin/SavedState.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"

// Saves and restores an instance. Main thread, but some hosts save on another one.

namespace meshlo {
namespace {

/// A number that is saved with every state. It only changes when a state is loaded.
std::int32_t unitCounter = 1;

int loadLevel = 0;  // nesting depth of the state that is being loaded

std::vector<TTabSize> ScaledSizes(std::vector<TTabSize> sizes, float scale, float (*round)(float)) {
  const auto scaled = [=](std::int32_t length) {
    return static_cast<std::int32_t>(std::clamp(round(static_cast<float>(length) * scale), -1e9f, 1e9f));
  };
  for (TTabSize& size : sizes) size = {scaled(size.Width), scaled(size.Height)};
  return sizes;
}

}  // namespace

/// A state that the host has loaded.
struct TMeshloPlug::LoadedState {
  TSavedState State;
  std::vector<std::byte> Bytes;  // as read, because WriteSavedState cannot write old versions
};

/// The host may call this function again before it returns, because messages and the dialogs of plug-ins run event
/// loops. The graph is incomplete while a state is being loaded, so saving then returns the host's newest state.
void TMeshloPlug::SaveOrLoadState(IHostStream* stream, std::int32_t save) {
  const ProgressScope progress = PassProgressOn();
  const bool isMain = MainQueue::OnMainThread();
  const AtExit load([&] {  // a state that arrived while this thread was saving
    if (!isMain) MainQueue::Queue([this] { LoadNewestState(); }, this);
  });
  std::unique_lock ticks(idleLock_, std::defer_lock);
  if (!isMain) ticks.lock();
  TOleStream host(*stream);
  if (!save) {
    // Read the whole state before anything changes.
    const std::int64_t start = host.Position();
    std::optional<TSavedState> state = ReadSavedState(host);
    if (!state) return;
    const std::int64_t size = host.Position() - start;
    host.SetPosition(start);
    newestState_ = std::make_shared<LoadedState>(LoadedState{std::move(*state), host.ReadRest(size)});
    LoadNewestState();
  } else if (const std::shared_ptr<LoadedState> newest = newestState_) {
    host.Put(newest->Bytes);
  } else if (isMain) {
    DelayLoading([&] { WriteSavedState(host, SaveState()); });
  } else {
    WriteSavedState(host, SaveState());  // the lock of idle time delays loading
  }
  ResetFPUState();
  ResetSSEState();
}

/// Calls `work`, which uses modules and may show messages. If the host loads a state in the meantime, that state is
/// loaded afterwards, because loading deletes all modules.
void TMeshloPlug::DelayLoading(FunctionRef<void()> work) {
  const AtExit load([this] { LoadNewestState(); });
  const During delays(delaysLoading_, true);
  work();
}

/// Does nothing within DelayLoading, while a state is being loaded, or while another thread saves. The outer call or
/// the other thread then has the newest state loaded at its end.
void TMeshloPlug::LoadNewestState() {
  const std::shared_ptr<LoadedState> newest = newestState_;
  if (!newest || delaysLoading_ || !std::unique_lock(idleLock_, std::try_to_lock)) return;
  const AtExit next([&] {
    if (newestState_.load() == newest) newestState_.store(nullptr);
    LoadNewestState();
  });
  const During loading(delaysLoading_, true);
  const During loads(loadLevel, loadLevel + 1);
  if (loadLevel > MaxStateLevels) {
    ReportPluginMessage(TranslateText(u"The graph within a graph is nested too deeply to be restored."));
    Request(HostRequest::StateFailed);
    return;
  }
  LoadState(newest->State);
}

/// Replaces repeated port IDs, and raises NextID above all IDs in the graph.
void TMeshloPlug::MakePortIDsUnique() {
  std::unordered_set<std::uint64_t> seen;
  std::vector<TModularIO*> repeated;
  std::uint64_t nextID = Map->NextID;
  const auto reserve = [&nextID](std::uint64_t id) {
    if (id < INT64_MAX) nextID = std::max(nextID, id + 1);  // only damaged states contain higher IDs
  };
  const auto check = [&](const auto& ports) {
    for (const auto& port : ports) {
      reserve(port->ID);
      if (!seen.insert(port->ID).second) repeated.push_back(port.get());
    }
  };
  const std::scoped_lock lock(linkLock_);
  check(Map->FromNode->AllOutputs);
  check(Map->ToNode->AllInputs);
  for (const auto& module : Map->Modules()) {
    reserve(module->ID);
    check(module->AllInputs);
    check(module->AllOutputs);
  }
  Map->NextID = nextID;
  for (TModularIO* port : repeated) {
    while (!seen.insert(port->ID).second) port->SetID(Map->NewID());
  }
}

TSavedState TMeshloPlug::SaveState() {
  // The main thread must not change the graph while another thread saves it.
  const std::scoped_lock links(linkLock_);
  const ModuleHold hold(*this);
  MakePortIDsUnique();
  // Repeated when the editor is shown in its final size. Other threads must not use controls.
  if (layoutPending_ && MainQueue::OnMainThread()) Editor->PlaceHostNodes();
  TSavedState state{.NextID = Map->NextID,
                    .Counter = unitCounter,
                    .LinkVelocity = linkVelocity_,
                    .ThreadingEnabled = Map->ThreadingEnabled(),
                    .Editor = TSavedEditor{.State = Editor->GetState(),
                                           .FromNode = Editor->GetPosition(*Map->FromNode),
                                           .ToNode = Editor->GetPosition(*Map->ToNode)},
                    .Scene = Editor->GetSceneRecord(),
                    .HostPorts = hostPorts_->Save(),
                    .Connections = Map->GetConnections(),
                    .ScrollPosition = Editor->GetScrollPosition()};
  std::vector<TTabSize>& sizes = state.Editor->State.TabSizes;
  sizes = ScaledSizes(std::move(sizes), 1 / Editor->DisplayScale(), std::nearbyint);
  ForEachPlugin([&](TModularPlugin& module) { state.Modules.push_back(SaveModule(module)); });
  for (std::int32_t i = 0; i <= links_.HighestUsed(); ++i) {
    if (const TParamLink link = links_.Get(i); link.Port) state.Links.emplace_back(i, link.Port->ID);
  }
  for (const auto& module : Map->Modules()) state.Positions.emplace_back(module->ID, Editor->GetPosition(*module));
  return state;
}

void TMeshloPlug::LoadState(TSavedState& state) {
  {
    loading_ = true;
    Editor->BeginUpdate();
    const AtExit loaded([this] {
      Editor->EndUpdate();
      Editor->UpdateActivity();
      loading_ = false;
      Editor->FinishLoad();
    });
    Editor->ClearScene();
    Reset();
    Editor->SetSceneRecord(state.Scene);
    LoadGraph(state);
    Request(HostRequest::PluginChanged);
    if (state.Editor) LoadEditor(*state.Editor);
  }
  if (!state.Complete) {
    ReportPluginMessage(TranslateText(u"The saved state is damaged. What could be read was restored."));
  }
  hostPorts_->ReportNoteInput();
  ReportThreadingAllowed();
  hostPorts_->Register();
  ReportLatency();
  Editor->OpenPendingEditors();
}

void TMeshloPlug::LoadEditor(const TSavedEditor& saved) {
  TEditorState editor = saved.State;
  editor.TabSizes = ScaledSizes(std::move(editor.TabSizes), Editor->DisplayScale(), std::floor);
  Editor->SetState(editor);
  const auto place = [this](THostModule& node, TScenePoint point) {
    Editor->SetPosition(node, {std::nearbyint(point.X), std::nearbyint(point.Y)});
  };
  place(*Map->FromNode, saved.FromNode);
  place(*Map->ToNode, saved.ToNode);
  layoutPending_ = false;
}

void TMeshloPlug::LoadGraph(TSavedState& state) {
  // New modules and ports must get higher IDs than all saved ones. A damaged state may contain an ID of a host node, or
  // one after which few are left.
  Map->NextID = std::clamp<std::uint64_t>(state.NextID, TModularMap::FirstID, INT64_MAX / 2);
  unitCounter = state.Counter;
  if (state.NeedsDefaultModule()) AddDefaultModule();

  std::vector<TModularPlugin*> editors;
  for (TSavedModule& saved : state.Modules) {
    while (Map->FindModuleByID(saved.ID)) saved.ID = Map->NewID();  // damaged states may repeat an ID
    TModularPlugin* const module = LoadModule(saved);
    if (!module) {
      AddPlaceholder(std::move(saved));
      continue;
    }
    if (saved.EditorOpen) editors.push_back(module);
  }
  Editor->SetPendingEditors(editors);
  for (const TSavedHostPort& port : state.HostPorts) hostPorts_->Restore(port);

  ConvertControllers(state.Controllers);
  for (const auto& [index, port] : state.Links) {
    links_.Set(index, MakeParamLink(FindLinkedPort(port)));
    RefreshedLink(index);
  }
  Map->RestoreConnections(state.Connections);
  std::unordered_set<const TModularModule*> placed;
  for (const auto& [id, position] : state.Positions) {
    TModularModule* const module = Map->FindModuleByID(id);
    if (!module) continue;
    Editor->SetPosition(*module, position);
    placed.insert(module);
  }
  for (const auto& module : Map->Modules()) {  // damaged states may lack positions
    if (!placed.contains(module.get())) Editor->PlaceModule(*module, AutomaticPlace, false);
  }
  MakePortIDsUnique();
  linkVelocity_ = state.LinkVelocity;
  Map->SetThreadingEnabled(state.ThreadingEnabled);
}

void TMeshloPlug::ConvertControllers(const TControllerRecords& controllers) {
  if (controllers.Records().empty() || controlModules_.empty()) return;
  TModularPlugin& module = *controlModules_.front();
  TMemoryStream pluginState;
  controllers.WritePluginState(pluginState);
  pluginState.SetPosition(0);
  module.SaveRestorePluginState(pluginState, false);

  int control = 0;
  const auto expose = [&](const TControllerRecords::Slot& slot) {
    const int index = control++;
    if (!slot.Exposed || index >= TModularPlugin::MaxControlPorts) return;
    module.ExposeControlPort(index, {});
    // Connections to the control refer to the old ID of its port.
    const auto number = static_cast<std::uint32_t>(index);
    TModularIO* port = module.FindParamPort(false, ParamPort::MakeID(ParamPort::OutputController, number));
    if (!port) port = module.FindParamPort(true, number);
    if (port && slot.PortID != 0) port->SetID(slot.PortID);
  };
  for (const TControllerRecords::Record& record : controllers.Records()) {
    expose(record.Slots[0]);
    if (record.HasSecondSlot()) expose(record.Slots[1]);
  }
  links_.ClearAll();  // the new ports have linked themselves, but the state has links of its own
}

/// Returns the port that a host parameter controls. If the saved port is an output of a control, returns the input that
/// sets the control.
TModularIO* TMeshloPlug::FindLinkedPort(std::uint64_t id) const {
  TModularIO* const port = Map->FindPortsByIDAndType(id, 0, PortType::Param).first;
  if (!port || port->IsInput) return port;
  const auto* plugin = dynamic_cast<const TModularPlugin*>(port->Module);
  return plugin ? plugin->FindParamPort(true, port->PortIndex & ParamPort::IndexMask) : nullptr;
}

}  // namespace meshlo
