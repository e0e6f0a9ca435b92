#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "runtime/Streams.h"
#include "vst/FourCC.h"
#include "vst/Fuid.h"

namespace meshlo {

/// The container of a VST 3 preset file: a class identifier and named blocks.
class TVSTPresetFile {
 public:
  enum class Block : std::uint32_t {
    ComponentState = FourCCToInt("Comp"),
    ControllerState = FourCCToInt("Cont"),
    MetaInfo = FourCCToInt("Info"),
  };

  TVSTPresetFile() = default;
  explicit TVSTPresetFile(const FUID& classId) : classIds_{classId, classId} {}

  /// Reads a file from the start of the stream. Returns nothing if it is not a preset file or has no known block.
  static std::optional<TVSTPresetFile> Read(TStream& stream);
  /// Writes the whole file from the stream's start. Throws EWriteError.
  void Write(TStream& stream) const;

  /// Returns whether the preset belongs to the class. Both layouts of the identifier's text are accepted.
  bool IsFor(const FUID& classId) const { return classIds_[0] == classId || classIds_[1] == classId; }

  bool Has(Block block) const { return Find(block) != nullptr; }
  /// Returns an empty span if the file has no such block.
  std::span<const std::byte> Data(Block block) const;
  void Add(Block block, std::vector<std::byte> data) { entries_.push_back({block, std::move(data)}); }

 private:
  struct Entry {
    Block Id;
    std::vector<std::byte> Data;
  };
  const Entry* Find(Block block) const;

  FUID classIds_[2];  // the identifier in the file, read in both layouts
  std::vector<Entry> entries_;
};

}  // namespace meshlo
