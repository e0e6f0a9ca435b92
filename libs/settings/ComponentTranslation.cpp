#include <algorithm>
#include <unordered_set>

#include "platform/StringList.h"
#include "settings/TranslationInstance.h"

namespace meshlo {
namespace {

using Translator = FunctionRef<String(StringView)>;

}  // namespace

class TTranslationInstance::Walk {
 public:
  Walk(Translator translate, const std::vector<ClassMode>& classes) : translate_(translate), classes_(classes) {}

  void Visit(TObject* object) {
    if (!object || !object->Is(TPersistent::Info) || !seen_.insert(object).second) return;
    const auto handled = std::ranges::find_if(
        classes_, [object](const ClassMode& mode) { return mode.IgnoredProperty.empty() && object->Is(*mode.Type); });
    if (handled != classes_.end()) {
      if (handled->Handler) handled->Handler(*object);
      return;
    }
    if (HasAction(*object)) return;
    std::vector<TObject*> parts;
    ForEachProperty(object->ClassType(), [&](const Property& property) {
      if (IsIgnored(*object, property)) return;
      if (TObject* part = TranslateProperty(*object, property)) parts.push_back(part);
    });
    for (TObject* part : parts) VisitUnmarked(part);
    if (auto* lines = dynamic_cast<TStringList*>(object)) TranslateLines(*lines);
    if (auto* component = dynamic_cast<TComponent*>(object)) {
      for (std::size_t i = 0; i < component->Components().size(); ++i) VisitUnmarked(component->Components()[i]);
    }
  }

 private:
  void VisitUnmarked(TObject* object) {
    const auto* component = dynamic_cast<TComponent*>(object);
    if (!component || !component->FindComponent(u"TranslationMarker")) Visit(object);
  }

  static bool HasAction(TObject& object) {
    const Property* action = FindProperty(object.ClassType(), "Action");
    if (!action) return false;
    const PropertyValue value = action->Get(object);
    const auto* held = std::get_if<TObject*>(&value);
    return held && *held;
  }

  bool IsIgnored(const TObject& object, const Property& property) const {
    return std::ranges::any_of(classes_, [&](const ClassMode& mode) {
      return object.Is(*mode.Type) && FindProperty(object.ClassType(), mode.IgnoredProperty) == &property;
    });
  }

  /// Translates a property if it is a string. If it refers to an object, returns that object.
  TObject* TranslateProperty(TObject& object, const Property& property) {
    try {
      const PropertyValue value = property.Get(object);
      if (const auto* part = std::get_if<TObject*>(&value)) return *part;
      const auto* text = std::get_if<String>(&value);
      if (!text || text->empty() || !property.Set) return nullptr;
      if (const String translation = translate_(*text); translation != *text) property.Set(object, translation);
    } catch (...) {
      const String name = ToUtf16(property.Name);
      throw ETranslationComponent(u"Property cannot be translated.\nAdd IgnoreClassProperty(" +
                                  ToUtf16(object.ClassName()) + u",'" + name +
                                  u"') to your source code or use\nIgnoreProperty (self,'." + name +
                                  u"') to prevent this message.\nReason: " + CurrentExceptionMessage());
    }
    return nullptr;
  }

  void TranslateLines(TStringList& lines) {
    const StringListUpdate update(lines);
    const bool sorted = lines.Sorted();
    lines.SetSorted(false);  // lines of a sorted list cannot be replaced
    for (int i = 0; i < lines.Count(); ++i) {
      if (const String translation = translate_(lines[i]); translation != lines[i]) lines.Put(i, translation);
    }
    lines.SetSorted(sorted);
  }

  const Translator translate_;
  const std::vector<ClassMode>& classes_;
  std::unordered_set<const TObject*> seen_;
};

void TTranslationInstance::AddClassMode(ClassMode mode) {
  const auto place = std::ranges::find_if(
      classes_, [&mode](const ClassMode& other) { return mode.Type != other.Type && mode.Type->Is(*other.Type); });
  classes_.insert(place, std::move(mode));
}

void TTranslationInstance::IgnoreClassProperty(const Class& type, std::string_view property) {
  for (const ClassMode& mode : classes_) {
    if (mode.Type == &type && mode.Handler)
      throw ETranslationUsage("You cannot ignore a class property for a class that has a handler set.");
  }
  AddClassMode({&type, property, nullptr});
}

void TTranslationInstance::HandleClass(const Class& type, std::function<void(TObject&)> handler) {
  AddClassMode({&type, {}, std::move(handler)});
}

void TTranslationInstance::TranslateComponent(TComponent& component, StringView domain) {
  const String chosen = domain.empty() ? CurrentDomain() : String(domain);
  const auto translate = [&](StringView text) {
    const String translation = dgettext(chosen, text);
    return domain.empty() && translation == text ? dgettext(u"default", text) : translation;
  };
  Walk(translate, classes_).Visit(&component);
}

}  // namespace meshlo
