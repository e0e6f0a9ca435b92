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

// The object model of windows, controls and forms. Constructors only set fields. The rest is done by Create,
// AfterConstruction and Destroy: unlike constructors, these are virtual functions, so calls inside them reach the
// overrides of derived classes.
//
//   auto* button = New<TSysBtn>(owner);   // new, Create(owner), AfterConstruction()
//   button->Free();                       // BeforeDestruction(), Destroy(), delete
//
// Classes handle messages with a switch in Dispatch. Super::Dispatch(message) calls the inherited handler.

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

/// Type information about a class at run time. A `const Class*` serves as a class reference.
struct Class {
  std::string_view Name;
  const Class* Base = nullptr;
  TObject* (*Make)() = nullptr;  // creates an object for NewOf; nullptr if the class is abstract
  std::span<const Property> (*Published)() = nullptr;
  void (*Form)(FormReader&) = nullptr;

  bool Is(const Class& other) const { return this == &other || (Base && Base->Is(other)); }
};

/// Must come first in the definition of each class that derives from TObject.
#define MESHLO_CLASS(T, Parent)                   \
 public:                                          \
  using Super = Parent;                           \
  using Self = T;                                 \
  static const ::meshlo::Class Info;              \
  static constexpr std::string_view OwnName = #T; \
  const ::meshlo::Class& ClassType() const override { return Info; }

/// Must appear once, in the source file of the class.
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
  /// Overrides end with a call of Super::Destroy(). Destroy is also called if Create threw an exception, so any field
  /// may still be empty.
  virtual void Destroy() {}
  virtual void Dispatch(TMessage& message) { DefaultHandler(message); }
  virtual void DefaultHandler(TMessage&) {}

  void Free() {
    BeforeDestruction();
    Destroy();
    delete this;
  }
};

/// Completes a new object for New, NewBy and NewOf: calls `create(*object)` and AfterConstruction. Deletes the object
/// if one of them throws an exception.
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

/// Creates an object with a function other than Create: `NewBy<TForm>(&TForm::CreateNew, owner)`.
template <std::derived_from<TObject> T, std::derived_from<TObject> Base, class... Parameters, class... Arguments>
T* NewBy(void (Base::*constructor)(Parameters...), Arguments&&... arguments) {
  return Construct(new T, [&](T& object) { (object.*constructor)(std::forward<Arguments>(arguments)...); });
}

/// Creates an object of a class that is only known at run time: `NewOf<TForm>(*formClass, owner)`. The class is T or
/// derives from T. Its override of T's virtual Create is called.
template <std::derived_from<TObject> T, class... Arguments>
T* NewOf(const Class& type, Arguments&&... arguments) {
  return Construct(static_cast<T*>(type.Make()),
                   [&](T& object) { object.Create(std::forward<Arguments>(arguments)...); });
}

/// Sets the variable to nullptr before it deletes the object, so that code called during the destruction cannot use it.
template <std::derived_from<TObject> T>
void FreeAndNil(T*& object) {
  if (T* old = std::exchange(object, nullptr)) old->Free();
}

/// The deleter of Owned, a std::unique_ptr for objects of this model: `Owned<TBitmap> bitmap(New<TBitmap>())`.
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

/// The value of a published property. Strings, numbers, flags, enumerations and binary data are copied. Objects are
/// stored as borrowed pointers.
using PropertyValue = std::variant<std::int64_t, double, String, TObject*, std::vector<std::byte>>;

/// A property that can be found by its name. Properties are used to translate text, to follow references to other
/// objects, and to store sample settings. A class lists its own properties and inherits the others:
///
///   std::span<const Property> TLabel::Published() {  // static
///     static constexpr Property list[] = {PublishedField<&TLabel::Caption>("Caption")};
///     return list;
///   }
struct Property {
  std::string_view Name;
  PropertyValue (*Get)(TObject&);
  /// nullptr if the property is read-only. Integers and floating-point numbers convert to each other. A value of
  /// another type throws std::bad_variant_access and changes nothing.
  void (*Set)(TObject&, const PropertyValue&);
};

namespace detail {

// Not inline, to keep the code small: there are hundreds of properties.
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
    return PackObject(&value);  // the field is the object itself, not a pointer to it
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

/// Publishes a field: `PublishedField<&TLabel::Caption>("Caption")`. It is read-only if it is an object itself, such as
/// a list of lines.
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

/// Publishes a getter and a setter: `PublishedProperty<&TControl::GetHint, &TControl::SetHint>("Hint")`. Without a
/// setter the property is read-only.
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

/// Searches a class, then its ancestors, for a property with this name. Returns nullptr if there is none. The case of A
/// to Z is ignored.
const Property* FindProperty(const Class& type, std::string_view name);
/// Visits all properties of a class, those of its ancestors first. If a class publishes an inherited name again, only
/// the new property is visited.
void ForEachProperty(const Class& type, FunctionRef<void(const Property&)> visit);

}  // namespace meshlo
