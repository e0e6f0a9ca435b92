#pragma once

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "platform/GuardedCall.h"
#include "platform/WideText.h"
#include "runtime/Streams.h"
#include "vst/Vst3Abi.h"

namespace meshlo {

inline bool SameId(const std::uint8_t* a, const IdBytes& b) { return std::equal(b.begin(), b.end(), a); }

template <class T>
class PluginRef;
/// Returns an interface of the object, or an empty reference if the object does not have it.
template <class T>
PluginRef<T> QueryInterface(vst3::FUnknown* object);

/// Owns a reference to an interface of a plug-in, and releases it on destruction.
template <class T>
class PluginRef {
 public:
  PluginRef() = default;
  /// Takes over the caller's reference.
  explicit PluginRef(T* object) : object_(object) {}
  PluginRef(PluginRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  PluginRef& operator=(PluginRef&& other) noexcept {
    std::swap(object_, other.object_);
    other.Reset();
    return *this;
  }
  ~PluginRef() { Reset(); }

  void Reset() {
    if (T* object = std::exchange(object_, nullptr)) TryGuardedCall([&] { object->release(); });
  }
  /// Gives up the reference without releasing it, because the plug-in must not be called any more.
  void Leave() { KeepUntilExit(std::exchange(object_, nullptr)); }
  T* Get() const { return object_; }
  T* operator->() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }

  /// Returns another interface of the object, or an empty reference if the object does not have it.
  template <class Other>
  PluginRef<Other> Query() const {
    return object_ ? QueryInterface<Other>(object_) : PluginRef<Other>();
  }

 private:
  T* object_ = nullptr;
};

template <class T>
PluginRef<T> QueryInterface(vst3::FUnknown* object) {
  void* found = nullptr;
  const vst3::tresult result = GuardedCall([&] { return object->queryInterface(T::Iid.data(), &found); });
  return PluginRef<T>(result == vst3::kResultOk ? static_cast<T*>(found) : nullptr);
}

/// Runs our code for a call from the plug-in, if that code can fail. Returns kInternalError if it does.
template <class Function>
vst3::tresult Serve(Function&& function) {
  vst3::tresult result = vst3::kInternalError;
  ServeForeign([&] { result = function(); });
  return result;
}

/// The base of our objects to which plug-ins may keep references. The creator owns the first reference.
template <class First, class... Others>
class Vst3Object : public First, public Others... {
 public:
  virtual ~Vst3Object() = default;

  vst3::tresult queryInterface(const std::uint8_t* iid, void** obj) override {
    *obj = nullptr;
    if (SameId(iid, vst3::FUnknown::Iid)) *obj = static_cast<First*>(this);
    Offer<First>(iid, obj);
    (Offer<Others>(iid, obj), ...);
    if (!*obj) return vst3::kNoInterface;
    addRef();
    return vst3::kResultOk;
  }
  std::uint32_t addRef() override { return ++references_; }
  std::uint32_t release() override {
    const std::uint32_t left = --references_;
    if (left == 0) delete this;
    return left;
  }

 private:
  template <class Interface>
  void Offer(const std::uint8_t* iid, void** obj) {
    if (SameId(iid, Interface::Iid)) *obj = static_cast<Interface*>(this);
  }

  std::atomic<std::uint32_t> references_{1};
};

struct ReleaseVst3Object {
  template <class T>
  void operator()(T* object) const {
    object->release();
  }
};
/// Owns the creator's reference.
template <class T>
using HostRef = std::unique_ptr<T, ReleaseVst3Object>;

template <class T, class... Arguments>
HostRef<T> MakeVst3Object(Arguments&&... arguments) {
  return HostRef<T>(new T(std::forward<Arguments>(arguments)...));
}

class TVST3ParameterChanges;

/// The values of one parameter in a block, sorted by time.
class TVST3ParamValueQueue final : public Vst3Object<vst3::IParamValueQueue> {
 public:
  TVST3ParamValueQueue() { points_.reserve(UsualPoints); }
  void Restart(vst3::ParamID id) {
    id_ = id;
    points_.clear();
  }
  vst3::ParamID getParameterId() override { return id_; }
  std::int32_t getPointCount() override { return static_cast<std::int32_t>(points_.size()); }
  vst3::tresult getPoint(std::int32_t index, std::int32_t& sampleOffset, vst3::ParamValue& value) override;
  /// Replaces the value at the same time, if there is one.
  vst3::tresult addPoint(std::int32_t sampleOffset, vst3::ParamValue value, std::int32_t& index) override;
  /// Moves the values after the end of a block to the changes of the next one.
  void MoveRest(std::int32_t frames, TVST3ParameterChanges& next);

