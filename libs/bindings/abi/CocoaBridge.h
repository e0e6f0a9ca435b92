#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <string_view>

// The interface between the plug-in and the Cocoa bridge library: handles, strings, records, IDs and entries. Main
// thread only, except for QNObjectPostCustomEvent and the entries that say "Any thread". All coordinates are in pixels
// from the top left corner.

namespace meshlo {

struct TPaintContext;
class TControl;
class TCustomForm;
class TPopupMenu;
class TScreen;

/// An application, window, view, menu, menu item, cursor, timer or monitor of the bridge. Null means none.
using BridgeHandle = struct BridgeObject*;
/// A movable memory block for data on the clipboard.
using GlobalHandle = struct GlobalBlock*;
using RegionHandle = struct RegionObject*;
/// The ID of the native window in which a hosted plug-in opens its editor.
using VstWindow = void*;
using VstBundle = struct VstBundleObject*;

/// Reference-counted UTF-16 text. It is allocated on the C heap, so that both sides can release it.
struct BridgeString {
  std::int32_t References;
  std::int32_t Length;

  char16_t* Text() { return reinterpret_cast<char16_t*>(this + 1); }
  std::u16string_view View() const {
    return {reinterpret_cast<const char16_t*>(this + 1), static_cast<std::size_t>(Length)};
  }
};

/// Reference-counted list of strings or handles. It owns its strings, but not its handles.
struct BridgeArray {
  std::int32_t References;
  std::int32_t Count;
  std::int32_t HoldsStrings;
  std::int32_t Reserved;

