/*
 * Plays the source's part of the XDND protocol. The constructor claims the selection, announces
 * the drag and sends a single position. After that the target sets the pace, and the caller
 * repeats Step, which drops or leaves on the target's status, hands over the URIs on request and
 * ends with XdndFinished. The object must live until then, because its connection owns the
 * selection and the source window.
 */
#include "bundle/cocoa/X11Drop.h"

#include <X11/Xlib.h>

#include <algorithm>
#include <utility>

#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

// `source_` is created with `display_`, so `display_` must stay declared before it.
X11Drop::X11Drop(std::uintptr_t target, int x, int y, std::string uris)
    : display_(XOpenDisplay(nullptr)),
      target_(target),
      uris_(std::move(uris)),
      source_(display_ ? XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 1, 1, 0, 0, 0) : None) {
  if (!display_) return;
  constexpr long newestVersion = 5;
  const long version = std::min(newestVersion, X11DropVersion(target));  // some targets ignore newer versions
  XSetSelectionOwner(display_, AtomOf("XdndSelection"), source_, CurrentTime);
  // The version belongs in the top byte: 5 becomes 0x05000000.
  Send("XdndEnter", version << 24, static_cast<long>(AtomOf("text/uri-list")));
  // Both coordinates share one value: 300 and 200 become 0x012C00C8.
  Send("XdndPosition", 0, x << 16 | y, CurrentTime, static_cast<long>(AtomOf("XdndActionCopy")));
}

X11Drop::~X11Drop() {
  if (display_) XCloseDisplay(display_);
}

unsigned long X11Drop::AtomOf(const char* name) const { return XInternAtom(display_, name, False); }

void X11Drop::Send(const char* message, long a, long b, long c, long d) const {
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = target_;
  event.xclient.message_type = AtomOf(message);
  event.xclient.format = 32;
  const long data[] = {static_cast<long>(source_), a, b, c, d};
  for (int i = 0; i < 5; ++i) event.xclient.data.l[i] = data[i];
  XSendEvent(display_, target_, False, NoEventMask, &event);
  XFlush(display_);
}

bool X11Drop::Step() {
  while (display_ && XPending(display_) > 0) {
    XEvent event;
    XNextEvent(display_, &event);
    if (event.type == ClientMessage && event.xclient.message_type == AtomOf("XdndFinished")) return false;
    // A target may send its status repeatedly. `accepted_` ensures that only the first acceptance
    // triggers a drop.
    if (event.type == ClientMessage && event.xclient.message_type == AtomOf("XdndStatus") && !accepted_) {
      accepted_ = event.xclient.data.l[1] & 1;
      Send(accepted_ ? "XdndDrop" : "XdndLeave", 0, CurrentTime);
      if (!accepted_) return false;
    }
    if (event.type != SelectionRequest) continue;
    const XSelectionRequestEvent& request = event.xselectionrequest;
    const bool known = request.target == AtomOf("text/uri-list");
    if (known) {
      XChangeProperty(display_, request.requestor, request.property, request.target, 8, PropModeReplace,
                      reinterpret_cast<const unsigned char*>(uris_.data()), static_cast<int>(uris_.size()));
    }
    XEvent answer{};
    answer.xselection.type = SelectionNotify;
    answer.xselection.requestor = request.requestor;
    answer.xselection.selection = request.selection;
    answer.xselection.target = request.target;
    // None tells the target that this format is refused. For a known format the data must already
    // be in the property, because the target reads it after this answer.
    answer.xselection.property = known ? request.property : None;
    answer.xselection.time = request.time;
    XSendEvent(display_, request.requestor, False, NoEventMask, &answer);
    XFlush(display_);
  }
  return display_ != nullptr;
}

}  // namespace meshlo::cocoa
