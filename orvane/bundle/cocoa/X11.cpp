/*
 * Queries and controls X windows, including those of hosted plug-ins and other programs, which Qt
 * gives no access to. The queries share one lazily opened connection and mostly walk the window
 * tree or read properties through the helpers at the top. Functions that take `qtDisplay` act on
 * Qt's connection instead, because grabs must deliver their events there. A third connection only
 * collects news of windows: WatchX11Windows subscribes to the events that NewX11Windows later
 * drains. One-way requests stay in Xlib's buffer until something sends them, so several functions
 * end with a flush.
 */
#include "bundle/cocoa/X11.h"

#include <X11/Xlib.h>
#include <X11/extensions/XI2proto.h>
#include <X11/extensions/sync.h>
#include <X11/keysym.h>

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>

namespace meshlo::cocoa {

namespace {

// The result of the first attempt is kept for good, even a failure, so a server that starts later
// is not found.
Display* Connection() {
  static Display* display = XOpenDisplay(nullptr);
  return display;
}

Display* WatchingConnection() {
  static Display* display = XOpenDisplay(nullptr);
  return display;
}

// Windows of other programs can disappear between two requests. With a handler that returns, the
// failed request merely reports failure to its caller, and Xlib ignores the value returned here.
int IgnoreError(Display*, XErrorEvent*) { return 0; }

struct Relatives {
  Window Parent = None;
  std::vector<Window> Children;  // the topmost first
};

/// Returns nothing if the window does not exist.
Relatives RelativesOf(Display* display, Window window) {
  Relatives found;
  Window root = None, *children = nullptr;
  unsigned count = 0;
  if (!XQueryTree(display, window, &root, &found.Parent, &children, &count)) return {};
  // XQueryTree lists the children from bottom to top, so A, B, C with C in front becomes C, B, A.
  // Without children both iterators are equal and the list stays empty.
  found.Children.assign(std::reverse_iterator(children + count), std::reverse_iterator(children));
  if (children) XFree(children);
  return found;
}

// Starts with `window` itself and ends with the root window, whose parent is None. The comparison
// also stops at PointerRoot (1), which the server can report as the focus although it is no
// window. If a window vanishes during the walk, RelativesOf returns no parent and the chain ends
// early.
std::vector<std::uintptr_t> WithAncestors(Display* display, Window window) {
  std::vector<std::uintptr_t> chain;
  for (; window > PointerRoot; window = RelativesOf(display, window).Parent) chain.push_back(window);
  return chain;
}

/// Returns the topmost window inside `window` that listens to keys, or None.
Window FindKeyListener(Display* display, Window window) {
  // Searches depth first, so a listener deep inside the topmost child wins over a sibling further
  // back. `window` itself is not tested.
  for (const Window child : RelativesOf(display, window).Children) {
    XWindowAttributes attributes{};
    // A window is viewable only if all its ancestors are mapped, too. Nothing inside a skipped
    // child can therefore be on the screen, and its whole subtree is left out.
    if (!XGetWindowAttributes(display, child, &attributes) || attributes.map_state != IsViewable) continue;
    // `all_event_masks` combines the selections of all clients, so it does not matter which
    // connection listens.
    const Window found = attributes.all_event_masks & KeyPressMask ? child : FindKeyListener(display, child);
    if (found != None) return found;
  }
  return None;
}

/// Returns the values of a property with 8 or 32 bits per value. Empty if the window does not have the property.
std::vector<long> ReadProperty(Display* display, Window window, const char* name) {
  // The limit counts units of 32 bits: 4096 of them are 16384 bytes, hence at most 16384 values of
  // 8 bits or 4096 of 32 bits. Anything beyond that is cut off.
  constexpr long max = 4096;
  Atom type = None;
  int format = 0;
  unsigned long count = 0, rest = 0;
  unsigned char* data = nullptr;
  XGetWindowProperty(display, window, XInternAtom(display, name, False), 0, max, False, AnyPropertyType, &type, &format,
                     &count, &rest, &data);
  std::vector<long> values;
  if (format == 8) values.assign(data, data + count);
  // Xlib stores each 32-bit value in a long, even where a long has 64 bits. Reading the data as
  // 32-bit integers would yield wrong values there.
  if (format == 32) values.assign(reinterpret_cast<long*>(data), reinterpret_cast<long*>(data) + count);
  if (data) XFree(data);
  return values;
}

/// Returns the space that each panel reserves: first its width at the left, right, top and bottom edge of the whole
/// desktop, then the start and end of the panel along each of these edges.
const std::vector<std::vector<long>>& Panels(Display* display) {
  using Clock = std::chrono::steady_clock;
  static std::vector<std::vector<long>> panels;
  static Clock::time_point end;
  if (Clock::now() < end) return panels;
  // The result is kept for a second, because a window that is dragged needs it at every mouse move.
  end = Clock::now() + std::chrono::seconds(1);
  // Callers hold a reference to this list, so a later call that refills it changes what they see.
  panels.clear();
  for (const long window : ReadProperty(display, DefaultRootWindow(display), "_NET_CLIENT_LIST")) {
    auto panel = ReadProperty(display, static_cast<Window>(window), "_NET_WM_STRUT_PARTIAL");
    // Four widths and four pairs of start and end make 12 values. Windows that reserve no space
    // lack the property, yield an empty list and are dropped here.
    if (panel.size() == 12) panels.push_back(std::move(panel));
  }
  return panels;
}

/// Returns the server's counter of idle time, or None if it has none.
XSyncCounter FindIdleTime(Display* display) {
  int count = 0;
  // The extension must be initialised before its other calls. It returns its version in two
  // numbers, which nobody needs, so both go into `count`.
  XSyncInitialize(display, &count, &count);
  XSyncSystemCounter* const counters = XSyncListSystemCounters(display, &count);
  const auto* const found = std::find_if(
      counters, counters + count, [](const auto& counter) { return counter.name == std::string_view("IDLETIME"); });
  // The counter's number is copied before the list that contains it is freed.
  const XSyncCounter idleTime = found == counters + count ? None : found->counter;
  if (counters) XSyncFreeSystemCounterList(counters);
  return idleTime;
}

}  // namespace

bool CanReachX11() { return Connection() != nullptr; }

void IgnoreX11Errors() { XSetErrorHandler(IgnoreError); }

std::vector<std::uintptr_t> X11FocusChain() {
  Display* display = Connection();
  Window window = None;
  int revert = 0;
  if (display) XGetInputFocus(display, &window, &revert);
  return WithAncestors(display, window);
}

bool X11KeyIsDown(int code) {
  Display* display = Connection();
  if (!display) return false;
  char keys[32] = {};
  XQueryKeymap(display, keys);
  // The server returns one bit for each of 256 keys. Evdev code 30 becomes 38, which is bit 6 of
  // byte 4. `code` must be below 248, or the index leaves the array.
  const int key = code + FirstEvdevCode;
  return keys[key / 8] >> key % 8 & 1;
}

std::int64_t X11IdleTime() {
  Display* display = Connection();
  if (!display) return 0;
  Window root = None, child = None;
  int x = 0, y = 0;
  unsigned held = 0;
  // Only the state of the buttons matters here, so both pairs of coordinates go into the same
  // variables.
  XQueryPointer(display, DefaultRootWindow(display), &root, &child, &x, &y, &x, &y, &held);
  if (held & (Button1Mask | Button2Mask | Button3Mask)) return -1;
  static const XSyncCounter counter = FindIdleTime(display);
  XSyncValue time{};
  if (counter != None) XSyncQueryCounter(display, counter, &time);
  // The lower 32 bits wrap around after about 49.7 days. Without the counter `time` stays 0, which
  // reads as input at this moment.
  return XSyncValueLow32(time);
}

void RestoreX11Touchpad(void* event) {
  const auto& gesture = *static_cast<const xXIGesturePinchEvent*>(event);
  // No other extension has events with these numbers.
  if (gesture.type != GenericEvent || gesture.evtype < XI_GesturePinchBegin || gesture.evtype > XI_GestureSwipeEnd) {
    return;
  }
  constexpr std::size_t added = 4;  // XCB inserts the full sequence number after the first 32 bytes
  // The event numbers of pinches precede those of swipes, and the two structures hold the source
  // at different offsets. Both offsets lie beyond the first 32 bytes, so they need the shift,
  // whereas `type`, `evtype` and `deviceid` lie before it and can be read directly.
  const std::size_t offset = gesture.evtype <= XI_GesturePinchEnd ? offsetof(xXIGesturePinchEvent, sourceid)
                                                                  : offsetof(xXIGestureSwipeEvent, sourceid);
  auto& source = *reinterpret_cast<std::uint16_t*>(static_cast<char*>(event) + added + offset);
  static std::uint16_t touchpad = 0;
  // Normally the source is the touchpad and differs from the pointer that it moves. With pointer 2
  // and touchpad 11, the 11 is remembered, and a later event that names 2 as its source gets the
  // 11 back. Until a touchpad has been seen, events stay as they are.
  if (source != gesture.deviceid) {
    touchpad = source;
  } else if (touchpad) {
    source = touchpad;
  }
}

int X11Socket(Display* qtDisplay) { return ConnectionNumber(qtDisplay); }

bool X11ListensToKeys(std::uintptr_t window) {
  Display* display = Connection();
  return display && FindKeyListener(display, window) != None;
}

bool X11ShowsMenu(std::uintptr_t window) {
  Display* display = Connection();
  if (!display) return false;
  // The upper bits of a window's number stand for the connection that created it.
  const auto connectionOf = [](Window created) { return created >> 21; };
  // Window managers ignore menus and tool tips, but only menus listen to clicks.
  const auto isMenuOf = [&](Window menu, Window inside) {
    XWindowAttributes attributes{};
    // The numbers are compared first because that needs no request to the server, which spares a
    // round trip for most windows of the desktop.
    return connectionOf(menu) == connectionOf(inside) && XGetWindowAttributes(display, menu, &attributes) &&
           attributes.override_redirect && attributes.map_state == IsViewable &&
           attributes.all_event_masks & ButtonPressMask;
  };
  // Window managers do not put override-redirect windows into frames, so open menus are direct
  // children of the root window.
  const auto roots = RelativesOf(display, DefaultRootWindow(display)).Children;
  const auto children = RelativesOf(display, window).Children;
  return std::ranges::any_of(children, [&](Window child) {
    // Qt may add a window of its own to ours. Menus from Qt's connection are ours, not the plug-in's.
    if (connectionOf(child) == connectionOf(window)) return false;
    return std::ranges::any_of(roots, [&](Window menu) { return isMenuOf(menu, child); });
  });
}

bool X11PointerIsGrabbed() {
  Display* display = Connection();
  if (!display) return false;
  // The server does not let a hidden window grab the pointer, but first checks whether another program has grabbed it.
  static const Window hidden = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
  // While the pointer is free, the answer is GrabNotViewable, so the test itself takes no grab
  // that would have to be released.
  return XGrabPointer(display, hidden, False, 0, GrabModeAsync, GrabModeAsync, None, None, CurrentTime) ==
         AlreadyGrabbed;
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
  // The event goes straight to the listener, whichever window has the focus. The server's own
  // record of held keys does not change.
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
    // Each round descends one level: the server converts the point and names the mapped child that
    // contains it. A deeper match replaces an outer one, and the loop ends where no child lies
    // under the point. `window` itself is not tested.
    XTranslateCoordinates(display, DefaultRootWindow(display), inside, x, y, &inX, &inY, &next);
    if (next != None && X11DropVersion(next) > 0) found = next;
    inside = next;
  }
  return found;
}

