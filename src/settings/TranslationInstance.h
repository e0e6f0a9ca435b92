#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "bindings/abi/Translator.h"
#include "runtime/Component.h"
#include "settings/MoFile.h"
#include "settings/Setting.h"

namespace meshlo {

MESHLO_EXCEPTION(ETranslationComponent, ETranslation);
MESHLO_EXCEPTION(ETranslationUsage, ETranslation);

/// Translates into one language. Texts belong to a domain, usually "default": the host answers for it, or a message
/// catalogue, "FOLDER/LANGUAGE/LC_MESSAGES/DOMAIN.moe". A text without a translation comes back as it is, but its lines
/// always end in CR LF. Lookups may come from any thread; they are called what the gettext tools look for in sources.
class TTranslationInstance {
 public:
  /// A library that can have catalogues appended to it.
  explicit TTranslationInstance(StringView libraryFile) : libraryFile_(libraryFile) { UseLanguage({}, {}); }

  /// An empty language is that of the system; what follows a dot in the code does not count.
  void UseLanguage(StringView folder, StringView language);
  String Language() const;
  /// Asked in place of the domain's catalogue, from any thread; nullptr for none.
  void SetHostTranslator(StringView domain, ITranslator* translator);

  /// Where the catalogues of one domain are, until the next UseLanguage.
  void bindtextdomain(StringView domain, StringView folder);
  /// Chooses the domain of texts that name none.
  void textdomain(StringView domain);
  String gettext(StringView text) { return dgettext(CurrentDomain(), text); }
  String dgettext(StringView domain, StringView text);
  /// The form that stands with the count.
  String ngettext(StringView singular, StringView plural, int count) {
    return dngettext(CurrentDomain(), singular, plural, count);
  }
  String dngettext(StringView domain, StringView singular, StringView plural, int count);

  // Main thread
  /// Called with each new language.
  std::vector<std::function<void(const String& language)>> LanguageListeners;
  /// Translates the published texts of a form or data module and of all that it owns or refers to, each object once. A
  /// control or menu item with an action is left to the action, and a component that owns one named "TranslationMarker"
  /// stays as it is. Raises ETranslationComponent when a text cannot be set. Without a domain it is
  /// the chosen one, and "default" for what that one lacks.
  void TranslateComponent(TComponent& component, StringView domain = {});
  /// Leaves this property of the class, and of those derived from it, as it is.
  /// Raises ETranslationUsage for a class that has a handler.
  void IgnoreClassProperty(const Class& type, std::string_view property);
  /// Leaves objects of the class, and of those derived from it, to the handler with all that belongs to them. Without
  /// one they stay as they are.
  void HandleClass(const Class& type, std::function<void(TObject& object)> handler = nullptr);

 private:
  struct Domain {
    ITranslator* HostTranslator = nullptr;
    String Folder;        // empty for that of the instance
    bool Opened = false;  // or tried to
    std::shared_ptr<const TMoFile> Catalogue;
  };

  /// Entries of a class stand before those of the classes that it derives from.
  struct ClassMode {
    const Class* Type;
    std::string_view IgnoredProperty;  // empty: Handler has the object
    std::function<void(TObject&)> Handler;
  };
  class Walk;
  void AddClassMode(ClassMode mode);

  String CurrentDomain() const;
  std::string Translate(StringView domain, const std::string& text);
  std::shared_ptr<const TMoFile> OpenCatalogue(StringView name, const Domain& domain) const;

  const String libraryFile_;
  std::vector<ClassMode> classes_{{&TComponent::Info, "Name", nullptr}};

  mutable std::mutex mutex_;  // guards the rest
  String folder_, language_, domain_ = u"default";
  std::map<String, Domain, TSetting::NameOrder> domains_{{true}};
};

/// The one that all texts of the program pass through.
TTranslationInstance& DefaultInstance();

}  // namespace meshlo
