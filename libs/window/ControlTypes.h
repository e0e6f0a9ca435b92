#pragma once

#include <cstdint>

#include "raster/Types.h"
#include "runtime/Event.h"

// The enumerations, sets and event types of controls. A set is an integer; its members combine with |.

namespace meshlo {

class TControl;
class TDragDockObject;
class TDragObject;
class TWinControl;

enum TAlign : std::uint8_t { alNone, alTop, alBottom, alLeft, alRight, alClient, alCustom };

using TAnchors = std::uint8_t;
constexpr TAnchors akLeft = 1, akTop = 2, akRight = 4, akBottom = 8;

enum TBiDiMode : std::uint8_t { bdLeftToRight, bdRightToLeft, bdRightToLeftNoAlign, bdRightToLeftReadingOnly };
enum TAlignment : std::uint8_t { taLeftJustify, taRightJustify, taCenter };
enum TBorderStyle : std::uint8_t { bsNone, bsSingle, bsSizeable, bsDialog, bsToolWindow, bsSizeToolWin };
enum TBevelCut : std::uint8_t { bvNone, bvLowered, bvRaised, bvSpace };
enum TBevelKind : std::uint8_t { bkNone, bkTile, bkSoft, bkFlat };
using TBevelEdges = std::uint8_t;
constexpr TBevelEdges beLeft = 1, beTop = 2, beRight = 4, beBottom = 8;
enum TDragKind : std::uint8_t { dkDrag, dkDock };
enum TDragMode : std::uint8_t { dmManual, dmAutomatic };
/// How docked controls are arranged: doHorizontal stacks them, doVertical places them side by side.
enum TDockOrientation : std::uint8_t { doNone, doHorizontal, doVertical };
enum TDragState : std::uint8_t { dsDragEnter, dsDragLeave, dsDragMove };
enum THelpType : std::uint8_t { htKeyword, htContext };
/// mbX1 and mbX2 are the back and forward buttons.
enum TMouseButton : std::uint8_t { mbLeft, mbRight, mbMiddle, mbX1, mbX2 };
/// The position that MouseUp receives when a press is canceled, for example by a dialog that opens. The user has not
/// released the button there.
constexpr TPoint CanceledPress{-1, -1};
enum TMouseActivate : std::uint8_t { maDefault, maActivate, maActivateAndEat, maNoActivate, maNoActivateAndEat };

/// The native library calls the Ctrl key Command, and the Alt key Option. ssTouch and ssPen mark touch input.
using TShiftState = std::uint32_t;
constexpr TShiftState ssShift = 1, ssAlt = 2, ssCtrl = 4, ssLeft = 8, ssRight = 16, ssMiddle = 32, ssDouble = 64;
constexpr TShiftState ssSuper = 0x8000, ssTouch = 0x10000, ssPen = 0x20000;

using TCursor = std::int16_t;
constexpr TCursor crDefault = 0, crArrow = -2, crCross = -3, crIBeam = -4, crSizeNESW = -6, crSizeNS = -7,
                  crSizeNWSE = -8, crSizeWE = -9, crUpArrow = -10, crHourGlass = -11, crDrag = -12, crNoDrop = -13,
                  crHSplit = -14, crVSplit = -15, crMultiDrag = -16, crDataWait = -17, crNo = -18, crAppStart = -19,
                  crHelp = -20, crHandPoint = -21, crSizeAll = -22;

/// System colors, which ColorToRGB resolves.
constexpr TColor SystemColor(int index) { return static_cast<TColor>(0xFF000000u | static_cast<unsigned>(index)); }
constexpr TColor clWindow = SystemColor(0x05), clBtnFace = SystemColor(0x0F), clBtnShadow = SystemColor(0x10),
                 clHighlight = SystemColor(0x0D), clBtnText = SystemColor(0x12), clBtnHighlight = SystemColor(0x14);

using TControlStyle = std::uint32_t;
constexpr TControlStyle csAcceptsControls = 1u << 0;  // a container
constexpr TControlStyle csCaptureMouse = 1u << 1;     // a left press captures the mouse until the release
constexpr TControlStyle csClickEvents = 1u << 3;      // a press and release inside calls Click
constexpr TControlStyle csSetCaption = 1u << 5;
constexpr TControlStyle csOpaque = 1u << 6;        // paints its whole rectangle
constexpr TControlStyle csDoubleClicks = 1u << 7;  // if not set, a double click is a second press
constexpr TControlStyle csFixedWidth = 1u << 8;    // scaling keeps the width
constexpr TControlStyle csFixedHeight = 1u << 9;
constexpr TControlStyle csNoDesignVisible = 1u << 10;
constexpr TControlStyle csNoStdEvents = 1u << 12;   // receives no mouse events
constexpr TControlStyle csActionClient = 1u << 15;  // has an action
constexpr TControlStyle csNeedsBorderPaint = 1u << 17;
constexpr TControlStyle csParentBackground = 1u << 18;
constexpr TControlStyle csTouch = 1u << 24;             // takes touch points; ignores mouse events made from them
constexpr TControlStyle csTransparent = 1u << 25;       // a self-drawn control that shows its parent behind it
constexpr TControlStyle csAltKeysToControl = 1u << 26;  // keys with Option reach the control before any menu
constexpr TControlStyle csNativeClick = 1u << 27;       // the view itself reports clicks
constexpr TControlStyle csNoOwnView = 1u << 28;         // has no native view
constexpr TControlStyle csNativeMouseUp = 1u << 29;     // releases sent by code do not reach the native window
constexpr TControlStyle csNativeView = 1u << 30;        // set when a plain native view is created
constexpr TControlStyle DefaultControlStyle = csCaptureMouse | csClickEvents | csSetCaption | csDoubleClicks;

using TControlState = std::uint32_t;
constexpr TControlState csLButtonDown = 1u << 0;
constexpr TControlState csClicked = 1u << 1;
constexpr TControlState csPalette = 1u << 2;
constexpr TControlState csReadingState = 1u << 3;
constexpr TControlState csAlignmentNeeded = 1u << 4;  // requested while alignment was disabled
constexpr TControlState csFocusing = 1u << 5;
constexpr TControlState csCreating = 1u << 6;
constexpr TControlState csPaintCopy = 1u << 7;
constexpr TControlState csDestroyingHandle = 1u << 9;
constexpr TControlState csForwardingWheel = 1u << 12;
constexpr TControlState csAligning = 1u << 14;  // new bounds are not stored as the explicit ones

/// The properties that were set since the last scaling. While a form definition loads, only these are scaled.
using TScalingFlags = std::uint8_t;
constexpr TScalingFlags sfLeft = 1, sfTop = 2, sfWidth = 4, sfHeight = 8, sfFont = 16;

enum TInteractiveGesture : std::uint8_t { igZoom = 1, igPan = 2, igRotate = 4, igTwoFingerTap = 8, igPressAndTap = 16 };
enum TInteractiveGestureOption : std::uint8_t {
  igoPanSingleFingerHorizontal = 1,
  igoPanSingleFingerVertical = 2,
  igoPanInertia = 4,
  igoPanGutter = 8,
  igoParentPassthrough = 16
};
enum TTabletOption : std::uint16_t {
  toPressAndHold = 1,
  toPenTapFeedback = 2,
  toPenBarrelFeedback = 4,
  toTouchUIForceOn = 8,
  toTouchUIForceOff = 16,
  toTouchSwitch = 32,
  toFlicks = 64,
  toSmoothScrolling = 128,
  toFlickFallbackKeys = 256
};

/// The interactive gestures that a control handles. Each field is a set.
struct TTouchManager {
  std::uint8_t InteractiveGestures = 0;
  std::uint8_t InteractiveGestureOptions = 0;
  std::uint16_t TabletOptions = 0;
};

constexpr std::int16_t GestureZoom = 259, GesturePan = 260, GestureRotate = 261, GestureTwoFingerTap = 262,
                       GesturePressAndTap = 263;
constexpr std::uint8_t gfBegin = 1, gfInertia = 2, gfEnd = 4;

struct TGestureEventInfo {
  std::int16_t GestureID = 0;
  TPoint Location;  // screen coordinates on the way to a control, its client coordinates in OnGesture
  std::uint8_t Flags = 0;
  double Angle = 0;
  TPoint InertiaVector;
  std::int32_t Distance = 0;
  TPoint TapLocation;
};

using TMouseEvent = Event<void(TObject* sender, TMouseButton button, TShiftState shift, int x, int y)>;
using TMouseMoveEvent = Event<void(TObject* sender, TShiftState shift, int x, int y)>;
using TMouseWheelEvent =
    Event<void(TObject* sender, TShiftState shift, int wheelDelta, TPoint mousePos, bool& handled)>;
using TMouseWheelStepEvent = Event<void(TObject* sender, TShiftState shift, TPoint mousePos, bool& handled)>;
using TMouseActivateEvent = Event<void(TObject* sender, TMouseButton button, TShiftState shift, int x, int y,
                                       int hitTest, TMouseActivate& activate)>;
using TContextPopupEvent = Event<void(TObject* sender, TPoint mousePos, bool& handled)>;
using TCanResizeEvent = Event<void(TObject* sender, int& newWidth, int& newHeight, bool& resize)>;
using TConstrainedResizeEvent =
    Event<void(TObject* sender, int& minWidth, int& minHeight, int& maxWidth, int& maxHeight)>;
/// The source is the dragged control, or the drag object that a handler of OnStartDrag created.
using TDragOverEvent = Event<void(TObject* sender, TObject* source, int x, int y, TDragState state, bool& accept)>;
using TDragDropEvent = Event<void(TObject* sender, TObject* source, int x, int y)>;
using TStartDragEvent = Event<void(TObject* sender, TDragObject*& dragObject)>;
using TStartDockEvent = Event<void(TObject* sender, TDragDockObject*& dragObject)>;
/// The target is nullptr if the drop was not accepted. The point is where the drag ended, in the target's client
/// coordinates, or in screen coordinates if no target was there. If a target rejected the drop, the point is (0, 0).
using TEndDragEvent = Event<void(TObject* sender, TObject* target, int x, int y)>;
using TDockOverEvent =
    Event<void(TObject* sender, TDragDockObject* source, int x, int y, TDragState state, bool& accept)>;
using TDockDropEvent = Event<void(TObject* sender, TDragDockObject* source, int x, int y)>;
/// `influenceRect` is the screen area in which a release of the mouse docks the control.
using TGetSiteInfoEvent =
    Event<void(TObject* sender, TControl* client, TRect& influenceRect, TPoint mousePos, bool& canDock)>;
using TUnDockEvent = Event<void(TObject* sender, TControl* client, TWinControl* newTarget, bool& allow)>;
using TGestureEvent = Event<void(TObject* sender, const TGestureEventInfo& info, bool& handled)>;
using TKeyEvent = Event<void(TObject* sender, std::uint16_t& key, TShiftState shift)>;
using TKeyPressEvent = Event<void(TObject* sender, char16_t& key)>;
using TCloseQueryEvent = Event<void(TObject* sender, bool& canClose)>;

}  // namespace meshlo
