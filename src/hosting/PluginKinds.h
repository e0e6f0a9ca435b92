#pragma once

#include <cstdint>
#include <span>

#include "hosting/Guid.h"
#include "runtime/Text.h"

namespace meshlo {

/// Family and role of a plug-in. Each family has an effect kind and a generator kind.
namespace PluginKind {
enum : std::int32_t {
  None = -1,
  Vst2Effect = 0,
  DirectXEffect = 1,
  NativeEffect = 2,
  NativeGenerator = 3,
  Vst2Generator = 4,
  DirectXGenerator = 5,
  Vst3Effect = 7,
  Vst3Generator = 8,
  AudioUnitEffect = 9,
  AudioUnitGenerator = 10,
};
}

namespace PluginBits {
enum : std::uint8_t { Unknown = 0, Bits16 = 1, Bits32 = 2, Bits64 = 3 };
}

/// Returns a name such as "VST (fx)", or "VST" as the short form. Empty for an unknown kind.
String KindName(std::int32_t kind, bool shortForm);
/// Returns the effect or the generator kind of the same family.
std::int32_t KindFor(bool effect, std::int32_t kind);
/// Returns the effect kind of the same family, which stands for the whole family.
std::int32_t FamilyOf(std::int32_t kind);
constexpr bool IsNativeKind(std::int32_t kind) {
  return kind == PluginKind::NativeEffect || kind == PluginKind::NativeGenerator;
}
constexpr bool IsVst2Kind(std::int32_t kind) {
  return kind == PluginKind::Vst2Effect || kind == PluginKind::Vst2Generator;
}
constexpr bool IsVst3Kind(std::int32_t kind) {
  return kind == PluginKind::Vst3Effect || kind == PluginKind::Vst3Generator;
}
bool IsEffectKind(std::int32_t kind);
bool IsGeneratorKind(std::int32_t kind);
/// If a plug-in is installed in several formats, the one with the highest rank is preferred.
int KindRank(std::int32_t kind);
std::int32_t KindFromExtension(StringView fileName);

struct KindDescription {
  String Format;   // "VST3 + VST"
  String Type;     // "Effect", "Synth" or "?"
  String BitSize;  // "32", "64", "32+64" or "?"
};

namespace DescribeOption {
enum : unsigned { AppendBitSize = 1, ShortSeparator = 2, Verified = 4 };
}
namespace DescribeBits {
enum : unsigned { Bits32 = 4, Bits64 = 8 };
}
/// pluginType: 1 effect, 2 generator, 0 unknown.
KindDescription DescribeKinds(std::span<const std::int32_t> kinds, unsigned bitSizes, int pluginType, unsigned options);

/// Removes a suffix such as "_x64" or " (64bit)" from the base name of a file.
String StripBitnessDecoration(StringView fileName);
String MakeSafeFileName(StringView text);
/// Returns the class identifier by which VST3 refers to a VST2 plug-in. plain: 32 digits without braces and dashes.
String MakeVST2ClassIDText(StringView name, std::uint32_t uniqueId, bool vsePrefix, bool plain);
TGuid MakeVST2ClassGUID(StringView name, std::uint32_t uniqueId, bool vsePrefix);
/// Returns the VST2 identifier that such a class identifier contains, or 0 for any other.
std::uint32_t GetVST2UniqueId(const TGuid& classId);

}  // namespace meshlo
