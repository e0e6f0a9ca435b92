#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "editor/EditorOwner.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"
#include "native/NativePlug.h"
#include "platform/AudioMutex.h"
#include "plugin/FileCollector.h"
#include "plugin/HostOutputVoice.h"
#include "plugin/HostPorts.h"
#include "plugin/ParamLinkTable.h"
#include "plugin/ParamNotifications.h"
#include "plugin/PlugMapListener.h"
#include "plugin/PluginCallback.h"

namespace meshlo {

struct TSavedEditor;
struct TSavedModule;
struct TSavedState;
class TControllerRecords;

/// How a module joins the graph after its plug-in has loaded.
struct TModulePlacement final : TOwnerData {
  TModularIO* ConnectPort = nullptr;
  TModularIO* SecondPort = nullptr;
  TScenePoint Place;
  bool HadState = false;
  bool MakeCaptionUnique = false;
  bool NoAutoConnect = false;
  bool Requested = false;  // the host requested the module with CreateModule
  bool InChain = false;    // see TModuleRequest
  String Caption;
};

/// The main plug-in object: one instance of Meshlo in its host. It owns the graph, moves audio and events between the
/// host and the graph's two host nodes, and lets the host automate the parameters of hosted modules.
///
/// Locks, outermost first: the lock of idle time, LinkLock, the graph's lock, the lock of the output voices. The locks
/// inside the host ports and the parameter tables are leaves.
class TMeshloPlug final : public TNativeVanticPlug, public TEditorOwner {
 public:
  TMeshloPlug(TVanticPlugHost& host, std::int64_t tag);
  ~TMeshloPlug() override;

  void UITick() override;
  void HandleEditorMessage(const TQueuedMessage& message) override {
    Editor->HandlePosted(message.Id, message.Param, message.Extra);
  }
  /// Always -1: the host's parameters belong to the hosted modules, and no control of the graph's editor represents
  /// one.
  std::int32_t GetControlledParam(const TControl&) const override { return -1; }

  // Called by the host.
  void IdleTick() override;
  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override;
  void SaveOrLoadState(IHostStream* stream, std::int32_t save) override;
  std::int64_t GetItemName(std::int32_t section, std::int32_t index, std::int32_t value, char* buffer) override;
  std::int32_t HandleHostEvent(std::int32_t event, std::int32_t value, std::int32_t third) override;
  std::int32_t AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) override;
  void RenderEffect(const float* source, float* destination, std::int32_t frames) override;
  void RenderGenerator(float*, std::int32_t&) override {}
  std::int64_t StartVoice(TVoiceParams* params, std::int64_t hostVoice) override;
  void ReleaseVoice(std::int64_t) override {}
  void KillVoice(std::int64_t) override {}
  std::int64_t VoiceSlot25(std::int64_t, std::int64_t, std::int64_t, std::int64_t) override { return 0; }
  void OnTick() override { Map->Tick(); }
  void PlugSlot28() override {}
  void ReceiveMIDI(const TMidiMessage* message) override;
  void PlugSlot30(std::int64_t) override {}

  // Called by the editor.
  TModularMap& GetMap() override { return *Map; }
  TPathManagerWrapper& GetPathManager() override { return PathManager; }
  std::int64_t AskHost(std::int64_t request, std::int64_t index, std::int64_t value) override {
    return Request(request, index, value);
  }
  bool ShowRenameDialog(int x, int y, StringView caption, String& name) override;
  void ShowHint(StringView text, StringView prefix) override { TNativeVanticPlug::ShowHint(text, prefix); }
  String DragFolder() const override { return pluginCallback_->DataFolder; }
  bool IsHostActive() const override { return active_; }
  bool IsEditorHidden() const override { return editorHidden_; }
  std::int32_t GetTickRate() const override { return tickRate_; }
  bool GetLinkVelocity() const override { return linkVelocity_; }
  void SetLinkVelocity(bool link) override;
  std::recursive_mutex& LinkLock() override { return linkLock_; }
  std::int32_t IndexOfParamLink(const TModularIO* port) const override { return links_.IndexOf(port); }
  void FlushParamNotifications() override;
  bool AddModuleWithParams(const TPluginLoadParams& params) override;
  void DeleteModule(std::size_t index, bool notify, bool clearPending) override;
  TModularIO* EnableHostEventPort(bool isInput, std::int32_t hostIndex) override {
    return hostPorts_->EnableEventPort(isInput, hostIndex);
  }