long X11DropVersion(std::uintptr_t window) {
  const auto version = ReadProperty(Connection(), window, "XdndAware");
  return version.empty() ? 0 : version[0];
}

bool X11Composites() {
  Display* display = Connection();
  if (!display) return true;
  static const Atom compositor =
      XInternAtom(display, ("_NET_WM_CM_S" + std::to_string(DefaultScreen(display))).c_str(), False);
  // A compositor owns a selection named after its screen, such as _NET_WM_CM_S0. The atom never
  // changes and is kept, but the owner is asked for each time, because a compositor can start or
  // stop while the program runs.
  return XGetSelectionOwner(display, compositor) != None;
}

bool X11WindowsAreManaged() {
  Display* display = Connection();
  return display && !ReadProperty(display, DefaultRootWindow(display), "_NET_SUPPORTING_WM_CHECK").empty();
}

X11Area WithoutX11Panels(X11Area monitor) {
  Display* display = Connection();
  if (!display || Panels(display).empty()) return monitor;
  Window root = None;
  int x = 0, y = 0;
  unsigned width = 0, height = 0, border = 0, depth = 0;
  XGetGeometry(display, DefaultRootWindow(display), &root, &x, &y, &width, &height, &border, &depth);
  X11Area area = monitor;
  for (const auto& panel : Panels(display)) {
    const auto at = [&](std::size_t index) { return static_cast<int>(panel[index]); };
    // A panel whose inner edge is on another monitor takes no space from this one.
    const auto cuts = [&](std::size_t side, int end, int low, int high, int from, int to) {
      // Take two monitors of 1920x1080 side by side and a panel of height 40 below the right one,
      // from 1920 to 3839. Its inner edge is at 1080 - 40 = 1040, and its start and end are the
      // values 10 and 11. The left monitor ends at 1920, which is not greater than the start, so
      // it stays whole; the right one gets Bottom = 1040.
      return end > low && end < high && at(4 + 2 * side) < to && at(5 + 2 * side) >= from;
    };
    // The tests use the whole monitor and not the area that earlier panels have already reduced,
    // so the order of panels does not matter. If several share an edge, the widest counts.
    const auto [l, t, r, b] = monitor;
    const int right = static_cast<int>(width) - at(1), bottom = static_cast<int>(height) - at(3);
    if (cuts(0, at(0), l, r, t, b)) area.Left = std::max(area.Left, at(0));
    if (cuts(1, right, l, r, t, b)) area.Right = std::min(area.Right, right);
    if (cuts(2, at(2), t, b, l, r)) area.Top = std::max(area.Top, at(2));
    if (cuts(3, bottom, t, b, l, r)) area.Bottom = std::min(area.Bottom, bottom);
  }
  return area;
}

