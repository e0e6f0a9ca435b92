#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "editor/ShellEditor.h"
#include "graph/ModularMap.h"
#include "plugin/ControllerRecords.h"

namespace meshlo {

using TEditorRecord = TStateRecord<44>;

/// What a saved state says of links, connections and the editor, applied once all ports exist.
struct TLoadedState {
  std::int32_t Version = 0;
  std::uint64_t NextID = 0;
  std::uint32_t GlobalFlags = 0;
  TEditorRecord Editor;
  bool HasEditor = false;
  std::vector<TTabSize> TabSizes;
  std::vector<std::pair<std::int32_t, std::uint64_t>> Links;  // host parameter, port
  std::int32_t LinkCount = 0;
  std::vector<TModularConnectionInfo> Connections;
  std::vector<std::pair<std::uint64_t, TScenePoint>> Positions;  // by module
  TControllerRecords Controllers;
  std::vector<TModularPlugin*> PendingEditors;  // whose windows were open
};

/// The flag when the condition holds.
constexpr std::uint32_t When(bool condition, std::uint32_t flag) { return condition ? flag : 0; }

/// Codes of other types count as audio.
constexpr PortType ToPortType(std::uint32_t code) {
  return code == 1 ? PortType::Event : code == 2 ? PortType::Param : PortType::Audio;
}

}  // namespace meshlo
