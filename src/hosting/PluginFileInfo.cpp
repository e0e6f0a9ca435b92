/*
 * Derives the identifier and the matching key of a plug-in file, and compares two files by chosen
 * criteria.
 */
#include "hosting/PluginFileInfo.h"

#include "hosting/PluginKinds.h"
#include "platform/FileNames.h"

namespace meshlo {

const TGuid& TPluginFileInfo::GetGUID() {
  // The result is stored in GUID, so later calls return it unchanged, even if Name or UniqueId
  // changes.
  if (IsVst2Kind(Kind) && IsEmptyGuid(GUID) && UniqueId != 0 && !Name.empty()) {
    GUID = MakeVST2ClassGUID(Name, UniqueId, false);
  }
  return GUID;
}

void TPluginFileInfo::SetFileName(StringView fileName) {
  FileName = fileName;
  // "Foo_x64.dll" and "Foo.vst3" both give "foo".
  FileKey = LowerCase(ExtractFileNameNoExt(StripBitnessDecoration(fileName)));
}

bool TPluginFileInfo::MatchFileInfos(const TPluginFileInfo& a, const TPluginFileInfo& b, unsigned criteria) {
  // A criterion that was not asked for always holds, so criteria 0 matches any two files.
  const auto holds = [criteria](unsigned criterion, bool same) { return !(criteria & criterion) || same; };
  return holds(MatchFlag::Family, FamilyOf(a.Kind) == FamilyOf(b.Kind)) &&
         holds(MatchFlag::FileName, SameText(a.FileName, b.FileName)) &&
         holds(MatchFlag::BitSize, a.BitSize == b.BitSize) && holds(MatchFlag::Arch, a.Arch == b.Arch) &&
         holds(MatchFlag::Identity, a.UniqueId == b.UniqueId && a.GUID == b.GUID) &&
         holds(MatchFlag::Name, SameText(a.Name, b.Name));
}

}  // namespace meshlo
