#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

namespace meshlo {

class TObject;

/// What the editor attaches to a module or a port, by key. Any thread.
class TLinkedObjectList {
 public:
  /// Replaces what the key had.
  void Link(TObject* object, std::uint64_t key, std::int64_t data = 0);
  TObject* GetLinked(std::uint64_t key) const;
  void Unlink(std::uint64_t key);

 private:
  struct Entry {
    std::uint64_t Key;
    TObject* Object;  // borrowed
    std::int64_t Data;
  };
  mutable std::mutex lock_;
  std::vector<Entry> entries_;
};

}  // namespace meshlo