 private:
  static constexpr std::size_t UsualPoints = 16;
  struct Point {
    std::int32_t SampleOffset;
    vst3::ParamValue Value;
  };
  vst3::ParamID id_ = 0;
  std::vector<Point> points_;
};

/// The parameter changes of a block. The queues are reused, so that a running plug-in allocates no memory.
class TVST3ParameterChanges final : public Vst3Object<vst3::IParameterChanges> {
 public:
  void Clear() { active_ = 0; }
  /// Moves the changes after the end of a block to those of the next one.
  void MoveRest(std::int32_t frames, TVST3ParameterChanges& next);
  /// Drops the changes of all parameters for which the function returns false.
  void KeepIf(FunctionRef<bool(TVST3ParamValueQueue&)> keeps);
  /// Creates queues for `count` parameters in advance.
  void Reserve(std::size_t count);
  std::int32_t getParameterCount() override { return static_cast<std::int32_t>(active_); }
  vst3::IParamValueQueue* getParameterData(std::int32_t index) override;
  vst3::IParamValueQueue* addParameterData(const vst3::ParamID& id, std::int32_t& index) override;

 private:
  std::vector<HostRef<TVST3ParamValueQueue>> queues_;  // the first `active_` queues are in use
  std::size_t active_ = 0;
};

class TVST3EventList final : public Vst3Object<vst3::IEventList> {
 public:
  TVST3EventList() { events_.reserve(UsualEvents); }
  void Clear() { events_.clear(); }
  std::int32_t getEventCount() override { return static_cast<std::int32_t>(events_.size()); }
  vst3::tresult getEvent(std::int32_t index, vst3::Event& e) override;
  vst3::tresult addEvent(vst3::Event& e) override;
  /// Moves the events after the end of a block to those of the next one.
  void MoveRest(std::int32_t frames, TVST3EventList& next);
  /// Sorts the events of a block, and sets their musical time.
  void Arrange(const vst3::ProcessContext& block);

 private:
  static constexpr std::size_t UsualEvents = 256;  // per block; more are possible, but allocate memory
  std::vector<vst3::Event> events_;
};

/// A plug-in's state in memory.
class TVST3BStream final : public Vst3Object<vst3::IBStream> {
 public:
  TMemoryStream Memory;

  TVST3BStream() = default;
  explicit TVST3BStream(std::span<const std::byte> bytes) : Memory(bytes) {}

  vst3::tresult read(void* buffer, std::int32_t numBytes, std::int32_t* numBytesRead) override;
  vst3::tresult write(void* buffer, std::int32_t numBytes, std::int32_t* numBytesWritten) override;
  vst3::tresult seek(std::int64_t pos, std::int32_t mode, std::int64_t* result) override;
  vst3::tresult tell(std::int64_t* pos) override;
};

class TVST3AttributeList final : public Vst3Object<vst3::IAttributeList> {
 public:
  void Clear() { values_.clear(); }
  vst3::tresult setInt(const char* id, std::int64_t value) override { return Set(id, value); }
  vst3::tresult getInt(const char* id, std::int64_t& value) override { return Get(id, value); }
  vst3::tresult setFloat(const char* id, double value) override { return Set(id, value); }
  vst3::tresult getFloat(const char* id, double& value) override { return Get(id, value); }
  vst3::tresult setString(const char* id, const vst3::TChar* string) override;
  vst3::tresult getString(const char* id, vst3::TChar* string, std::uint32_t sizeInBytes) override;
  vst3::tresult setBinary(const char* id, const void* data, std::uint32_t sizeInBytes) override;
  vst3::tresult getBinary(const char* id, const void*& data, std::uint32_t& sizeInBytes) override;

 private:
  using Value = std::variant<std::int64_t, double, String, std::vector<std::byte>>;

  vst3::tresult Set(const char* id, Value value);
  template <class T>
  const T* Find(const char* id) const {
    const auto found = id ? values_.find(id) : values_.end();
    return found == values_.end() ? nullptr : std::get_if<T>(&found->second);
  }
  template <class T>
  vst3::tresult Get(const char* id, T& value) const {
    const T* found = Find<T>(id);
    if (found) value = *found;
    return found ? vst3::kResultOk : vst3::kResultFalse;
  }

  std::map<std::string, Value, std::less<>> values_;
};

class TVST3Message final : public Vst3Object<vst3::IMessage> {
 public:
  const char* getMessageID() override { return id_.c_str(); }
  void setMessageID(const char* id) override { id_ = id ? id : ""; }
  /// No reference is added for the caller.
  vst3::IAttributeList* getAttributes() override { return attributes_.get(); }

 private:
  std::string id_;
  HostRef<TVST3AttributeList> attributes_ = MakeVst3Object<TVST3AttributeList>();
};

/// Copies text and its terminating zero into a foreign buffer of `capacity` units.
void CopyText(vst3::TChar* buffer, std::size_t capacity, StringView text);
/// Returns the text in a buffer, which may lack its terminating zero.
template <std::size_t N>
String TextOf(const vst3::TChar (&buffer)[N]) {
  return String(buffer, std::find(buffer, buffer + N - 1, u'\0'));
}
template <std::size_t N>
String TextOf(const char (&buffer)[N]) {
  return AnsiBufToString(buffer, N - 1);
}

/// A buffer for a string from a plug-in, with spare room because some plug-ins write more than they are allowed to.
struct TVST3Text {
  vst3::String128 Text{};
  vst3::TChar Spare[128]{};
};

}  // namespace meshlo
