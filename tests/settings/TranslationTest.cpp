/*
 * Checks translation from loading a language's catalogue to translating texts, plural forms and
 * whole component trees. Write stores an encrypted default.moe below a temporary home folder, and
 * Use then selects the language, so tests call Write first. Unknown texts and unusable catalogues
 * give back the original text. TWidget and TButton are components with published properties that
 * show which of these are translated and how often. PluralForm is checked on its own against a
 * table of languages.
 */
#include <gtest/gtest.h>

#include "platform/Files.h"
#include "platform/StringList.h"
#include "settings/PluralForms.h"
#include "settings/TestCatalogue.h"
#include "settings/TranslationInstance.h"
#include "support/HomeFolder.h"

using namespace meshlo;

namespace {

class Translation : public testing::Test {
 protected:
  const HomeFolder home_;
  TTranslationInstance instance_{u""};

  void SetUp() override { UseTestKey(); }
  void Write(StringView language, const Texts& texts, const std::string& header = Utf8Header) {
    const String folder = home_.File(language) + u"/LC_MESSAGES/";
    ForceDirectories(folder);
    ReplaceFile(folder + u"default.moe", Encrypt(MakeCatalogue(texts, header)));
  }
  void Use(StringView language) { instance_.UseLanguage(home_.File(u""), language); }
};

}  // namespace

TEST_F(Translation, TranslatesWholeMessages) {
  // Catalogue texts use \n, while lookups accept \r\n and results contain it. A translation in
  // square brackets counts as unfinished in de but is taken literally in nm.
  Write(u"de", {{"Error|one\ntwo", "Fehler|eins\nzwei"}, {"-", "x"}, {"\xC3\xA4", "ae"}, {"Gain", "[Gain]"}});
  Write(u"nm", {{"Gain", "[Gain]"}});
  Use(u"de.UTF-8");
  EXPECT_EQ(instance_.Language(), u"de");
  EXPECT_EQ(instance_.gettext(u"Error|one\r\ntwo"), u"Fehler|eins\r\nzwei");
  EXPECT_EQ(instance_.gettext(u"a\nb"), u"a\r\nb");
  EXPECT_EQ(instance_.gettext(u""), u"") << "must not return the header";
  EXPECT_EQ(instance_.gettext(u"-"), u"-");
  EXPECT_EQ(instance_.gettext(u"ä"), u"ae");
  EXPECT_EQ(instance_.gettext(u"Gain"), u"Gain") << "not translated yet";
  EXPECT_EQ(instance_.dgettext(u"other", u"Gain"), u"Gain");
  Use(u"nm");
  EXPECT_EQ(instance_.gettext(u"Gain"), u"[Gain]");
  // A name with a folder part selects no catalogue, so the text stays as it is.
  Use(u"../de");
  EXPECT_EQ(instance_.gettext(u"ä"), u"ä");
}

TEST_F(Translation, ReportsNewLanguagesAndSwitchesDomains) {
  Write(u"de", {{"Gain", "Pegel"}});
  ReplaceFile(home_.File(u"de/LC_MESSAGES/other.moe"), Encrypt(MakeCatalogue({{"Gain", "Gewinn"}})));
  std::vector<String> languages;
  instance_.LanguageListeners.push_back([&languages](const String& language) { languages.push_back(language); });
  Use(u"de.UTF-8");
  EXPECT_EQ(languages, std::vector<String>{u"de"});
  instance_.textdomain(u"other");
  EXPECT_EQ(instance_.gettext(u"Gain"), u"Gewinn");
  instance_.textdomain(u"default");
  EXPECT_EQ(instance_.gettext(u"Gain"), u"Pegel");
  Write(u"more/de", {{"Gain", "Ertrag"}});
  // Binding the domain to another folder applies to the current language at once; Use is not
  // called again.
  instance_.bindtextdomain(u"default", home_.File(u"more"));
  EXPECT_EQ(instance_.gettext(u"Gain"), u"Ertrag");
}

