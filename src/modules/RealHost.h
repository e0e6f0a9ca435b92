#pragma once

#include "vantic/HostText.h"

namespace meshlo {

/// The host that the owner of the graph runs in. What hosted native plug-ins ask of it goes on as it comes, in the
/// owner's name. Any thread.
struct TRealHost {
  TVanticPlugHost& Host;
  std::int64_t Tag;

  std::int64_t Request(std::int64_t request, std::int64_t index = 0, std::int64_t value = 0) const {
    return Host.HandleMessage(Tag, request, index, value);
  }
  /// In the host's own unit.
  double SongTime() const {
    constexpr std::int64_t songTime = 4;
    THostTime time{};
    Request(HostRequest::HostTime, songTime, AddressOf(&time));
    return time.Time;
  }
  /// flags: KeyFlag. True when the host used the key.
  bool PreviewKey(int key, int flags, std::int64_t extra) const {
    return Request(HostRequest::ForwardKey, std::int64_t(key) * 65536 + (flags & 0xFFFF), extra) != 0;
  }
};

}  // namespace meshlo
