#pragma once

#include <array>
#include <optional>
#include <vector>

#include "graph/ModularMap.h"
#include "platform/AudioMutex.h"
#include "plugin/HostPort.h"

namespace meshlo {

class TNativeVanticPlug;
struct TSavedHostPort;

/// Represents the host's inputs, outputs and MIDI ports as ports of the graph's two host nodes, and offers them to the
/// user. `isInput` stands for the "To" node, whose inputs are the host's outputs. Main thread, unless stated otherwise.
class THostPorts {
 public:
  /// Adds ports for the host's main input and output.
  THostPorts(TNativeVanticPlug& plug, TModularMap& map);
  THostPorts(const THostPorts&) = delete;
  THostPorts& operator=(const THostPorts&) = delete;

  void Clear();
  std::vector<TSavedHostPort> Save() const;
  void Restore(const TSavedHostPort& saved);
  /// Call this after restoring ports. It registers them with the host. Ports that the host lacks stay silent.
  void Register();
  /// Call this after the host's inputs or outputs have changed. deleteLost: deletes the ports that the host no longer
  /// has. Ports of a loaded graph that the host has never had stay: in the host, the user may add them one by one.
  void Update(bool deleteLost);

  /// Returns a port of the host's main input or output, or nullptr if there is none. The user can hide such ports. With
  /// `unconnected`, ports that have connections are skipped.
  TModularIO* FindMainPort(bool isInput, bool unconnected) const;
  /// Shows and enables a MIDI port of the host, and returns it.
  TModularIO* EnableEventPort(bool isInput, std::int32_t hostIndex);
  /// Reports to the host whether the graph has an enabled port for notes from the host.
  void ReportNoteInput();

  // Audio thread. The caller holds the graph lock. The buffers are those of the render call.
  void ReadInputs(const float* source, std::int32_t start, std::int32_t frames);
  void MixOutputs(float* destination, std::int32_t start, std::int32_t frames);

 private:
  struct AudioPort {
    TModularIO* IO;   // borrowed
    THostPort* Host;  // the same port
  };

  /// sorted: inserts the port in the order of the host's numbers. Otherwise, the port is added at the end.
  void AddAudioPort(std::unique_ptr<TModularIO> port, bool sorted);
  void RemoveAudioPort(TModularIO* port);
  TModularIO* FindAudioPort(bool isInput, std::int32_t hostIndex) const;
  TModularIO* FindEventPort(bool isInput, std::int32_t hostIndex) const;
  /// Returns nothing if the host has no such input or output.
  std::optional<String> HostName(bool isInput, std::int32_t hostIndex);
  void MarkValid();
  void SyncRegistrations();
  THostModule& Node(bool isInput) const { return isInput ? *map_.ToNode : *map_.FromNode; }
  void ListPotentials(bool isInput, std::vector<TModularPotentialIO>& potentials);
  void ShowOrHidePort(bool isInput, TModularPotentialIO& potential, bool enable);

  TNativeVanticPlug& plug_;
  TModularMap& map_;
  bool noteInput_ = false;                            // as last reported to the host
  mutable AudioMutex lock_;                           // a leaf; the host's buffer functions are called under it
  std::array<std::vector<AudioPort>, 2> audioPorts_;  // outputs of the "From" node, then inputs of the "To" node
};

}  // namespace meshlo
