#pragma once

#include <QString>
#include <algorithm>
#include <cstring>
#include <map>

#include "bundle/cocoa/Entries.h"

namespace meshlo::cocoa {

/// A caller's buffer for the value of a property.
struct PropertyBuffer {
  void* Data;
  std::size_t Size;

  template <class T>
  void Put(const T& value) const {
    std::memcpy(Data, &value, std::min(Size, sizeof value));
  }
  template <class T>
  T Take() const {
    T value{};
    std::memcpy(&value, Data, std::min(Size, sizeof value));
    return value;
  }
  bool TakeBool() const { return Take<std::int32_t>() != 0; }
  void PutBool(bool value) const { Put<std::int32_t>(value ? -1 : 0); }
};

BridgeString* ToBridge(const QString& text);
QString FromBridge(const BridgeString* text);
/// Also converts the line breaks CR LF and CR to LF, which Qt expects.
QString LinesFromBridge(const BridgeString* text);

/// The object behind a handle. Handles are numbers that are never reused, so a handle that is kept for too long finds
/// nothing instead of another object. Main thread only, except for Post.
class Object {
 public:
  Object();
  virtual ~Object();
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;

  BridgeHandle Handle() const { return handle_; }
  /// Passes an event to the handler, which may delete this object.
  std::int64_t Send(std::int64_t kind, void* payload = nullptr);
  void SetEventHandler(BridgeCallback callback, void* data);
  bool HasEventHandler() const { return callback_ != nullptr; }

  /// Properties that a class does not handle itself are stored and returned unchanged.
  virtual void GetProperty(int id, const PropertyBuffer& buffer);
  virtual void SetProperty(int id, const PropertyBuffer& buffer);

 protected:
  /// Invalidates the handle. For destructors that send events: an event handler could otherwise delete the object
  /// again.
  void InvalidateHandle();

 private:
  struct StoredValue {
    std::byte Bytes[32];
  };

  BridgeHandle handle_;
  BridgeCallback callback_ = nullptr;
  void* data_ = nullptr;
  std::map<int, StoredValue> storedValues_;
};

/// Returns null if the handle's object was deleted or never existed.
Object* Find(const void* handle);

template <class T>
T* FindAs(const void* handle) {
  return dynamic_cast<T*>(Find(handle));
}

/// Invalidates the handles of all objects that `test` accepts. The objects themselves stay as they are.
void InvalidateHandles(bool (*test)(const Object&));

/// Delivers the message later on the main thread, unless the target has been deleted by then. May be called on any
/// thread.
void Post(BridgeHandle target, BridgeMessage* message);
/// Starts the delivery of posted messages. Called once there is a run loop.
void StartPosting();

}  // namespace meshlo::cocoa
