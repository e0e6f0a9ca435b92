#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "plugin/StateRecord.h"

namespace meshlo {

/// The controls that old states stored for the instance itself. They now belong to the controller plug-in of the host's
/// maker, which restores them from a state of its own.
class TControllerRecords {
 public:
  struct Slot {
    std::uint64_t PortID = 0;
    std::array<std::int32_t, 2> Values{};
    bool Exposed = false;
  };
  struct Record {
    std::string Name;
    std::uint64_t Key = 0;
    std::int32_t Kind = 0;
    std::array<Slot, 2> Slots;
    std::array<std::int32_t, 4> Extra{};

    /// Returns whether the control has two dimensions, and therefore uses both slots.
    bool HasSecondSlot() const { return Kind == 1; }
  };

  void ReadController(const TChunkStreamRef& ref, const TChunkInfo& chunk);
  void ReadExtra(const TChunkStreamRef& ref, const TChunkInfo& chunk);
  const std::vector<Record>& Records() const { return records_; }
  /// Writes the records as a state of the controller plug-in.
  void WritePluginState(TStream& stream) const;

 private:
  Record& Find(std::uint64_t key);

  std::vector<Record> records_;
};

}  // namespace meshlo
