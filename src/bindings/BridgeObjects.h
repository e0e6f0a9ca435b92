#pragma once

#include <cstdint>
#include <memory>

#include "bindings/CocoaBridge.h"
#include "platform/Geometry.h"
#include "runtime/Event.h"
#include "runtime/Text.h"

// The small vocabulary over the bridge's entries: texts, rectangles, typed properties and events. Main thread only.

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
/// Empty for null. The argument stays the caller's.
String CFStringToString(const BridgeString* text);

BridgeRect RectToNSRect(const TRect& rect);
/// Cuts toward zero.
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

/// One event of a bridge object while it is being handled.
struct TEventData {
  void* Payload = nullptr;  // the kind's record, owned by the bridge unless the kind says otherwise
  std::int32_t Kind = 0;
  std::int32_t Result = 0;  // set by the handler, goes back to the bridge
  BridgeHandle Sender = nullptr;

  TEventData(BridgeHandle sender, std::int32_t kind, void* payload) : Payload(payload), Kind(kind), Sender(sender) {}
  template <class T>
  T& As() {
    return *static_cast<T*>(Payload);
  }
};
using TBridgeEvent = Event<void(TEventData&)>;

/// Every event of the object calls the handler, in place of an earlier one. An empty handler stops the delivery.
void ObjectSetEventHandler(BridgeHandle object, TBridgeEvent handler);

/// Called in a catch block with the exception that left an event handler; the framework shows it. Without one, the
/// message goes to standard error.
void SetBridgeExceptionHandler(void (*handler)());

bool IsAppKit833OrLater();
/// 2 when a high-density screen is present, else the value.
std::int32_t GetRetinaScale(std::int32_t value);
/// True when the native view is one of the bridge's own views that paint, false for null and for plain ones.
bool IsQNControlView(void* view);
BridgeKeyEquivalent BuildKeyEquivalent(std::int64_t key, bool control, bool shift, bool alt);

VstBundle LoadVstBundle(StringView path);
void UnloadVstBundle(VstBundle bundle);
void* GetBundleFunction(VstBundle bundle, const char* name);

/// A native window over the parent view (a control's GetNSView) for a hosted editor. What comes back is the X11 window
/// id that the editor is opened in; null without an X11 display.
VstWindow CreateVstWindow(void* parentView, bool flag, float width, float height);
VstWindow CreateVstWindow2(void* parentView, bool flag1, bool flag2, float width, float height);
void CloseVstWindow(VstWindow window);
/// In screen coordinates.
void SetVstWindowBounds(VstWindow window, float x, float y, float width, float height);
/// Keeps its place over the view. Without a size it is hidden.
void SetVstWindowSize(VstWindow window, int width, int height);
/// 0 and 0 when there is no such window.
TPoint GetVstWindowSize(VstWindow window);
/// Puts the window in front of the views around it.
void UpdateVstWindowParent(VstWindow window);

}  // namespace meshlo
