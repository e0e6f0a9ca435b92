#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "graph/ModularIO.h"
#include "graph/PotentialIO.h"
#include "runtime/Relaxed.h"
#include "runtime/Text.h"

namespace meshlo {

class TDIBmp;
class TPerformanceItem;

/// A node of the graph. Subclasses override Process.
class TModularModule {
 public:
  struct Stats {
    std::int32_t InLimit = 0;
    std::int32_t OutLimit = 0;
    std::int32_t InCount = 0;
    std::int32_t OutCount = 0;
  };

  // Fields that every block needs come first, so that they are close together in memory.
  TModularMap* const Map;
  // New ports are inserted in the order audio, event, parameter. Removing a port moves the last one into the gap;
  // ArrangeIOs restores the order that a project has saved.
  std::vector<TModularInput*> ActiveInputs;  // only enabled ports
  std::vector<TModularOutput*> ActiveOutputs;
  // Read from projects. The editor only changes the gains of connections.
  Relaxed<float> OutputGain = 1;
  Relaxed<float> PeakLeft = 0;  // in the last block
  Relaxed<float> PeakRight = 0;
  // Each port keeps its own buffer, because other code accesses the buffers between blocks.
  bool FixedBuffers = false;
  // Process overwrites the input buffers, so they must not be shared with other modules.
  bool ChangesInputs = false;

  std::vector<std::unique_ptr<TModularInput>> AllInputs;
  std::vector<std::unique_ptr<TModularOutput>> AllOutputs;
  const std::uint64_t ID;
  String Name;
  String Caption;
  String InfoText;

  // Filled by RefreshPotentialIOs. An entry may outlive its port.
  std::vector<TModularPotentialIO> PotentialInputs;
  std::vector<TModularPotentialIO> PotentialOutputs;

  Relaxed<std::int32_t> OwnLatency = 0;    // frames
  Relaxed<std::int32_t> TotalLatency = 0;  // from the host's input to this module's output
  Relaxed<std::int32_t> Layer = 0;
  bool ThreadingAllowed = true;
  Relaxed<bool> WantsTicks = false;
  bool WantsBlockEnds = false;  // call EndBlock after each block
  Relaxed<bool> SkipProcessing = false;

  Relaxed<std::int32_t> VoiceCount = 0;
  Relaxed<std::int32_t> OutputVoiceCount = 0;
  Relaxed<double> CPUSeconds = 0;
  Relaxed<float> CPUPercent = 0;

  /// With an ID of 0, the module gets the graph's next free ID. Pass the new module to TModularMap::AddModule.
  TModularModule(TModularMap* map, StringView name, std::uint64_t id = 0);
  virtual ~TModularModule();
  TModularModule(const TModularModule&) = delete;
  TModularModule& operator=(const TModularModule&) = delete;

  /// The position counts only ports of the same type. With a negative position, the port becomes the last of its type.
  void AddIO(std::unique_ptr<TModularIO> port, std::int32_t position = -1);
  virtual void DeleteIO(TModularIO* port);
  /// Returns nullptr if that side has no port with the ID. An ID of 0 never matches.
  TModularIO* FindIO(bool isInput, std::uint64_t id) const;
  /// Deletes all ports.
  virtual void ClearIOs();
  /// Updates the lists of active ports after the port's Enabled has changed.
  void UpdateIOActive(TModularIO* port);

  virtual void SetName(StringView name);
  /// An empty caption is replaced by the name.
  virtual void SetCaption(StringView caption);

  /// Fills the empty lists of potential ports, for RefreshPotentialIOs.
  virtual void ListPotentialIOs();
  /// The part of EnablePotentialIO that depends on the kind of module. Returns the port if it still exists, but nullptr
  /// if nothing changed or the owner of the graph manages the port.
  virtual TModularIO* ShowOrHideIO(TModularPotentialIO& potential, bool isInput, bool enable);
  void EnablePotentialIO(TModularPotentialIO& potential, bool isInput, bool enable);
  /// Hides a port, as if the user had switched it off in the list of potential ports.
  void HideIO(TModularIO* port);
  void RefreshPotentialIOs();
  virtual void RemovableIOHidden(TModularIO*) {}
  /// Adds a group of inputs if the argument is true, otherwise a group of outputs.
  virtual void AddPortGroup(bool) {}

  bool Threaded() const { return threaded_; }
  void SetThreaded(bool threaded);
  virtual void SetBlockSize(std::uint32_t frames);

  /// Notifies the listeners if the latency changes. Call TModularMap::ApplyChanges afterwards, so that the next block
  /// uses the new latency.
  void SetOwnLatency(std::int32_t frames);

  bool HasConnections() const;
  /// Sorts the enabled ports as in the list. Ports that are not in the list come last.
  void ArrangeIOs(const TIOIDList& list);
  void DisconnectAll();
  bool HasIOOfType(PortType type, bool inputs, bool outputs, bool requireBoth) const;
  std::vector<TModularIO*> ListIOs(bool isInput, PortType type) const;

  /// Called for each tick of the host's sequencer if WantsTicks is set, under the graph lock.
  virtual void Tick() {}
  /// Processes one block. Called on the audio thread or a worker, under the graph lock, so the ports do not change.
  virtual void Process(std::uint32_t) {}
  /// Called after all modules have processed the block: on the audio thread, under the graph lock.
  virtual void EndBlock() {}

  /// Called when a connection of one of the ports is removed, or when an event connection falls silent because it was
  /// muted or the module at its output crashed.
  virtual void ConnectionSilenced(TModularConnection*) {}

  virtual TDIBmp* GetImage() const { return nullptr; }
  virtual String GetInfoText() const { return InfoText; }
  virtual bool IsDebugMode() const { return false; }
  virtual Stats GetStats() const { return {}; }

 private:
  friend class TModularMap;

  Relaxed<bool> threaded_ = true;
  TPerformanceItem* const perfItem_;  // owned by the graph's monitor

  // Working data of the graph, for searches on the main thread and for the processing order.
  std::uint32_t searchMark_ = 0;
  std::int32_t orderIndex_ = -1;
  // Smoothed processing time per block. The initial value makes a new module worth a worker.
  double blockSeconds_ = 250e-6;
};

}  // namespace meshlo
