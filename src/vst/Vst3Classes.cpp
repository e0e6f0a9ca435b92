#include "vst/Vst3Classes.h"

#include <algorithm>

#include "hosting/PluginKinds.h"
#include "platform/GuardedCall.h"
#include "vst/Vst3Objects.h"

namespace meshlo {

using namespace vst3;

std::int32_t CountVST3Classes(IPluginFactory* factory) {
  constexpr std::int32_t mostClasses = 16384;
  return std::min(GuardedCall([&] { return factory->countClasses(); }), mostClasses);
}

std::vector<TVST3ClassInfo> ListVST3Classes(IPluginFactory* factory, IPluginFactory2* factory2) {
  std::vector<TVST3ClassInfo> classes;
  const std::int32_t count = CountVST3Classes(factory);
  for (std::int32_t i = 0; i < count; ++i) {
    PClassInfo info{};
    if (GuardedCall([&] { return factory->getClassInfo(i, &info); }) != kResultOk) continue;
    if (TextOf(info.category) != u"Audio Module Class") continue;
    PClassInfo2 info2{};
    const bool isInstrument = factory2 &&
                              GuardedCall([&] { return factory2->getClassInfo2(i, &info2); }) == kResultOk &&
                              FindText(TextOf(info2.subCategories), u"instrument") != String::npos;
    IdBytes id;
    std::copy_n(info.cid, id.size(), id.begin());
    classes.push_back(
        {SwapIdOrder(id), isInstrument ? PluginKind::Vst3Generator : PluginKind::Vst3Effect, TextOf(info.name)});
  }
  return classes;
}

}  // namespace meshlo
