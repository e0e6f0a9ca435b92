#pragma once

#include <cstdint>

#include "runtime/Streams.h"

namespace meshlo {

class TBaseAudioPlugin;

/// A set of preset file formats.
using TPresetFormats = std::uint8_t;
constexpr TPresetFormats pfVstProgram = 1, pfVstBank = 2, pfVst3Preset = 4;

constexpr StringView Vst3PresetExtension = u".vstpreset";

/// A format of preset files that plug-ins share with other hosts.
struct TPresetFormat {
  TPresetFormats Flag;
  StringView Extension;  // lower case
  StringView Name;       // for dialogs, before translation
  /// Returns false if the file is for another plug-in.
  bool (*Load)(TBaseAudioPlugin& plugin, TStream& file);
  /// Writes nothing if the plug-in returns no preset.
  void (*Save)(TBaseAudioPlugin& plugin, TStream& file);
};

/// All formats, in the order in which dialogs list them.
std::span<const TPresetFormat> AllPresetFormats();
/// Returns the format that the file's extension stands for, or nullptr.
const TPresetFormat* FindPresetFormat(StringView fileName);

}  // namespace meshlo
