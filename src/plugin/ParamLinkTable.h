#pragma once

#include <cstdint>
#include <vector>

#include "graph/ModularIO.h"
#include "platform/AudioMutex.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

/// A host parameter that moves a parameter of a hosted module.
struct TParamLink {
  TModularIO* Port = nullptr;  // nullptr: not linked
  TModularModule* Module = nullptr;
  std::uint32_t Param = 0;            // the module's own index
  TModularIOParamProperties Range{};  // as last read from the plug-in

  bool IsFloat() const { return Range.InfoWord & ParamInfoFlag::Float; }
  /// Between the host's value, which is an integer of the range or the bits of a float, and 0 to 1.
  float ToNormalized(std::int32_t value) const;
  std::int32_t FromNormalized(double value) const;
};

/// The links of the host's parameters. Any thread; the lock inside is a leaf, so that a plug-in may report a change in
/// the middle of a block while the main thread edits.
class TParamLinkTable {
 public:
  static constexpr std::int32_t Size = 4096;

  TParamLinkTable() : links_(Size) {}

  /// Not linked for an index outside the table.
  TParamLink Get(std::int64_t index) const;
  /// Takes the lowest free index; -1 when all are taken.
  std::int32_t Add(const TParamLink& link);
  void Set(std::int32_t index, const TParamLink& link);
  /// Takes the range of the link, unless another one has its place by now.
  void UpdateRange(std::int64_t index, const TParamLink& link);
  void Clear(std::int32_t index) { Set(index, {}); }
  void ClearAll();

  std::int32_t Find(const TModularModule* module, std::uint32_t param) const;
  std::int32_t IndexOf(const TModularIO* port) const;
  /// -1 when nothing is linked.
  std::int32_t HighestUsed() const;

 private:
  template <class Test>
  std::int32_t FindIf(Test test) const;

  mutable AudioMutex lock_;
  std::vector<TParamLink> links_;
  std::int32_t highestUsed_ = -1;
};

}  // namespace meshlo
