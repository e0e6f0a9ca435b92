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

/// The host's inputs, outputs and MIDI ports as ports of the graph's two host nodes, which offer them to the user.
/// `isInput`: the "To" node, whose inputs are the host's outputs. Main thread, unless stated.
class THostPorts {
 public:
  /// Shows the host's main input and output.
  THostPorts(TNativeVanticPlug& plug, TModularMap& map);
  THostPorts(const THostPorts&) = delete;
  THostPorts& operator=(const THostPorts&) = delete;

  void Clear();
  std::vector<TSavedHostPort> Save() const;
  void Restore(const TSavedHostPort& saved);
  /// After ports were restored: the host may lack some of them, which stay without sound, and has to know of the rest.
  void Register();
  /// The host has other inputs or outputs now.
  void Update(bool deleteInvalid);

  /// Those of the host's main input or output; nullptr when the user has hidden them, or all have connections.
  TModularIO* FindMainPort(bool isInput, bool unconnected) const;
  /// Shows a MIDI port.
  TModularIO* EnableEventPort(bool isInput, std::int32_t hostIndex);
  /// Tells the host whether notes have a way into the graph.
  void ReportNoteInput();

  // Audio thread. The graph lock is held. The buffers are those of the render call.
  void ReadInputs(const float* source, std::int32_t start, std::int32_t frames);
  void MixOutputs(float* destination, std::int32_t start, std::int32_t frames);

 private:
  struct AudioPort {
    TModularIO* IO;   // borrowed
    THostPort* Host;  // the same port
  };

  /// sorted: by the host's numbers, otherwise at the end.
  void AddAudioPort(std::unique_ptr<TModularIO> port, bool sorted);
  void RemoveAudioPort(TModularIO* port);
  TModularIO* FindAudioPort(bool isInput, std::int32_t hostIndex) const;
  TModularIO* FindEventPort(bool isInput, std::int32_t hostIndex) const;
  /// Nothing when the host has no such input or output.
  std::optional<String> HostName(bool isInput, std::int32_t hostIndex);
  void MarkValid();
  void SyncRegistrations();
  THostModule& Node(bool isInput) const { return isInput ? *map_.ToNode : *map_.FromNode; }
  void ListPotentials(bool isInput, std::vector<TModularPotentialIO>& potentials);
  void ActivatePotential(bool isInput, TModularPotentialIO& potential, bool enable);

  TNativeVanticPlug& plug_;
  TModularMap& map_;
  bool noteInput_ = false;                            // as the host knows
  mutable AudioMutex lock_;                           // a leaf, under which only the host's buffer calls are made
  std::array<std::vector<AudioPort>, 2> audioPorts_;  // outputs of the "From" node, inputs of the "To" node
};

}  // namespace meshlo
