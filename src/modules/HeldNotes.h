#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace meshlo {

class TModularConnection;

/// The notes that arrived through a module's event connections and have not ended yet. Used under the graph lock. Only
/// the constructor allocates. As an argument, a connection of nullptr stands for all connections.
class THeldNotes {
 public:
  struct Note {
    const TModularConnection* Connection;  // the source of the note
    std::int32_t VoiceIndex;
    std::int64_t Tag;  // -1: the note is identified by its key and channel
    float Key;
    std::uint8_t Channel;
    std::uint8_t MidiPort;
  };

  THeldNotes();

  void Clear() { notes_.clear(); }
  std::span<const Note> Notes() const { return notes_; }
  void Start(const Note& note);
  /// Removes the matching note. One from the same connection is preferred, because several connections may hold the
  /// key.
  void End(std::int64_t tag, float key, std::uint8_t channel, const TModularConnection* connection);
  void EndAll(const TModularConnection* connection);
  /// Returns whether another connection holds the same key and channel.
  bool IsHeldByOther(const TModularConnection* connection, const Note& note) const;

 private:
  std::vector<Note> notes_;
};

}  // namespace meshlo
