#pragma once

#include <QString>
#include <algorithm>
#include <cstring>
#include <map>

#include "bundle/cocoa/Entries.h"

namespace meshlo::cocoa {

/// The bytes of a property on their way in or out.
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
/// With its line breaks, which may be carriage returns, as the toolkit shows them.
QString LinesFromBridge(const BridgeString* text);

/// What stands behind a handle. Handles are numbers that are never used twice, so that whoever keeps one for too long
/// reaches nothing, not somebody else. Main thread, except for Post.
class Object {
 public:
  Object();
  virtual ~Object();
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;

  BridgeHandle Handle() const { return handle_; }
  /// The receiver may dispose of this object while it handles the event.
  std::int64_t Send(std::int64_t kind, void* payload = nullptr);
  void SetEventHandler(BridgeCallback callback, void* data);
  bool HasEventHandler() const { return callback_ != nullptr; }

  /// What a class does not know itself is kept and given back.
  virtual void GetProperty(int id, const PropertyBuffer& buffer);
  virtual void SetProperty(int id, const PropertyBuffer& buffer);

 protected:
  /// From here on nobody finds it. For destructors that tell others, who could dispose of it again.
  void Vanish();

 private:
  struct Kept {
    std::byte Bytes[32];
  };

  BridgeHandle handle_;
  BridgeCallback callback_ = nullptr;
  void* data_ = nullptr;
  std::map<int, Kept> kept_;
};

/// Null for a handle whose object is gone or that never was one.
Object* Find(const void* handle);

template <class T>
T* FindAs(const void* handle) {
  return dynamic_cast<T*>(Find(handle));
}

/// Makes the handles of all objects that the test accepts reach nothing. The objects stay as they are.
void ForgetAll(bool (*test)(const Object&));

/// Any thread. Delivers the message later on the main thread, unless its receiver is gone by then.
void Post(BridgeHandle target, BridgeMessage* message);
/// Starts the delivery of what was posted; called when there is a run loop.
void StartPosting();

}  // namespace meshlo::cocoa
