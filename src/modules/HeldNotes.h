#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace meshlo {

class TModularConnection;

/// The notes that the wires to a module hold: nobody ended them yet. Under the graph lock; only the constructor
/// allocates. Where a connection is asked for, none stands for all.
class THeldNotes {
 public:
  struct Note {
    const TModularConnection* Connection;  // that brought it
    std::int32_t VoiceIndex;
    std::int64_t Tag;  // -1: the key and the channel tell it apart
    float Key;
    std::uint8_t Channel;
    std::uint8_t MidiPort;
  };

  THeldNotes();

  void Clear() { notes_.clear(); }
  std::span<const Note> Notes() const { return notes_; }
  void Start(const Note& note);
  /// The connection's own note, if it has one: several may hold the same key.
  void End(std::int64_t tag, float key, std::uint8_t channel, const TModularConnection* connection);
  void EndAll(const TModularConnection* connection);
  /// Whether another connection holds the same key.
  bool IsHeldByOther(const TModularConnection* connection, const Note& note) const;

 private:
  std::vector<Note> notes_;
};

}  // namespace meshlo
