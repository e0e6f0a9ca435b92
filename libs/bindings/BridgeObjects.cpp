/*
 * Wraps the entries of the Cocoa table in typed functions. Properties pass through the templates
 * Get and Set, which hand the bridge the address and size of a value, while the named functions
 * convert between the bridge's types and the program's. Events of all objects arrive in one
 * trampoline, which calls the handler that was registered for the object. Property access and
 * handler registration check for a null entry, but the direct calls through Cocoa further down
 * need a successful BindQuenloCocoa first.
 */
#include "bindings/BridgeObjects.h"

#include <cstdio>

#include "runtime/DiskName.h"
#include "runtime/Exceptions.h"

namespace meshlo {

namespace {

void (*exceptionHandler)() = nullptr;

// The value starts as zero, so a caller gets 0, false or nullptr if the entry is not bound. The
// size of T tells the bridge how much memory it may fill, so T must match the type of the
// property.
template <class T>
T Get(BridgeHandle object, int id, int index = 0) {
  T value{};
  if (Cocoa.QNObjectGetProp) Cocoa.QNObjectGetProp(object, id, index, &value, sizeof value);
  return value;
}

template <class T>
void Set(BridgeHandle object, int id, const T& value, int index = 0) {
  if (Cocoa.QNObjectSetProp) Cocoa.QNObjectSetProp(object, id, index, &value, sizeof value);
}

void ReportHandlerException() {
  if (exceptionHandler) return exceptionHandler();
  std::fprintf(stderr, "%s\n", ToUtf8(CurrentExceptionMessage()).c_str());
}

// `data` is the heap copy made by ObjectSetEventHandler. The Released event ends its life and is
// not passed on to the handler. Exceptions stop here and do not reach the bridge; a Result that
// was set before the exception is still returned.
std::int64_t BridgeEventTrampoline(BridgeHandle sender, void* data, std::int64_t kind, void* payload) {
  auto* handler = static_cast<TBridgeEvent*>(data);
  if (kind == ObjectEvent::Released) {
    delete handler;
    return 0;
  }
  TEventData event(sender, static_cast<std::int32_t>(kind), payload);
  try {
    // Call a copy, because the handler may free the object, and this registration with it.
    const TBridgeEvent code = *handler;
    code(event);
  } catch (...) {
    ReportHandlerException();
  }
  return event.Result;
}

}  // namespace

TBridgeText StringToCFString(StringView text) { return TBridgeText(NewBridgeString(text)); }

String CFStringToString(const BridgeString* text) { return text ? String(text->View()) : String(); }

// The subtraction uses 64 bits, because the width can exceed 32 bits: from -2000000000 to
// 2000000000 it is 4000000000.
BridgeRect RectToNSRect(const TRect& rect) {
  return {double(rect.Left), double(rect.Top), double(std::int64_t{rect.Right} - rect.Left),
          double(std::int64_t{rect.Bottom} - rect.Top)};
}

// Adds before it truncates, so that the far edge itself is rounded. X 0.6 and Width 1.6 give a
// right edge of 2.2, hence 2; truncating both first would give 1.
TRect NSRectToRect(const BridgeRect& rect) {
  return {std::int32_t(rect.X), std::int32_t(rect.Y), std::int32_t(rect.X + rect.Width),
          std::int32_t(rect.Y + rect.Height)};
}

bool ObjectGetPropBool(BridgeHandle object, int id, int index) { return Get<std::int32_t>(object, id, index) != 0; }
void* ObjectGetPropPointer(BridgeHandle object, int id) { return Get<void*>(object, id); }
BridgeHandle ObjectGetPropHandle(BridgeHandle object, int id) { return Get<BridgeHandle>(object, id); }
// Integer properties are exchanged as 64-bit values, also by ObjectSetPropInt. The result keeps
// the low 32 bits.
std::int32_t ObjectGetPropInt(BridgeHandle object, int id) {
  return static_cast<std::int32_t>(Get<std::int64_t>(object, id));
}
std::int64_t ObjectGetPropInt64(BridgeHandle object, int id, int index) { return Get<std::int64_t>(object, id, index); }
TPoint ObjectGetPropPoint(BridgeHandle object, int id) { return NSPointToPoint(Get<BridgePoint>(object, id)); }
TRect ObjectGetPropRect(BridgeHandle object, int id, int index) {
  return NSRectToRect(Get<BridgeRect>(object, id, index));
}
BridgeSize ObjectGetPropSize(BridgeHandle object, int id) { return Get<BridgeSize>(object, id); }
// The string from the bridge is owned here and released after its text has been copied.
String ObjectGetPropString(BridgeHandle object, int id) {
  return CFStringToString(TBridgeText(Get<BridgeString*>(object, id)).get());
}

// True is written as -1, with all bits set. Reading accepts any value other than 0 as true.
void ObjectSetPropBool(BridgeHandle object, int id, bool value, int index) {
  Set<std::int32_t>(object, id, value ? -1 : 0, index);
}
void ObjectSetPropInt(BridgeHandle object, int id, std::int32_t value) { Set<std::int64_t>(object, id, value); }
void ObjectSetPropHandle(BridgeHandle object, int id, BridgeHandle value) { Set(object, id, value); }
void ObjectSetPropPointer(BridgeHandle object, int id, const void* value) { Set(object, id, value); }
void ObjectSetPropRect(BridgeHandle object, int id, const TRect& value) { Set(object, id, RectToNSRect(value)); }
void ObjectSetPropSize(BridgeHandle object, int id, float width, float height) {
  Set(object, id, BridgeSize{width, height});
}
// If no bridge string can be created, the property keeps its value. The string created here is
// released on return.
void ObjectSetPropString(BridgeHandle object, int id, StringView value) {
  if (const TBridgeText text = StringToCFString(value)) Set(object, id, text.get());
}

// The bridge gets a heap copy of the handler, which the trampoline deletes at the Released event.
// The entry is checked before the allocation, because without the bridge nothing would ever delete
// the copy.
void ObjectSetEventHandler(BridgeHandle object, TBridgeEvent handler) {
  if (!Cocoa.QNObjectSetEventHandler) return;
  if (!handler) return Cocoa.QNObjectSetEventHandler(object, nullptr, nullptr);
  Cocoa.QNObjectSetEventHandler(object, BridgeEventTrampoline, new TBridgeEvent(handler));
}

void SetBridgeExceptionHandler(void (*handler)()) { exceptionHandler = handler; }

bool IsAppKit833OrLater() { return Cocoa.QNGetAppKitVersion() >= 833.0; }

std::int32_t GetRetinaScale(std::int32_t value) { return Cocoa.QNHasRetinaScreen() ? 2 : value; }

bool IsQNControlView(void* view) { return view && Cocoa.QNViewPaints(static_cast<BridgeHandle>(view)) != 0; }

BridgeKeyEquivalent BuildKeyEquivalent(std::int64_t key, bool control, bool shift, bool alt) {
  // The modifiers are bits: control is 1, shift is 2 and alt is 4, so control with alt gives 5.
  return {key, 0, (control ? 1 : 0) | (shift ? 2 : 0) | (alt ? 4 : 0)};
}

// The temporary bridge string lives until the end of the full expression, and so throughout the
// call.
VstBundle LoadVstBundle(StringView path) { return Cocoa.QNLoadVst(StringToCFString(ToUtf16(DiskName(path))).get()); }
void UnloadVstBundle(VstBundle bundle) { Cocoa.QNUnloadVst(bundle); }
void* GetBundleFunction(VstBundle bundle, const char* name) { return Cocoa.QNBundleGetFunction(bundle, name); }

VstWindow CreateVstWindow(void* parentView, bool flag, float width, float height) {
  return Cocoa.QNVstWindowCreate(parentView, flag, width, height);
}
VstWindow CreateVstWindow2(void* parentView, bool flag1, bool flag2, float width, float height) {
  return Cocoa.QNVstWindowCreate2(parentView, flag1, flag2, width, height);
}
void CloseVstWindow(VstWindow window) { Cocoa.QNVstWindowClose(window); }
// Moving the window also raises it, so that it does not stay behind the views around it.
void SetVstWindowBounds(VstWindow window, float x, float y, float width, float height) {
  Cocoa.QNVstWindowSetBounds(window, x, y, width, height);
  RaiseVstWindow(window);
}
void SetVstWindowSize(VstWindow window, int width, int height) { Cocoa.QNVstWindowSetSize(window, width, height); }
TPoint GetVstWindowSize(VstWindow window) {
  BridgeSize size;
  Cocoa.QNVstWindowGetSize(window, &size);
  return {std::int32_t(size.Width), std::int32_t(size.Height)};
}
void RaiseVstWindow(VstWindow window) { Cocoa.QNVstWindowUpdateParent(window); }

}  // namespace meshlo
