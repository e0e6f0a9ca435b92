#pragma once

#include <cstdint>
#include <vector>

#include "graph/ModularIO.h"

namespace meshlo {

/// The saved properties of a port. New ports are created from them.
struct TModularIODescription {
  PortType Type = PortType::Audio;
  std::uint32_t Index = 0;
  std::uint64_t ID = 0;  // 0: the port gets a new ID
  bool Enabled = true;
  bool Removable = false;
  bool FixedProperties = false;  // parameter ports only
};

/// A port that a module can show. The user can switch it on and off in the editor.
struct TModularPotentialIO {
  String Name;
  PortType IOType = PortType::Audio;
  std::uint64_t IndexOrID = 0;
  std::uint64_t PortID = 0;  // ID of the existing port, for TModularModule::FindIO; 0 if there is none
  bool Enabled = false;
  bool IsMain = false;
  std::int32_t LastTweaked = -1;  // 0 for the parameter that was changed last, otherwise -1
};

/// The ports that a module had when its state was saved. When the ports are created again they get the same IDs, so
/// that saved connections find them.
class TIOIDList {
 public:
  std::vector<TModularIODescription> Inputs;
  std::vector<TModularIODescription> Outputs;

  std::vector<TModularIODescription>& Side(bool isInput) { return isInput ? Inputs : Outputs; }
  const std::vector<TModularIODescription>& Side(bool isInput) const { return isInput ? Inputs : Outputs; }
  /// Returns the entry with that type and index. If there is none, returns an enabled entry with the ID 0.
  TModularIODescription Find(bool isInput, std::uint32_t index, PortType type) const;
};

}  // namespace meshlo
