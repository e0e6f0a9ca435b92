/*
 * Looks strings up by domain, in a host's translator or else in a catalogue that is opened at the
 * first lookup. Lookups use UTF-8 with LF line ends, and the answer is converted back to UTF-16
 * with CR LF. Singular and plural travel as one string joined by a zero character and are split
 * again at the end. One mutex guards the language, folders and domains; it is released before a
 * host, a listener or a catalogue search runs.
 */
#include "settings/TranslationInstance.h"

#include <array>
#include <cstdio>
#include <cstdlib>

#include "bindings/DynamicLibrary.h"
#include "platform/FileNames.h"
#include "settings/CatalogueFile.h"
#include "settings/PluralForms.h"

namespace meshlo {
namespace {

/// A language for translators. In catalogues, strings that still need a translation are in brackets. Only this language
/// shows them.
constexpr StringView TranslatorLanguage = u"nm";

String SystemLanguage() {
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const std::string_view value = std::getenv(name) ? std::getenv(name) : "";
    if (value.empty()) continue;
    // The first variable that is not empty decides. "de_AT.UTF-8" gives "de", and "C.UTF-8" counts
    // as English.
    return value == "C" || value == "POSIX" || value.starts_with("C.") ? u"en" : ToUtf16(value.substr(0, 2));
  }
  return u"en";
}

/// Requests each plural form separately, because the host's strings end at the first zero character.
std::string TranslateByHost(ITranslator& host, const std::string& text) {
  std::string answer;
  // Steps from one zero character to the next. For "a\0b", start is 0, then 2, then 4, which ends
  // the loop. The "<=" lets an empty last form through as well.
  for (std::size_t start = 0; start <= text.size(); start = std::min(text.find('\0', start), text.size()) + 1) {
    // The extra zero at the end keeps the answer terminated even if the host fills all the space
    // it is offered.
    std::array<char, TranslatorBufferSize + 1> buffer{};
    host.Translate(text.c_str() + start, buffer.data(), TranslatorBufferSize);
    // Puts the separators back, because dngettext splits the answer at them.
    if (start > 0) answer += '\0';
    answer += buffer.data();
  }
  return answer;
}

String WithSingleLineFeeds(StringView text) { return ReplaceAll(text, u"\r\n", u"\n"); }

void Report(const String& message) { std::fprintf(stderr, "%s\n", ToUtf8(message).c_str()); }

}  // namespace

void TTranslationInstance::UseLanguage(StringView folder, StringView language) {
  // Keeps the region, unlike SystemLanguage: "pt_BR.UTF-8" becomes "pt_BR".
  const String code = language.empty() ? SystemLanguage() : String(language.substr(0, language.find(u'.')));
  {
    const std::scoped_lock lock(mutex_);
    folder_ = folder;
    IncludeTrailingSlash(folder_);
    language_ = code;
    // Forgets folders and catalogues but keeps the host translators. With Opened false again, the
    // next lookup reads the catalogue of the new language.
    for (auto& [name, domain] : domains_) domain = {domain.HostTranslator, {}, false, nullptr};
  }
  // Runs without the lock, since a listener that looks up a string or calls Language() would
  // otherwise deadlock on the mutex.
  for (const auto& listener : LanguageListeners) listener(code);
}

void TTranslationInstance::bindtextdomain(StringView name, StringView folder) {
  const std::scoped_lock lock(mutex_);
  Domain& domain = domains_[String(name)];
  // Drops the open catalogue, so that the next lookup reads it from the new folder.
  domain = {domain.HostTranslator, String(folder), false, nullptr};
  IncludeTrailingSlash(domain.Folder);
}

void TTranslationInstance::textdomain(StringView domain) {
  const std::scoped_lock lock(mutex_);
  domain_ = domain;
}

String TTranslationInstance::CurrentDomain() const {
  const std::scoped_lock lock(mutex_);
  return domain_;
}

String TTranslationInstance::Language() const {
  const std::scoped_lock lock(mutex_);
  return language_;
}