bool X11SettingsAreEmpty() {
  Display* display = Connection();
  if (!display) return false;
  const Window owner = XGetSelectionOwner(display, XInternAtom(display, "_XSETTINGS_S0", False));
  constexpr std::size_t header = 12;
  // The property has 8 bits per value, so the size is in bytes. A header alone means a list
  // without entries, while a missing property has size 0 and does not count as empty settings.
  return owner != None && ReadProperty(display, owner, "_XSETTINGS_SETTINGS").size() == header;
}

void SetX11Background(std::uintptr_t window, std::uint32_t rgb) {
  Display* display = Connection();
  if (!display) return;
  // The mask removes the upper byte, so 0xFF202020 becomes 0x202020.
  XSetWindowBackground(display, window, rgb & 0xFFFFFF);
  // A new background does not change what is already on the screen. Clearing the window paints it.
  XClearWindow(display, window);
  XFlush(display);
}

void ConfirmX11Embedding(std::uintptr_t window) {
  Display* display = Connection();
  if (!display) return;
  for (const Window child : RelativesOf(display, window).Children) {
    XWindowAttributes attributes{};
    if (!XGetWindowAttributes(display, child, &attributes) || attributes.map_state != IsUnmapped) continue;
    // This property marks windows that take part in XEmbed. Others would not understand the
    // message.
    if (ReadProperty(display, child, "_XEMBED_INFO").empty()) continue;
    constexpr long embeddedNotify = 0;
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = child;
    event.xclient.message_type = XInternAtom(display, "_XEMBED", False);
    event.xclient.format = 32;
    event.xclient.data.l[1] = embeddedNotify;
    event.xclient.data.l[3] = static_cast<long>(window);
    // With an empty event mask the server delivers the message to the client that created the
    // window, whatever that client listens to.
    XSendEvent(display, child, False, NoEventMask, &event);
  }
  XFlush(display);
}

