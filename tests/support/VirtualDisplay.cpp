/*
 * Starts a virtual X server and plays the user, other programs and the window manager towards the
 * windows under test. StartVirtualDisplay has to come first, because it sets the DISPLAY that
 * Connection reads on its first use. The foreign windows belong to that one shared connection, so
 * their events wait in its queue until functions such as TakeDroppedFiles or CountForeignKeys
 * fetch them. Input takes one of two ways: SendPointer and PressKey send synthetic events to a
 * chosen window, while UseDevice lets the server act as if a real device had moved. Requests are
 * mostly followed by XSync, so that the server has handled them on return.
 */
#include "support/VirtualDisplay.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcbext.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <csignal>
#include <cstdlib>

namespace {

constexpr int FirstKey = 8;      // added to the key codes of evdev
constexpr long DropVersion = 3;  // of the drag-and-drop protocol, as foreign windows support it

// Opened on the first call and then kept, even if opening failed. A call before DISPLAY is set
// would tie all later ones to the wrong server.
Display* Connection() {
  static Display* display = XOpenDisplay(nullptr);
  return display;
}

// Returns the direct child of the root window at this point, not a window nested in it, and 0
// where there is only the root.
Window WindowAt(int x, int y) {
  Window root = DefaultRootWindow(Connection()), found = 0;
  int inX = 0, inY = 0;
  XTranslateCoordinates(Connection(), root, root, x, y, &inX, &inY, &found);
  return found;
}

// The sender goes into the first of the five data fields, where the drag-and-drop protocol expects
// it, and a to d fill the others. The event is flushed, but nothing waits for its arrival.
void SendDragMessage(Display* display, Window to, const char* message, Window from, long a = 0, long b = 0, long c = 0,
                     long d = 0) {
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = to;
  event.xclient.message_type = XInternAtom(display, message, False);
  event.xclient.format = 32;
  const long data[] = {static_cast<long>(from), a, b, c, d};
  // Xlib takes data of format 32 as an array of long, even where long has 64 bits.
  std::copy(std::begin(data), std::end(data), event.xclient.data.l);
  XSendEvent(display, to, False, NoEventMask, &event);
  XFlush(display);
}

bool IsClientMessage(const XEvent& event, const char* message) {
  return event.type == ClientMessage &&
         event.xclient.message_type == XInternAtom(event.xclient.display, message, False);
}

// The property must be written before the answer is sent, because the requestor reads it as soon
// as it gets SelectionNotify.
void GiveSelection(const XSelectionRequestEvent& request, const std::string& text) {
  XChangeProperty(request.display, request.requestor, request.property, request.target, 8, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
  XEvent answer{};
  answer.xselection = {
      SelectionNotify,  0,           True, nullptr, request.requestor, request.selection, request.target,
      request.property, request.time};
  XSendEvent(request.display, request.requestor, False, NoEventMask, &answer);
  XFlush(request.display);
}

/// Offers an empty list of settings to GTK programs, as KDE sometimes does.
void OfferNoSettings() {
  const Window owner = XCreateSimpleWindow(Connection(), DefaultRootWindow(Connection()), 0, 0, 1, 1, 0, 0, 0);
  const Atom settings = XInternAtom(Connection(), "_XSETTINGS_SETTINGS", False);
  constexpr unsigned char header[12] = {};
  XChangeProperty(Connection(), owner, settings, settings, 8, PropModeReplace, header, sizeof header);
  // The window takes the selection only after it has its property, so a program that finds the
  // owner also finds the settings.
  XSetSelectionOwner(Connection(), XInternAtom(Connection(), "_XSETTINGS_S0", False), owner, CurrentTime);
  XSync(Connection(), False);
}

}  // namespace

/// Called by the leak checker in builds with the address sanitizer. These libraries keep their connection to the
/// desktop's message bus, and their font settings, until the process exits.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
  return "leak:libdbus-1\nleak:libfontconfig";
}