TEST_F(Translation, IgnoresUnusableCatalogues) {
  // The three languages of the loop fail in different ways: de declares another charset, the
  // Italian file is not encrypted, and es has no file.
  Write(u"de", {{"Gain", "Pegel"}}, "Content-Type: text/plain; charset=ISO-8859-1\n");
  Write(u"fr", {{"Gain", "Gagner"}});
  const String broken = home_.File(u"it/LC_MESSAGES/");
  ForceDirectories(broken);
  ReplaceFile(broken + u"default.moe", MakeCatalogue({{"Gain", "Guadagno"}}));
  for (const StringView language : {u"de", u"it", u"es"}) {
    Use(language);
    EXPECT_EQ(instance_.gettext(u"Gain"), u"Gain");
  }
  Use(u"fr");
  EXPECT_EQ(instance_.gettext(u"Gain"), u"Gagner");
}

TEST_F(Translation, ChoosesPluralForms) {
  // The explicit lengths keep the zero bytes that separate the forms; ó takes two bytes, which
  // makes 18.
  Write(u"pl", {{std::string("file\0files", 10), std::string("plik\0pliki\0plików", 18)}});
  Use(u"pl");
  const auto files = [&](int count) { return instance_.ngettext(u"file", u"files", count); };
  EXPECT_EQ(files(-1), u"plik");
  EXPECT_EQ(files(22), u"pliki");
  EXPECT_EQ(files(12), u"plików");
  // A text that is not in the catalogue falls back to its two given forms, the singular for 1 and
  // the plural for 0.
  EXPECT_EQ(instance_.ngettext(u"part", u"parts", 1), u"part");
  EXPECT_EQ(instance_.ngettext(u"part", u"parts", 0), u"parts");

  struct HostWithoutTexts final : ITranslator {
    void Translate(const char* text, char* buffer, std::int32_t size) override {
      CopyUtf8(buffer, std::size_t(size), std::string_view(text));
    }
  } host;
  // The host now takes the place of the catalogue, and as it returns texts unchanged, the Polish
  // forms no longer appear.
  instance_.SetHostTranslator(u"Default", &host);
  EXPECT_EQ(files(22), u"files");
  EXPECT_EQ(files(1), u"file");
}

TEST(PluralForm, FollowsTheLanguage) {
  struct {
    StringView Language;
    std::string_view Forms;  // for the counts 0, 1, 2, 4, 5, 11, 12, 19, 21, 22, 101, 102 and 111
  } const cases[] = {
      {u"en", "1011111111111"}, {u"pt", "1011111111111"}, {u"pt_BR", "0011111111111"}, {u"fr_FR", "0011111111111"},
      {u"ja", "0000000000000"}, {u"lv", "2011111101011"}, {u"ga", "2012222222222"},    {u"lt", "2011122201012"},
      {u"RU", "2011222201012"}, {u"cs", "2011222222222"}, {u"pl", "2011222221212"},    {u"sl", "3012333333013"},
  };
  constexpr int counts[] = {0, 1, 2, 4, 5, 11, 12, 19, 21, 22, 101, 102, 111};
  for (const auto& [language, forms] : cases) {
    std::string found;
    // The count is passed negated, as its sign must not matter. Each digit is the index of a form:
    // pl at 22 gives 1, the second of its three forms.
    for (const int count : counts) found += static_cast<char>('0' + PluralForm(language, -count));
    EXPECT_EQ(found, forms) << ToUtf8(language);
  }
}

namespace {

class TWidget : public TComponent {
  MESHLO_CLASS(TWidget, TComponent)
 public:
  String Caption, Label;
  TStringList Lines;
  TWidget* Action = nullptr;
  TWidget* Buddy = nullptr;
  int Changes = 0;