  void** Items() { return reinterpret_cast<void**>(this + 1); }
  BridgeString* StringAt(std::int32_t index) { return static_cast<BridgeString*>(Items()[index]); }
  BridgeHandle HandleAt(std::int32_t index) { return static_cast<BridgeHandle>(Items()[index]); }
};

inline BridgeString* NewBridgeString(std::u16string_view text) {
  auto* string = static_cast<BridgeString*>(std::malloc(sizeof(BridgeString) + text.size() * sizeof(char16_t)));
  if (!string) return nullptr;
  string->References = 1;
  string->Length = static_cast<std::int32_t>(text.size());
  if (!text.empty()) std::memcpy(string->Text(), text.data(), text.size() * sizeof(char16_t));
  return string;
}

inline void ReleaseBridge(BridgeString* string) {
  if (string && --string->References == 0) std::free(string);
}

/// All items are initially null.
inline BridgeArray* NewBridgeArray(std::int32_t count, bool holdsStrings) {
  auto* array =
      static_cast<BridgeArray*>(std::calloc(1, sizeof(BridgeArray) + static_cast<std::size_t>(count) * sizeof(void*)));
  if (!array) return nullptr;
  array->References = 1;
  array->Count = count;
  array->HoldsStrings = holdsStrings;
  return array;
}

inline void ReleaseBridge(BridgeArray* array) {
  if (!array || --array->References != 0) return;
  if (array->HoldsStrings) {
    for (std::int32_t i = 0; i < array->Count; ++i) ReleaseBridge(array->StringAt(i));
  }
  std::free(array);
}

struct BridgePoint {
  double X = 0;
  double Y = 0;
};
struct BridgeSize {
  double Width = 0;
  double Height = 0;
};
struct BridgeRect {
  double X = 0;
  double Y = 0;
  double Width = 0;
  double Height = 0;
};
struct RegionRect {
  std::int32_t X = 0;
  std::int32_t Y = 0;
  std::int32_t Width = 0;
  std::int32_t Height = 0;
};

/// Property IDs for QNObjectGetProp and QNObjectSetProp. The first letter of a comment is the type in the buffer:
/// b = 32-bit boolean, i = 64-bit integer, p = pointer or handle, r = BridgeRect, z = BridgeSize, t = BridgePoint,
/// s = BridgeString*. The reader of a string must release it. The writer of a string keeps its own reference.
namespace ObjectProp {
constexpr int Owner = 0;  // p, the framework object behind the handle
}
namespace ApplicationProp {
constexpr int Active = 1000;  // b, read
constexpr int Module = 1001;  // p, read; for QNModuleGetPath
}  // namespace ApplicationProp
namespace WindowProp {
constexpr int Title = 1000;            // s
constexpr int Frame = 1001;            // r; a write delivers WindowEvent::FrameChanged before it returns
constexpr int ContentRect = 1002;      // r, read
constexpr int Shown = 1003;            // b
constexpr int Level = 1004;            // i, write; WindowLevel, below 0 for ordinary windows
constexpr int Style = 1005;            // i, read; WindowStyle bits
constexpr int MaximumSize = 1006;      // z; 10000 or more means no limit
constexpr int MinimumSize = 1007;      // z
constexpr int FocusedView = 1008;      // p
constexpr int Key = 1009;              // b
constexpr int State = 1010;            // i, WindowState
constexpr int MenuValue = 1011;        // i, stored without effect
constexpr int MousePosition = 1012;    // t, read
constexpr int BackgroundColor = 1013;  // i
constexpr int Opacity = 1015;          // i, 0 to 255
constexpr int BecomesKey = 1016;       // b; false shows the window without activating it
constexpr int Visible = 1017;          // b
constexpr int StoredText = 1018;       // s, stored without effect
}  // namespace WindowProp
namespace ViewProp {
constexpr int Frame = 1000;         // r; a write delivers ViewEvent::FrameChanged before it returns
constexpr int Parent = 1001;        // p; null detaches the view
constexpr int Anchors = 1002;       // i, stored without effect
constexpr int ControlSize = 1003;   // i, stored without effect
constexpr int Enabled = 1004;       // b, stored without effect
constexpr int Shown = 1005;         // b
constexpr int Text = 1006;          // s, stored without effect
constexpr int PaintContext = 1007;  // p, read while the view paints: TPaintContext*
constexpr int Cursor = 1013;        // p
constexpr int ToolTip = 1014;       // s
constexpr int SavedState = 1015;    // i, stored without effect
constexpr int Font = 1017;          // BridgeFont, ignored
constexpr int IsNative = 1018;      // i, read: always 0
constexpr int TabStop = 1019;       // b, stored without effect
constexpr int Scroll = 1198;        // p, write: BridgeScroll*
constexpr int NativeView = 2500;    // p, read: the native view, which is the handle itself
constexpr int DirtyRect = 2600;     // r, read while the view paints
constexpr int Position = 2700;      // r, write: a new frame with the same size
constexpr int TextCursor = 2800;    // r; input methods show their candidates there
}  // namespace ViewProp
namespace MonitorProp {
constexpr int Bounds = 1000;    // r
constexpr int WorkArea = 1001;  // r
constexpr int Main = 1002;      // b
}  // namespace MonitorProp
namespace MenuItemProp {
constexpr int Enabled = 1000;        // b
constexpr int Checked = 1002;        // i
constexpr int Submenu = 1004;        // p
constexpr int KeyEquivalent = 1005;  // BridgeKeyEquivalent, written with KeyEquivalentSize
constexpr int GroupIndex = 1006;     // i
constexpr int KeyEquivalentSize = 33;
}  // namespace MenuItemProp

/// Event kinds, by the object that sends them.
namespace ObjectEvent {
constexpr int Released = 0;  // last event of a handler, which must free its data
constexpr int Posted = 1;    // BridgeMessage*, which the receiver frees with std::free
}  // namespace ObjectEvent
namespace ApplicationEvent {
constexpr int ActiveChanged = 1000;
constexpr int TerminateRequest = 1001;  // result 1 rejects it
constexpr int Notice = 1002;            // has no fixed meaning
constexpr int ValidateCommand = 1003;   // one byte, the command's index; result: CommandState
constexpr int ExecuteCommand = 1004;    // the same, but also runs the command if it is enabled
constexpr int Idle = 1005;
constexpr int OpenFile = 1006;  // BridgeString*, a path; result 1 means that it was not opened
constexpr int FinishedLaunching = 1007;
constexpr int Activated = 1008;
constexpr int Deactivated = 1009;
}  // namespace ApplicationEvent
namespace CommandState {
constexpr int Enabled = 0, Disabled = 1, Hidden = 2;
}
namespace WindowEvent {
constexpr int KeyDown = 2;         // BridgeKey
constexpr int KeyUp = 3;           // BridgeKey
constexpr int CloseButton = 1000;  // result 1 keeps the window open
constexpr int Closed = 1001;
constexpr int FrameChanged = 1002;
constexpr int ResizeProposed = 1003;  // BridgeRect, which the handler may correct
constexpr int FocusChanged = 1004;
constexpr int KeyChanged = 1005;    // became or ceased to be the key window
constexpr int StateChanged = 1006;  // minimized or restored
constexpr int Mouse = 1007;         // BridgeMouse; result 1 means consumed
constexpr int DragBegan = 1008;     // the user moves the window
constexpr int DragEnded = 1009;
constexpr int Gesture = 1011;  // BridgeGesture
constexpr int EnteredFullScreen = 1013;
constexpr int LeftFullScreen = 1014;
}  // namespace WindowEvent
namespace ViewEvent {
constexpr int FrameChanged = 1001;
constexpr int Draw = 1003;         // ViewProp::PaintContext and DirtyRect are valid during this event
constexpr int DragAndDrop = 1004;  // BridgeDrag
constexpr int MouseActivate = 1005;
}  // namespace ViewEvent
/// Sent when a menu item was chosen, a timer fired, a socket can be read, the run loop is about to wait, or the
/// displays have changed.
constexpr int FiredEvent = 1000;

/// The record of a posted event, on the C heap. The bridge frees it if the receiver no longer exists.
struct BridgeMessage {
  std::uint32_t Msg = 0;
  std::uint32_t Reserved = 0;
  std::uint64_t WParam = 0;
  std::int64_t LParam = 0;
  std::int64_t Result = 0;
};
static_assert(sizeof(BridgeMessage) == 32);

/// Modifiers and buttons in mouse events, gestures and (the low byte) key events.
namespace MouseFlag {
constexpr std::uint64_t Command = 1, Shift = 2, Option = 4, Control = 8;
constexpr std::uint64_t Left = 0x10, Right = 0x20, Middle = 0x40, Double = 0x80, Back = 0x100, Forward = 0x200;
constexpr std::uint64_t Buttons = Left | Right | Middle | Back | Forward;
}  // namespace MouseFlag

/// Modifiers of the native event that is being handled (QNCurrentEventFlags). The Ctrl key of the keyboard is Command.
namespace EventFlag {
constexpr std::uint64_t Shift = 0x20000, Control = 0x40000, Option = 0x80000, Command = 0x100000, Function = 0x800000;
constexpr std::uint64_t LeftShift = 0x2, RightShift = 0x4, LeftCommand = 0x8, RightCommand = 0x10;
constexpr std::uint64_t LeftOption = 0x20, RightOption = 0x40;
}  // namespace EventFlag

namespace MouseAction {
constexpr std::int64_t Down = 0, Up = 1, Move = 2, Wheel = 3;
}
namespace EventPhase {
constexpr std::int32_t None = 0, Began = 1, Changed = 4, Ended = 8, Canceled = 0x10, MayBegin = 0x20;
}

struct BridgeMouse {
  std::int64_t Action = MouseAction::Move;
  std::int32_t Button = 0;  // 0 left, 1 right, 2 middle, 3 back, 4 forward
  std::int32_t Reserved = 0;
  std::uint64_t Flags = 0;
  double X = 0;  // in the window's content
  double Y = 0;
  static constexpr double PreciseNotch = 10;
  double DeltaX = 0;  // wheel; a notch is 120, or PreciseNotch if PreciseDeltas is set
  double DeltaY = 0;
  std::int32_t Phase = EventPhase::None;
  std::int32_t Reserved2 = 0;
  std::int64_t Momentum = 0;
  std::int32_t PreciseDeltas = 0;
  std::int32_t Reserved3 = 0;
};
static_assert(offsetof(BridgeMouse, Flags) == 16 && offsetof(BridgeMouse, X) == 24);
static_assert(offsetof(BridgeMouse, DeltaX) == 40 && offsetof(BridgeMouse, Phase) == 56);
static_assert(offsetof(BridgeMouse, Momentum) == 64 && offsetof(BridgeMouse, PreciseDeltas) == 72);

struct BridgeKey {
  std::int64_t KeyCode = 0;     // as on a Mac keyboard
  std::uint32_t Character = 0;  // without the effect of Ctrl
  std::uint32_t Reserved = 0;
  std::uint16_t Modifiers = 0;  // MouseFlag
  std::uint16_t Reserved2[3] = {};
  std::int64_t TypedCharacter = 0;  // character that the key types, 0 for none
  std::uint8_t Repeated = 0;
  std::uint8_t Reserved3[7] = {};
};
static_assert(offsetof(BridgeKey, Modifiers) == 16 && offsetof(BridgeKey, TypedCharacter) == 24);
static_assert(offsetof(BridgeKey, Repeated) == 32);

struct BridgeGesture {
  static constexpr std::int64_t Zoom = 2, Rotation = 3;
  static constexpr double FullScale = 1000;
  std::int64_t Kind = Zoom;
  std::uint64_t Flags = 0;
  // Zoom: the distance between the fingers, which begins at FullScale. Rotation: degrees to the left since the last
  // event.
  double Value = 0;
  double Magnification = 0;  // growth of the distance since the last event; 1 doubles it
  std::uint64_t Reserved[2] = {};
  std::int32_t Phase = EventPhase::None;
  std::int32_t Reserved2 = 0;
};
static_assert(offsetof(BridgeGesture, Phase) == 48);

/// The data that is dragged.
struct BridgeDragData {
  BridgeArray* Files = nullptr;  // paths
  BridgeString* Text = nullptr;
};

/// The effect of a drop. The values are bits.
namespace DropEffect {
constexpr std::int32_t None = 0, Copy = 1, Move = 2, Link = 4;
}

namespace DragPhase {
constexpr std::int64_t Query = 0, Enter = 1, Over = 2, End = 3;
}

/// A drag over a view.
struct BridgeDrag {
  std::int64_t Phase = DragPhase::Enter;
  double X = 0;  // in the view
  double Y = 0;
  std::int32_t Button = 0;  // 1 while the left button is down
  std::int32_t Action = 0;  // Dropped in the last event of a drop
  std::int32_t Effect = 0;  // set by the receiver: the effect of a drop at this position
  std::int32_t Allowed = 0;
  const BridgeDragData* Data = nullptr;
  static constexpr std::int32_t Dropped = 2;
};

/// Called during a drag out of the program whenever the effect of a drop changes. The cursor that the function
/// activates is shown. With `dropping`, the function is called once more before the drop, and can return false to
/// cancel it.
using BridgeDragFeedback = bool (*)(void* context, std::int32_t effect, bool dropping);

struct BridgeFont {
  BridgeString* Name = nullptr;
  std::int64_t Size = 0;
  std::int64_t Color = 0;
  std::int32_t Bold = 0;
  std::int32_t Reserved = 0;
};
static_assert(sizeof(BridgeFont) == 32);

/// Moves the view's pixels inside Rect by (DX, DY). With Invalidate in Flags, the uncovered area is painted again.
struct BridgeScroll {
  std::int32_t DX = 0;
  std::int32_t DY = 0;
  const std::int32_t* Rect = nullptr;  // left, top, right, bottom; null is the whole view
  const std::int32_t* Clip = nullptr;
  std::int32_t Flags = 0;
  static constexpr std::int32_t Invalidate = 2;
};

struct BridgeKeyEquivalent {
  std::int64_t Key = 0;
  std::int64_t Reserved = 0;
  std::int64_t Modifiers = 0;  // Command 1, Shift 2, Option 4
};
static_assert(sizeof(BridgeKeyEquivalent) == 24);

namespace WindowStyle {
constexpr std::int64_t Titled = 1, Closable = 2, Minimizable = 4, Resizable = 8, Tool = 0x20;
}
/// The levels of windows that stay on top.
namespace WindowLevel {
constexpr int Floating = 0, Menu = 1, HiddenWhenInactive = 2;
}
namespace WindowState {
constexpr int Normal = 0, Minimized = 1, Maximized = 2;
}

/// The values that QNWindowHitTest returns for points on the window's frame. Elsewhere, it returns other values.
namespace FramePart {
constexpr std::int64_t None = -1, Close = 0, Minimize = 1, Zoom = 2, Menu = 3, Help = 4;
}

namespace AlertType {
constexpr std::uint8_t Warning = 0, Error = 1, Information = 2, Confirmation = 3;
}
namespace AlertButton {
constexpr std::uint16_t Yes = 1, No = 2, Ok = 4, Cancel = 8, Abort = 0x10, Retry = 0x20, Ignore = 0x40;
}
namespace AlertAnswer {
constexpr std::int64_t Ok = 1, Cancel = 2, Abort = 3, Retry = 4, Ignore = 5, Yes = 6, No = 7;
}

/// The request of an open or save panel. The bridge writes Result, which the caller releases, and TypeIndex.
struct BridgePanel {
  BridgeString* Title = nullptr;
  BridgeArray* FileTypes = nullptr;  // extensions without a dot
  BridgeArray* Descriptions = nullptr;
  BridgeString* Folder = nullptr;
  BridgeString* FileName = nullptr;
  std::int32_t AllowMultiple = 0;
  std::int32_t FoldersOnly = 0;
  std::int64_t Reserved = 0;
  std::int64_t TypeIndex = 0;
  BridgeArray* Result = nullptr;
};
static_assert(sizeof(BridgePanel) == 72 && offsetof(BridgePanel, TypeIndex) == 56);

/// The state that all plug-ins with the same application object share. The objects may belong to another plug-in. Main
/// thread only.
struct TApplicationGlobalState {
  TControl* CaptureControl;
  TControl* MouseControl;
  TPopupMenu* PopupMenu;  // the open self-drawn menu
  std::uint32_t MouseFlags;
  std::uint32_t KeyChar;
  std::uint32_t KeyCode;
  std::uint32_t Reserved;
  BridgeHandle ModalView;
  TScreen* Screen;  // belongs to the plug-in that owns the application
  void* Reserved2;
  std::int32_t DragDropActive;
  std::int32_t Reserved3;
  TControl* HintControl;
  std::int64_t WindowOrderChanges;
  std::int64_t TerminateRequests;
  TCustomForm* KeyForm;
  TCustomForm* WindowCapture;
  TControl* GestureControl;
  void* HelpHandler[2];  // code and object
  std::int64_t DragTargetBelow;
  std::int64_t KeyDispatchDepth;
};
static_assert(sizeof(TApplicationGlobalState) == 152);
static_assert(offsetof(TApplicationGlobalState, ModalView) == 40);
static_assert(offsetof(TApplicationGlobalState, HintControl) == 72);
static_assert(offsetof(TApplicationGlobalState, HelpHandler) == 120);

/// Returns the event's result.
using BridgeCallback = std::int64_t (*)(BridgeHandle sender, void* data, std::int64_t kind, void* payload);

/// Simulated input, for tests and for keys that the editor of a hosted plug-in passes back.
struct BridgeInput {
  std::int32_t Kind = 0;    // MouseAction, or KeyDown, KeyUp
  std::int32_t Button = 0;  // as in BridgeMouse
  std::uint64_t Flags = 0;  // MouseFlag: modifiers
  double X = 0;             // in the window's content
  double Y = 0;
  double DeltaX = 0;
  double DeltaY = 0;
  std::int64_t KeyCode = 0;
  std::uint32_t Character = 0;
  std::int32_t Clicks = 1;  // 2 for a double click
  static constexpr std::int32_t KeyDown = 10, KeyUp = 11;
};

// clang-format off
/// All entries that are called, with their types. They are bound in this order.
#define MESHLO_COCOA_ENTRIES(X) \
  X(QNObjectCreate, BridgeHandle()) \
  X(QNObjectDispose, void(BridgeHandle object)) \
  X(QNObjectGetProp, void(BridgeHandle object, std::int64_t id, std::int64_t index, void* buffer, std::int64_t size)) \
  X(QNObjectPostCustomEvent, void(BridgeHandle application, BridgeHandle target, BridgeMessage* message)) \
  X(QNObjectSetEventHandler, void(BridgeHandle object, BridgeCallback callback, void* data)) \
  X(QNObjectSetProp, void(BridgeHandle object, std::int64_t id, std::int64_t index, const void* buffer, std::int64_t size)) \
  X(QNModuleGetPath, BridgeString*(void* module)) \
  /* The caller must release the application with QNApplicationRelease. */ \
  X(QNApplicationCreate, BridgeHandle()) \
  X(QNApplicationRetain, void(BridgeHandle application)) \
  X(QNApplicationRelease, void(BridgeHandle application)) \
  X(QNApplicationProcessMessages, void(BridgeHandle application)) \
  X(QNApplicationRun, void(BridgeHandle application)) \
  X(QNApplicationSetMainMenu, void(BridgeHandle application, BridgeHandle menu, void* applicationMenu)) \
  X(QNApplicationSetTopMosts, void(BridgeHandle application, std::int64_t level)) \
  X(QNApplicationTerminate, void(BridgeHandle application)) \
  X(QNApplicationGetGlobalState, TApplicationGlobalState*(BridgeHandle application)) \
  X(QNApplicationGetHandleFromView, BridgeHandle(BridgeHandle application, void* nativeView)) \
  X(QNCursorCreateCustomFromPixelsEx, BridgeHandle(const void* pixels1, const void* pixels2, const void* pixels3, const void* pixels4, std::int64_t width, std::int64_t height, double hotX, double hotY)) \
  X(QNBackingscale, double()) \
  X(QNCursorCreateStandard, BridgeHandle(std::int64_t kind)) \
  X(QNCursorActivate, void(BridgeHandle cursor)) \
  X(QNScreenGetCursorPos, void(BridgePoint* point)) \
  X(QNScreenSetCursorPos, void(double x, double y)) \
  X(QNScreenGetFont, void(std::int64_t index, BridgeString** name, std::int32_t* size)) \
  X(QNScreenGetMetric, std::int64_t(std::int64_t index)) \
  X(QNScreenGetSystemColor, std::int64_t(std::int64_t color)) \
  X(QNMonitorCreateAll, BridgeArray*()) \
  X(QNMonitorContainsWindow, std::int32_t(BridgeHandle monitor, BridgeHandle window)) \
  X(QNClipboardGetText, BridgeString*()) \
  X(QNClipboardHasFormat, std::uint8_t(std::uint16_t format)) \
  X(QNClipboardGetData, GlobalHandle(std::uint32_t format)) \
  X(QNClipboardSetData, std::int32_t(std::uint32_t format, GlobalHandle data)) \
  X(QNClipboardSetText, void(BridgeString* text)) \
  X(QNRegisterClipboardFormat, std::uint32_t(BridgeString* name)) \
  X(QNTimerCreate, BridgeHandle(std::int64_t milliseconds)) \
  X(QNRunAlert, std::int64_t(BridgeHandle window, BridgeString* text, BridgeString* information, std::uint8_t type, std::uint16_t buttons, BridgeArray* captions)) \
  X(QNRunOpenPanel, std::int32_t(BridgePanel* panel)) \
  X(QNRunSavePanel, std::int32_t(BridgePanel* panel)) \
  X(QNGetAppKitVersion, double()) \
  X(QNShellExecute, std::int64_t(BridgeString* operation, BridgeString* file, BridgeString* parameters, BridgeString* folder, BridgeArray* arguments, std::int64_t showCommand)) \
  X(QNWindowCreate, BridgeHandle(BridgeHandle application, std::int64_t style, BridgeRect frame)) \
  X(QNWindowClose, void(BridgeHandle window)) \
  X(QNWindowHitTest, std::int64_t(BridgeHandle window, double x, double y)) \
  X(QNWindowPostMouseEvent, void(BridgeHandle window, const BridgeMouse* event)) \
  X(QNWindowSetZOrder, void(BridgeHandle window, std::int64_t front)) \
  X(QNWindowShowModal, std::int64_t(BridgeHandle window, std::int64_t reserved)) \
  X(QNWindowToggleFullScreen, void(BridgeHandle window)) \
  X(QNWindowIgnoreMouseEvents, void(BridgeHandle window, std::int32_t ignore)) \
  X(QNMenuCreate, BridgeHandle()) \
  X(QNMenuAddItem, void(BridgeHandle menu, BridgeHandle item)) \
  X(QNMenuClear, void(BridgeHandle menu)) \
  X(QNMenuPopup, void(BridgeHandle menu, double x, double y)) \
  X(QNMenuItemCreate, BridgeHandle(BridgeString* caption)) \
  X(QNControlCreate, BridgeHandle(BridgeHandle application, BridgeRect frame)) \
  X(QNControlCreateEmptyNSView, BridgeHandle(BridgeHandle application, BridgeRect frame)) \
  X(QNControlCreateFromWindowRoot, BridgeHandle(BridgeHandle application, BridgeHandle window)) \
  X(QNControlInvalidate, void(BridgeHandle view, const BridgeRect* rect)) \
  X(QNControlSetParent, void(BridgeHandle view, BridgeHandle parent, BridgeHandle nextSibling)) \
  X(QNControlSetZOrder, void(BridgeHandle view, std::int64_t front)) \
  X(QNControlUpdate, void(BridgeHandle view)) \
  X(QNControlMakeTransparent, void(BridgeHandle view)) \
  X(QNGetMonitorColorSpace, void*()) \
  X(QNHasRetinaScreen, std::uint8_t()) \
  X(QNVstWindowCreate, VstWindow(void* parentView, std::uint8_t flag, float width, float height)) \
  X(QNVstWindowCreate2, VstWindow(void* parentView, std::uint8_t flag1, std::uint8_t flag2, float width, float height)) \
  X(QNVstWindowSetBounds, void(VstWindow window, float x, float y, float width, float height)) \
  X(QNVstWindowUpdateParent, void(VstWindow window)) \
  X(QNMakeScreenshot, std::int32_t(BridgeHandle window, BridgeString* pngFile)) \
  X(QNGlobalLock, void*(GlobalHandle block)) \
  X(QNGlobalUnlock, void(GlobalHandle block)) \
  X(QNGlobalFree, void(GlobalHandle block)) \
  X(QNGlobalSize, std::int64_t(GlobalHandle block)) \
  X(QNGlobalAlloc, GlobalHandle(std::int64_t flags, std::int64_t size)) \
  X(CRegionCreate, RegionHandle()) \
  X(CRegionDestroy, void(RegionHandle region)) \
  X(CRegionAdd, void(RegionHandle region, const RegionRect* rect)) \
  X(CRegionRemove, void(RegionHandle region, const RegionRect* rect)) \
  X(CRegionClip, void(RegionHandle source, const RegionRect* rect, RegionHandle destination)) \
  X(CRegionClear, void(RegionHandle region)) \
  X(CRegionOffsetBy, void(RegionHandle region, std::int64_t dx, std::int64_t dy)) \
  X(CRegionGetEncompassingRectangle, void(RegionHandle region, RegionRect* rect)) \
  X(CRegionIsSameAs, std::uint8_t(RegionHandle a, RegionHandle b)) \
  X(CRegionGetRectangles, void(RegionHandle region, RegionRect* rects, std::int64_t* count)) \
  X(CRegionDoAnd, void(RegionHandle a, RegionHandle b, RegionHandle destination, RegionHandle scratch)) \
  X(QNLoadVst, VstBundle(BridgeString* path)) \
  X(QNUnloadVst, void(VstBundle bundle)) \
  /* Any thread. If `code` is null, it only wakes up the run loop. */ \
  X(QNCallInMainThread, void(void (*code)(void*), void* data, std::int32_t wait)) \
  /* Gets the modifiers of the event that is being handled. Returns 0 if there is none. */ \
  X(QNCurrentEventFlags, std::int32_t(std::uint64_t* flags)) \
  X(QNKeyIsDown, std::int32_t(std::int64_t keyCode)) \
  X(QNCursorShow, void(std::int32_t show)) \
  /* These three objects send FiredEvent until they are disposed: before the run loop waits, when the descriptor can */ \
  /* be read, and after displays were added or removed. */ \
  X(QNRunLoopObserverCreate, BridgeHandle()) \
  X(QNSocketWatchCreate, BridgeHandle(std::int32_t descriptor)) \
  X(QNDisplayObserverCreate, BridgeHandle()) \
  /* Returns whether this is a view that paints, such as one from QNControlCreate. Accepts any pointer. */ \
  X(QNViewPaints, std::int32_t(BridgeHandle view)) \
  /* Back to front; the caller releases the list. */ \
  X(QNViewGetChildren, BridgeArray*(BridgeHandle view)) \
  /* Returns the window that contains the view, or null. */ \
  X(QNViewGetWindow, BridgeHandle(BridgeHandle view)) \
  X(QNWindowGetNumber, std::int64_t(BridgeHandle window)) \
  X(QNWindowFromNumber, BridgeHandle(std::int64_t number)) \
  /* Returns the frontmost visible window at the point, or 0. Only windows behind `belowNumber` count, unless that */ \
  /* is 0. */ \
  X(QNWindowNumberAtPoint, std::int64_t(double x, double y, std::int64_t belowNumber)) \
  /* Front to back; the caller releases the list. */ \
  X(QNApplicationGetWindows, BridgeArray*(BridgeHandle application)) \
  X(QNWindowOrderOut, void(BridgeHandle window)) \
  X(QNWindowOrderBack, void(BridgeHandle window)) \
  /* The window follows the mouse until the button is released. */ \
  X(QNWindowDrag, void(BridgeHandle window)) \
  /* Drags files or text out of the program, and returns the effect after the drop. */ \
  X(QNRunDrag, std::int32_t(const BridgeDragData* data, std::int32_t allowed, BridgeDragFeedback feedback, void* context)) \
  X(QNVstWindowClose, void(VstWindow window)) \
  /* The window keeps its position over the view. A size of 0 hides it. */ \
  X(QNVstWindowSetSize, void(VstWindow window, double width, double height)) \
  X(QNVstWindowGetSize, void(VstWindow window, BridgeSize* size)) \
  X(QNBundleGetFunction, void*(VstBundle bundle, const char* name)) \
  /* Any thread. Returns the text in Unicode normalization form C. The caller releases it. */ \
  X(QNStringCompose, BridgeString*(const BridgeString* text)) \
  /* Simulated input. The position of a drag event is relative to the window's content. */ \
  X(QNSendInput, std::int64_t(BridgeHandle window, const BridgeInput* input)) \
  X(QNSendDrag, void(BridgeHandle window, BridgeDrag* event)) \
  /* Prepared results for the next alerts, panels, menus and drags, which then do not appear. Without files, a panel */ \
  /* is canceled. If no item has the caption, a menu is dismissed. */ \
  X(QNPrepareAlert, void(std::int64_t answer)) \
  X(QNPreparePanel, void(BridgeArray* files, std::int64_t typeIndex)) \
  X(QNPrepareMenu, void(BridgeString* caption)) \
  X(QNPrepareDrag, void(std::int32_t effect))

/// Entries of the host's library that nothing calls.
#define MESHLO_COCOA_UNUSED_ENTRIES(X) \
  X(QNModuleGetInfoDictionaryValue) X(QNModuleGetResourcePath) X(QNApplicationCreateWithBundleId) \
  X(QNApplicationSetAsMain) X(QNCursorCreateCustom) X(QNCursorCreateCustomFromPixels) X(getSystemCursorScaling) \
  X(QNAutoreleasePoolCreate) X(QNRunColorPanel) X(QNRunFontPanel) X(QNRunSelectFolderPanel) X(QNGetFullUserName) \
  X(QNPlaySound) X(QNDownloadTextFileSynchronous) X(QNIsFileHidden) X(QNGetPhysicalMemory) \
  X(QNGetProcessUsedMemory) X(QNUnzipFile) X(QNZipFolder) X(QNAddDirectoryWatcher) X(QNRemoveDirectoryWatcher) \
  X(QNWindowCreateFromNib) X(QNWindowCreateFromWindow) X(QNMenuCreateFromWindow) X(QNControlCreateFromWindow) \
  X(QNControlRemoveFromWindow) X(QNUpdateWithoutScreenRefresh) X(QNGetMonitorDPI) X(QNParentedViewCreate) \
  X(QNVstWindowSetPaintCallback) X(QNVstWindowSetSendEventCallback) X(QNGlobalHandle) X(CRegionScrollRect) \
  X(CRegionIsEmpty) X(Mp3ToPcm2) X(AtomicEnqueue) X(AtomicDequeue) X(QNEnumVideoCaptureDevices) X(QNGetDeviceCaps) \
  X(QNStartCapture) X(QNStopCapture) X(QNSha256Encode) X(QNDownloadTextFileSynchronousWithError)
// clang-format on

}  // namespace meshlo