// Returns false if the pipe fails or the server ends without reporting a display number. The
// server picks a free number itself and writes it to the pipe, so several test programs can run at
// once.
bool StartVirtualDisplay(int bitsPerPixel) {
  int numberPipe[2];
  if (pipe(numberPipe) != 0) return false;
  const pid_t server = fork();
  if (server == 0) {
    // The server gets SIGTERM when the thread that called fork ends, so no server stays behind.
    // The calling thread must therefore live as long as the display is needed.
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    const int nowhere = open("/dev/null", O_RDWR);
    dup2(nowhere, STDOUT_FILENO);
    dup2(nowhere, STDERR_FILENO);
    const std::string descriptor = std::to_string(numberPipe[1]), screen = "1280x960x" + std::to_string(bitsPerPixel);
    execlp("Xvfb", "Xvfb", "-displayfd", descriptor.c_str(), "-screen", "0", screen.c_str(), "-nolisten", "tcp",
           nullptr);
    // Reached only if Xvfb could not be started. _exit skips the exit handlers and buffers that
    // the child copied from the test program.
    _exit(127);
  }
  // Without this, the loop below would wait forever if the server failed, since a pipe reports its
  // end only when every writing end is closed.
  close(numberPipe[1]);
  // The server writes its display number once it accepts connections.
  std::string number;
  // Reads up to the line break: "99" and a newline lead to DISPLAY ":99".
  for (char digit; read(numberPipe[0], &digit, 1) == 1 && digit != '\n';) number += digit;
  close(numberPipe[0]);
  if (number.empty()) {
    // Collects the failed child so that it does not remain as a zombie. If fork itself failed,
    // server is -1 and there is nothing to wait for.
    if (server > 0) waitpid(server, nullptr, 0);
    return false;
  }
  setenv("DISPLAY", (":" + number).c_str(), 1);
  unsetenv("QT_QPA_PLATFORM");
  setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);  // Plug-ins would hang if Qt loaded this desktop's theme.
  // Must follow setenv, because this is where the shared connection gets opened.
  OfferNoSettings();
  return true;
}

// A missing window also raises an X error. Xlib's default handler would end the process, so a
// handler that returns has to be installed.
bool WindowExists(std::uintptr_t window) {
  XWindowAttributes attributes{};
  return XGetWindowAttributes(Connection(), window, &attributes);
}

// Replaces the whole resource text of the root window, including any other entries. A value of 144
// gives the single line "Xft.dpi:", a tab and 144.
void SetDotsPerInch(int value) {
  const std::string settings = "Xft.dpi:\t" + std::to_string(value) + "\n";
  XChangeProperty(Connection(), DefaultRootWindow(Connection()), XA_RESOURCE_MANAGER, XA_STRING, 8, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(settings.data()), static_cast<int>(settings.size()));
  XSync(Connection(), False);
}

std::uint32_t ScreenPixel(int x, int y) {
  XImage* image = XGetImage(Connection(), DefaultRootWindow(Connection()), x, y, 1, 1, AllPlanes, ZPixmap);
  XColor color{};
  color.pixel = XGetPixel(image, 0, 0);
  XDestroyImage(image);
  // Translates the raw pixel into 16 bits per channel, whatever the depth of the screen. The
  // result keeps the upper byte of each, so 0xFFFF becomes 0xFF.
  XQueryColor(Connection(), DefaultColormap(Connection(), DefaultScreen(Connection())), &color);
  return static_cast<std::uint32_t>(color.red >> 8 << 16 | color.green >> 8 << 8 | color.blue >> 8);
}

// With parent 0 the window goes directly onto the root. The color is used as a raw pixel value,
// which fits a screen with 8 bits per channel in the order red, green, blue.
void OpenForeignWindow(std::uintptr_t parent, int width, int height, std::uint32_t rgb) {
  const auto w = static_cast<unsigned>(width), h = static_cast<unsigned>(height);
  const Window window =
      XCreateSimpleWindow(Connection(), parent ? parent : DefaultRootWindow(Connection()), 0, 0, w, h, 0, 0, rgb);
  // CountForeignKeys relies on this mask; without it the key presses would not reach the queue.
  XSelectInput(Connection(), window, KeyPressMask);
  XChangeProperty(Connection(), window, XInternAtom(Connection(), "XdndAware", False), XA_ATOM, 32, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(&DropVersion), 1);
  XMapWindow(Connection(), window);
  XSync(Connection(), False);
}

