/*
 * Checks how the classes of a VST 3 factory become a list of plug-ins, using a factory that serves
 * a fixed table. Its methods refuse some entries, so the lister has to move between the plain, the
 * extended and the Unicode description of a class. The expected kinds are 7 for an effect and 8
 * for an instrument.
 */
#include "vst/Vst3Classes.h"

#include <gtest/gtest.h>

#include "vst/Vst3Objects.h"

using namespace meshlo;
using namespace meshlo::vst3;

namespace {

// The odd spellings matter: "Fx|instrument" and "MYINSTRUMENTS" must both count as instruments, so
// the search ignores case and accepts a part of a word.
constexpr struct {
  const char* Category;
  const char* SubCategories;
  std::int32_t Kind;  // -1: not a plug-in
  const TChar* UnicodeName = nullptr;
} Classes[] = {
    {"Audio Module Class", "Fx|Delay", 7},
    {"Audio Module Class", "Instrument|Synth", 8},
    {"Audio Module Class", "Fx|instrument", 8},
    {"Audio Module Class", "MYINSTRUMENTS", 8},
    {"Component Controller Class", "Instrument", -1},
    {"Audio Module Class", "Instrument", 8, u"Flöte"},
};

struct Factory final : Vst3Object<IPluginFactory3> {
  tresult getFactoryInfo(PFactoryInfo*) override { return kResultFalse; }
  std::int32_t countClasses() override { return std::size(Classes); }
  // The entry with a Unicode name fails here, so its description has to come from
  // getClassInfoUnicode.
  tresult getClassInfo(std::int32_t index, PClassInfo* info) override {
    std::strcpy(info->category, Classes[index].Category);
    return Classes[index].UnicodeName ? kResultFalse : kResultOk;
  }
  tresult createInstance(const std::uint8_t*, const std::uint8_t*, void**) override { return kNoInterface; }
  tresult getClassInfo2(std::int32_t index, PClassInfo2* info) override {
    std::strcpy(info->subCategories, Classes[index].SubCategories);
    return kResultOk;
  }
  tresult getClassInfoUnicode(std::int32_t index, PClassInfoW* info) override {
    if (!Classes[index].UnicodeName) return kNotImplemented;
    std::strcpy(info->category, Classes[index].Category);
    std::strcpy(info->subCategories, Classes[index].SubCategories);
    CopyText(info->name, std::size(info->name), Classes[index].UnicodeName);
    return kResultOk;
  }
  tresult setHostContext(FUnknown*) override { return kNotImplemented; }
};

}  // namespace

TEST(Vst3Classes, AreInstrumentsByTheirSubcategories) {
  Factory factory;
  const auto known = ListVST3Classes(&factory, &factory), plain = ListVST3Classes(&factory, nullptr);
  ASSERT_EQ(known.size(), 5u);
  // The controller at table index 4 is not listed, so list and table agree only for indexes 0 to
  // 3. With a null second argument the subcategories of these four stay unknown, and 7 is the
  // fallback.
  for (std::size_t i = 0; i < 4; ++i) {
    EXPECT_EQ(known[i].Kind, Classes[i].Kind) << Classes[i].SubCategories;
    EXPECT_EQ(plain[i].Kind, 7);
  }
}

TEST(Vst3Classes, MayBeDescribedOnlyInUnicode) {
  Factory factory;
  const TVST3ClassInfo flute = ListVST3Classes(&factory, nullptr).back();
  EXPECT_EQ(flute.Name, u"Flöte");
  EXPECT_EQ(flute.Kind, 8);
}
