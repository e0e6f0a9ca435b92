#pragma once

#include <utility>
#include <vector>

#include "runtime/Object.h"

namespace meshlo {

class TComponent;

class TPersistent : public TObject {
  MESHLO_CLASS(TPersistent, TObject)
 public:
  /// Takes over the source's values. Raises EConvertError when the two classes do not know each other.
  virtual void Assign(TPersistent* source);
  /// The other half of Assign, for a source that knows the target's class.
  virtual void AssignTo(TPersistent* target);
};

enum class ComponentOperation { Insert, Remove };

/// What each TWatch is made of: a place among the references to its component.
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
  WatchLink** link_ = nullptr;  // what points to this one
};

/// A pointer that becomes empty as soon as the component's end begins, for code that goes on after somebody's handler:
/// `const TWatch alive(this)`. Main thread only.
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

/// What a list held when a loop began, without those that are gone when their turn comes: for loops whose steps may
/// free any of them.
///
///   for (TMenuItem* item : StillThere(items_)) item->InitiateAction();
template <class T>
class StillThere {
 public:
  explicit StillThere(const std::vector<T*>& list) : watches_(list.begin(), list.end()) {}

  class Iterator {
   public:
    Iterator(const TWatch<T>* at, const TWatch<T>* end) : at_(at), end_(end) { SkipGone(); }
    T* operator*() const { return at_->Get(); }
    Iterator& operator++() {
      ++at_;
      SkipGone();
      return *this;
    }
    bool operator==(const Iterator& other) const { return at_ == other.at_; }

   private:
    void SkipGone() {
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

/// A During for a variable of a component that a handler may free meanwhile.
template <class T>
class DuringLife {
 public:
  template <class Value>
  DuringLife(TComponent* owner, T& variable, Value&& value)
      : alive_(owner), variable_(variable), before_(std::exchange(variable, std::forward<Value>(value))) {}
  ~DuringLife() {
    if (alive_) variable_ = std::move(before_);
  }
  DuringLife(const DuringLife&) = delete;
  DuringLife& operator=(const DuringLife&) = delete;

 private:
  const TWatch<TComponent> alive_;
  T& variable_;
  T before_;
};

/// A named object in a tree of owners. An owner frees what it owns, last created first. Main thread only.
class TComponent : public TPersistent {
  MESHLO_CLASS(TComponent, TPersistent)
 public:
  String Name;
  std::int64_t Tag = 0;

  // Out of line here and in the classes that many derive from: each of those would hold a copy.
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

  /// Asks for a call of Notification(other, Remove) before `other` is freed, wherever it lives.
  void FreeNotification(TComponent* other);
  void RemoveFreeNotification(TComponent* other);
  virtual void Notification(TComponent* component, ComponentOperation operation);

  bool IsLoading() const { return loading_; }
  bool IsReading() const { return reading_; }
  /// Also true of all that a component owns as soon as it is freed.
  bool IsDestroying() const { return destroying_; }

  /// Form definitions: tells a new component in whose block it was added, before its own block runs.
  virtual void SetParentComponent(TComponent*) {}
  /// Moves a child to this place among its siblings, for classes that order theirs.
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
  std::vector<TComponent*> notifications_;  // borrowed; each holds this object in its own list too
  WatchLink* watches_ = nullptr;            // the newest of those that point here
  bool loading_ = false;
  bool reading_ = false;
  bool destroying_ = false;
};

/// Builds a form from its definition: nested blocks of C++ in the class's static `Form`.
///
///   void TNameEditForm::Form(FormReader& f) {
///     auto* form = static_cast<TNameEditForm*>(&f.Root);
///     form->OkBtn = &f.Add<TSysBtn>(u"OkBtn", [&](TSysBtn& b) { b.OnClick = On<&TNameEditForm::OkClick>(form); });
///   }
class FormReader {
 public:
  using Body = FunctionRef<void(TComponent&)>;

  TComponent& Root;
  TComponent* Parent = nullptr;  // whose block runs

  explicit FormReader(TComponent& root) : Root(root), partOfOther_(root.IsLoading()) {}

  /// A new component of the root, or the one that an ancestor's definition made under this name; that one stays where
  /// it is, whatever block names it. Raises EInvalidOperation when the name belongs to something else.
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
  /// Called by TComponent::ReadState: the block of the component that is being read.
  void RunBody();
  /// Runs one class's definition on the root.
  void RunForm(const Class& type);
  /// Calls Loaded for everything that was made, in order, the root last. A root that another definition makes is told
  /// when that one ends.
  void Finish();

 private:
  // Not a template: a form has hundreds of components.
  TComponent& Add(const Class& type, StringView name, Body body);

  struct Reading {
    TComponent& Component;
    Body Run;
    bool IsNew;
  };
  void Read(Reading reading);

  Reading* reading_ = nullptr;
  std::vector<TComponent*> made_;
  const bool partOfOther_;
};

/// Runs the definition of each class from just above `below` down to the root's own, ancestors first.
/// Returns false when no class of the chain has one.
bool LoadForm(TComponent& root, const Class& below);

}  // namespace meshlo
