#pragma once

#include "vantic/HostText.h"

namespace meshlo {

/// The host in which the owner of the graph runs. It receives the requests of hosted native plug-ins unchanged, as if
/// the owner had made them. May be called on any thread.
struct TRealHost {
  TVanticPlugHost& Host;
  std::int64_t Tag;

  std::int64_t Request(std::int64_t request, std::int64_t index = 0, std::int64_t value = 0) const {
    return Host.HandleMessage(Tag, request, index, value);
  }
  /// Returns the song position in the host's own unit.
  double SongTime() const {
    constexpr std::int64_t songTime = 4;
    THostTime time{};
    Request(HostRequest::HostTime, songTime, AddressOf(&time));
    return time.Time;
  }
  /// `flags` are KeyFlag values. Returns whether the host used the key.
  bool PreviewKey(int key, int flags, std::int64_t extra) const {
    return Request(HostRequest::ForwardKey, std::int64_t(key) * 65536 + (flags & 0xFFFF), extra) != 0;
  }
};

}  // namespace meshlo
