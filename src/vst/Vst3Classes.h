#pragma once

#include <vector>

#include "vst/Vst3Abi.h"

namespace meshlo {

/// A plug-in that a VST 3 module offers.
struct TVST3ClassInfo {
  TGuid ClassId;  // GUID order
  std::int32_t Kind;
  String Name;
};

/// Returns the number of classes that the module reports, up to a limit that can be searched quickly.
std::int32_t CountVST3Classes(vst3::IPluginFactory* factory);
/// `factory2` may be nullptr. All classes then count as effects.
std::vector<TVST3ClassInfo> ListVST3Classes(vst3::IPluginFactory* factory, vst3::IPluginFactory2* factory2);

}  // namespace meshlo
