/*
 * Keeps the files of one plug-in in a map by slot, which SlotKey derives from format family and
 * bit size, and answers questions about them. BestKind and KeyText are derived from that map, but
 * not every change refreshes them: AddFile updates BestKind, whereas the removing methods leave
 * that to the caller. BestFile looks for BestKind, and the type states, BestScanFlags and Describe
 * build on BestFile. UpdateBestKind must therefore run after a removal, before any of these are
 * used.
 */
#include "plugindb/InstalledPlugin.h"

#include <algorithm>
#include <vector>

#include "platform/FileNames.h"

namespace meshlo {

namespace {

constexpr int NoSlot = -1;

/// Returns the slot of a file. A plug-in has one file per slot. Files that fit no slot share NoSlot.
int SlotKey(std::int32_t kind, std::uint8_t bitSize) {
  // An unknown bit size counts as 32 bits. A VST3 file of unknown size gets slot 4, just like a
  // 32-bit one, so a plug-in cannot hold both.
  const bool is64 = bitSize == PluginBits::Bits64;
  switch (FamilyOf(kind)) {
    case PluginKind::NativeEffect:
      return is64 ? 1 : 0;
    case PluginKind::Vst2Effect:
      return is64 ? 3 : 2;
    case PluginKind::Vst3Effect:
      return is64 ? 5 : 4;
    case PluginKind::AudioUnitEffect:
      return is64 ? 6 : NoSlot;
    default:
      return NoSlot;
  }
}

}  // namespace

TPluginFileInfo& TInstalledPlugin::NoPluginFile() {
  static TPluginFileInfo none;
  return none;
}

void TInstalledPlugin::SetCategory(StringView category) {
  category_ = category;
  for (auto& [slot, file] : files_) file->Category = category;
}

void TInstalledPlugin::Clear(bool updateKey) {
  Name.clear();
  StateFileName.clear();
  Number = 1;
  BestKind = PluginKind::None;
  SetCategory({});
  files_.clear();
  if (updateKey) UpdateKeyText();
}

void TInstalledPlugin::AddFile(std::unique_ptr<TPluginFileInfo> file, bool updateKey) {
  TPluginFileInfo& added = *file;
  // A file that already has this slot is replaced and destroyed. `added` remains valid, because
  // only the ownership moves and not the record.
  files_[SlotKey(added.Kind, added.BitSize)] = std::move(file);
  if (FileCount() == 1 && Name.empty()) Name = added.Name.empty() ? ExtractFileNameNoExt(added.FileName) : added.Name;
  added.SetFileName(String(added.FileName));
  UpdateBestKind();
  if (updateKey) UpdateKeyText();
}

void TInstalledPlugin::RemoveFile(std::int32_t kind, std::uint8_t bitSize, bool updateKey) {
  files_.erase(SlotKey(kind, bitSize));
  if (updateKey) UpdateKeyText();
}

void TInstalledPlugin::RemoveFilesWhere(const std::function<bool(TInstalledPlugin&, TPluginFileInfo&)>& predicate) {
  std::erase_if(files_, [&](auto& entry) { return predicate(*this, *entry.second); });
  UpdateKeyText();
}

void TInstalledPlugin::SetFileName(std::int32_t kind, std::uint8_t bitSize, StringView fileName, bool removeWhenEmpty) {
  if (fileName.empty() && removeWhenEmpty) {
    RemoveFile(kind, bitSize, true);
  } else if (TPluginFileInfo* file = FindFile(kind, bitSize)) {
    file->SetFileName(fileName);
  }
}

TPluginFileInfo* TInstalledPlugin::FindFile(std::int32_t kind, std::uint8_t bitSize) const {
  const auto found = files_.find(SlotKey(kind, bitSize));
  return found == files_.end() ? nullptr : found->second.get();
}

String TInstalledPlugin::GetFileName(std::int32_t kind, std::uint8_t bitSize) const {
  const TPluginFileInfo* file = FindFile(kind, bitSize);
  return file ? file->FileName : String();
}

// Compares the records and not their slots. A file of unknown bit size is therefore not taken for
// a 32-bit one, as it would be by FindFile.
bool TInstalledPlugin::HasFile(std::int32_t kind, std::uint8_t bitSize) const {
  return std::ranges::any_of(
      files_, [&](const auto& entry) { return entry.second->Kind == kind && entry.second->BitSize == bitSize; });
}

// If the best kind is present in both bit sizes, the 32-bit file is returned, because its slot
// comes first.
TPluginFileInfo& TInstalledPlugin::BestFile() const {
  for (const auto& [slot, file] : files_) {
    if (file->Kind == BestKind) return *file;
  }
  return NoPluginFile();
}

std::uint8_t TInstalledPlugin::BestScanFlags() const { return BestFile().ScanFlags; }

bool TInstalledPlugin::HasUsableFile() const {
  return std::ranges::any_of(files_, [](const auto& entry) { return !(entry.second->ScanFlags & ScanFlag::Failed); });
}

bool TInstalledPlugin::HasNewFile() const {
  return std::ranges::any_of(files_, [](const auto& entry) { return entry.second->ScanFlags & ScanFlag::New; });
}

// Yes outweighs Unknown, and Unknown outweighs No. With a 32-bit file and one of unknown size,
// asking for 64 bits gives Unknown, and asking for 32 bits gives Yes. Without files, the answer is
// No.
KnownState TInstalledPlugin::BitSizeState(std::uint8_t bitSize) const {
  KnownState state = KnownState::No;
  for (const auto& [slot, file] : files_) {
    if (file->BitSize == PluginBits::Unknown) {
      state = KnownState::Unknown;
    } else if (file->BitSize == bitSize) {
      return KnownState::Yes;
    }
  }
  return state;
}

/// Returns whether the plug-in has this PluginType. If the type of the best file is unknown, the file's kind decides.
KnownState TInstalledPlugin::TypeState(std::uint16_t type) const {
  const TPluginFileInfo& best = BestFile();
  if (!(best.ScanFlags & ScanFlag::Verified)) return KnownState::Unknown;
  const bool isKind = type == PluginType::Effect ? IsEffectKind(best.Kind) : IsGeneratorKind(best.Kind);
  const bool isType = best.PlugType == PluginType::Unknown ? isKind : best.PlugType == type;
  return isType ? KnownState::Yes : KnownState::No;
}

// The test for an empty map is needed because all_of is true for no elements, and a plug-in
// without files would then match every other one. Extra files in `other` do not matter.
bool TInstalledPlugin::ContainsFilesOf(const TInstalledPlugin& other, unsigned criteria) const {
  return !files_.empty() && std::ranges::all_of(files_, [&](const auto& entry) {
    const auto counterpart = other.files_.find(entry.first);
    return counterpart != other.files_.end() &&
           TPluginFileInfo::MatchFileInfos(*entry.second, *counterpart->second, criteria);
  });
}

void TInstalledPlugin::ForEachFile(const std::function<bool(int, TPluginFileInfo&)>& visit) const {
  int index = 0;
  for (const auto& [slot, file] : files_) {
    if (!visit(index++, *file)) return;
  }
}

void TInstalledPlugin::UpdateBestKind() {
  BestKind = PluginKind::None;
  for (const auto& [slot, file] : files_) {
    // Only a higher rank replaces the kind, so among equal ranks the lowest slot wins.
    if (KindRank(file->Kind) > KindRank(BestKind)) BestKind = file->Kind;
  }
}

// The map is sorted by slot, so the order in which files were added does not affect the text. Each
// file contributes seven fields, and an empty one still gets its separator, which keeps the fields
// in their positions. File names are compared without case, but plug-in names are not.
void TInstalledPlugin::UpdateKeyText() {
  KeyText.clear();
  for (const auto& [slot, file] : files_) {
    const String fields[] = {
        IntToText(FamilyOf(file->Kind)),
        LowerCase(file->FileName),
        IntToText(file->BitSize),
        IntToText(file->Arch),
        IntToText(static_cast<std::int32_t>(file->UniqueId)),
        IsEmptyGuid(file->GUID) ? String() : GuidToText(file->GUID),
        file->Name,
    };
    for (const String& field : fields) KeyText.append(1, u'|').append(field);
  }
}

KindDescription TInstalledPlugin::Describe(bool shortSeparator) const {
  // Slots 0 and 1 are those of the native format in SlotKey. Native plug-ins are described as
  // verified even without the scan flag.
  const bool isNative = files_.contains(0) || files_.contains(1);
  std::vector<std::int32_t> kinds;
  unsigned bitSizes = 0;
  for (const auto& [slot, file] : files_) {
    // Failed files add neither their kind nor their bit size to the description.
    if (file->ScanFlags & ScanFlag::Failed) continue;
    if (std::ranges::find(kinds, file->Kind) == kinds.end()) kinds.push_back(file->Kind);
    if (file->BitSize == PluginBits::Bits32) bitSizes |= DescribeBits::Bits32;
    if (file->BitSize == PluginBits::Bits64) bitSizes |= DescribeBits::Bits64;
  }
  unsigned options = 0;
  if (shortSeparator) options |= DescribeOption::ShortSeparator;
  if (isNative || BestScanFlags() & ScanFlag::Verified) options |= DescribeOption::Verified;
  return DescribeKinds(kinds, bitSizes, BestFile().PlugType, options);
}

}  // namespace meshlo
