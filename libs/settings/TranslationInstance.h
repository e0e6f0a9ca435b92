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

/// Translates into one language. Each string belongs to a domain, usually "default". Its translation comes from the
/// host, or from the message catalogue of the domain: "FOLDER/LANGUAGE/LC_MESSAGES/DOMAIN.moe". A string without a
/// translation is returned as it is, except that its lines always end in CR LF. The functions that look up strings have
/// the names that the gettext tools search for in source code. They may be called on any thread.
class TTranslationInstance {
 public:
  /// libraryFile: a library that can have catalogues appended to it
  explicit TTranslationInstance(StringView libraryFile) : libraryFile_(libraryFile) { UseLanguage({}, {}); }

  /// An empty language means that of the system. Everything after a dot in the code is ignored.
  void UseLanguage(StringView folder, StringView language);
  String Language() const;
  /// Sets a translator that replaces the catalogue of the domain, or nullptr for none. It is called on any thread.
  void SetHostTranslator(StringView domain, ITranslator* translator);

  /// Sets the folder for the catalogues of one domain, until the next UseLanguage.
  void bindtextdomain(StringView domain, StringView folder);
  /// Sets the domain for strings that do not specify one.
  void textdomain(StringView domain);
  String gettext(StringView text) { return dgettext(CurrentDomain(), text); }
  String dgettext(StringView domain, StringView text);
  /// Returns the plural form for this count.
  String ngettext(StringView singular, StringView plural, int count) {
    return dngettext(CurrentDomain(), singular, plural, count);
  }
  String dngettext(StringView domain, StringView singular, StringView plural, int count);

  // Main thread
  /// Called whenever UseLanguage has set a language.
  std::vector<std::function<void(const String& language)>> LanguageListeners;
  /// Translates the published strings of a form or data module, and of all objects that it owns or refers to, each of
  /// them once. Controls and menu items with an action are skipped, because they take their strings from the action.
  /// Components that own a component with the name "TranslationMarker" are skipped as well. Throws
  /// ETranslationComponent if a string cannot be set. Without `domain`, strings are looked up in the current domain,
  /// then in "default".
  void TranslateComponent(TComponent& component, StringView domain = {});
  /// Excludes a property of a class, and of the classes that derive from it, from translation. Throws ETranslationUsage
  /// if the class has a handler.
  void IgnoreClassProperty(const Class& type, std::string_view property);
  /// Lets a handler translate the objects of a class, and of the classes that derive from it, with everything that
  /// belongs to them. Without a handler they are not translated.
  void HandleClass(const Class& type, std::function<void(TObject& object)> handler = nullptr);

 private:
  struct Domain {
    ITranslator* HostTranslator = nullptr;
    String Folder;        // empty for the folder of the instance
    bool Opened = false;  // also true if there was no catalogue
    std::shared_ptr<const TMoFile> Catalogue;
  };

  /// How objects of a class are translated. In classes_, each class comes before the classes that it derives from.
  struct ClassMode {
    const Class* Type;
    std::string_view IgnoredProperty;  // if it is empty, Handler translates the object
    std::function<void(TObject&)> Handler;
  };
  class Walk;
  void AddClassMode(ClassMode mode);

  String CurrentDomain() const;
  std::string Translate(StringView domain, const std::string& text);
  std::shared_ptr<const TMoFile> OpenCatalogue(StringView name, const Domain& domain) const;

  const String libraryFile_;
  std::vector<ClassMode> classes_{{&TComponent::Info, "Name", nullptr}};

  mutable std::mutex mutex_;  // protects the members below
  String folder_, language_, domain_ = u"default";
  std::map<String, Domain, TSetting::NameOrder> domains_{{true}};
};

/// Returns the instance that translates all strings of the program.
TTranslationInstance& DefaultInstance();

}  // namespace meshlo