void GrabX11Pointer(Display* qtDisplay, std::uintptr_t window) {
  // True lets Qt's own windows receive their events as usual. Only events elsewhere are reported
  // to `window`.
  XGrabPointer(qtDisplay, window, True, ButtonPressMask | ButtonReleaseMask | PointerMotionMask, GrabModeAsync,
               GrabModeAsync, None, None, CurrentTime);
}

void UngrabX11Pointer(Display* qtDisplay) { XUngrabPointer(qtDisplay, CurrentTime); }

void GrabX11Shortcuts(Display* qtDisplay, std::uintptr_t window) {
  const auto grab = [&](int code, unsigned modifiers) {
    XGrabKey(qtDisplay, code, modifiers, window, False, GrabModeAsync, GrabModeAsync);
  };
  constexpr int escape = FirstEvdevCode + 1, placeOfS = FirstEvdevCode + 31;
  // AnyModifier covers Escape in every combination, including the locks.
  grab(escape, AnyModifier);
  const int s = XKeysymToKeycode(qtDisplay, XK_s);             // 0 on a keyboard without Latin letters
  constexpr unsigned capsLock = LockMask, numLock = Mod2Mask;  // for the server these are modifiers like any other
  // A grab matches its modifiers exactly, so Ctrl+S needs one for each of the four states of the
  // locks. AnyModifier would also take a plain S away from text fields. If no key yields an S, the
  // key at its usual place is used.
  for (const unsigned locks : {0u, capsLock, numLock, capsLock | numLock}) grab(s ? s : placeOfS, ControlMask | locks);
}

