/*
 * Walks through the class list of a module's factory and turns each audio plug-in class into a
 * TVST3ClassInfo, preferring the Unicode description and falling back to the 8-bit ones class by
 * class.
 */
#include "vst/Vst3Classes.h"

#include <algorithm>

#include "hosting/PluginKinds.h"
#include "platform/GuardedCall.h"
#include "vst/Vst3Objects.h"

namespace meshlo {

using namespace vst3;

std::vector<TVST3ClassInfo> ListVST3Classes(IPluginFactory* factory, IPluginFactory2* factory2) {
  constexpr std::int32_t maxClasses = 16384;
  std::vector<TVST3ClassInfo> classes;
  const auto add = [&](const auto& info, StringView category, StringView vendor) {
    // Factories also list other classes, such as edit controllers, which are not plug-ins of their
    // own.
    if (TextOf(info.category) != u"Audio Module Class") return;
    const bool isInstrument = FindText(category, u"instrument") != String::npos;
    IdBytes id;
    std::copy_n(info.cid, id.size(), id.begin());
    classes.push_back({SwapIdOrder(id), isInstrument ? PluginKind::Vst3Generator : PluginKind::Vst3Effect,
                       TextOf(info.name), String(category), String(vendor)});
  };
  const auto factory3 = QueryInterface<IPluginFactory3>(factory);
  // The cap bounds the loop whatever the module reports; a negative count lists nothing.
  const std::int32_t count = std::min(GuardedCall([&] { return factory->countClasses(); }), maxClasses);
  for (std::int32_t i = 0; i < count; ++i) {
    // Some modules describe their classes only in Unicode, and older ones only in 8-bit text.
    PClassInfoW unicode{};
    if (factory3 && GuardedCall([&] { return factory3->getClassInfoUnicode(i, &unicode); }) == kResultOk) {
      add(unicode, TextOf(unicode.subCategories), TextOf(unicode.vendor));
      continue;
    }
    PClassInfo info{};
    PClassInfo2 info2{};
    if (GuardedCall([&] { return factory->getClassInfo(i, &info); }) != kResultOk) continue;
    // Clearing drops anything a failed call may have written. The class is still listed, with
    // empty category and vendor.
    if (factory2 && GuardedCall([&] { return factory2->getClassInfo2(i, &info2); }) != kResultOk) info2 = {};
    add(info, TextOf(info2.subCategories), TextOf(info2.vendor));
  }
  return classes;
}

}  // namespace meshlo
