/*
 * Checks where translations come from once SetupLanguage has been given the host's callback. The
 * callback answers a numbered request with a pointer passed as an integer, or with 0 for what it
 * does not offer. One test offers a translator, the other a path manager whose Languages folder
 * holds a catalogue. Later calls of SetupLanguage replace what TranslateText uses, so the latest
 * one decides.
 */
#include "settings/HostLanguage.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "bindings/abi/Translator.h"
#include "platform/Files.h"
#include "settings/PathManager.h"
#include "settings/TestCatalogue.h"
#include "settings/Translation.h"
#include "support/HomeFolder.h"

using namespace meshlo;

namespace {

class Brackets final : public ITranslator {
 public:
  std::string Seen;

  void Translate(const char* text, char* buffer, std::int32_t size) override {
    Seen = text;
    std::snprintf(buffer, static_cast<std::size_t>(size), "<%s>", text);
  }
};

}  // namespace

TEST(HostLanguage, UsesTheHostsTranslator) {
  Brackets host;
  SetupLanguage([&host](std::int64_t request) {
    // The inner cast picks the ITranslator part of the object, whose address is what the number
    // must hold.
    return request == 86 ? reinterpret_cast<std::int64_t>(static_cast<ITranslator*>(&host)) : 0;
  });
  EXPECT_EQ(TranslateText(u"Title|one\r\ntwo"), u"<Title|one\r\ntwo>");
  EXPECT_EQ(host.Seen, "Title|one\ntwo");
  EXPECT_EQ(TranslateText(u"-"), u"-");
  // A text this long comes back as it was, without the brackets of the host.
  EXPECT_EQ(TranslateText(String(5000, u'a')), String(5000, u'a'));
  SetupLanguage([](std::int64_t) { return 0; });
  EXPECT_EQ(TranslateText(u"one\ntwo\r\nthree"), u"one\r\ntwo\r\nthree") << "the latest host has no translator";
}

TEST(HostLanguage, OpensTheCatalogueOfTheUsersLanguage) {
  const HomeFolder home;
  UseTestKey();
  const String folder = home.File(u"Languages/de/LC_MESSAGES/");
  ForceDirectories(folder);
  ReplaceFile(folder + u"default.moe", Encrypt(MakeCatalogue({{"Gain", "Pegel"}})));
  TPathManager paths;
  paths.AddRoot(0);
  paths.SetRootSetFolder(paths.NewRootSet(), 0, home.File(u""));
  paths.AddPath(1039, 0, 0);
  paths.SetPathFolder(1039, 0, u"Languages");
  const auto ask = [&](std::int64_t request) {
    return request == 71 ? reinterpret_cast<std::int64_t>(paths.Interface()) : 0;
  };
  SetupLanguage(ask);
  EXPECT_EQ(TranslateText(u"Gain"), u"Gain");
  // The language is taken from this setting when SetupLanguage runs again.
  TRegIniFile(u"Software\\Corvalis\\Shared").WriteString(u"Language", u"Program Language", u"de");
  SetupLanguage(ask);
  EXPECT_EQ(TranslateText(u"Gain"), u"Pegel");
}
