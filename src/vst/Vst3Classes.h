#pragma once

#include <vector>

#include "vst/Vst3Abi.h"

namespace meshlo {

/// A plug-in that a VST 3 module offers.
struct TVST3ClassInfo {
  TGuid ClassId;  // GUID order
  std::int32_t Kind;
  String Name;
  String Category;  // such as "Fx|Delay"
  String Vendor;    // empty if the class has the vendor of its module
};

/// Lists at most as many classes as can be searched quickly. `factory2` may be nullptr. Classes without a category
/// count as effects.
std::vector<TVST3ClassInfo> ListVST3Classes(vst3::IPluginFactory* factory, vst3::IPluginFactory2* factory2);

}  // namespace meshlo
