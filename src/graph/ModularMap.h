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

/// The module graph of one plug-in instance. Its structure changes on the main thread. Blocks run on the audio thread.
///
/// Locks, outermost first: the owner's link lock, Lock(), the lock of the owner's output voices. After an edit, the
/// graph releases Lock() before it notifies its listeners and deletes removed objects.
class TModularMap {
 public:
  static constexpr std::uint64_t FromNodeID = 10;
  static constexpr std::uint64_t ToNodeID = 11;
  static constexpr std::uint64_t FirstID = 1000;
  /// Limit for the latency of a module and for the delay of a connection, in frames: 24 seconds at 44.1 kHz.
  static constexpr std::int32_t MaxLatency = 1 << 20;

  std::unique_ptr<THostModule> FromNode;  // its outputs carry the host's inputs into the graph
  std::unique_ptr<THostModule> ToNode;    // its inputs collect the audio and events for the host's outputs

  TPathManagerWrapper* PathManager = nullptr;  // borrowed from the owner; modules find their presets through it
  std::atomic<std::uint64_t> NextID = FirstID;

  // Percent of real time, 0 while not measuring.
  Relaxed<float> CPUTotal = 0;
  Relaxed<float> CPUOverhead = 0;  // the graph's own work
  Relaxed<float> CPUModules = 0;
  Relaxed<float> CPUOther = 0;  // outside the graph

  /// The callback must outlive the graph. It may be nullptr.
  TModularMap(TModularMapCallbackIf* callback, StringView hostName);
  ~TModularMap();
  TModularMap(const TModularMap&) = delete;
  TModularMap& operator=(const TModularMap&) = delete;

  /// All modules except the two host nodes.
  const std::vector<std::unique_ptr<TModularModule>>& Modules() const { return modules_; }
  const std::vector<std::unique_ptr<TModularConnection>>& Connections() const { return connections_; }

  /// Sets the maximum number of frames per block, and rounds it up. BlockSize() is the length of the ports' buffers, a
  /// multiple of 32. LongestBlock() is the maximum for Process and for plug-ins. It is a multiple of 8 because some
  /// plug-ins need that, and others always compute the maximum.
  void SetBlockSize(std::uint32_t frames);
  std::uint32_t BlockSize() const { return blockSize_; }
  std::uint32_t LongestBlock() const { return longestBlock_; }
  /// A new rate also resets the graph. Rates below 2 are ignored.
  void SetSampleRate(std::int32_t rate);
  std::int32_t SampleRate() const { return sampleRate_; }
  /// The amount by which a meter falls per frame.
  float MeterDecay() const { return meterDecay_; }
  void SetThreadingEnabled(bool enabled);
  bool ThreadingEnabled() const { return threadingEnabled_; }
  /// Starts or stops measuring processing times.
  void SetMeasuring(bool measuring);
  bool Measuring() const { return measuring_; }

  std::uint64_t NewID() { return NextID++; }
  /// Requests an update of order and latencies. The lock is not needed: a block that sees the request also sees all
  /// changes made before it.
  void MarkOrderDirty() { orderDirty_.store(true, std::memory_order_release); }
  /// Call this after a module has changed its latency outside of a block. Inside a block, call MarkOrderDirty instead.
  void ApplyChanges();
  /// Runs several edits on the main thread, and updates order and latencies only once, after the last edit.
  void EditTogether(FunctionRef<void()> edit);

  // Listeners are borrowed. They are called in the order in which they were added.
  void AddListener(TModularMapListener* listener);
  void RemoveListener(TModularMapListener* listener);
  template <class... Parameters, class... Arguments>
  void Notify(void (TModularMapListener::*operation)(Parameters...), Arguments... arguments) {
    for (std::size_t i = 0; i < listeners_.size(); ++i) (listeners_[i]->*operation)(arguments...);
  }

  GraphLock& Lock() { return lock_; }
  /// Returns the lock that all graphs share, for plug-ins that request it.
  static AudioMutex& StaticLock();

  TModularModule* AddModule(std::unique_ptr<TModularModule> module);
  /// Disconnects and deletes the module.
  void RemoveModule(TModularModule* module);
  /// An input port goes to the "To" node, an output port to the "From" node.
  void AddHostPort(std::unique_ptr<TModularIO> port, std::int32_t position = -1);
  void RemoveHostPort(TModularIO* port) { port->Module->DeleteIO(port); }
  void ClearModules();
  void ClearHostOutputs();
  void ClearHostInputs();
  void ClearConnections();

  /// Returns whether the port belongs to the graph. The pointer is compared, but never dereferenced.
  bool HasPort(const TModularIO* port) const;
  /// Returns the index in Modules, or -1 if the module is not there. The pointer is compared, but never dereferenced.
  std::ptrdiff_t IndexOfModule(const TModularModule* module) const;
  TModularModule* FindModuleByID(std::uint64_t id) const;
  TModularIO* FindPortByID(std::uint64_t id) const { return FindPortsByID(id, 0).first; }
  /// Each result is nullptr if no port has that ID. An ID of 0 is not searched for.
  std::pair<TModularIO*, TModularIO*> FindPortsByID(std::uint64_t a, std::uint64_t b) const;
  std::pair<TModularIO*, TModularIO*> FindPortsByIDAndType(std::uint64_t a, std::uint64_t b, PortType type) const;