void OpenWaitingForeignWindow(std::uintptr_t parent, int width, int height, std::uint32_t rgb) {
  const auto w = static_cast<unsigned>(width), h = static_cast<unsigned>(height);
  const Window window = XCreateSimpleWindow(Connection(), parent, 0, 0, w, h, 0, 0, rgb);
  const Atom info = XInternAtom(Connection(), "_XEMBED_INFO", False);
  // Version 0 of the XEmbed protocol, and flag 1, by which the window asks to be mapped. It stays
  // unmapped here until ShowEmbeddedWindows sees that it was embedded.
  const long versionAndFlags[] = {0, 1};
  XChangeProperty(Connection(), window, info, info, 32, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(versionAndFlags), 2);
  XSync(Connection(), False);
}

// Takes every client message out of the queue, also those of a drag. Call it when no drop is
// waiting for TakeDroppedFiles.
void ShowEmbeddedWindows() {
  for (XEvent event; XCheckTypedEvent(Connection(), ClientMessage, &event);) {
    // Message 0 of XEmbed tells a window that it has been embedded.
    const bool isEmbedded = IsClientMessage(event, "_XEMBED") && event.xclient.data.l[1] == 0;
    if (isEmbedded) XMapWindow(Connection(), event.xclient.window);
  }
  XFlush(Connection());
}

// Only changes after the first call are reported, because that call selects the events. Call it
// once before the resize and again afterwards. It also replaces the event mask that this
// connection had on the window, so key presses there are no longer counted. A mere move can repeat
// the same width.
std::vector<int> TakeReportedWidths(std::uintptr_t window) {
  XSelectInput(Connection(), window, StructureNotifyMask);
  XSync(Connection(), False);
  std::vector<int> widths;
  for (XEvent event; XCheckTypedWindowEvent(Connection(), window, ConfigureNotify, &event);) {
    widths.push_back(event.xconfigure.width);
  }
  return widths;
}

void OpenForeignDialog(int x, int y, int ownerX, int ownerY) {
  const Window root = DefaultRootWindow(Connection());
  Window owner = root;
  // Descends from the root to the innermost window at the point, so the dialog is tied to a nested
  // window rather than to its top-level one.
  for (Window inside = root; inside != None;) {
    int inX = 0, inY = 0;
    owner = inside;
    XTranslateCoordinates(Connection(), root, owner, ownerX, ownerY, &inX, &inY, &inside);
  }
  const Window dialog = XCreateSimpleWindow(Connection(), root, x, y, 20, 20, 0, 0, 0);
  XSetTransientForHint(Connection(), dialog, owner);
  XMapWindow(Connection(), dialog);
  XSync(Connection(), False);
}

void OpenForeignPopup(int x, int y, bool isMenu) {
  XSetWindowAttributes attributes{};
  // The window manager leaves such a window alone, as is usual for menus and tooltips.
  attributes.override_redirect = True;
  // Listening for button presses is the only thing that distinguishes a menu from another popup
  // here.
  attributes.event_mask = isMenu ? ButtonPressMask : NoEventMask;
  const Window popup = XCreateWindow(Connection(), DefaultRootWindow(Connection()), x, y, 20, 20, 0, CopyFromParent,
                                     InputOutput, CopyFromParent, CWOverrideRedirect | CWEventMask, &attributes);
  XMapWindow(Connection(), popup);
  XSync(Connection(), False);
}

// With an event mask of 0, this connection takes the pointer away from other programs without
// receiving its events. The grab lasts until the connection gives it up or closes.
void GrabForeignPointer() {
  XGrabPointer(Connection(), DefaultRootWindow(Connection()), False, 0, GrabModeAsync, GrabModeAsync, None, None,
               CurrentTime);
}

// The list of supported features is normally set by a window manager. This replaces it with a
// single entry.
void SupportUserTimeWindows() {
  const Atom supported = XInternAtom(Connection(), "_NET_WM_USER_TIME_WINDOW", False);
  XChangeProperty(Connection(), DefaultRootWindow(Connection()), XInternAtom(Connection(), "_NET_SUPPORTED", False),
                  XA_ATOM, 32, PropModeReplace, reinterpret_cast<const unsigned char*>(&supported), 1);
  XSync(Connection(), False);
}

