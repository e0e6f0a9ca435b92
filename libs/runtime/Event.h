#pragma once

#include <cstddef>
#include <utility>

namespace meshlo {

template <class>
struct MemberOf;
template <class Owner, class Function>
struct MemberOf<Function Owner::*> {
  using Type = Owner;
};

template <auto Method>
struct BoundMethod {
  typename MemberOf<decltype(Method)>::Type* Self;
};

/// Binds a method to its object, to be stored in an event: `button.OnClick = On<&TForm::OkClick>(this)`.
template <auto Method>
BoundMethod<Method> On(typename MemberOf<decltype(Method)>::Type* self) {
  return {self};
}

template <class>
class Event;

/// A callback that consists of a method and its object. Unlike a std::function it can be compared, which menus and
/// actions rely on. Calling an empty event does nothing and returns a default value.
template <class Result, class... Arguments>
class Event<Result(Arguments...)> {
 public:
  Event() = default;
  Event(std::nullptr_t) {}
  template <auto Method>
  Event(BoundMethod<Method> bound)
      : self_(bound.Self), code_([](void* self, Arguments... arguments) -> Result {
          using Owner = typename MemberOf<decltype(Method)>::Type;
          return (static_cast<Owner*>(self)->*Method)(std::forward<Arguments>(arguments)...);
        }) {}

  explicit operator bool() const { return code_ != nullptr; }
  Result operator()(Arguments... arguments) const {
    return code_ ? code_(self_, std::forward<Arguments>(arguments)...) : Result();
  }
  bool SameCode(const Event& other) const { return code_ == other.code_; }
  void* Self() const { return self_; }
  bool operator==(const Event&) const = default;

 private:
  void* self_ = nullptr;
  Result (*code_)(void*, Arguments...) = nullptr;
};

class TObject;
using TNotifyEvent = Event<void(TObject*)>;

}  // namespace meshlo