  /// Returns all connections in a form that can be saved. Disabled ports have none.
  std::vector<TModularConnectionInfo> GetConnections() const;
  /// Skips connections whose ports are missing or cannot be connected. No block may run during the call.
  void RestoreConnections(const std::vector<TModularConnectionInfo>& infos);

  /// Processes one block of at most LongestBlock() frames on the audio thread. The caller fills the outputs of the
  /// "From" node before the call, and reads the inputs of the "To" node after it, both under Lock(). If a module throws
  /// an exception, Process waits for all workers and then throws it again.
  void Process(std::uint32_t frames);
  /// Updates the CPU figures. Called on the audio thread after each block. `seconds` is the processing time that the
  /// owner measured around Process, per half second of audio.
  void ComputeCPUFigures(double seconds);
  /// Drops all audio that is still in the delay lines. Connections start without a fade, as in a new graph.
  void Reset();
  /// Passes a tick of the host's sequencer to all modules that want ticks.
  void Tick();
  /// Updates order and latencies if the structure has changed, and returns whether it had. Each block begins with this.
  bool UpdateLatencies();

  /// The latency between the host's inputs and outputs in frames, as last computed.
  std::int32_t OutputLatency() const { return ToNode->TotalLatency; }

 private:
  friend class TModularIO;
  friend class TModularModule;

  /// The modules that a search found, including the one where it started. Valid until the next search.
  struct Reachable {
    std::uint32_t Mark;
    bool Has(const TModularModule* module) const { return module->searchMark_ == Mark; }
  };
  /// A module in the processing order.
  struct Step {
    TModularModule* Module = nullptr;
    // Most modules have one port on each side. These pointers save a loop and the detour through Module.
    TModularInput* OnlyInput = nullptr;
    TModularOutput* OnlyOutput = nullptr;
    bool Threaded = false;
    bool NeedsEndBlock = false;  // has events to clear, or a module that wants EndBlock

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
    std::int32_t First = 0;  // index of the first module in order_
    std::int32_t ModuleCount = 0;
    std::int32_t ThreadedCount = 0;
    bool WorthWorkers = false;
    TModularOutput* FreedOutputs = nullptr;  // linked list of outputs whose buffers are free after this layer
  };
  /// A connection that was removed while it was audible. It fades out during the next block.
  struct FadingConnection {
    std::uint64_t InputID, OutputID;
    std::int32_t Delay;
    float Gain;
    std::array<float, 2> LastFrame;  // the last frame that was read from the output
    // nullptr if the output was deleted, or no longer runs before the input. LastFrame then fades out instead.
    const TModularOutput* Source = nullptr;
  };
  /// Working data for one module while the order is computed.
  struct OrderNode {
    std::int32_t TargetEnd = 0;  // end of the node's range in orderTargets_, where the next range begins
    std::int32_t Waiting = 0;    // connections from modules that have no place in the order yet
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
  /// Sets a string of a module or port under the lock, because other threads read it.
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
  std::vector<std::unique_ptr<TModularModule>> modules_;
  std::vector<std::unique_ptr<TModularConnection>> connections_;
  std::vector<TModularMapListener*> listeners_;
  AudioMutex listenerLock_;  // protects listeners_ when the audio thread notifies them without the graph lock
  std::uint32_t searchMark_ = 0;

  Relaxed<std::uint32_t> blockSize_ = 0;
  Relaxed<std::uint32_t> longestBlock_ = 0;
  Relaxed<std::int32_t> sampleRate_ = 0;
  Relaxed<float> meterDecay_ = 0;
  Relaxed<bool> threadingEnabled_ = true;
  Relaxed<bool> measuring_ = false;

  std::atomic<bool> orderDirty_ = true;
  bool deferUpdates_ = false;           // EditTogether updates order and latencies after the last edit
  Relaxed<bool> hasLatencies_ = false;  // some module has had a latency; before that, no connection is delayed
  bool orderChanged_ = false;           // the owner has not been notified yet
  bool latencyChanged_ = false;         // the listeners have not been notified yet
  bool needsLongerHistories_ = false;   // a connection needs a longer history than its output keeps
  std::vector<FadingConnection> fadingConnections_;  // removed since the last block
  std::vector<Step> order_;                          // sorted by layer, then as in modules_
  std::vector<MapLayer> layers_;
  std::vector<OrderNode> orderNodes_;
  std::vector<std::int32_t> orderTargets_;
  std::vector<std::int32_t> orderQueue_;

  TPerformanceMonitor monitor_{0};  // one item for each module
  TPerformanceItem processItem_{u"TModularMap - Process", 0};
  TPerformanceItem modulesItem_{u"TModularMap - Modules", 0};

  IThreadBank* workerBank_ = nullptr;
  ThreadBlock* workerJob_ = nullptr;
  bool running_ = false;  // a block was processed since the graph was created or reset
  std::uint32_t blockFrames_ = 0;
  float blockDecay_ = 0;  // the amount by which meters fall in this block
  std::uint32_t timingCounter_ = 0;
  bool busy_ = true;     // the last block used workers, or took long enough to consider them
  bool timing_ = false;  // modules are timed in this block
  // The layer that the workers are processing.
  const Step* workList_ = nullptr;
  std::atomic<std::int32_t> workRemaining_ = 0;
  std::atomic_flag workerFailed_;
  std::exception_ptr workerFailure_;  // the first exception in the layer
};

}  // namespace meshlo