void SetX11Owner(Display* qtDisplay, std::uintptr_t window, std::uintptr_t owner) {
  XSetTransientForHint(qtDisplay, window, owner);
}

void RaiseX11Window(Display* qtDisplay, std::uintptr_t window) { XRaiseWindow(qtDisplay, window); }

std::vector<std::uintptr_t> X11OwnerChain(std::uintptr_t window) {
  Display* display = Connection();
  Window owner = None;
  if (display) XGetTransientForHint(display, window, &owner);
  return WithAncestors(display, owner);
}

int WatchX11Windows() {
  Display* const display = WatchingConnection();
  if (!display) return -1;
  // On the root window this mask reports only changes of its direct children, not of windows
  // deeper in the tree.
  XSelectInput(display, DefaultRootWindow(display), SubstructureNotifyMask);
  XFlush(display);
  return ConnectionNumber(display);
}

std::vector<std::uintptr_t> NewX11Windows() {
  std::vector<std::uintptr_t> windows;
  // The queue must be emptied completely. Xlib moves events from the socket into its own memory,
  // and those left there would not make the socket readable again. A window that is both mapped
  // and reparented can be in the result twice.
  while (XPending(WatchingConnection()) > 0) {
    XEvent event;
    XNextEvent(WatchingConnection(), &event);
    if (event.type == MapNotify) windows.push_back(event.xmap.window);
    if (event.type == ReparentNotify) windows.push_back(event.xreparent.window);  // into the window manager's frame
  }
  return windows;
}

}  // namespace meshlo::cocoa