  static std::span<const Property> Published() {
    static constexpr Property list[] = {
        PublishedProperty<&TWidget::GetCaption, &TWidget::SetCaption>("Caption"),
        PublishedField<&TWidget::Label>("Label"),
        PublishedField<&TWidget::Name>("Name"),
        PublishedField<&TWidget::Lines>("Lines"),
        PublishedField<&TWidget::Action>("Action"),
        PublishedField<&TWidget::Buddy>("Buddy"),
    };
    return list;
  }
  const String& GetCaption() const { return Caption; }
  // Rejects one text, to act as a property that refuses its translation. The tests assign Caption
  // directly, so this check and Changes concern only writes made by the translation.
  void SetCaption(const String& value) {
    if (value == u"Fehler") throw Exception("no");
    Caption = value;
    ++Changes;
  }
};
MESHLO_DEFINE_CLASS(TWidget)

class TButton : public TWidget {
  MESHLO_CLASS(TButton, TWidget)
};
MESHLO_DEFINE_CLASS(TButton)

}  // namespace

TEST_F(Translation, TranslatesComponents) {
  Write(u"de", {{"Gain", "Pegel"}, {"Zoom", "Lupe"}, {"Error", "Fehler"}});
  Use(u"de");
  const Owned<TWidget> form(New<TWidget>(nullptr));
  const auto add = [&](TComponent* owner) {
    auto* widget = New<TWidget>(owner);
    widget->Caption = widget->Label = widget->Name = u"Gain";
    return widget;
  };
  TWidget* const action = add(form.get());
  TWidget* const button = add(form.get());
  button->Action = action;
  TWidget* const fixed = add(form.get());
  // A child of this name keeps its owner from being translated.
  New<TComponent>(fixed)->Name = u"TranslationMarker";
  TWidget* const inner = add(add(form.get()));
  // The two references form a cycle, and inner is also reached through its owners, yet its Changes
  // must end at 1.
  form->Buddy = inner;
  inner->Buddy = form.get();
  // Translation changes the sort order: Gain, Zoom becomes Lupe, Pegel, and the object has to move
  // with its line to index 1.
  inner->Lines.SetSorted(true);
  inner->Lines.AddObject(u"Gain", inner);
  inner->Lines.Add(u"Zoom");
  instance_.IgnoreClassProperty(TWidget::Info, "label");
  instance_.TranslateComponent(*form);

  EXPECT_EQ(action->Caption, u"Pegel");
  EXPECT_EQ(action->Name, u"Gain");
  EXPECT_EQ(action->Label, u"Gain");
  EXPECT_EQ(button->Caption, u"Gain") << "skipped because of its action";
  EXPECT_EQ(fixed->Caption, u"Gain");
  EXPECT_EQ(inner->Caption, u"Pegel");
  EXPECT_EQ(inner->Changes, 1);
  EXPECT_EQ(inner->Lines.Text(), u"Lupe\nPegel\n");
  EXPECT_EQ(inner->Lines.GetObject(1), inner);

  action->Caption = u"Zoom";
  int handled = 0;
  instance_.HandleClass(TButton::Info, [&handled](TObject&) { ++handled; });
  New<TButton>(form.get())->Caption = u"Zoom";
  instance_.TranslateComponent(*form);
  EXPECT_EQ(handled, 1);
  EXPECT_EQ(action->Caption, u"Lupe") << "only the derived class has a handler";
  // TButton has a handler by now, and ignoring one of its properties as well is a usage error.
  EXPECT_THROW(instance_.IgnoreClassProperty(TButton::Info, "label"), ETranslationUsage);

  // Its translation is Fehler, which SetCaption rejects; the resulting error has to name the class
  // and property to ignore.
  inner->Caption = u"Error";
  try {
    instance_.TranslateComponent(*form);
    FAIL();
  } catch (const ETranslationComponent& e) {
    EXPECT_NE(e.Message().find(u"IgnoreClassProperty(TWidget,'Caption')"), String::npos);
  }
}
