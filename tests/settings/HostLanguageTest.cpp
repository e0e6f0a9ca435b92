#include "settings/HostLanguage.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "platform/abi/Translator.h"
#include "settings/Translation.h"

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

TEST(HostLanguage, AsksTheHostsTranslator) {
  Brackets host;
  SetupHostLanguage([&host](std::int64_t request) {
    return request == 86 ? reinterpret_cast<std::int64_t>(static_cast<ITranslator*>(&host)) : 0;
  });
  EXPECT_EQ(TranslateText(u"Title|one\r\ntwo"), u"<Title|one\r\ntwo>");
  EXPECT_EQ(host.Seen, "Title|one\ntwo");
  EXPECT_EQ(TranslateText(u"-"), u"-");
  EXPECT_EQ(TranslateText(String(5000, u'a')), String(5000, u'a'));
  SetupHostLanguage([](std::int64_t) { return 0; });
  EXPECT_EQ(TranslateText(u"one\ntwo\r\nthree"), u"one\r\ntwo\r\nthree") << "the latest host has no translator";
}
