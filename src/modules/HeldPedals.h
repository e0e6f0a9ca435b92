#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace meshlo {

class TModularConnection;

/// The pedals that are held down through the connections of an event input. Used under the graph lock. Only the
/// constructor allocates. As an argument, a connection of nullptr stands for all connections.
class THeldPedals {
 public:
  struct Pedal {
    const TModularConnection* Connection;  // the source of the message
    std::uint8_t Channel;
    std::uint8_t Controller;
  };

  THeldPedals();

  void Clear() { pedals_.clear(); }
  /// Stores or removes the pedal. A pedal counts as held until its value is 0, because some plug-ins treat even small
  /// values as down.
  void Set(const Pedal& pedal, std::uint8_t value);
  /// Removes pedals of the connection until it finds one that no other connection holds, and returns that pedal. The
  /// caller must release it in the plug-in. Returns nothing when no pedals are left.
  std::optional<Pedal> RemoveNext(const TModularConnection* connection);

 private:
  std::vector<Pedal> pedals_;
};

}  // namespace meshlo
