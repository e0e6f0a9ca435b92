/*
 * Keeps one shared record about plug-ins that need special treatment and answers questions from
 * it. The record is built on first use with the built-in list of legacy plug-ins, and
 * ReadMakerPlugins then fills in names from the settings. The two lookups read the same record, so
 * they see only what has been entered by then.
 */
#include "vantic/MakerPlugins.h"

#include <algorithm>

#include "bindings/Registry.h"

namespace meshlo {

namespace {

/// Effects that used to be VST 2 plug-ins, and are now native ones with the same names.
constexpr StringView FormerVstEffects[] = {
    u"Vantic Chorus",    u"Vantic Compressor", u"Vantic Delay",          u"Vantic Distortion",
    u"Vantic Equalizer", u"Vantic Expander",   u"Vantic Flanger",        u"Vantic Gate",
    u"Vantic Limiter",   u"Vantic Panner",     u"Vantic Phaser",         u"Vantic Pitch Shifter",
    u"Vantic Reverb",    u"Vantic Tremolo",    u"Vantic Stereo Widener", u"Vantic Vocoder",
};

std::vector<TLegacyPlugin> LegacyPlugins() {
  using Rule = TLegacyPlugin::Rule;
  constexpr std::int32_t vstEffect = 0, nativeEffect = 2, nativeGenerator = 3;
  std::vector<TLegacyPlugin> plugins = {
      {nativeEffect, u"Vantic Filter", nativeEffect, u"Vantic Multimode Filter", Rule::ByStateChunk},
      {nativeEffect, u"Vantic Tone", nativeGenerator, u"Vantic Tone Generator", Rule::ByName},
  };
  for (const StringView name : FormerVstEffects) {
    // Only the kind changes, from 0 to 2; the name stays. The 16 names and the two entries above
    // make 18 in all.
    plugins.push_back({vstEffect, String(name), nativeEffect, String(name), Rule::FormerVst});
  }
  return plugins;
}

}  // namespace

TMakerPlugins& MakerPlugins() {
  // The language runs this initialiser once, even if several threads arrive together. Later
  // changes to the record are not synchronised.
  static TMakerPlugins plugins = [] {
    TMakerPlugins known;
    known.Legacy = LegacyPlugins();
    return known;
  }();
  return plugins;
}

void ReadMakerPlugins() {
  const TRegIniFile store(u"Software\\Corvalis\\Shared");
  // The present value serves as the default, so a missing entry leaves its field as it was.
  const auto read = [&](StringView name, String& value) { value = store.ReadString(u"Maker Plugins", name, value); };
  TMakerPlugins& maker = MakerPlugins();
  read(u"Controller", maker.Controller);
  read(u"Controller Caption", maker.ControllerCaption);
  read(u"Sampler", maker.Sampler);
  read(u"Sampler Extension", maker.SamplerExtension);
  read(u"Sampler Preset", maker.SamplerTrackPreset);
}

String GetThumbnailAlias(StringView pluginName) {
  const auto& aliases = MakerPlugins().ThumbnailAliases;
  // SameText ignores case, and the first match wins.
  const auto found =
      std::ranges::find_if(aliases, [pluginName](const auto& alias) { return SameText(alias.first, pluginName); });
  return found == aliases.end() ? String(pluginName) : found->second;
}

bool IsUnsupportedPlugin(StringView pluginName) {
  const auto& names = MakerPlugins().Unsupported;
  return std::ranges::any_of(names, [pluginName](const String& name) { return SameText(name, pluginName); });
}

}  // namespace meshlo
