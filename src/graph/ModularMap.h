#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <exception>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "graph/GraphLock.h"
#include "graph/HostModule.h"
#include "graph/ModularConnection.h"
#include "graph/ModularMapListener.h"
#include "graph/PerformanceMonitor.h"
#include "platform/AudioMutex.h"
#include "platform/Clock.h"
#include "platform/Vectorized.h"
#include "runtime/FunctionRef.h"

namespace meshlo {

class IThreadBank;
class TPathManagerWrapper;
struct ThreadBlock;
struct ThreadSlot;

/// A saved connection.
struct TModularConnectionInfo {
  std::uint64_t InputID = 0;
  std::uint64_t OutputID = 0;
  float Gain = 1;
  bool Muted = false;
  bool HasType = true;
  PortType Type = PortType::Audio;
};

/// The module graph of one instance. Its structure changes on the main thread, blocks run on the audio thread.
///
/// Locks, outermost first: the owner's link lock, Lock(), the owner's output voices. The graph tells its listeners and
/// frees what was removed after it has left its lock.
class TModularMap {
 public:
  static constexpr std::uint64_t FromNodeID = 10;
  static constexpr std::uint64_t ToNodeID = 11;
  static constexpr std::uint64_t FirstID = 1000;
  /// Frames that a module can claim, and that a connection can be delayed by: 24 seconds at 44.1 kHz.
  static constexpr std::int32_t MaxLatency = 1 << 20;

  // Change them through the operations below.
  std::vector<std::unique_ptr<TModularModule>> Modules;  // without the two host nodes
  std::vector<std::unique_ptr<TModularConnection>> Connections;
  std::unique_ptr<THostModule> FromNode;  // its outputs carry the host's inputs into the graph
  std::unique_ptr<THostModule> ToNode;    // its inputs collect what goes to the host's outputs

  TPathManagerWrapper* PathManager = nullptr;  // the owner's; the editor finds pictures through it
  std::atomic<std::uint64_t> NextID = FirstID;

  // Percent of real time, 0 while not measuring.
  Relaxed<float> CPUTotal = 0;
  Relaxed<float> CPUOverhead = 0;  // the graph's own work
  Relaxed<float> CPUModules = 0;
  Relaxed<float> CPUOther = 0;  // outside the graph

  /// The callback outlives the graph; it may be nullptr.
  TModularMap(TModularMapCallbackIf* callback, StringView hostName);
  ~TModularMap();
  TModularMap(const TModularMap&) = delete;
  TModularMap& operator=(const TModularMap&) = delete;

  /// Largest number of frames of one block. It is rounded up: for the ports' buffers to a multiple of 32, for what
  /// plug-ins are told to one of 8, which some need. No block is longer than that, and some compute as many frames.
  void SetBlockSize(std::uint32_t frames);
  std::uint32_t BlockSize() const { return blockSize_; }
  std::uint32_t LongestBlock() const { return longestBlock_; }
  /// Rates below 2 are ignored.
  void SetSampleRate(std::int32_t rate);
  std::int32_t SampleRate() const { return sampleRate_; }
  /// What a meter falls in one frame.
  float MeterDecay() const { return meterDecay_; }
  void SetThreadingEnabled(bool enabled);
  bool ThreadingEnabled() const { return threadingEnabled_; }
  /// Measures processing times, from now on.
  void SetMeasuring(bool measuring);
  bool Measuring() const { return measuring_; }

  std::uint64_t NewID() { return NextID++; }
  /// Also without the lock: the block that sees the mark sees what was changed before.
  void MarkOrderDirty() { orderDirty_.store(true, std::memory_order_release); }
  /// A module changed its latency outside of blocks. One that does so inside a block marks the order dirty.
  void ModuleChanged();
  /// Main thread. Several edits, after which order and latencies follow once.
  void EditTogether(FunctionRef<void()> edit);

  // Listeners are borrowed and called in the order of adding.
  void AddListener(TModularMapListener* listener);
  void RemoveListener(TModularMapListener* listener);
  template <class... Parameters, class... Arguments>
  void Notify(void (TModularMapListener::*operation)(Parameters...), Arguments... arguments) {
    for (std::size_t i = 0; i < listeners_.size(); ++i) (listeners_[i]->*operation)(arguments...);
  }

  GraphLock& Lock() { return lock_; }
  /// One lock for all graphs, for the plug-ins that ask for it.
  static AudioMutex& StaticLock();

