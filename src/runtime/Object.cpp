#include "runtime/Object.h"

namespace meshlo {
namespace {

/// A class without a list of its own inherits the function of its base; its entries would come twice.
bool HasOwnProperties(const Class& type) { return !type.Base || type.Published != type.Base->Published; }

}  // namespace

constinit const Class TObject::Info = Describe<TObject>();

const Property* FindProperty(const Class& type, std::string_view name) {
  const String wanted = ToUtf16(name);
  for (const Class* c = &type; c; c = c->Base) {
    if (!HasOwnProperties(*c)) continue;
    for (const Property& property : c->Published()) {
      if (SameText(ToUtf16(property.Name), wanted)) return &property;
    }
  }
  return nullptr;
}

void ForEachProperty(const Class& type, const std::function<void(const Property&)>& visit) {
  if (type.Base) ForEachProperty(*type.Base, visit);
  if (!HasOwnProperties(type)) return;
  for (const Property& property : type.Published()) visit(property);
}

}  // namespace meshlo
