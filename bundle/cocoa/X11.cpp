/*
 * Talks to the X server over two connections, opened on first use: one for questions and requests,
 * one whose queue collects notices of new windows. Functions that take `qtDisplay` act on that
 * connection instead, since a grab delivers its events to the client that made it. Searches go
 * through the window tree, upwards in WithAllAround, downwards in FindKeyListener and
 * FindX11DropTarget. WatchX11Windows has to succeed before NewX11Windows is called.
 */
#include "bundle/cocoa/X11.h"

#include <X11/Xlib.h>

#include <string>

namespace meshlo::cocoa {

namespace {

// Tried once: if the server can't be reached then, this stays null for the rest of the process.
Display* Connection() {
  static Display* display = XOpenDisplay(nullptr);
  return display;
}

Display* WatchingConnection() {
  static Display* display = XOpenDisplay(nullptr);
  return display;
}

// Windows of others can vanish between two requests. With this handler the failed call just
// reports failure, which the callers here take as "nothing found".
int IgnoreError(Display*, XErrorEvent*) { return 0; }

// From the window itself up to the root, whose parent is None. None and PointerRoot, which a focus
// query may also yield, are the two lowest values and give an empty chain; so does a null display,
// as its callers then pass None.
std::vector<std::uintptr_t> WithAllAround(Display* display, Window window) {
  std::vector<std::uintptr_t> chain;
  while (window > PointerRoot) {
    chain.push_back(window);
    Window root = None, parent = None, *children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(display, window, &root, &parent, &children, &count)) break;
    if (children) XFree(children);
    window = parent;
  }
  return chain;
}

/// None when there is none.
Window FindKeyListener(Display* display, Window window) {
  Window root = None, parent = None, *children = nullptr;
  unsigned count = 0;
  if (!XQueryTree(display, window, &root, &parent, &children, &count)) return None;
  Window found = None;
  while (count > 0 && found == None) {  // the topmost first
    const Window child = children[--count];
    XWindowAttributes attributes{};
    // A hidden child is skipped with all that is inside it.
    if (!XGetWindowAttributes(display, child, &attributes) || attributes.map_state != IsViewable) continue;
    // The mask joins what all clients selected, so listeners of other programs count. A child that
    // listens wins over those inside it.
    found = attributes.all_event_masks & KeyPressMask ? child : FindKeyListener(display, child);
  }
  if (children) XFree(children);
  return found;
}

bool TakesDrops(Display* display, Window window) {
  Atom type = None;
  int format = 0;
  unsigned long count = 0, rest = 0;
  unsigned char* data = nullptr;
  // Presence is enough, so one unit is read. If the property or the window is missing, `count`
  // stays 0.
  XGetWindowProperty(display, window, XInternAtom(display, "XdndAware", False), 0, 1, False, AnyPropertyType, &type,
                     &format, &count, &rest, &data);
  if (data) XFree(data);
  return count > 0;
}

}  // namespace

bool CanReachX11() { return Connection() != nullptr; }

void SurviveX11Errors() { XSetErrorHandler(IgnoreError); }

std::vector<std::uintptr_t> X11FocusChain() {
  Display* display = Connection();
  Window window = None;
  int revert = 0;
  if (display) XGetInputFocus(display, &window, &revert);
  return WithAllAround(display, window);
}

bool X11KeyIsDown(int code) {
  Display* display = Connection();
  if (!display) return false;
  char keys[32] = {};
  XQueryKeymap(display, keys);
  // The map has one bit for each of 256 keys. Evdev code 30 is key 38: byte 4, bit 6. Codes over
  // 247 would read past its end.
  const int key = code + FirstEvdevCode;
  return keys[key / 8] >> key % 8 & 1;
}

bool X11ListensToKeys(std::uintptr_t window) {
  Display* display = Connection();
  return display && FindKeyListener(display, window) != None;
}

