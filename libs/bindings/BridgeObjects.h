#pragma once

#include <cstdint>
#include <memory>

#include "bindings/CocoaBridge.h"
#include "platform/Geometry.h"
#include "runtime/Event.h"
#include "runtime/Text.h"

// Typed functions for the entries of the bridge: strings, rectangles, properties and events. Main thread only.

namespace meshlo {

struct BridgeRelease {
  template <class T>
  void operator()(T* value) const {
    ReleaseBridge(value);
  }
};
using TBridgeText = std::unique_ptr<BridgeString, BridgeRelease>;
using TBridgeList = std::unique_ptr<BridgeArray, BridgeRelease>;

TBridgeText StringToCFString(StringView text);
/// Returns an empty string for nullptr. The caller continues to own the argument.
String CFStringToString(const BridgeString* text);

BridgeRect RectToNSRect(const TRect& rect);
/// Rounds all edges toward zero.
TRect NSRectToRect(const BridgeRect& rect);
inline BridgePoint PointToNSPoint(TPoint point) { return {double(point.X), double(point.Y)}; }
inline TPoint NSPointToPoint(BridgePoint point) { return {std::int32_t(point.X), std::int32_t(point.Y)}; }

bool ObjectGetPropBool(BridgeHandle object, int id, int index = 0);
void* ObjectGetPropPointer(BridgeHandle object, int id);
BridgeHandle ObjectGetPropHandle(BridgeHandle object, int id);
std::int32_t ObjectGetPropInt(BridgeHandle object, int id);
std::int64_t ObjectGetPropInt64(BridgeHandle object, int id, int index = 0);
TPoint ObjectGetPropPoint(BridgeHandle object, int id);
TRect ObjectGetPropRect(BridgeHandle object, int id, int index = 0);
BridgeSize ObjectGetPropSize(BridgeHandle object, int id);
String ObjectGetPropString(BridgeHandle object, int id);

void ObjectSetPropBool(BridgeHandle object, int id, bool value, int index = 0);
void ObjectSetPropInt(BridgeHandle object, int id, std::int32_t value);
void ObjectSetPropHandle(BridgeHandle object, int id, BridgeHandle value);
void ObjectSetPropPointer(BridgeHandle object, int id, const void* value);
void ObjectSetPropRect(BridgeHandle object, int id, const TRect& value);
void ObjectSetPropSize(BridgeHandle object, int id, float width, float height);
void ObjectSetPropString(BridgeHandle object, int id, StringView value);

/// An event of a bridge object, as passed to its handler.
struct TEventData {
  void* Payload = nullptr;  // the event's record; the bridge owns it, unless the comment on the kind says otherwise
  std::int32_t Kind = 0;
  std::int32_t Result = 0;  // set by the handler, and returned to the bridge
  BridgeHandle Sender = nullptr;

  TEventData(BridgeHandle sender, std::int32_t kind, void* payload) : Payload(payload), Kind(kind), Sender(sender) {}
  template <class T>
  T& As() {
    return *static_cast<T*>(Payload);
  }
};
using TBridgeEvent = Event<void(TEventData&)>;

/// Sets the handler for all events of the object. It replaces an earlier one. An empty handler stops the delivery.
void ObjectSetEventHandler(BridgeHandle object, TBridgeEvent handler);

/// The handler is called in a catch block when an event handler has thrown an exception. The window framework sets one
/// that shows the exception. Without it, the message goes to standard error.
void SetBridgeExceptionHandler(void (*handler)());

bool IsAppKit833OrLater();
/// Returns 2 if there is a high-density screen, otherwise the value.
std::int32_t GetRetinaScale(std::int32_t value);
/// Returns whether the native view is one of the bridge's views that paint. False for nullptr and for empty views.
bool IsQNControlView(void* view);
BridgeKeyEquivalent BuildKeyEquivalent(std::int64_t key, bool control, bool shift, bool alt);

VstBundle LoadVstBundle(StringView path);
void UnloadVstBundle(VstBundle bundle);
void* GetBundleFunction(VstBundle bundle, const char* name);

/// Creates a native window over the parent view for the editor of a hosted plug-in. `parentView` is the result of a
/// control's GetNSView. Returns the ID of the X11 window in which the plug-in opens its editor, or nullptr without an
/// X11 display.
VstWindow CreateVstWindow(void* parentView, bool flag, float width, float height);
VstWindow CreateVstWindow2(void* parentView, bool flag1, bool flag2, float width, float height);
void CloseVstWindow(VstWindow window);
/// `x` and `y` are screen coordinates.
void SetVstWindowBounds(VstWindow window, float x, float y, float width, float height);
/// The window keeps its position over the view. A size of 0 hides it.
void SetVstWindowSize(VstWindow window, int width, int height);
/// Returns a size of 0 if there is no such window.
TPoint GetVstWindowSize(VstWindow window);
/// Raises the window above the views around it.
void RaiseVstWindow(VstWindow window);

}  // namespace meshlo
