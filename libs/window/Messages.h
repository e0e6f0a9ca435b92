#pragma once

#include <cstdint>

#include "raster/Types.h"
#include "runtime/Object.h"

// Windows-style messages: every notification between controls, forms and the application is a TMessage with a number
// and two parameters.

namespace meshlo {

enum WindowMessage : std::uint32_t {
  WM_DESTROY = 0x0002,
  WM_SIZE = 0x0005,  // LParam: client size, two 16-bit halves
  WM_SETFOCUS = 0x0007,
  WM_KILLFOCUS = 0x0008,
  WM_PAINT = 0x000F,  // WParam: the view's paint context
  WM_CLOSE = 0x0010,
  WM_ERASEBKGND = 0x0014,
  WM_CANCELMODE = 0x001F,
  WM_SETCURSOR = 0x0020,  // WParam: the view, LParam: a HitTestCode
  WM_MOUSEACTIVATE = 0x0021,
  WM_WINDOWPOSCHANGING = 0x0046,  // LParam: TWindowPos*
  WM_WINDOWPOSCHANGED = 0x0047,
  WM_CONTEXTMENU = 0x007B,  // LParam: screen point
  WM_NCCALCSIZE = 0x0083,   // LParam: TRect* to be shrunk by the non-client area
  WM_NCHITTEST = 0x0084,
  WM_NCPAINT = 0x0085,
  WM_NCACTIVATE = 0x0086,
  WM_GETDLGCODE = 0x0087,  // Result: DLGC_ bits
  WM_NCMOUSEMOVE = 0x00A0,
  WM_NCLBUTTONDOWN = 0x00A1,
  WM_NCLBUTTONUP = 0x00A2,
  WM_NCLBUTTONDBLCLK = 0x00A3,
  WM_NCRBUTTONDOWN = 0x00A4,
  WM_NCRBUTTONUP = 0x00A5,
  WM_NCRBUTTONDBLCLK = 0x00A6,
  WM_NCMBUTTONDOWN = 0x00A7,
  WM_NCMBUTTONUP = 0x00A8,
  WM_NCMBUTTONDBLCLK = 0x00A9,
  WM_NCXBUTTONDOWN = 0x00AB,
  WM_NCXBUTTONUP = 0x00AC,
  WM_NCXBUTTONDBLCLK = 0x00AD,
  WM_KEYDOWN = 0x0100,
  WM_KEYUP = 0x0101,
  WM_CHAR = 0x0102,  // WParam: the character; sent on as CM_DIALOGKEY if the control does not handle it
  WM_SYSKEYDOWN = 0x0104,
  WM_SYSKEYUP = 0x0105,
  WM_KEYLAST = 0x0108,
  WM_MOUSEMOVE = 0x0200,  // WParam: mouse flags, LParam: client point
  WM_LBUTTONDOWN = 0x0201,
  WM_LBUTTONUP = 0x0202,
  WM_LBUTTONDBLCLK = 0x0203,
  WM_RBUTTONDOWN = 0x0204,
  WM_RBUTTONUP = 0x0205,
  WM_RBUTTONDBLCLK = 0x0206,
  WM_MBUTTONDOWN = 0x0207,
  WM_MBUTTONUP = 0x0208,
  WM_MBUTTONDBLCLK = 0x0209,
  WM_MOUSEWHEEL = 0x020A,   // WParam: flags low, signed delta high; LParam: screen point
  WM_XBUTTONDOWN = 0x020B,  // the high half of WParam: 1 back, 2 forward
  WM_XBUTTONUP = 0x020C,
  WM_XBUTTONDBLCLK = 0x020D,
  WM_MOUSEHWHEEL = 0x020E,
  WM_CAPTURECHANGED = 0x0215,
  WM_ENTERSIZEMOVE = 0x0231,
  WM_EXITSIZEMOVE = 0x0232,
  WM_TOUCH = 0x0240,  // WParam: number of inputs, LParam: their handle
  WM_CUT = 0x0300,
  WM_COPY = 0x0301,
  WM_PASTE = 0x0302,
  WM_CLEAR = 0x0303,
  WM_UNDO = 0x0304,
  WM_APPCOMMAND = 0x0319,  // the high half of LParam: the command, with the device in its upper four bits
};

enum ControlMessage : std::uint32_t {
  CM_ACTIVATE = 0xB000,
  CM_DEACTIVATE = 0xB001,
  CM_CANCELMODE = 0xB004,
  CM_DIALOGNAVKEY = 0xB005,  // WParam: key code, LParam: key data
  CM_DIALOGKEY = 0xB006,
  CM_FOCUSCHANGED = 0xB007,        // LParam: the control
  CM_PARENTFONTCHANGED = 0xB008,   // WParam non-zero: LParam is the TFont* to take
  CM_PARENTCOLORCHANGED = 0xB009,  // WParam non-zero: LParam is the color to take
  CM_HITTEST = 0xB00A,             // Result non-zero: the point hits the control
  CM_VISIBLECHANGED = 0xB00B,
  CM_ENABLEDCHANGED = 0xB00C,
  CM_COLORCHANGED = 0xB00D,
  CM_FONTCHANGED = 0xB00E,
  CM_CURSORCHANGED = 0xB00F,
  CM_CTL3DCHANGED = 0xB010,
  CM_PARENTCTL3DCHANGED = 0xB011,
  CM_TEXTCHANGED = 0xB012,
  CM_MOUSEENTER = 0xB013,  // then also sent to the parent, with the child in LParam
  CM_MOUSELEAVE = 0xB014,
  CM_APPKEYDOWN = 0xB016,
  CM_SHOWINGCHANGED = 0xB019,
  CM_ENTER = 0xB01A,
  CM_EXIT = 0xB01B,
  CM_DESIGNHITTEST = 0xB01C,
  CM_WANTSPECIALKEY = 0xB01E,  // Result non-zero: the control handles the key itself
  CM_INVOKEHELP = 0xB01F,
  CM_FREEFORM = 0xB021,
  CM_SHOWHINTCHANGED = 0xB022,
  CM_PARENTSHOWHINTCHANGED = 0xB023,
  CM_TABSTOPCHANGED = 0xB028,
  CM_CONTROLLISTCHANGE = 0xB02C,  // WParam: the child, LParam: 1 inserted, 0 removed
  CM_DESCENDANTKEY = 0xB02E,
  CM_RECREATEWND = 0xB033,
  CM_CONTROLCHANGE = 0xB036,  // like CM_CONTROLLISTCHANGE, but after the child was added or before it is removed
  CM_BIDIMODECHANGED = 0xB03C,
  CM_PARENTBIDIMODECHANGED = 0xB03D,
  CM_MIRRORED = 0xB03E,
  CM_ACTIONUPDATE = 0xB03F,  // LParam: the action
  CM_ACTIONEXECUTE = 0xB040,
  CM_MOUSEWHEEL = 0xB043,  // WParam: shift state low byte, signed delta high; passed up the parents until handled
  CM_DOUBLEBUFFEREDCHANGED = 0xB04F,
  CM_PARENTDOUBLEBUFFEREDCHANGED = 0xB050,
  CM_PARENTTABLETOPTIONSCHANGED = 0xB058,
  CM_RELEASE = 0xB064,
  CM_CONTROLSIZECHANGED = 0xB065,
  // Posted by other threads. WParam: left and top, LParam: right and bottom; both 0 for the whole control.
  CM_INVALIDATE = 0xB066,
  CM_MOUSEWHEELHORZ = 0xB067,
};

constexpr int WheelNotch = 120;  // the delta of one notch in wheel messages

/// Results of WM_GETDLGCODE: the keys that the control handles itself instead of the form's navigation.
constexpr std::int64_t DLGC_WANTARROWS = 1, DLGC_WANTTAB = 2, DLGC_WANTALLKEYS = 4;

/// Added to the number of a key message that is sent to the control behind a window.
constexpr std::uint32_t CN_BASE = 0xBC00;
constexpr std::uint32_t CN_KEYDOWN = CN_BASE + WM_KEYDOWN;
constexpr std::uint32_t CN_KEYUP = CN_BASE + WM_KEYUP;

enum HitTestCode : int {
  HTTRANSPARENT = -1,
  HTNOWHERE = 0,
  HTCLIENT = 1,
  HTCAPTION = 2,
  HTSYSMENU = 3,
  HTVSCROLL = 7,
  HTMINBUTTON = 8,
  HTMAXBUTTON = 9,
  HTBOTTOMRIGHT = 17,
  HTCLOSE = 20,
  HTHELP = 21,
};

/// X in the low, Y in the high 16 bits.
constexpr std::int64_t PointToLParam(TPoint p) {
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(p.Y) << 16 | (static_cast<std::uint32_t>(p.X) & 0xFFFF));
}
constexpr TPoint LParamToPoint(std::int64_t value) {
  return {static_cast<std::int16_t>(value), static_cast<std::int16_t>(value >> 16)};
}
constexpr std::int16_t HighWord(std::uint64_t value) { return static_cast<std::int16_t>(value >> 16); }
constexpr std::uint16_t LowWord(std::uint64_t value) { return static_cast<std::uint16_t>(value); }

