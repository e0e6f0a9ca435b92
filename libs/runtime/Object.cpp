/*
 * Finds, visits and converts published properties by means of the run-time class information.
 * FindProperty searches from a class up to its ancestors, while ForEachProperty goes from the
 * ancestors down and asks FindProperty which entries are hidden. The functions in detail move
 * values in and out of PropertyValue for the templates in the header.
 */
#include "runtime/Object.h"

#include <algorithm>

namespace meshlo {
namespace {

/// Returns whether a class has its own list of properties. If not, it has inherited the list of its base class, which
/// must not be visited twice.
bool HasOwnProperties(const Class& type) { return !type.Base || type.Published != type.Base->Published; }

void VisitProperties(const Class& of, const Class& type, FunctionRef<void(const Property&)> visit) {
  if (type.Base) VisitProperties(of, *type.Base, visit);
  if (!HasOwnProperties(type)) return;
  for (const Property& property : type.Published()) {
    // `of` stays the starting class throughout the recursion. Comparing addresses skips an entry
    // whose name a descendant publishes again, because the search from `of` then finds the
    // descendant's entry.
    if (FindProperty(of, property.Name) == &property) visit(property);
  }
}

}  // namespace

// TObject's Super is void, so its Base stays nullptr, which ends every walk up the ancestors.
constinit const Class TObject::Info = Describe<TObject>();

namespace detail {

PropertyValue PackText(StringView text) { return String(text); }
PropertyValue PackObject(TObject* object) { return object; }
PropertyValue PackInteger(std::int64_t number) { return number; }
PropertyValue PackNumber(double number) { return number; }
PropertyValue PackData(std::vector<std::byte> data) { return data; }

const String& TextIn(const PropertyValue& value) { return std::get<String>(value); }
TObject* ObjectIn(const PropertyValue& value) { return std::get<TObject*>(value); }
const std::vector<std::byte>& DataIn(const PropertyValue& value) { return std::get<std::vector<std::byte>>(value); }

// A double loses its fraction toward zero: 2.7 becomes 2 and -2.7 becomes -2.
std::int64_t IntegerIn(const PropertyValue& value) {
  const auto* number = std::get_if<double>(&value);
  return number ? static_cast<std::int64_t>(*number) : std::get<std::int64_t>(value);
}

// Integers beyond 2^53 may be rounded, because a double cannot hold them all.
double NumberIn(const PropertyValue& value) {
  const auto* number = std::get_if<std::int64_t>(&value);
  return number ? static_cast<double>(*number) : std::get<double>(value);
}

}  // namespace detail

const Property* FindProperty(const Class& type, std::string_view name) {
  const auto same = [](char a, char b) {
    return ToLower(static_cast<unsigned char>(a)) == ToLower(static_cast<unsigned char>(b));
  };
  for (const Class* c = &type; c; c = c->Base) {
    if (!HasOwnProperties(*c)) continue;
    for (const Property& property : c->Published()) {
      if (std::ranges::equal(property.Name, name, same)) return &property;
    }
  }
  return nullptr;
}

void ForEachProperty(const Class& type, FunctionRef<void(const Property&)> visit) {
  VisitProperties(type, type, visit);
}

}  // namespace meshlo
