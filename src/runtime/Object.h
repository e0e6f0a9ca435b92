#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "runtime/Event.h"
#include "runtime/FunctionRef.h"
#include "runtime/Text.h"

// The object model of windows, controls and forms. A constructor only sets fields; Create, Destroy and
// AfterConstruction are ordinary virtual operations, so that they reach the whole object:
//
//   auto* button = New<TSysBtn>(owner);   // new, Create(owner), AfterConstruction()
//   button->Free();                       // BeforeDestruction(), Destroy(), delete
//
// Messages are a switch in Dispatch; "inherited" is Super::Dispatch(message).

namespace meshlo {

class FormReader;
struct Property;

struct TMessage {
  std::uint32_t Msg = 0;
  std::uint32_t Reserved = 0;
  std::uint64_t WParam = 0;
  std::int64_t LParam = 0;
  std::int64_t Result = 0;
};
static_assert(sizeof(TMessage) == 32);

/// What is known of a class while the program runs. `const Class*` serves as a class reference.
struct Class {
  std::string_view Name;
  const Class* Base = nullptr;
  TObject* (*Make)() = nullptr;  // for NewOf; nullptr when the class is abstract
  std::span<const Property> (*Published)() = nullptr;
  void (*Form)(FormReader&) = nullptr;

  bool Is(const Class& other) const { return this == &other || (Base && Base->Is(other)); }
};

/// Stands first in the class.
#define MESHLO_CLASS(T, Parent)                   \
 public:                                          \
  using Super = Parent;                           \
  using Self = T;                                 \
  static const ::meshlo::Class Info;              \
  static constexpr std::string_view OwnName = #T; \
  const ::meshlo::Class& ClassType() const override { return Info; }

/// Stands once in the .cpp file.
#define MESHLO_DEFINE_CLASS(T) constinit const ::meshlo::Class T::Info = ::meshlo::Describe<T>();

class TObject {
 public:
  using Super = void;
  static const Class Info;
  static constexpr std::string_view OwnName = "TObject";
  static std::span<const Property> Published() { return {}; }
  static void Form(FormReader&) {}

  TObject() = default;
  virtual ~TObject() = default;
  TObject(const TObject&) = delete;
  TObject& operator=(const TObject&) = delete;

  virtual const Class& ClassType() const { return Info; }
  std::string_view ClassName() const { return ClassType().Name; }
  bool Is(const Class& other) const { return ClassType().Is(other); }

  void Create() {}
  virtual void AfterConstruction() {}
  virtual void BeforeDestruction() {}
  /// Ends in Super::Destroy(). Also called after a Create that raised, so every field may still be empty.
  virtual void Destroy() {}
  virtual void Dispatch(TMessage& message) { DefaultHandler(message); }
  virtual void DefaultHandler(TMessage&) {}