// The panel is never mapped. Programs find it through the client list on the root and read the
// reserved room from its property.
void OpenPanel(int height) {
  const Window root = DefaultRootWindow(Connection());
  const Window panel = XCreateSimpleWindow(Connection(), root, 0, 0, 1, 1, 0, 0, 0);
  const auto set = [](Window window, const char* name, Atom type, const auto& values) {
    XChangeProperty(Connection(), window, XInternAtom(Connection(), name, False), type, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(std::data(values)), static_cast<int>(std::size(values)));
  };
  // The fourth number is the height at the bottom edge, and the last two are the first and last
  // column that it covers, here 0 and 99.
  const long room[12] = {0, 0, 0, height, 0, 0, 0, 0, 0, 0, 0, 99};  // reserved below the first 100 columns
  set(panel, "_NET_WM_STRUT_PARTIAL", XA_CARDINAL, room);
  set(root, "_NET_CLIENT_LIST", XA_WINDOW, std::array{panel});
  XSync(Connection(), False);
}

bool WindowBelongsTo(int x, int y, int ownerX, int ownerY) {
  Window owner = None;
  if (const Window window = WindowAt(x, y)) XGetTransientForHint(Connection(), window, &owner);
  // The check for None matters because WindowAt returns 0 on the bare root, which would otherwise
  // equal a missing owner.
  return owner != None && owner == WindowAt(ownerX, ownerY);
}

bool IsUtilityWindow(int x, int y) {
  Atom type = None;
  int format = 0;
  unsigned long count = 0, rest = 0;
  unsigned char* data = nullptr;
  XGetWindowProperty(Connection(), WindowAt(x, y), XInternAtom(Connection(), "_NET_WM_WINDOW_TYPE", False), 0, 9, False,
                     XA_ATOM, &type, &format, &count, &rest, &data);
  const Atom* const types = reinterpret_cast<Atom*>(data);
  const Atom utility = XInternAtom(Connection(), "_NET_WM_WINDOW_TYPE_UTILITY", False);
  // The property may name several types in order of preference, so all that were read are
  // searched. If it is missing, count is 0 and the result is false.
  const bool found = std::find(types, types + count, utility) != types + count;
  XFree(data);
  return found;
}

// Returns 0 if there is no window at the point or if it sets no minimum size.
int MinHeightOfWindow(int x, int y) {
  XSizeHints hints{};
  long supplied = 0;
  if (const Window window = WindowAt(x, y)) XGetWMNormalHints(Connection(), window, &hints, &supplied);
  return hints.flags & PMinSize ? hints.min_height : 0;
}

// The drag lasts as long as the returned thread object, whose destructor requests the stop and
// waits. Keep it until the target has received the file. The target is looked up by the caller,
// before the thread starts.
std::jthread DropFile(const std::string& uri, int x, int y) {
  return std::jthread([uri, x, y, target = WindowAt(x, y)](std::stop_token stop) {
    // A connection of its own keeps the thread away from the shared one and its event queue.
    Display* const display = XOpenDisplay(nullptr);
    const auto name = [display](const char* text) { return XInternAtom(display, text, False); };
    const Window source = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(display, name("XdndSelection"), source, CurrentTime);
    // The top byte carries protocol version 5, which is above DropVersion, so TakeDroppedFiles
    // does not answer such a drag.
    SendDragMessage(display, target, "XdndEnter", source, 5L << 24, static_cast<long>(name("text/uri-list")));
    // The position is packed into one number: x 300 and y 200 give 0x012C00C8.
    SendDragMessage(display, target, "XdndPosition", source, 0, x << 16 | y, CurrentTime,
                    static_cast<long>(name("XdndActionCopy")));
    while (!stop.stop_requested()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      // XNextEvent would block without events, and the stop request would go unnoticed.
      if (XPending(display) == 0) continue;
      XEvent event;
      XNextEvent(display, &event);
      // The target may ask for the data before or after the drop, so requests are served
      // throughout.
      if (event.type == SelectionRequest) GiveSelection(event.xselectionrequest, uri);
      // Bit 0 of the status says that the target accepts the drop.
      if (IsClientMessage(event, "XdndStatus") && event.xclient.data.l[1] & 1)
        SendDragMessage(display, target, "XdndDrop", source);
    }
    XCloseDisplay(display);
  });
}