bool SendX11Key(std::uintptr_t window, bool down, std::uint32_t key, std::uint32_t modifiers) {
  Display* display = Connection();
  const Window listener = display ? FindKeyListener(display, window) : None;
  if (listener == None) return false;
  XEvent event{};
  event.xkey.type = down ? KeyPress : KeyRelease;
  event.xkey.display = display;
  event.xkey.window = listener;
  event.xkey.root = DefaultRootWindow(display);
  event.xkey.state = modifiers;
  event.xkey.keycode = key;
  event.xkey.same_screen = True;
  // Goes to the clients that selected this kind of event on the listener; without propagation no
  // window around it gets the key.
  XSendEvent(display, listener, False, down ? KeyPressMask : KeyReleaseMask, &event);
  XFlush(display);
  return true;
}

std::uintptr_t FindX11DropTarget(std::uintptr_t window, int x, int y) {
  Display* display = Connection();
  Window found = None;
  for (Window inside = display ? window : None; inside != None;) {
    Window next = None;
    int inX = 0, inY = 0;
    // `next` becomes the mapped child at the point, one level deeper each time, or None at the
    // innermost. Later finds replace outer ones; the starting window itself isn't tested.
    XTranslateCoordinates(display, DefaultRootWindow(display), inside, x, y, &inX, &inY, &next);
    if (next != None && TakesDrops(display, next)) found = next;
    inside = next;
  }
  return found;
}

bool X11Composites() {
  Display* display = Connection();
  if (!display) return true;
  // A compositor owns the selection named after its screen, "_NET_WM_CM_S0" for screen 0. The atom
  // stays the same, but the owner is asked for anew, as it can come and go.
  static const Atom compositor =
      XInternAtom(display, ("_NET_WM_CM_S" + std::to_string(DefaultScreen(display))).c_str(), False);
  return XGetSelectionOwner(display, compositor) != None;
}

void SetX11Background(std::uintptr_t window, std::uint32_t rgb) {
  Display* display = Connection();
  if (!display) return;
  XSetWindowBackground(display, window, rgb & 0xFFFFFF);
  // A new background alone changes nothing on the screen; clearing paints it.
  XClearWindow(display, window);
  XFlush(display);
}

void GrabX11Pointer(Display* qtDisplay, std::uintptr_t window) {
  // True leaves events over Qt's own windows with those windows. The grab fails unless `window` is
  // viewable already.
  XGrabPointer(qtDisplay, window, True, ButtonPressMask | ButtonReleaseMask | PointerMotionMask, GrabModeAsync,
               GrabModeAsync, None, None, CurrentTime);
}

void GrabX11Key(Display* qtDisplay, std::uintptr_t window, int code) {
  // AnyModifier, so that the key is also caught with Num Lock or Caps Lock on.
  XGrabKey(qtDisplay, code + FirstEvdevCode, AnyModifier, window, False, GrabModeAsync, GrabModeAsync);
}

void SetX11Owner(Display* qtDisplay, std::uintptr_t window, std::uintptr_t owner) {
  XSetTransientForHint(qtDisplay, window, owner);
}

std::vector<std::uintptr_t> X11OwnerChain(std::uintptr_t window) {
  Display* display = Connection();
  Window owner = None;
  if (display) XGetTransientForHint(display, window, &owner);
  return WithAllAround(display, owner);
}

int WatchX11Windows() {
  Display* const display = WatchingConnection();
  if (!display) return -1;
  // On the root this reports its direct children. The flush matters, since the caller waits on the
  // socket and Xlib would keep the request in its buffer.
  XSelectInput(display, DefaultRootWindow(display), SubstructureNotifyMask);
  XFlush(display);
  return ConnectionNumber(display);
}

std::vector<std::uintptr_t> NewX11Windows() {
  std::vector<std::uintptr_t> windows;
  while (XPending(WatchingConnection()) > 0) {
    XEvent event;
    XNextEvent(WatchingConnection(), &event);
    // A client inside a window manager's frame is no child of the root, so its own mapping isn't
    // reported here, just the frame's.
    if (event.type == MapNotify) windows.push_back(event.xmap.window);
    if (event.type == ReparentNotify) windows.push_back(event.xreparent.window);  // into the window manager's frame
  }
  return windows;
}

}  // namespace meshlo::cocoa