  TModularModule* AddModule(std::unique_ptr<TModularModule> module);
  /// Disconnects and frees it.
  void RemoveModule(TModularModule* module);
  /// An input port goes to the "To" node, an output port to the "From" node.
  void AddHostPort(std::unique_ptr<TModularIO> port, std::int32_t position = -1);
  void RemoveHostPort(TModularIO* port) { port->Module->DeleteIO(port); }
  void ClearModules();
  void ClearHostOutputs();
  void ClearHostInputs();
  void ClearConnections();

  /// Whether the pointer is that of a port of the graph. The port itself is not looked at.
  bool HasPort(const TModularIO* port) const;
  /// In Modules; -1 when it is not there. The module itself is not looked at.
  std::ptrdiff_t IndexOfModule(const TModularModule* module) const;
  TModularModule* FindModuleByID(std::uint64_t id) const;
  TModularIO* FindPortByID(std::uint64_t id) const { return FindPortsByID(id, 0).first; }
  /// Each is nullptr when no port has that identifier. An ID of 0 is not looked for.
  std::pair<TModularIO*, TModularIO*> FindPortsByID(std::uint64_t a, std::uint64_t b) const;
  std::pair<TModularIO*, TModularIO*> FindPortsByIDAndType(std::uint64_t a, std::uint64_t b, PortType type) const;

  /// Those of disabled ports are gone.
  std::vector<TModularConnectionInfo> GetConnections() const;
  /// Leaves out those whose ports are missing, or that the rules refuse. No block runs meanwhile.
  void RestoreConnections(const std::vector<TModularConnectionInfo>& infos);

  /// Audio thread. One block of at most LongestBlock frames. The caller fills the "From" node's outputs before and
  /// reads the "To" node's inputs afterwards, both under Lock(). An exception of a module passes on when no worker runs
  /// any more.
  void Process(std::uint32_t frames);
  /// Audio thread, after each block. `seconds`: the time of the owner's whole call, over the same period.
  void ComputeCPUFigures(double seconds);
  /// What sounded before is not heard any more, however late it is. Wires start whole, as in a new graph.
  void Reset();
  /// The host's sequencer tick.
  void Tick();
  /// Brings order and latencies up to date when the structure changed, and returns whether it had. Each block does so
  /// at its start.
  bool UpdateLatencies();

  /// Frames from the host's inputs to its outputs, as last computed.
  std::int32_t OutputLatency() const { return ToNode->TotalLatency; }

 private:
  friend class TModularIO;
  friend class TModularModule;

  /// The modules that a search met, the first one included. Valid until the next search.
  struct Reachable {
    std::uint32_t Mark;
    bool Has(const TModularModule* module) const { return module->searchMark_ == Mark; }
  };
  /// A module in the order in which blocks run them.
  struct Step {
    TModularModule* Module = nullptr;
    // Most modules have one port on each side, which then needs no loop and no way through the module.
    TModularInput* OnlyInput = nullptr;
    TModularOutput* OnlyOutput = nullptr;
    bool Threaded = false;
    bool NeedsEndBlock = false;  // something to do after the block

    template <class Visit>
    MESHLO_INLINE void ForEachInput(Visit visit) const {
      if (OnlyInput) return visit(*OnlyInput);
      for (TModularInput* input : Module->ActiveInputs) visit(*input);
    }
    template <class Visit>
    MESHLO_INLINE void ForEachOutput(Visit visit) const {
      if (OnlyOutput) return visit(*OnlyOutput);
      for (TModularOutput* output : Module->ActiveOutputs) visit(*output);
    }
  };
  struct MapLayer {
    std::int32_t First = 0;  // in order_
    std::int32_t ModuleCount = 0;
    std::int32_t ThreadedCount = 0;
    bool WorthWorkers = false;
    TModularOutput* FreedOutputs = nullptr;  // those whose memory is free after this layer, linked
  };
  /// A connection that was removed while it sounded. It goes out in the next block.
  struct FadingConnection {
    std::uint64_t InputID, OutputID;
    std::int32_t Delay;
    float Gain;
    std::array<float, 2> LastFrame;          // that was heard of it
    const TModularOutput* Source = nullptr;  // none when it is gone, or plays too late now: the last frame fades
  };
  /// A module while the order is computed.
  struct OrderNode {
    std::int32_t TargetEnd = 0;  // in orderTargets_, where the next node's begin
    std::int32_t Waiting = 0;    // connections from modules that have no place yet
    std::int32_t Layer = 0;
    std::int32_t InputLatency = 0;
    std::int32_t TotalLatency = 0;
  };

