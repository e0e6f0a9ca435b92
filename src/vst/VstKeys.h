#pragma once

#include "hosting/BaseAudioPlugin.h"
#include "vst/Vst2Abi.h"

namespace meshlo {

/// What a VST 2 editor gets for a key of the host.
vst2::VstKeyCode MakeVstKeyCode(const TPluginKeyEvent& event);

}  // namespace meshlo
