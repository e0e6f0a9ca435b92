#include "hosting/PluginFileInfo.h"

#include "hosting/PluginKinds.h"
#include "platform/FileNames.h"

namespace meshlo {

const TGuid& TPluginFileInfo::GetGUID() {
  if (IsVst2Kind(PlugClass) && IsEmptyGuid(GUID) && Magic != 0 && !Name.empty()) {
    GUID = MakeVST2ClassGUID(Name, Magic, false);
  }
  return GUID;
}

void TPluginFileInfo::SetFileName(StringView fileName) {
  FileName = fileName;
  FileKey = LowerCase(ExtractFileNameNoExt(StripBitnessDecoration(fileName)));
}

bool TPluginFileInfo::MatchFileInfos(const TPluginFileInfo& a, const TPluginFileInfo& b, unsigned criteria) {
  const auto holds = [criteria](unsigned criterion, bool same) { return !(criteria & criterion) || same; };
  return holds(MatchFlag::Family, FamilyOf(a.PlugClass) == FamilyOf(b.PlugClass)) &&
         holds(MatchFlag::FileName, SameText(a.FileName, b.FileName)) &&
         holds(MatchFlag::BitSize, a.BitSize == b.BitSize) && holds(MatchFlag::Arch, a.Arch == b.Arch) &&
         holds(MatchFlag::Identity, a.Magic == b.Magic && a.GUID == b.GUID) &&
         holds(MatchFlag::Name, SameText(a.Name, b.Name));
}

}  // namespace meshlo