// Answers a drag on behalf of the foreign windows. Call it repeatedly while the drag runs: it
// returns an empty text until the data has arrived. It empties the queue, so key presses that were
// not counted before are lost.
std::string TakeDroppedFiles() {
  // Static, because the messages of one drag may be spread over several calls.
  static bool isSupported = false;  // whether the source uses a version that foreign windows support
  std::string taken;
  while (XPending(Connection()) > 0) {
    XEvent event;
    XNextEvent(Connection(), &event);
    if (IsClientMessage(event, "XdndEnter")) isSupported = event.xclient.data.l[1] >> 24 <= DropVersion;
    if (IsClientMessage(event, "XdndPosition") && isSupported) {
      const auto sender = static_cast<Window>(event.xclient.data.l[0]);
      SendDragMessage(Connection(), sender, "XdndStatus", event.xclient.window, 1);
    } else if (IsClientMessage(event, "XdndDrop")) {
      const auto name = [](const char* text) { return XInternAtom(Connection(), text, False); };
      // Asks the source to store the data in the property DROPPED. Its answer, SelectionNotify, is
      // handled in a later pass or call.
      XConvertSelection(Connection(), name("XdndSelection"), name("text/uri-list"), name("DROPPED"),
                        event.xclient.window, CurrentTime);
    } else if (event.type == SelectionNotify) {
      Atom type = 0;
      int format = 0;
      unsigned long count = 0, rest = 0;
      unsigned char* data = nullptr;
      // The length counts units of four bytes, so up to 4000 bytes are read. True deletes the
      // property after it was read to the end.
      XGetWindowProperty(Connection(), event.xselection.requestor, event.xselection.property, 0, 1000, True,
                         AnyPropertyType, &type, &format, &count, &rest, &data);
      taken.assign(reinterpret_cast<const char*>(data), count);
      XFree(data);
    }
  }
  return taken;
}

// Counted events leave the queue, so a call reports only the presses that arrived since the
// previous one.
int CountForeignKeys() {
  int count = 0;
  for (XEvent event; XCheckMaskEvent(Connection(), KeyPressMask, &event);) ++count;
  return count;
}

// A press chooses the window and stores it in the static event. Later moves and releases go to
// that same window even when the pointer has left it, as in a real drag, so a press must come
// first.
void SendPointer(PointerEvent kind, int x, int y) {
  static XEvent event;
  static int left, top;                  // the position of the window at the press
  XButtonEvent& button = event.xbutton;  // XMotionEvent has the same layout
  const bool press = kind == PointerEvent::Press, move = kind == PointerEvent::Move;
  if (press) {
    button.display = Connection();
    button.root = DefaultRootWindow(Connection());
    button.window = WindowAt(x, y);
    button.same_screen = True;
    Window child = 0;
    XTranslateCoordinates(Connection(), button.window, button.root, 0, 0, &left, &top, &child);
  }
  event.type = press ? ButtonPress : move ? MotionNotify : ButtonRelease;
  // X reports the buttons as they were before the event: none at the press, but the first button
  // at its release.
  button.state = press ? 0 : Button1Mask;
  button.button = move ? 0 : Button1;
  button.x_root = x;
  button.y_root = y;
  button.x = x - left;
  button.y = y - top;
  XSendEvent(Connection(), button.window, True, ButtonPressMask | ButtonReleaseMask | PointerMotionMask, &event);
  XSync(Connection(), False);
}