  // Main thread.
  template <class Change>
  void Edit(Change change);
  TModularConnection* Connect(TModularInput* input, TModularOutput* output, TConnectionLevel level);
  void FadeOut(const TModularConnection& connection);
  void Disconnect(TModularConnection* connection);
  void RestoreConnection(const TModularConnectionInfo& info, bool checkCycle);
  bool HasCycle();
  Reachable MarkReachable(TModularModule* start, bool downstream);
  template <class Accept>
  std::pair<TModularIO*, TModularIO*> FindPorts(std::uint64_t a, std::uint64_t b, Accept accept) const;
  /// Of a module or port: other threads read it under the lock.
  void SetText(String& text, StringView value);
  TPerformanceItem* AddPerformanceItem(StringView moduleName);
  void RemovePerformanceItem(TPerformanceItem* item);

  void GrowHistories();

  // Under the lock.
  template <class Visit>
  void ForEachOutput(Visit visit);
  void ResetItems();
  void ReserveOrder();
  void UpdateOrder();
  void FindFadingSources();
  void SortByLayer();
  void ShareBuffers();
  void FindDirectConnections();
  void ProcessLayers();
  void ProcessHere(std::span<const Step> steps);
  std::span<const Step> StepsOf(const MapLayer& layer) const {
    return {order_.data() + layer.First, static_cast<std::size_t>(layer.ModuleCount)};
  }
  void ProcessOnWorkers(const MapLayer& layer);
  bool WorthWorkers(const MapLayer& layer) const;
  void ProcessModule(Step step);
  void GatherInput(TModularInput& input);
  static void GatherEvents(TModularInput& input);
  void MixSources(TModularInput& input) const;
  void MixFadingConnections(const TModularInput& input, InputMix& mix) const;
  std::uint32_t ChangeDelay(TModularConnection& connection, InputMix& mix) const;
  void MixOutput(const TModularOutput& output, std::int32_t delay, std::uint32_t silent, GainRamp gain,
                 InputMix& mix) const;
  void CompleteOutput(TModularOutput& output, float gain) const;
  void DecayMeters(const Step& step) const;
  void EndBlock();
  void ProcessThreadedModules();
  void StoreFailure();
  static void WorkerProc(void* map, ThreadSlot*);

  GraphLock lock_;
  TModularMapCallbackIf* const callback_;
  std::vector<TModularMapListener*> listeners_;
  AudioMutex listenerLock_;  // for the audio thread, which may tell the listeners without the graph lock
  std::uint32_t searchMark_ = 0;

  Relaxed<std::uint32_t> blockSize_ = 0;
  Relaxed<std::uint32_t> longestBlock_ = 0;
  Relaxed<std::int32_t> sampleRate_ = 0;
  Relaxed<float> meterDecay_ = 0;
  Relaxed<bool> threadingEnabled_ = true;
  Relaxed<bool> measuring_ = false;

  std::atomic<bool> orderDirty_ = true;
  bool deferUpdates_ = false;           // until the last of several edits
  Relaxed<bool> hasLatencies_ = false;  // a module had a latency once; until then no connection is delayed
  bool orderChanged_ = false;           // until the owner was told
  bool latencyChanged_ = false;         // until the listeners were told
  bool historiesShort_ = false;         // a connection wants to read from further back than its output keeps
  std::vector<FadingConnection> fadingConnections_;  // since the last block
  std::vector<Step> order_;                          // layer by layer, in each as in Modules
  std::vector<MapLayer> layers_;
  std::vector<OrderNode> orderNodes_;
  std::vector<std::int32_t> orderTargets_;
  std::vector<std::int32_t> orderQueue_;

  TPerformanceMonitor monitor_{0};  // the item of each module
  TPerformanceItem processItem_{u"TModularMap - Process", 0};
  TPerformanceItem modulesItem_{u"TModularMap - Modules", 0};

  IThreadBank* workerBank_ = nullptr;
  ThreadBlock* workerJob_ = nullptr;
  bool running_ = false;  // there was a block since the graph was made or reset
  std::uint32_t blockFrames_ = 0;
  float blockDecay_ = 0;  // what a meter falls in this block
  std::uint32_t timingCounter_ = 0;
  bool busy_ = true;     // the last block was long enough for workers, or had some
  bool timing_ = false;  // the modules of this block
  // Of the layer that the workers process.
  const Step* workList_ = nullptr;
  std::atomic<std::int32_t> workRemaining_ = 0;
  std::atomic_flag workerFailed_;
  std::exception_ptr workerFailure_;  // the first one
};

}  // namespace meshlo
