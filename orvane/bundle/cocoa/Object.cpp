/*
 * Gives each object a handle and turns calls with handles into calls on the objects. A registry
 * behind one lock maps handles to objects; the exported functions look an object up there and do
 * nothing to it if the handle is unknown. Events go the other way, through the callback that the
 * program sets on an object. Posted messages wait in a queue until Qt's event loop delivers them,
 * which begins with StartPosting.
 */
#include "bundle/cocoa/Object.h"

#include <QCoreApplication>
#include <QObject>
#include <array>
#include <deque>
#include <mutex>
#include <unordered_map>

namespace meshlo::cocoa {

namespace {

/// Far from all addresses and window ids. The lowest bits are 0, so that callers can use them to mark a handle.
constexpr std::uintptr_t FirstHandle = 0x0BD0'0000'0000, HandleStep = 16;

// The queue owns the message. It must end in exactly one place: with the target's callback or in
// std::free.
struct PostedMessage {
  BridgeHandle Target;
  BridgeMessage* Message;
};

/// Never deleted, because handles are looked up even while the process exits.
struct Registry {
  struct CacheEntry {
    const void* Handle = nullptr;
    Object* Target = nullptr;
  };

  // Neighbouring handles get neighbouring entries, and every 1024 objects the entries repeat: the
  // 1st and the 1025th object share entry 0. The later lookup then replaces the earlier one.
  CacheEntry& CacheEntryFor(const void* handle) {
    return Cache[reinterpret_cast<std::uintptr_t>(handle) / HandleStep % Cache.size()];
  }
  // The caller must hold Lock. The cache entry has to go too, or Find would still return the
  // deleted object.
  void Remove(const void* handle) {
    Objects.erase(handle);
    if (CacheEntry& cached = CacheEntryFor(handle); cached.Handle == handle) cached = {};
  }