/// Simulates an event of the mouse or keyboard. The X server chooses the window that receives it.
static void UseDevice(std::uint8_t kind, std::uint8_t detail, int x = 0, int y = 0) {
  // The layout of the FakeInput request of the XTEST extension. It is 36 bytes long, a multiple of
  // four as X requires, and xcb fills in the first three fields when it sends the request.
  struct FakeInput {
    std::uint8_t Extension, Opcode;
    std::uint16_t Length;
    std::uint8_t Type, Detail;
    std::uint16_t Padding;
    std::uint32_t Delay, Root, Unused[2];
    std::int16_t X, Y;
    std::uint32_t Device[2];
  };
  static_assert(sizeof(FakeInput) == 36);
  static xcb_connection_t* connection = xcb_connect(nullptr, nullptr);
  static xcb_extension_t extension{"XTEST", 0};
  constexpr std::uint8_t fakeInput = 2;
  const xcb_protocol_request_t request{2, &extension, fakeInput, 1};
  // The fields left at 0 mean no delay and the current screen. For a motion, a detail of 0 makes
  // the coordinates absolute.
  FakeInput input{};
  input.Type = kind;
  input.Detail = detail;
  input.X = static_cast<std::int16_t>(x);
  input.Y = static_cast<std::int16_t>(y);
  iovec parts[4] = {{}, {}, {&input, sizeof input}, {nullptr, 0}};  // the first two are reserved for xcb
  xcb_send_request(connection, 0, parts + 2, &request);
  // Only hands the request over. The server handles it later, so a test has to wait for the
  // effect.
  xcb_flush(connection);
}

void UseMouse(PointerEvent kind, int x, int y) {
  // The server applies a button event at the pointer's current position, so the pointer has to get
  // there first.
  UseDevice(MotionNotify, 0, x, y);
  if (kind != PointerEvent::Move) UseDevice(kind == PointerEvent::Press ? ButtonPress : ButtonRelease, Button1);
}

void ClickWithMouse(int x, int y) {
  UseMouse(PointerEvent::Press, x, y);
  UseMouse(PointerEvent::Release, x, y);
}

// Control is pressed before the key and released after it, so that the server sees it held for the
// whole stroke. The key goes to the focused window, which FocusWindowAt can choose.
void TypeKey(int code, bool control) {
  constexpr int controlKey = 29;
  if (control) HoldKey(controlKey, true);
  HoldKey(code, true);
  HoldKey(code, false);
  if (control) HoldKey(controlKey, false);
}

// A key stays down until a second call with false. Code 29 becomes 37 for the server.
void HoldKey(int code, bool held) {
  UseDevice(held ? KeyPress : KeyRelease, static_cast<std::uint8_t>(code + FirstKey));
}

void FocusWindowAt(int x, int y) {
  const Window found = WindowAt(x, y);
  // On the bare root, found is 0 and the focus stays where it is.
  if (found) XSetInputFocus(Connection(), found, RevertToParent, CurrentTime);
  XSync(Connection(), False);
}

// Sends the key directly to the focused window and leaves the server's keyboard state alone.
// Control therefore appears only in the state of the events, not as a pressed key.
void PressKey(int code, bool control) {
  XKeyEvent event{};
  int revert = 0;
  XGetInputFocus(Connection(), &event.window, &revert);
  event.display = Connection();
  event.root = DefaultRootWindow(Connection());
  event.same_screen = True;
  event.keycode = static_cast<unsigned>(code + FirstKey);
  event.state = control ? ControlMask : 0;
  for (const int type : {KeyPress, KeyRelease}) {
    event.type = type;
    // The release is sent with KeyPressMask too, so it reaches the same clients as the press.
    XSendEvent(Connection(), event.window, True, KeyPressMask, reinterpret_cast<XEvent*>(&event));
  }
  XSync(Connection(), False);
}

// Gives the key a single symbol for all shift states. The server then tells every client that the
// mapping has changed.
void ChangeKey(int code, const char* symbol) {
  KeySym changed = XStringToKeysym(symbol);
  XChangeKeyboardMapping(Connection(), code + FirstKey, 1, &changed, 1);
  XSync(Connection(), False);
}

void MakeX11Error() {
  XMapWindow(Connection(), ~0u >> 4);  // a window that does not exist
  // Errors arrive asynchronously. Waiting for the server makes the error handler run before this
  // returns.
  XSync(Connection(), False);
}
