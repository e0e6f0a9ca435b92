/*
 * Answers questions about plug-in kinds from one table, and builds names and identifiers for
 * plug-in files. KindFor, FamilyOf and the role tests read a kind's row through RowOf, which also
 * guards against numbers outside the table. The class identifier functions belong together:
 * MakeVST2ClassIDText writes prefix, VST2 identifier and name as text, MakeVST2ClassGUID stores
 * that as bytes, and GetVST2UniqueId takes the identifier out of them again.
 */
#include "hosting/PluginKinds.h"

#include <array>
#include <climits>

#include "platform/FileNames.h"

namespace meshlo {

namespace {

// Both kinds of a family have the same Effect and Generator values, so either one leads to the
// other.
struct KindRow {
  std::int32_t Effect;     // effect kind of the family
  std::int32_t Generator;  // generator kind of the family
  StringView LongName;
  StringView ShortName;
  StringView FamilyName;
};

// Indexed by kind. Kind 6 is not used.
constexpr std::array<KindRow, 11> Kinds{{
    {0, 4, u"VST (fx)", u"VST", u"VST"},
    {1, 5, u"DirectX (fx)", u"DX", u"DirectX"},
    {2, 3, u"OV (fx)", u"OV", u"OV"},
    {2, 3, u"OV (gen)", u"OV", u"OV"},
    {0, 4, u"VST (gen)", u"VSTi", u"VST"},
    {1, 5, u"DirectX (gen)", u"DXi", u"DirectX"},
    {6, 6, u"", u"", u""},
    {7, 8, u"VST3 (fx)", u"VST3", u"VST3"},
    {7, 8, u"VST3 (gen)", u"VST3", u"VST3"},
    {9, 10, u"AudioUnit (fx)", u"AU", u"AU"},
    {9, 10, u"AudioUnit (gen)", u"AU", u"AU"},
}};

// Returns nullptr for numbers such as -1 or 11. Kind 6 does have a row, but with empty names.
const KindRow* RowOf(std::int32_t kind) {
  return kind >= 0 && kind < static_cast<std::int32_t>(Kinds.size()) ? &Kinds[static_cast<std::size_t>(kind)] : nullptr;
}

// "X64" must come before "64", and "X32" before "32". Otherwise "Foo_x64" would lose only "64" and
// become "Foo_x".
constexpr std::array<StringView, 7> BitnessTokens{u"X64", u"64BIT", u"64", u"X86", u"32BIT", u"X32", u"32"};
// Text before and after the token. Longer forms come first: if "(" were tried before " (", "Foo
// (x64)" would keep a space at its end. The last, empty pair handles "Foo64".
constexpr std::array<std::pair<StringView, StringView>, 9> BitnessPatterns{{
    {u" (", u")"},
    {u"(", u")"},
    {u" [", u"]"},
    {u"[", u"]"},
    {u"_", u""},
    {u"-", u""},
    {u".", u""},
    {u" ", u""},
    {u"", u""},
}};
constexpr StringView ForbiddenInFileNames = u"\\/|?*\"<>:";
constexpr std::uint32_t VstPrefix = 0x565354;
constexpr std::uint32_t VsePrefix = 0x565345;
// Fills the identifier: 3 bytes of prefix, 4 of VST2 identifier and 9 of name make 16.
constexpr std::size_t ClassIdNameLength = 9;

}  // namespace

String KindName(std::int32_t kind, bool shortForm) {
  const KindRow* row = RowOf(kind);
  return row ? String(shortForm ? row->ShortName : row->LongName) : String();
}

std::int32_t KindFor(bool effect, std::int32_t kind) {
  const KindRow* row = RowOf(kind);
  // An unknown kind comes back unchanged, so FamilyOf makes it a family of its own.
  if (!row) return kind;
  return effect ? row->Effect : row->Generator;
}

std::int32_t FamilyOf(std::int32_t kind) { return KindFor(true, kind); }

bool IsEffectKind(std::int32_t kind) {
  const KindRow* row = RowOf(kind);
  // The last test excludes kind 6, whose row names it as both effect and generator.
  return row && row->Effect == kind && row->Effect != row->Generator;
}

bool IsGeneratorKind(std::int32_t kind) {
  const KindRow* row = RowOf(kind);
  return row && row->Generator == kind && row->Effect != row->Generator;
}

int KindRank(std::int32_t kind) {
  // FamilyOf maps generators to the effect kind, so the effect cases cover both roles. Unknown
  // kinds and kind 6 get 0, the lowest rank.
  switch (FamilyOf(kind)) {
    case PluginKind::NativeEffect:
      return INT_MAX;
    case PluginKind::Vst3Effect:
      return INT_MAX - 1;
    case PluginKind::Vst2Effect:
      return INT_MAX - 2;
    case PluginKind::AudioUnitEffect:
      return INT_MAX - 3;
    case PluginKind::DirectXEffect:
      return 1;
    default:
      return 0;
  }
}

// The extension does not tell the role, so the result is the effect kind, which stands for the
// family. Any other extension counts as VST2.
std::int32_t KindFromExtension(StringView fileName) {
  const String extension = WideExtractFileExt(fileName);
  if (SameText(extension, u".vst3")) return PluginKind::Vst3Effect;
  if (SameText(extension, u".component")) return PluginKind::AudioUnitEffect;
  return PluginKind::Vst2Effect;
}

// For the kinds {7, 0} with bitSizes 8, pluginType 0 and options 5, Format is "VST3 + VST 64",
// Type "Effect" and BitSize "64".
KindDescription DescribeKinds(std::span<const std::int32_t> kinds, unsigned bitSizes, int pluginType,
                              unsigned options) {
  KindDescription text;
  const bool has32 = bitSizes & DescribeBits::Bits32;
  const bool has64 = bitSizes & DescribeBits::Bits64;
  text.BitSize = has32 && has64 ? u"32+64" : has32 ? u"32" : has64 ? u"64" : u"?";

  const bool verified = options & DescribeOption::Verified;
  for (const std::int32_t kind : kinds) {
    const KindRow* row = RowOf(kind);
    // Kinds without a family name are skipped before the separator is added, so none is left over.
    if (!row || row->FamilyName.empty()) continue;
    if (!text.Format.empty()) text.Format += options & DescribeOption::ShortSeparator ? u"+" : u" + ";
    text.Format += row->FamilyName;
  }
  // The last kind decides an unknown type, but only for verified plug-ins. Others keep "?".
  if (pluginType == 0 && verified) pluginType = !kinds.empty() && IsEffectKind(kinds.back()) ? 1 : 2;
  constexpr std::array<StringView, 3> types{u"?", u"Effect", u"Synth"};
  // Type stays empty for numbers outside 0 to 2.
  if (pluginType >= 0 && pluginType < 3) text.Type = types[static_cast<std::size_t>(pluginType)];
  if (options & DescribeOption::AppendBitSize && !text.Format.empty() && verified) text.Format += u' ' + text.BitSize;
  return text;
}

String StripBitnessDecoration(StringView fileName) {
  const String base = ExtractFileNameNoExt(fileName);
  for (const StringView token : BitnessTokens) {
    if (FindText(base, token) == String::npos) continue;
    for (const auto& [before, after] : BitnessPatterns) {
      const String ending = String(before).append(token).append(after);
      if (!EndsWithText(base, ending)) continue;
      // Returns at the first match, so only one suffix is removed. Folder and extension stay: "Foo
      // (64bit).dll" becomes "Foo.dll".
      return ExtractFilePath(fileName) + base.substr(0, base.size() - ending.size()) + WideExtractFileExt(fileName);
    }
  }
  return String(fileName);
}

String MakeSafeFileName(StringView text) {
  String name(text);
  // Replaces characters one for one, so the length stays the same. Path separators are replaced
  // too, so the text should be a name, not a path.
  for (char16_t& c : name) {
    if (ForbiddenInFileNames.find(c) != StringView::npos) c = u'-';
  }
  if (!name.empty() && name.front() == u'.') name.front() = u'-';
  return name;
}

String MakeVST2ClassIDText(StringView name, std::uint32_t uniqueId, bool vsePrefix, bool plain) {
  String digits = IntToHex(vsePrefix ? VsePrefix : VstPrefix, 6) + IntToHex(uniqueId, 8);
  for (std::size_t i = 0; i < ClassIdNameLength; ++i) {
    // Uses the lower-case name, cut to 9 characters or filled up with zero bytes. Name "Ab" and
    // identifier 0x12345678 with the VST prefix give 56535412345678616200000000000000.
    digits += IntToHex(i < name.size() ? static_cast<std::uint8_t>(ToLower(name[i])) : 0, 2);
  }
  if (plain) return digits;
  // Goes from back to front, so that a new dash does not shift the places still to come. The
  // example becomes {56535412-3456-7861-6200-000000000000}.
  for (const std::size_t dash : {20u, 16u, 12u, 8u}) digits.insert(dash, 1, u'-');
  return u'{' + digits + u'}';
}

TGuid MakeVST2ClassGUID(StringView name, std::uint32_t uniqueId, bool vsePrefix) {
  TGuid guid;
  // The text has the full form with braces that TextToGuid accepts, so the result needs no check.
  TextToGuid(MakeVST2ClassIDText(name, uniqueId, vsePrefix, false), guid);
  return guid;
}

std::uint32_t GetVST2UniqueId(const TGuid& classId) {
  const auto number = [&classId](std::initializer_list<int> places) {
    std::uint32_t value = 0;
    for (const int place : places) value = value << 8 | classId[static_cast<std::size_t>(place)];
    return value;
  };
  // The first three groups are stored with the lowest byte first, so the places run backwards
  // within each group. In the example, bytes 3, 2, 1 give the prefix 565354, and bytes 0, 5, 4, 7
  // give 12345678.
  const std::uint32_t prefix = number({3, 2, 1});
  return prefix == VstPrefix || prefix == VsePrefix ? number({0, 5, 4, 7}) : 0;
}

}  // namespace meshlo
