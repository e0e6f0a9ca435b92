#include "vst/Vst3Classes.h"

#include <gtest/gtest.h>

#include "vst/Vst3Objects.h"

using namespace meshlo;
using namespace meshlo::vst3;

namespace {

constexpr struct {
  const char* Category;
  const char* SubCategories;
  std::int32_t Kind;  // -1: not a plug-in
} Classes[] = {
    {"Audio Module Class", "Fx|Delay", 7},
    {"Audio Module Class", "Instrument|Synth", 8},
    {"Audio Module Class", "Fx|instrument", 8},
    {"Audio Module Class", "MYINSTRUMENTS", 8},
    {"Component Controller Class", "Instrument", -1},
};

struct Factory final : HostObject<IPluginFactory2> {
  tresult getFactoryInfo(PFactoryInfo*) override { return kResultFalse; }
  std::int32_t countClasses() override { return std::size(Classes); }
  tresult getClassInfo(std::int32_t index, PClassInfo* info) override {
    std::strcpy(info->category, Classes[index].Category);
    return kResultOk;
  }
  tresult createInstance(const std::uint8_t*, const std::uint8_t*, void**) override { return kNoInterface; }
  tresult getClassInfo2(std::int32_t index, PClassInfo2* info) override {
    std::strcpy(info->subCategories, Classes[index].SubCategories);
    return kResultOk;
  }
};

}  // namespace

TEST(Vst3Classes, AreInstrumentsByTheirSubcategories) {
  Factory factory;
  const auto known = ListVST3Classes(&factory, &factory), plain = ListVST3Classes(&factory, nullptr);
  ASSERT_EQ(known.size(), 4u);
  for (std::size_t i = 0; i < known.size(); ++i) {
    EXPECT_EQ(known[i].Kind, Classes[i].Kind) << Classes[i].SubCategories;
    EXPECT_EQ(plain[i].Kind, 7);
  }
}