  float SamplesPerTick() const { return samplesPerTick_; }

 private:
  friend class TPlugMapListener;
  friend class TModularMapCallback;
  friend class TPluginCallback;

  void FindMakerPlugins();
  /// Removes all modules, ports and parameter links.
  void Reset();

  // Rendering
  void FetchHostTime();
  /// Reports the latency to the host if it has changed. The caller must not hold a lock, because the host may wait for
  /// its audio thread.
  void ReportLatency();
  /// Processes one block that begins at frame `start`, and returns its length. Holds the graph lock while it calls the
  /// functions below.
  std::int32_t RenderBlock(const float* source, float* destination, std::int32_t start, std::int32_t frames);
  void SendEventsToHost();
  void TrackMidi(THostEventInput& port, const TModularEvent& event);
  void StartOutputVoice(const THostEventInput& port, const TModularEvent& event);
  void EndOutputVoice(const THostEventInput& port, const TModularEvent& event);
  void EndOutputVoicesOf(const TModularConnection* connection);
  void SendMIDI(std::uint8_t status, std::uint8_t data1, std::uint8_t data2, const THostEventInput& port);

  void ShowEditor(void* parentView);
  void EndUITicksWhenHidden();
  void TakeDroppedFile(const char* name, bool isAnswer);
  const char* GetDisplayName();
  std::int64_t QueryParam(std::int64_t id, std::int64_t index, std::int64_t value, std::int64_t fallback);
  void FetchHostOffset();
  void UpdateSamplesPerTick();

  // Saved state
  struct LoadedState;
  void LoadNewestState();
  void DelayLoading(FunctionRef<void()> work);
  void MakePortIDsUnique();
  TSavedState SaveState();
  TSavedModule SaveModule(TModularPlugin& module);
  TSavedModule SavePlugin(TModularPlugin& module);
  /// Replaces the graph and the state of the editor.
  void LoadState(TSavedState& state);
  void LoadGraph(TSavedState& state);
  /// Returns nullptr if the plug-in cannot be loaded.
  TModularPlugin* LoadModule(const TSavedModule& saved);
  void AddPlaceholder(TSavedModule saved);
  void LoadEditor(const TSavedEditor& saved);
  void ConvertControllers(const TControllerRecords& controllers);
  TModularIO* FindLinkedPort(std::uint64_t id) const;

  // Host parameters
  TParamLink MakeParamLink(TModularIO* port);
  /// Returns the link after updating its range from the plug-in.
  TParamLink RefreshedLink(std::int64_t index);
  void SetParamLink(TModularPlugin& module, int param, bool notify);
  void ClearParamLink(std::int32_t index, bool notify);
  /// Clears all links of the module's parameter. There may be several, because a saved state can link a parameter to
  /// more than one host parameter.
  void ClearParamLinks(const TModularModule& module, std::uint32_t param, bool notify);
  std::int32_t FindParamLink(const TModularPlugin& module, int param) const {
    return links_.Find(&module, static_cast<std::uint32_t>(param));
  }
  void ParamChangedInModule(TModularPlugin& module, int param, float value);
  /// Reports a change to the host. Main thread only.
  void ReportParam(std::int32_t index, float value);
  /// Lets the host set all linked parameters again, until connections of the graph set them. Called when playback
  /// starts, stops or is reset.
  void RefreshLinkedParams();

  // Modules

  /// While this object exists, no module is removed from the graph. The main thread holds the link lock for that, even
  /// during slow work such as saving or unloading a plug-in. Other threads hold the graph lock instead. They wait for
  /// the link lock only when the host saves on them.
  class ModuleHold {
   public:
    explicit ModuleHold(TMeshloPlug& plug) {
      if (std::this_thread::get_id() == plug.mainThread_) {
        links_ = std::unique_lock(plug.linkLock_);
      } else {
        graph_ = std::unique_lock(plug.Map->Lock());
      }
    }

   private:
    std::unique_lock<std::recursive_mutex> links_;
    std::unique_lock<GraphLock> graph_;
  };

