#pragma once

#include <cstdint>
#include <string>

using Display = struct _XDisplay;

namespace meshlo::cocoa {

/// Drops files on a foreign window inside one of ours. The source of the drag cannot do so, because it finds only our
/// window.
class X11Drop {
 public:
  /// Starts a drop at a point of the screen. `uris` has one URI per line, and each line ends in CR LF.
  X11Drop(std::uintptr_t target, int x, int y, std::string uris);
  ~X11Drop();
  X11Drop(const X11Drop&) = delete;
  X11Drop& operator=(const X11Drop&) = delete;

  /// Answers the requests that the target has sent. Returns false once the target has received or refused the files.
  bool Step();

 private:
  unsigned long AtomOf(const char* name) const;
  void Send(const char* message, long a = 0, long b = 0, long c = 0, long d = 0) const;

  Display* const display_;  // a separate connection, so that no other code reads the target's messages
  const std::uintptr_t target_;
  const std::string uris_;
  const std::uintptr_t source_;
  bool accepted_ = false;
};

}  // namespace meshlo::cocoa
