#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "plugin/StateRecord.h"

namespace meshlo {

/// The controls of an instance as old states keep them, when they belonged to the instance itself. Today they belong to
/// the maker's controller plug-in, which reads them from its own state.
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

    /// A control of two dimensions uses both slots.
    bool HasSecondSlot() const { return Kind == 1; }
  };

  void ReadController(const TChunkStreamRef& ref, const TChunkInfo& chunk);
  void ReadExtra(const TChunkStreamRef& ref, const TChunkInfo& chunk);
  const std::vector<Record>& Records() const { return records_; }
  /// The state from which the controller plug-in takes them over.
  void WritePluginState(TStream& stream) const;

 private:
  Record& Find(std::uint64_t key);

  std::vector<Record> records_;
};

}  // namespace meshlo
