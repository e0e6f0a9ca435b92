#pragma once

#include <cstdint>
#include <string>

using Display = struct _XDisplay;

namespace meshlo::cocoa {

/// Drops files on a window that is no window of Qt's, as their own program would if it could see into ours.
class X11Drop {
 public:
  /// At a point of the screen. `uris`: one in each line, which end in CR LF.
  X11Drop(std::uintptr_t target, int x, int y, std::string uris);
  ~X11Drop();
  X11Drop(const X11Drop&) = delete;
  X11Drop& operator=(const X11Drop&) = delete;

  /// Answers what the window has asked meanwhile. False once it has the files, or refused them.
  bool Step();

 private:
  unsigned long Name(const char* name) const;
  void Send(const char* message, long a = 0, long b = 0, long c = 0, long d = 0) const;

  Display* const display_;  // of its own, so that nobody else reads what is sent here
  const std::uintptr_t target_;
  const std::string uris_;
  const std::uintptr_t source_;
  bool accepted_ = false;
};

}  // namespace meshlo::cocoa
