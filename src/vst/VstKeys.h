#pragma once

#include "hosting/ForeignPlugin.h"
#include "vst/Vst2Abi.h"

namespace meshlo {

/// Converts a key event to the form for VST 2 editors.
vst2::VstKeyCode MakeVstKeyCode(const TPluginKeyEvent& event);

}  // namespace meshlo
