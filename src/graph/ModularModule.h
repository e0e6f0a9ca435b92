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

/// A node of the graph. A subclass supplies Process.
class TModularModule {
 public:
  struct Stats {
    std::int32_t InLimit = 0;
    std::int32_t OutLimit = 0;
    std::int32_t InCount = 0;
    std::int32_t OutCount = 0;
  };

  // What each block needs comes first, together.
  TModularMap* const Map;
  // New ports come in the order audio, event, parameter. Removal moves the last port into the gap, and ArrangeIOs
  // brings back the order of a project.
  std::vector<TModularInput*> ActiveInputs;  // the enabled ones
  std::vector<TModularOutput*> ActiveOutputs;
  Relaxed<float> OutputGain = 1;
  Relaxed<float> PeakLeft = 0;  // of the last block
  Relaxed<float> PeakRight = 0;
  bool FixedBuffers = false;   // each port keeps its own memory, for those who know its address between blocks
  bool ChangesInputs = false;  // writes to their buffers, which others must not hear

  std::vector<std::unique_ptr<TModularInput>> AllInputs;
  std::vector<std::unique_ptr<TModularOutput>> AllOutputs;
  const std::uint64_t ID;
  String Name;
  String Caption;
  String InfoText;

  // As RefreshPotentialIOs found them. An entry may outlive its port.
  std::vector<TModularPotentialIO> PotentialInputs;
  std::vector<TModularPotentialIO> PotentialOutputs;

  Relaxed<std::int32_t> OwnLatency = 0;    // frames
  Relaxed<std::int32_t> TotalLatency = 0;  // from the host's input to this module's output
  Relaxed<std::int32_t> Layer = 0;
  bool ThreadingAllowed = true;
  Relaxed<bool> WantsTicks = false;
  bool WantsBlockEnds = false;  // EndBlock is called
  Relaxed<bool> SkipProcessing = false;

  Relaxed<std::int32_t> VoiceCount = 0;
  Relaxed<std::int32_t> OutputVoiceCount = 0;
  Relaxed<double> CPUSeconds = 0;
  Relaxed<float> CPUPercent = 0;

  /// An ID of 0 takes the graph's next one. Give the module to TModularMap::AddModule.
  TModularModule(TModularMap* map, StringView name, std::uint64_t id = 0);
  virtual ~TModularModule();
  TModularModule(const TModularModule&) = delete;
  TModularModule& operator=(const TModularModule&) = delete;

  /// Position counts within the ports of the same type; a negative one means the end.
  void AddIO(std::unique_ptr<TModularIO> port, std::int32_t position = -1);
  virtual void DeleteIO(TModularIO* port);
  /// nullptr when there is none with that identifier on that side, as for 0.
  TModularIO* FindIO(bool isInput, std::uint64_t id) const;
  /// Frees all ports.
  virtual void ClearIOs();
  /// Lists the port anew after its Enabled changed.
  void UpdateIOActive(TModularIO* port);

  virtual void SetName(StringView name);
  /// An empty text shows the name.
  virtual void SetCaption(StringView caption);

  virtual void RebuildPotentialIOs();
  /// Shows or hides a port. Returns the port, or nullptr when nothing was done.
  virtual TModularIO* ActivatePotentialIO(TModularPotentialIO& potential, bool isInput, bool enable);
  void EnablePotentialIO(TModularPotentialIO& potential, bool isInput, bool enable);
  /// Hides a port as the list of potential ones would.
  void ReactivateIO(TModularIO* port);
  void RefreshPotentialIOs();
  /// A removable port was switched off.
  virtual void PotentialIOReady(TModularIO*) {}
  /// One more group of ports on that side.
  virtual void AddPortGroup(bool) {}

  bool Threaded() const { return threaded_; }
  void SetThreaded(bool threaded);
  virtual void SetBlockSize(std::uint32_t frames);

  /// Tells the listeners when it changes. Follow with TModularMap::ModuleChanged, so that the next block counts it.
  void SetOwnLatency(std::int32_t frames);

  bool HasConnections() const;
  /// The enabled ports stand as they do in the list, those that it lacks behind them.
  void ArrangeIOs(const TIOIDList& list);
  void DisconnectAll();
  bool HasIOOfType(PortType type, bool inputs, bool outputs, bool requireBoth) const;
  std::vector<TModularIO*> ListIOs(bool isInput, PortType type) const;

  /// The host's sequencer tick, for modules that want it. Holds the graph lock.
  virtual void Tick() {}
  /// One block, in which the ports stay. Audio thread or a worker, under the graph lock.
  virtual void Process(std::uint32_t) {}
  /// All modules have run. Audio thread, under the graph lock.
  virtual void EndBlock() {}

  /// A connection of one of the ports is being removed, or one that carries events was muted.
  virtual void IOChanged(TModularConnection*) {}

  virtual TDIBmp* GetImage() const { return nullptr; }
  virtual String GetInfoText() const { return InfoText; }
  virtual bool IsDebugMode() const { return false; }
  virtual Stats GetStats() const { return {}; }

 private:
  friend class TModularMap;

  Relaxed<bool> threaded_ = true;
  TPerformanceItem* const perfItem_;  // owned by the graph's monitor

  // The graph's own notes: of a search on the main thread, and of the processing order.
  std::uint32_t searchMark_ = 0;
  std::int32_t orderIndex_ = -1;
  double blockSeconds_ = 250e-6;  // smoothed time of one block; until it has run, a module is worth a worker
};

}  // namespace meshlo
