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

/// A module may say any number: as many as can be gone through.
std::int32_t CountVST3Classes(vst3::IPluginFactory* factory);
/// The second interface may be missing; then every class counts as an effect.
std::vector<TVST3ClassInfo> ListVST3Classes(vst3::IPluginFactory* factory, vst3::IPluginFactory2* factory2);

}  // namespace meshlo