  // Guards all members below. It is not recursive, so Find, Post and callbacks must not be called
  // while it is held.
  std::mutex Lock;
  std::array<CacheEntry, 1024> Cache;  // every call begins with a lookup, mostly of the same few objects
  std::unordered_map<const void*, Object*> Objects;
  std::unordered_map<const void*, Object*> Invalidated;  // kept only so that leak checkers can reach them
  // Only grows, so the handle of a deleted object never leads to a newer one.
  std::uintptr_t Next = FirstHandle;
  std::deque<PostedMessage> Posted;
  QObject* Deliverer = nullptr;
};

Registry& TheRegistry() {
  static auto* registry = new Registry;
  return *registry;
}

class PostDeliverer : public QObject {
 public:
  bool event(QEvent* event) override {
    if (event->type() != QEvent::User) return QObject::event(event);
    Registry& registry = TheRegistry();
    std::unique_lock lock(registry.Lock);
    // Messages that are posted from now on wait for their own event, so that input events are not held up.
    for (auto count = registry.Posted.size(); count > 0 && !registry.Posted.empty(); --count) {
      // The message leaves the queue before the lock is released. A handler that runs its own
      // event loop therefore cannot deliver it a second time. It can empty the queue, though,
      // which is why the loop checks for that as well as the count.
      const PostedMessage posted = registry.Posted.front();
      registry.Posted.pop_front();
      lock.unlock();
      if (Object* target = Find(posted.Target)) {
        target->Send(ObjectEvent::Posted, posted.Message);
      } else {
        // Reached, for example, if the handle was invalidated after the message was posted: that
        // leaves the queue as it is.
        std::free(posted.Message);
      }
      lock.lock();
    }
    return true;
  }
};

}  // namespace

BridgeString* ToBridge(const QString& text) {
  return NewBridgeString({reinterpret_cast<const char16_t*>(text.utf16()), static_cast<std::size_t>(text.size())});
}

QString FromBridge(const BridgeString* text) {
  return text ? QString::fromUtf16(text->View().data(), text->Length) : QString();
}

// The pairs must be replaced first. Otherwise "a\r\nb" would become "a\n\nb", with an extra empty
// line.
QString LinesFromBridge(const BridgeString* text) { return FromBridge(text).replace("\r\n", "\n").replace('\r', '\n'); }

Object::Object() {
  Registry& registry = TheRegistry();
  const std::scoped_lock lock(registry.Lock);
  handle_ = reinterpret_cast<BridgeHandle>(registry.Next);
  registry.Next += HandleStep;
  registry.Objects.emplace(handle_, this);
}

// The object lives on and can still send events, but calls with its handle no longer reach it.
void Object::InvalidateHandle() {
  Registry& registry = TheRegistry();
  const std::scoped_lock lock(registry.Lock);
  registry.Remove(handle_);
}

Object::~Object() {
  Registry& registry = TheRegistry();
  {
    const std::scoped_lock lock(registry.Lock);
    registry.Remove(handle_);
    std::erase_if(registry.Posted, [this](const PostedMessage& posted) {
      if (posted.Target != handle_) return false;
      std::free(posted.Message);
      return true;
    });
  }
  // Comes after the lock is released, because the callback may call functions that take it. The
  // handle is already gone, so the callback cannot reach the half-destroyed object through it.
  SetEventHandler(nullptr, nullptr);
}

// A callback takes over the message of a Posted event. Without a callback, the message is freed
// here.
std::int64_t Object::Send(std::int64_t kind, void* payload) {
  if (callback_) return callback_(handle_, data_, kind, payload);
  if (kind == ObjectEvent::Posted) std::free(payload);
  return 0;
}

// The old callback receives Released with its own data, so that it can let go of them. Both fields
// are replaced first; a handler that the old callback sets in turn is therefore kept.
void Object::SetEventHandler(BridgeCallback callback, void* data) {
  const auto oldCallback = std::exchange(callback_, callback);
  void* const oldData = std::exchange(data_, data);
  if (oldCallback) oldCallback(handle_, oldData, ObjectEvent::Released, nullptr);
}

void Object::GetProperty(int id, const PropertyBuffer& buffer) {
  const auto stored = storedValues_.find(id);
  buffer.Put(stored == storedValues_.end() ? StoredValue{} : stored->second);
}

void Object::SetProperty(int id, const PropertyBuffer& buffer) { storedValues_[id] = buffer.Take<StoredValue>(); }

Object* Find(const void* handle) {
  Registry& registry = TheRegistry();
  const std::scoped_lock lock(registry.Lock);
  Registry::CacheEntry& cached = registry.CacheEntryFor(handle);
  // A null handle needs no check of its own: it matches an empty entry, whose target is null, or
  // is missing from the map.
  if (cached.Handle != handle) {
    const auto found = registry.Objects.find(handle);
    if (found == registry.Objects.end()) return nullptr;
    cached = {handle, found->second};
  }
  return cached.Target;
}

// `test` runs under the lock and must not look up handles or post messages.
void InvalidateHandles(bool (*test)(const Object&)) {
  Registry& registry = TheRegistry();
  const std::scoped_lock lock(registry.Lock);
  registry.Cache = {};
  for (auto entry = registry.Objects.begin(); entry != registry.Objects.end();) {
    // Taken first, because extract removes the entry from the map that the loop walks through.
    const auto next = std::next(entry);
    if (test(*entry->second)) registry.Invalidated.insert(registry.Objects.extract(entry));
    entry = next;
  }
}

// Takes ownership of the message even if the target is unknown. Before StartPosting, messages only
// collect in the queue.
void Post(BridgeHandle target, BridgeMessage* message) {
  Registry& registry = TheRegistry();
  const std::scoped_lock lock(registry.Lock);
  if (!registry.Objects.contains(target)) return std::free(message);
  registry.Posted.push_back({target, message});
  if (registry.Deliverer) QCoreApplication::postEvent(registry.Deliverer, new QEvent(QEvent::User));
}

void StartPosting() {
  Registry& registry = TheRegistry();
  const std::scoped_lock lock(registry.Lock);
  if (registry.Deliverer) return;
  registry.Deliverer = new PostDeliverer;
  // One event is enough for everything that has collected, since the deliverer handles all
  // messages queued when it starts.
  QCoreApplication::postEvent(registry.Deliverer, new QEvent(QEvent::User));
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

BridgeHandle QNObjectCreate() { return (new Object)->Handle(); }

void QNObjectDispose(BridgeHandle object) { delete Find(object); }

void QNObjectGetProp(BridgeHandle object, std::int64_t id, std::int64_t, void* buffer, std::int64_t size) {
  // Cleared first, so that the caller reads zeros if the object does not exist.
  std::memset(buffer, 0, static_cast<std::size_t>(size));
  if (Object* found = Find(object)) found->GetProperty(static_cast<int>(id), {buffer, static_cast<std::size_t>(size)});
}

void QNObjectSetProp(BridgeHandle object, std::int64_t id, std::int64_t, const void* buffer, std::int64_t size) {
  if (size == MenuItemProp::KeyEquivalentSize) size = sizeof(BridgeKeyEquivalent);
  if (Object* found = Find(object)) {
    // PropertyBuffer serves both directions and so needs a writable pointer; SetProperty only
    // takes values from it.
    found->SetProperty(static_cast<int>(id), {const_cast<void*>(buffer), static_cast<std::size_t>(size)});
  }
}

// Joins letters with their combining marks: e followed by U+0301 becomes the single character
// U+00E9.
BridgeString* QNStringCompose(const BridgeString* text) {
  return ToBridge(FromBridge(text).normalized(QString::NormalizationForm_C));
}

void QNObjectPostCustomEvent(BridgeHandle, BridgeHandle target, BridgeMessage* message) { Post(target, message); }

void QNObjectSetEventHandler(BridgeHandle object, BridgeCallback callback, void* data) {
  if (Object* found = Find(object)) found->SetEventHandler(callback, data);
}

}  // namespace meshlo