void TTranslationInstance::SetHostTranslator(StringView domain, ITranslator* translator) {
  const std::scoped_lock lock(mutex_);
  domains_[String(domain)].HostTranslator = translator;
}

// The caller must hold the mutex, because this reads language_ and folder_. A null result is
// normal and leaves the texts untranslated.
std::shared_ptr<const TMoFile> TTranslationInstance::OpenCatalogue(StringView name, const Domain& domain) const {
  const String& folder = domain.Folder.empty() ? folder_ : domain.Folder;
  if (folder.empty()) return nullptr;
  const String path = folder + ValidateFileName(language_) + u"/LC_MESSAGES/" + ValidateFileName(name) + u".moe";
  try {
    auto catalogue = ReadCatalogue(path, libraryFile_);
    if (!catalogue) return nullptr;
    if (FindText(catalogue->HeaderField(u"Content-Type"), u"charset=utf-8") != String::npos) {
      return std::make_shared<const TMoFile>(std::move(*catalogue));
    }
    Report(u"The translation for the language code " + language_ + u" (in " + path +
           u") does not have charset=utf-8 in its Content-Type. Translations are turned off.");
  } catch (const std::exception&) {
    Report(u"This file is not a valid message catalogue: " + path + u" (" + CurrentExceptionMessage() + u")");
  }
  return nullptr;
}

// Lengths are counted in UTF-8 bytes. The limit of the host's buffer also applies to lookups in a
// catalogue: longer texts come back unchanged.
std::string TTranslationInstance::Translate(StringView domainName, const std::string& text) {
  // A single character is a symbol, such as the "-" of a menu.
  if (text.size() <= 1 || text.size() >= std::size_t(TranslatorBufferSize)) return text;
  std::shared_ptr<const TMoFile> catalogue;
  ITranslator* host;
  bool showBrackets;
  {
    const std::scoped_lock lock(mutex_);
    auto found = domains_.find(domainName);
    if (found == domains_.end()) found = domains_.emplace(domainName, Domain()).first;
    Domain& domain = found->second;
    host = domain.HostTranslator;
    // Sets Opened before the result is known, so a missing or invalid file is not read and
    // reported again at each lookup. While there is a host, no catalogue is opened.
    if (!host && !std::exchange(domain.Opened, true)) domain.Catalogue = OpenCatalogue(domainName, domain);
    // This copy of the pointer keeps the catalogue alive after the lock is released, even if
    // another thread changes the language meanwhile.
    catalogue = domain.Catalogue;
    showBrackets = language_ == TranslatorLanguage;
  }
  if (host) return TranslateByHost(*host, text);
  const auto translation = catalogue ? catalogue->Find(text) : std::nullopt;
  return translation && (showBrackets || !translation->starts_with('[')) ? std::string(*translation) : text;
}

String TTranslationInstance::dgettext(StringView domain, StringView text) {
  if (text.empty()) return {};
  const std::string translation = Translate(domain, ToUtf8(WithSingleLineFeeds(text)));
  // Reduces line ends to LF first, since a CR LF in the translation would otherwise become CR CR
  // LF.
  return ReplaceAll(WithSingleLineFeeds(ToUtf16(translation)), u"\n", u"\r\n");
}

String TTranslationInstance::dngettext(StringView domain, StringView singular, StringView plural, int count) {
  const String both = String(singular) + u'\0' + String(plural);
  const String found = dgettext(domain, both);
  // Compares without regard to line ends, because dgettext changes those even in a text it could
  // not translate. An untranslated pair is in the source language, so the English rule must choose
  // the form.
  const bool translated = WithSingleLineFeeds(found) != WithSingleLineFeeds(both);
  const std::vector<String> forms = Split(found, u'\0');
  const std::size_t form = PluralForm(translated ? Language() : u"en", count);
  // If the translation has fewer forms than the rule expects, the last one is used: form 2 of two
  // forms becomes index 1.
  return forms[std::min(form, forms.size() - 1)];
}

TTranslationInstance& DefaultInstance() {
  static TTranslationInstance& instance =
      *new TTranslationInstance(GetModuleFileName());  // never deleted: used until the process exits
  return instance;
}

}  // namespace meshlo
