#pragma once

#include <utility>
#include <vector>

#include "runtime/Object.h"

namespace meshlo {

class TComponent;

class TPersistent : public TObject {
  MESHLO_CLASS(TPersistent, TObject)
 public:
  /// Copies the values of the source. Throws EConvertError if neither class supports the other.
  virtual void Assign(TPersistent* source);
  /// Copies the values of this object to the target. Called by Assign if the target's class does not support this one.
  virtual void AssignTo(TPersistent* target);
};

enum class ComponentOperation { Insert, Remove };

/// The base class of TWatch: an entry in the component's list of watches.
class WatchLink {
 protected:
  constexpr explicit WatchLink(TComponent* component) {
    if (component) Attach(component);
  }
  ~WatchLink() { Detach(); }
  WatchLink(const WatchLink&) = delete;
  WatchLink& operator=(const WatchLink&) = delete;

  void Attach(TComponent* component);
  void Detach();

  TComponent* component_ = nullptr;

 private:
  friend class TComponent;
  WatchLink* next_ = nullptr;
  WatchLink** link_ = nullptr;  // the pointer to this entry: the previous entry's next_, or the component's watches_
};

/// A pointer that becomes nullptr as soon as the destruction of its component begins. Use it in functions that continue
/// after calling a handler, which may have deleted the component: `const TWatch alive(this)`. Main thread only.
template <class T>
class TWatch : WatchLink {
 public:
  constexpr TWatch(T* component = nullptr) : WatchLink(component) {}
  TWatch(const TWatch& other) : TWatch(other.Get()) {}
  TWatch& operator=(const TWatch& other) { return *this = other.Get(); }
  TWatch& operator=(T* component) {
    Detach();
    Attach(component);
    return *this;
  }

  T* Get() const { return static_cast<T*>(component_); }
  operator T*() const { return Get(); }
  T* operator->() const { return Get(); }
};

/// Iterates over the components that a list held when the loop began, and skips those that have been deleted since. Use
/// it for loops whose steps may delete components:
///
///   for (TMenuItem* item : DeletionSafeList(items_)) item->InitiateAction();
template <class T>
class DeletionSafeList {
 public:
  explicit DeletionSafeList(const std::vector<T*>& list) : watches_(list.begin(), list.end()) {}

  class Iterator {
   public:
    Iterator(const TWatch<T>* at, const TWatch<T>* end) : at_(at), end_(end) { SkipDeleted(); }
    T* operator*() const { return at_->Get(); }
    Iterator& operator++() {
      ++at_;
      SkipDeleted();
      return *this;
    }
    bool operator==(const Iterator& other) const { return at_ == other.at_; }

   private:
    void SkipDeleted() {
      while (at_ != end_ && !at_->Get()) ++at_;
    }

    const TWatch<T>*at_, *end_;
  };
  Iterator begin() const { return {watches_.data(), End()}; }
  Iterator end() const { return {End(), End()}; }

 private:
  const TWatch<T>* End() const { return watches_.data() + watches_.size(); }

  std::vector<TWatch<T>> watches_;
};

/// Like During, for a variable in a component that a handler may delete before the block ends. The variable is restored
/// only if the component still exists.
template <class T>
class DeletionSafeDuring {
 public:
  template <class Value>
  DeletionSafeDuring(TComponent* owner, T& variable, Value&& value)
      : alive_(owner), variable_(variable), oldValue_(std::exchange(variable, std::forward<Value>(value))) {}
  ~DeletionSafeDuring() {
    if (alive_) variable_ = std::move(oldValue_);
  }
  DeletionSafeDuring(const DeletionSafeDuring&) = delete;
  DeletionSafeDuring& operator=(const DeletionSafeDuring&) = delete;

 private:
  const TWatch<TComponent> alive_;
  T& variable_;
  T oldValue_;
};

/// A named object in a tree of owners. When an owner is deleted, it deletes its components, the newest one first. Main
/// thread only.
class TComponent : public TPersistent {
  MESHLO_CLASS(TComponent, TPersistent)
 public:
  String Name;
  std::int64_t Tag = 0;

  // Defined in the source file, as in other classes with many descendants. Otherwise each descendant would contain a
  // copy of the code.
  TComponent();
  ~TComponent() override;