  template <class Use>
  void ForEachPlugin(Use use) {
    const ModuleHold hold(*this);
    // Iterate by index, because a plug-in may show a dialog, and the user can add modules while it is open.
    for (std::size_t i = 0; i < Map->Modules().size(); ++i) {
      if (auto* plugin = dynamic_cast<TModularPlugin*>(Map->Modules()[i].get())) use(*plugin);
    }
  }
  /// Calls `use` between two blocks, for settings that plug-ins and modules read while they process a block. Main
  /// thread.
  template <class Use>
  void ForEachPluginBetweenBlocks(Use use) {
    const std::scoped_lock links(linkLock_);
    const std::scoped_lock blocks(Map->Lock());
    ForEachPlugin(use);
  }
  /// Returns nullptr if the plug-in cannot be loaded. With an ID of 0, the graph chooses one.
  TModularPlugin* AddModuleFromRecord(const TLoadPluginRec& plugin, TModulePlacement placement = {},
                                      std::uint64_t id = 0);
  std::unique_ptr<TModularPlugin> TakePending(TModularPlugin& module);
  void AddModuleToMap(TModularPlugin& module);
  void AddDefaultModule();
  /// Returns the result of `load`. If `load` throws an exception, shows the reason to the user and returns false.
  bool TryFile(StringView file, FunctionRef<bool()> load);
  bool AddModuleFromFile(const TPluginLoadParams& params);
  /// Returns whether the plug-in could be loaded.
  bool AddRequestedModule(const TWrapRequest& request);
  void ApplyHostSettings(TModularPlugin& module);
  void LoadDefaultPreset(TModularPlugin& module);
  void ConnectNewModule(TModularPlugin& module, TModulePlacement& placement);
  void MakeCaptionUnique(TModularPlugin& module);
  String ResolvePluginFile(std::int32_t kind, StringView name);
  void ReportMissingPlugin(std::int32_t kind, StringView name);
  void ShowError(StringView text);
  void ReportThreadingAllowed();

  std::unique_ptr<TPluginCallback> pluginCallback_;
  std::unique_ptr<TModularMapCallback> mapCallback_;
  std::unique_ptr<TPlugMapListener> mapListener_;
  std::unique_ptr<THostPorts> hostPorts_;

 public:
  std::unique_ptr<TModularMap> Map;
  std::unique_ptr<TGraphEditor> Editor;

 private:
  const std::thread::id mainThread_ = std::this_thread::get_id();
  const bool hasWindows_;

  // As last reported by the host.
  std::int32_t processMode_ = 0;
  Relaxed<bool> active_ = true;
  bool playing_ = false;
  TTimeSignature signature_{4, 4, 96};
  std::int32_t tickRate_ = 48;
  std::int32_t inputLatency_ = 0;
  std::int32_t outputLatency_ = 0;
  // The host may set these on its audio thread.
  Relaxed<float> tempo_ = 120;
  Relaxed<std::int32_t> midiPan_ = 0;
  Relaxed<float> midiVolume_ = 1;
  Relaxed<std::int32_t> midiPitch_ = 0;  // cents

  Relaxed<std::int32_t> ticksPerStep_ = 1;
  Relaxed<float> samplesPerTick_ = 1;
  Relaxed<std::int64_t> hostTime_ = 0;  // the bits of THostTime::Time
  Relaxed<bool> fetchHostTime_ = false;
  Relaxed<std::int64_t> hostOffset_ = 0;  // samples

  std::atomic<int> fadeOutFrames_ = 0;  // rest of a fade-out after the host has switched this instance off
  std::atomic<bool> loading_ = false;   // a state is being loaded, and no blocks are processed
  /// The host's newest state until it is loaded; otherwise nullptr.
  std::atomic<std::shared_ptr<LoadedState>> newestState_;
  bool delaysLoading_ = false;
  bool destroying_ = false;
  bool editorHidden_ = true;
  bool layoutPending_ = true;
  Relaxed<bool> linkVelocity_ = true;
  std::atomic<std::int32_t> reportedLatency_ = 0;
  TPerformanceItem processItem_{u"TMeshloPlug.Process", 22050};

  std::vector<std::unique_ptr<TModularPlugin>> pendingModules_;  // modules whose plug-ins are still loading
  TModularPlugin* answerReceiver_ = nullptr;                     // receives the next PlugMessage::Answer46
  std::vector<TModularPlugin*> controlModules_;                  // modules with the controller plug-in
  TFileCollector fileCollector_{*this};
  std::string displayName_;  // as last returned to the host

  /// Held while hosted plug-ins get idle time, and while a thread other than the main one saves or loads the state.
  std::recursive_mutex idleLock_;
  std::recursive_mutex linkLock_;
  TParamLinkTable links_;
  TParamNotifications notifications_{TParamLinkTable::Size};

  AudioMutex outputVoiceLock_;
  TOutputVoicePool outputVoices_;
};

}  // namespace meshlo
