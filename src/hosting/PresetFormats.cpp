/*
 * Holds the table of preset file formats and finds an entry by a file's extension. Each entry
 * pairs a flag and an extension with functions that pass the stream to the plug-in's own load and
 * save methods. VST programs and banks share one loader and differ only in the flag given when
 * saving.
 */
#include "hosting/PresetFormats.h"

#include <algorithm>

#include "hosting/BaseAudioPlugin.h"
#include "platform/FileNames.h"

namespace meshlo {
namespace {

bool LoadCubasePreset(TBaseAudioPlugin& plugin, TStream& file) { return plugin.LoadCubasePreset(file); }

constexpr TPresetFormat Formats[] = {
    {pfVstProgram, u".fxp", u"VST program", LoadCubasePreset,
     [](TBaseAudioPlugin& plugin, TStream& file) { plugin.SaveCubasePreset(file, true); }},
    {pfVstBank, u".fxb", u"VST bank", LoadCubasePreset,
     [](TBaseAudioPlugin& plugin, TStream& file) { plugin.SaveCubasePreset(file, false); }},
    {pfVst3Preset, Vst3PresetExtension, u"VST 3 preset",
     [](TBaseAudioPlugin& plugin, TStream& file) { return plugin.LoadVstPreset(file); },
     [](TBaseAudioPlugin& plugin, TStream& file) { plugin.SaveVstPreset(file); }},
};

}  // namespace

std::span<const TPresetFormat> AllPresetFormats() { return Formats; }

const TPresetFormat* FindPresetFormat(StringView fileName) {
  // The table holds lower-case extensions and the search compares exactly, so "Lead.FXP" is found
  // only after conversion to ".fxp".
  const String extension = LowerCase(WideExtractFileExt(fileName));
  const auto* const found = std::ranges::find(Formats, extension, &TPresetFormat::Extension);
  return found == std::end(Formats) ? nullptr : found;
}

}  // namespace meshlo