constexpr bool IsMouseMessage(std::uint32_t number) { return number >= WM_MOUSEMOVE && number <= WM_MOUSEHWHEEL; }

/// Returns the difference between the message numbers of a button and of the left button. Numbered as TMouseButton.
constexpr std::uint32_t MouseButtonOffset(int button) {
  const std::uint32_t down = button <= 0   ? WM_LBUTTONDOWN
                             : button == 1 ? WM_RBUTTONDOWN
                             : button == 2 ? WM_MBUTTONDOWN
                                           : WM_XBUTTONDOWN;
  return down - WM_LBUTTONDOWN;
}
/// Returns the WParam of a button message. `low` holds the mouse flags or the HitTestCode.
constexpr std::uint64_t MouseButtonParam(int button, std::uint64_t low) {
  return (low & 0xFFFF) | (button > 2 ? static_cast<std::uint64_t>(button - 2) << 16 : 0);
}

/// The parameter of WM_WINDOWPOSCHANGING and WM_WINDOWPOSCHANGED.
struct TWindowPos {
  void* Handle = nullptr;
  void* InsertAfter = nullptr;
  std::int32_t X = 0;
  std::int32_t Y = 0;
  std::int32_t Width = 0;
  std::int32_t Height = 0;
  std::int32_t Flags = 0;
};

}  // namespace meshlo
