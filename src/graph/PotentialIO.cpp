/*
 * Searches the saved ports of one direction in order, so the first of several entries with the
 * same type and index wins.
 */
#include "graph/PotentialIO.h"

#include <algorithm>

namespace meshlo {

TModularIODescription TIOIDList::Find(bool isInput, std::uint32_t index, PortType type) const {
  const auto& side = Side(isInput);
  const auto found =
      std::ranges::find_if(side, [&](auto& entry) { return entry.Type == type && entry.Index == index; });
  return found == side.end() ? TModularIODescription{.Type = type, .Index = index} : *found;
}

}  // namespace meshlo
