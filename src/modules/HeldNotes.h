#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace meshlo {

class TModularConnection;

/// What the wires to a module hold down: notes that nobody ended yet and pedals that are not up. Under the graph lock;
/// only the constructor allocates. Where a wire is asked for, none stands for all.
class THeldNotes {
 public:
  struct Note {
    const TModularConnection* Wire;  // that brought it
    std::int32_t VoiceIndex;
    std::int64_t Tag;  // -1: the key and the channel tell it apart
    float Key;
    std::uint8_t Channel;
    std::uint8_t MidiPort;
  };
  struct Pedal {
    const TModularConnection* Wire;
    std::uint8_t Channel;
    std::uint8_t Controller;
  };

  THeldNotes();

  void Clear();
  std::span<const Note> Notes() const { return notes_; }
  void Start(const Note& note);
  /// The wire's own note, if it has one: several may hold the same key.
  void End(std::int64_t tag, float key, std::uint8_t channel, const TModularConnection* wire);
  void EndAllOf(const TModularConnection* wire);
  /// Whether another wire holds the same key.
  bool IsHeldBeside(const TModularConnection* wire, const Note& note) const;

  /// Some plug-ins take a pedal that is pressed a little for one that is down: it is held until it is all the way up.
  void SetPedal(const Pedal& pedal, std::uint8_t value);
  /// Takes the wire's pedals out, up to one that no other wire holds: that one has to go up now.
  std::optional<Pedal> TakePedalOf(const TModularConnection* wire);

 private:
  std::vector<Note> notes_;
  std::vector<Pedal> pedals_;
};

}  // namespace meshlo
