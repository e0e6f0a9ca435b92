#pragma once

#include <concepts>
#include <type_traits>
#include <utility>

namespace meshlo {

template <class>
class FunctionRef;

/// A reference to a callable object, for use as a parameter. Unlike a std::function it copies nothing, so it must not
/// be kept after the call.
template <class Result, class... Arguments>
class FunctionRef<Result(Arguments...)> {
 public:
  template <class Function>
  requires(!std::same_as<std::remove_cvref_t<Function>, FunctionRef> &&
           std::is_invocable_r_v<Result, Function&, Arguments...>) FunctionRef(Function&& function)
      : function_((void*)&function), call_([](void* self, Arguments... arguments) -> Result {
          return (*(std::remove_reference_t<Function>*)self)(std::forward<Arguments>(arguments)...);
        }) {}

  Result operator()(Arguments... arguments) const { return call_(function_, std::forward<Arguments>(arguments)...); }

 private:
  void* function_;
  Result (*call_)(void*, Arguments...);
};

}  // namespace meshlo