  void Free() {
    BeforeDestruction();
    Destroy();
    delete this;
  }
};

/// What New and its like do with a new object: `create(*object)`, AfterConstruction. Frees it when one of them raises.
template <std::derived_from<TObject> T, class Create>
T* Construct(T* object, Create create) {
  try {
    create(*object);
    object->AfterConstruction();
  } catch (...) {
    object->Destroy();
    delete object;
    throw;
  }
  return object;
}

template <std::derived_from<TObject> T, class... Arguments>
T* New(Arguments&&... arguments) {
  return Construct(new T, [&](T& object) { object.Create(std::forward<Arguments>(arguments)...); });
}

/// New with another of the class's constructors: `NewBy<TForm>(&TForm::CreateNew, owner)`.
template <std::derived_from<TObject> T, std::derived_from<TObject> Base, class... Parameters, class... Arguments>
T* NewBy(void (Base::*constructor)(Parameters...), Arguments&&... arguments) {
  return Construct(new T, [&](T& object) { (object.*constructor)(std::forward<Arguments>(arguments)...); });
}

/// New for a class that is known only while the program runs, T or derived from it. It reaches the overrides of T's
/// virtual Create: `NewOf<TForm>(*formClass, owner)`.
template <std::derived_from<TObject> T, class... Arguments>
T* NewOf(const Class& type, Arguments&&... arguments) {
  return Construct(static_cast<T*>(type.Make()),
                   [&](T& object) { object.Create(std::forward<Arguments>(arguments)...); });
}

/// Frees the object and empties the variable first, so that nothing reached from the destructor sees it.
template <std::derived_from<TObject> T>
void FreeAndNil(T*& object) {
  if (T* old = std::exchange(object, nullptr)) old->Free();
}

/// Owns an object of this model: `Owned<TBitmap> bitmap(New<TBitmap>())`.
struct FreeObject {
  void operator()(TObject* object) const { object->Free(); }
};
template <class T>
using Owned = std::unique_ptr<T, FreeObject>;

template <class T>
constexpr Class Describe() {
  Class info{T::OwnName, nullptr, nullptr, &T::Published, &T::Form};
  if constexpr (!std::is_void_v<typename T::Super>) info.Base = &T::Super::Info;
  if constexpr (!std::is_abstract_v<T> && std::is_default_constructible_v<T>) {
    info.Make = [] { return static_cast<TObject*>(new T); };
  }
  return info;
}

/// What a published property holds. A text, number, flag, enumeration or stored form is copied; an object is referred
/// to.
using PropertyValue = std::variant<std::int64_t, double, String, TObject*, std::vector<std::byte>>;

/// A published property: reached by name, for translation of texts, object references and sample settings. A class
/// lists its own, and inherits the others:
///
///   std::span<const Property> TLabel::Published() {  // static
///     static constexpr Property list[] = {PublishedField<&TLabel::Caption>("Caption")};
///     return list;
///   }
struct Property {
  std::string_view Name;
  PropertyValue (*Get)(TObject&);
  /// nullptr when it can only be read. Numbers convert to each other; a value of another kind raises
  /// std::bad_variant_access and changes nothing.
  void (*Set)(TObject&, const PropertyValue&);
};

namespace detail {

// Not inline: there are hundreds of properties.
PropertyValue PackText(StringView text);
PropertyValue PackObject(TObject* object);
PropertyValue PackInteger(std::int64_t number);
PropertyValue PackNumber(double number);
PropertyValue PackData(std::vector<std::byte> data);
const String& TextIn(const PropertyValue& value);
TObject* ObjectIn(const PropertyValue& value);
std::int64_t IntegerIn(const PropertyValue& value);
double NumberIn(const PropertyValue& value);
const std::vector<std::byte>& DataIn(const PropertyValue& value);

template <class V>
PropertyValue Pack(V&& value) {
  using T = std::remove_cvref_t<V>;
  if constexpr (std::is_pointer_v<T>)
    return PackObject(value);
  else if constexpr (std::derived_from<T, TObject>)
    return PackObject(&value);  // a part of its owner
  else if constexpr (std::is_floating_point_v<T>)
    return PackNumber(value);
  else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
    return PackInteger(static_cast<std::int64_t>(value));
  else if constexpr (std::same_as<T, std::vector<std::byte>>)
    return PackData(std::forward<V>(value));
  else
    return PackText(value);
}

template <class V>
decltype(auto) Unpack(const PropertyValue& value) {
  using T = std::remove_cvref_t<V>;
  if constexpr (std::is_pointer_v<T>)
    return dynamic_cast<T>(ObjectIn(value));
  else if constexpr (std::is_floating_point_v<T>)
    return static_cast<T>(NumberIn(value));
  else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>)
    return static_cast<T>(IntegerIn(value));
  else if constexpr (std::same_as<T, std::vector<std::byte>>)
    return DataIn(value);
  else
    return TextIn(value);
}

template <class>
struct SetterArgument;
template <class Owner, class Result, class Argument>
struct SetterArgument<Result (Owner::*)(Argument)> {
  using Type = Argument;
};

}  // namespace detail

/// `PublishedField<&TLabel::Caption>("Caption")`. An object that is a field itself, as a list of lines, can be read.
template <auto Field>
constexpr Property PublishedField(std::string_view name) {
  using Owner = typename MemberOf<decltype(Field)>::Type;
  using Value = std::remove_cvref_t<decltype(std::declval<Owner&>().*Field)>;
  Property property{name, [](TObject& object) { return detail::Pack(static_cast<Owner&>(object).*Field); }, nullptr};
  if constexpr (!std::derived_from<Value, TObject>) {
    property.Set = [](TObject& object, const PropertyValue& value) {
      static_cast<Owner&>(object).*Field = detail::Unpack<Value>(value);
    };
  }
  return property;
}

/// `PublishedProperty<&TControl::GetHint, &TControl::SetHint>("Hint")`; without a setter it can only be read.
template <auto Getter, auto Setter = nullptr>
constexpr Property PublishedProperty(std::string_view name) {
  using Owner = typename MemberOf<decltype(Getter)>::Type;
  Property property{name, [](TObject& object) { return detail::Pack((static_cast<Owner&>(object).*Getter)()); },
                    nullptr};
  if constexpr (!std::is_null_pointer_v<decltype(Setter)>) {
    property.Set = [](TObject& object, const PropertyValue& value) {
      using SetterOwner = typename MemberOf<decltype(Setter)>::Type;
      using Argument = typename detail::SetterArgument<decltype(Setter)>::Type;
      (static_cast<SetterOwner&>(object).*Setter)(detail::Unpack<Argument>(value));
    };
  }
  return property;
}

/// The property of the class or of its nearest ancestor that has one by this name (case of A to Z ignored).
const Property* FindProperty(const Class& type, std::string_view name);
/// Each property that FindProperty finds, ancestors first: a class that publishes a name again replaces the inherited
/// one.
void ForEachProperty(const Class& type, FunctionRef<void(const Property&)> visit);

}  // namespace meshlo
