#include "plugindb/PluginFormat.h"

#include "platform/Executables.h"
#include "platform/Files.h"
#include "platform/ShellFolders.h"
#include "plugindb/NativeFormat.h"
#include "plugindb/VstFormat.h"

namespace meshlo {
namespace {

TPluginFormatList* programFormats = nullptr;  // never deleted at process exit, when its libraries may have shut down

}  // namespace

bool TPluginFormat::CanScanFolder(StringView folder) const {
  if (folder.empty()) return false;
  String path(folder);
  IncludeTrailingSlash(path);
  for (const int number : {DesktopFolder, DocumentsFolder, ProgramFilesFolder, UserProfileFolder}) {
    if (SameText(path, GetShellFolder(number))) return false;
  }
  return true;
}

String TPluginFormat::GetPluginNameFromFile(StringView fileName) const { return ExtractFileNameNoExt(fileName); }

bool TPluginFormat::PluginFileExists(const TPluginFileInfo& file) const {
  if (!Has(FormatFlag::FileBased)) return true;
  if (!IsUnambiguousPath(file.FileName)) return false;
  return FileExistsNotDir(file.FileName) || (Has(FormatFlag::Bundles) && DirectoryExists(file.FileName));
}

double TPluginFormat::GetPluginFileDate(const TPluginFileInfo& file) const {
  return Has(FormatFlag::FileBased) ? FileDateInDays(FindBundleLibrary(file.FileName)) : 0;
}

std::int64_t TPluginFormat::GetPluginFileSize(const TPluginFileInfo& file) const {
  return Has(FormatFlag::FileBased) ? FileSizeByName(FindBundleLibrary(file.FileName)) : 0;
}

bool TPluginFormat::IsSameFile(const TPluginFileInfo& a, const TPluginFileInfo& b) const {
  return FamilyOf(a.Kind) == FamilyOf(b.Kind) && (b.FileName.empty() || a.FileName == b.FileName) &&
         (a.UniqueId == 0 || b.UniqueId == 0 || a.UniqueId == b.UniqueId) &&
         (IsEmptyGuid(a.GUID) || IsEmptyGuid(b.GUID) || a.GUID == b.GUID);
}

TPluginFormatList::TPluginFormatList() {
  Add(std::make_unique<TPluginFormatOV>());
  Add(std::make_unique<TPluginFormatVST2>());
  Add(std::make_unique<TPluginFormatVST3>());
}

TPluginFormat* TPluginFormatList::FindFormatById(std::int32_t id) const {
  const auto found = formats_.find(id);
  return found == formats_.end() ? nullptr : found->second.get();
}

TPluginFormat* TPluginFormatList::FindFormatForKind(std::int32_t kind) const {
  for (const auto& [id, format] : formats_) {
    if (kind != PluginKind::None && format->IsOwnKind(kind)) return format.get();
  }
  return nullptr;
}

void TPluginFormatList::Add(std::unique_ptr<TPluginFormat> format) {
  const std::int32_t id = format->Id;
  formats_.try_emplace(id, std::move(format));
}

void TPluginFormatList::SetBasePathForAll(StringView path) {
  for (const auto& [id, format] : formats_) format->BasePath = path;
}

TPluginFormatList& PluginFormats() {
  if (!programFormats) programFormats = new TPluginFormatList;
  return *programFormats;
}

void EndPluginFormats() { delete std::exchange(programFormats, nullptr); }

}  // namespace meshlo
