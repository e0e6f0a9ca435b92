#pragma once

#include <cstdint>
#include <vector>

#include "graph/ModularIO.h"

namespace meshlo {

/// What is saved of a port, and what a port is made from.
struct TModularIODescription {
  PortType Type = PortType::Audio;
  std::uint32_t Index = 0;
  std::uint64_t ID = 0;  // 0: take a new one
  bool Enabled = true;
  bool Removable = false;
  bool FixedProperties = false;  // of a parameter port
};

/// A port that a module could show. The editor offers it to be switched on or off.
struct TModularPotentialIO {
  String Name;
  PortType IOType = PortType::Audio;
  std::uint64_t IndexOrID = 0;
  std::uint64_t PortID = 0;  // of what realises it now, for TModularModule::FindIO
  bool Enabled = false;
  bool IsMain = false;
  std::int32_t LastTweaked = -1;  // 0 for the parameter that was moved last
};

/// The ports that a module had when its state was saved, so that new ones get the same identifiers and saved
/// connections find them.
class TIOIDList {
 public:
  std::vector<TModularIODescription> Inputs;
  std::vector<TModularIODescription> Outputs;

  std::vector<TModularIODescription>& Side(bool isInput) { return isInput ? Inputs : Outputs; }
  const std::vector<TModularIODescription>& Side(bool isInput) const { return isInput ? Inputs : Outputs; }
  /// The entry of that type and index, or one with ID 0 that is enabled.
  TModularIODescription Find(bool isInput, std::uint32_t index, PortType type) const;
};

}  // namespace meshlo
