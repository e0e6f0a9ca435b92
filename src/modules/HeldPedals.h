#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace meshlo {

class TModularConnection;

/// The pedals that the wires to an input for notes hold down. Under the graph lock; only the constructor allocates.
/// Where a connection is asked for, none stands for all.
class THeldPedals {
 public:
  struct Pedal {
    const TModularConnection* Connection;  // that brought it
    std::uint8_t Channel;
    std::uint8_t Controller;
  };

  THeldPedals();

  void Clear() { pedals_.clear(); }
  /// Some plug-ins take a pedal that is pressed a little for one that is down: it is held until it is all the way up.
  void Set(const Pedal& pedal, std::uint8_t value);
  /// Takes the connection's pedals out, up to one that no other connection holds: that one has to go up now.
  std::optional<Pedal> RemoveNext(const TModularConnection* connection);

 private:
  std::vector<Pedal> pedals_;
};

}  // namespace meshlo