  using TObject::Create;
  virtual void Create(TComponent* owner);
  void BeforeDestruction() override;
  void Destroy() override;

  TComponent* Owner() const { return owner_; }
  const std::vector<TComponent*>& Components() const { return components_; }
  TComponent* FindComponent(StringView name) const;
  void InsertComponent(TComponent* component);
  void RemoveComponent(TComponent* component);

  /// Requests a call of Notification(other, ComponentOperation::Remove) before `other` is deleted. `other` can have any
  /// owner.
  void FreeNotification(TComponent* other);
  void RemoveFreeNotification(TComponent* other);
  virtual void Notification(TComponent* component, ComponentOperation operation);

  bool IsLoading() const { return loading_; }
  bool IsReading() const { return reading_; }
  /// Returns whether the destruction of the component, or of one of its owners, has begun.
  bool IsDestroying() const { return destroying_; }

  /// Called while a form is built, before the block of a new component runs. The argument is the component in whose
  /// block the new one was added.
  virtual void SetParentComponent(TComponent*) {}
  /// Moves a child to this index among its siblings, in classes whose children have an order.
  virtual void SetChildOrder(TComponent*, int) {}
  virtual void ReadState(FormReader& reader);
  virtual void Loaded() { loading_ = false; }

 private:
  friend class FormReader;
  friend class WatchLink;
  void MarkDestroying();
  void EmptyWatches();

  TComponent* owner_ = nullptr;
  std::vector<TComponent*> components_;     // owned
  std::vector<TComponent*> notifications_;  // borrowed; each of them has this object in its own list, too
  WatchLink* watches_ = nullptr;            // linked list of the watches on this component, the newest first
  bool loading_ = false;
  bool reading_ = false;
  bool destroying_ = false;
};

/// Builds a form from its definition: nested blocks of C++ in the static function `Form` of its class.
///
///   void TNameEditForm::Form(FormReader& f) {
///     auto* form = static_cast<TNameEditForm*>(&f.Root);
///     form->OkBtn = &f.Add<TSysBtn>(u"OkBtn", [&](TSysBtn& b) { b.OnClick = On<&TNameEditForm::OkClick>(form); });
///   }
class FormReader {
 public:
  using Body = FunctionRef<void(TComponent&)>;

  TComponent& Root;
  TComponent* Parent = nullptr;  // the component whose block is running

  explicit FormReader(TComponent& root) : Root(root), isNested_(root.IsLoading()) {}

  /// Adds a component to the root and runs its block. If the form definition of an ancestor class already added a
  /// component with this name, the block runs on that component, which keeps its parent. Throws EInvalidOperation if
  /// that component is not a T.
  template <std::derived_from<TComponent> T, class Block>
  T& Add(StringView name, const Block& block) {
    static_assert(std::same_as<typename T::Self, T> && !std::is_abstract_v<T>, "the class needs its MESHLO_CLASS");
    return static_cast<T&>(Add(T::Info, name, [&block](TComponent& c) { block(static_cast<T&>(c)); }));
  }
  template <std::derived_from<TComponent> T>
  T& Add(StringView name) {
    return Add<T>(name, [](T&) {});
  }

  void Read(TComponent& component, Body body);
  /// Runs the block of the component that is being read. Called by TComponent::ReadState.
  void RunBody();
  /// Runs the form definition of one class on the root.
  void RunForm(const Class& type);
  /// Calls Loaded for all new components in the order of their creation, then for the root. If the root itself was
  /// added by the definition of another form, its Loaded is called when that form is finished.
  void Finish();

 private:
  // Not a template, to keep the code small: a form has hundreds of components.
  TComponent& Add(const Class& type, StringView name, Body body);

  struct Reading {
    TComponent& Component;
    Body Run;
    bool IsNew;
  };
  void Read(Reading reading);

  Reading* reading_ = nullptr;
  std::vector<TComponent*> newComponents_;
  const bool isNested_;
};

/// Runs the form definitions of the root's class and its ancestors, up to `base`, which is left out. Ancestors come
/// first. Returns whether there was any definition.
bool LoadForm(TComponent& root, const Class& base);

}  // namespace meshlo
