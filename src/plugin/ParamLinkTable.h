#pragma once

#include <cstdint>
#include <vector>

#include "graph/ModularIO.h"
#include "platform/AudioMutex.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

/// Links a host parameter to the parameter of a hosted module that it controls.
struct TParamLink {
  TModularIO* Port = nullptr;  // nullptr: not linked
  TModularModule* Module = nullptr;
  std::uint32_t Param = 0;            // the module's own index
  TModularIOParamProperties Range{};  // as last read from the plug-in

  bool IsFloat() const { return Range.Flags & ParamInfoFlag::Float; }
  // These convert between the host's value and a value from 0 to 1. The host's value is an integer in the range, or
  // the bits of a float.
  float ToNormalized(std::int32_t value) const;
  std::int32_t FromNormalized(double value) const;
};

/// The links of all host parameters. May be used on any thread. The lock inside is a leaf, so a plug-in can report a
/// change during a block while the main thread edits the graph.
class TParamLinkTable {
 public:
  static constexpr std::int32_t Size = 4096;

  TParamLinkTable() : links_(Size) {}

  /// Returns an empty link if the index is outside the table.
  TParamLink Get(std::int64_t index) const;
  /// Stores the link at the lowest free index, and returns the index, or -1 if the table is full.
  std::int32_t Add(const TParamLink& link);
  void Set(std::int32_t index, const TParamLink& link);
  /// Updates the range of an entry, unless the entry now belongs to another link.
  void UpdateRange(std::int64_t index, const TParamLink& link);
  void Clear(std::int32_t index) { Set(index, {}); }
  void ClearAll();

  std::int32_t Find(const TModularModule* module, std::uint32_t param) const;
  std::int32_t IndexOf(const TModularIO* port) const;
  /// Returns -1 if nothing is linked.
  std::int32_t HighestUsed() const;

 private:
  template <class Test>
  std::int32_t FindIf(Test test) const;

  mutable AudioMutex lock_;
  std::vector<TParamLink> links_;
  std::int32_t highestUsed_ = -1;
};

}  // namespace meshlo
