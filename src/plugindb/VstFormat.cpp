/*
 * Finds VST 2 and VST 3 plug-ins on disk, tells whether two of them are the same, and creates the
 * objects that host them. The shared base does the file work with the extensions and export names
 * that the two constructors hand to it: ListPlugins describes what lies below a folder, while
 * LocatePluginFile looks for a file known by name. The formats differ in their default folders and
 * identifiers, a number or a GUID. Identifiers decide about sameness only between verified files;
 * before that, the file key does.
 */
#include "plugindb/VstFormat.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "platform/Executables.h"
#include "platform/Files.h"
#include "platform/Progress.h"
#include "platform/ShellFolders.h"
#include "runtime/DiskName.h"
#include "settings/Translation.h"
#include "vst/Fuid.h"
#include "vst/Vst3Plugin.h"
#include "vst/VstPlugin.h"

namespace fs = std::filesystem;

namespace meshlo {
namespace {

// The flags of both files are combined, so a single unverified file makes the result false.
bool AreVerified(const TPluginFileInfo& a, const TPluginFileInfo& b) {
  return a.ScanFlags & b.ScanFlags & ScanFlag::Verified;
}

/// Finds the files and bundles below a folder that have one of the extensions.
class PluginFileSearch {
 public:
  explicit PluginFileSearch(std::span<const StringView> extensions) : extensions_(extensions) {}

  // The result is moved out, so an object serves for one run. Being a set, it is sorted and free
  // of duplicates.
  std::set<String> Run(StringView folder) {
    LookInto(DiskName(folder));
    return std::move(found_);
  }

 private:
  void LookInto(const fs::path& folder) {
    std::error_code error;
    // Links are resolved here, so a folder reached in two ways is entered once and a loop ends
    // when insert fails. The slash added for the test makes "/proc" itself match, but not
    // "/process". A folder that does not exist sets error.
    const fs::path place = fs::canonical(folder, error);
    // The links in /proc lead to all other folders.
    if (error || (place / "").native().starts_with("/proc/") || !seen_.insert(place).second) return;
    // With error codes instead of exceptions, an unreadable folder ends its own loop and the
    // search goes on elsewhere. The paths are built from folder, not place, so they keep the
    // spelling by which they were reached.
    for (fs::directory_iterator entry(folder, error); !error && entry != fs::directory_iterator();
         entry.increment(error)) {
      std::error_code ignored;
      const String path = ToUtf16(entry->path().native());
      // A bundle that matches is not entered, so the library inside it is not listed as a second
      // plug-in. The extensions are stored in upper case, hence the conversion.
      if (std::ranges::find(extensions_, UpperCase(WideExtractFileExt(path))) != extensions_.end() &&
          IsFileOrBundle(path)) {
        found_.insert(path);
      } else if (entry->is_directory(ignored)) {
        LookInto(entry->path());
      }
    }
  }

  const std::span<const StringView> extensions_;
  std::set<String> found_;
  std::set<fs::path> seen_;  // links may form a loop
};

}  // namespace

void TPluginFormatVST::ListPlugins(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) {
  if (Trim(folder).empty()) return;
  for (const String& path : PluginFileSearch(extensions_).Run(folder)) {
    // For a bundle the library inside is examined, but the entry keeps the path of the bundle.
    const String library = FindBundleLibrary(path);
    const TArchitecture architecture = GetExecutableArchitecture(library);
    if (architecture == archUnknown || !MayExport(library, entries_)) continue;  // a shared library, not a plug-in
    TPluginFileInfo file;
    file.SetFileName(path);
    file.Name = ExtractFileNameNoExt(path);
    file.Kind = kind;
    file.BitSize = PluginBits::Bits64;
    file.Arch = architecture;
    file.Date = GetPluginFileDate(file);
    file.Size = GetPluginFileSize(file);
    files.push_back(std::move(file));
  }
}

String TPluginFormatVST::LocatePluginFile(std::span<const String> folders, const TPluginFileInfo& file,
                                          TPluginIdentity& identity) const {
  // Cleared first, so that a failed search does not leave the identity of an earlier one.
  identity = {};
  const String name = ExtractFileName(file.FileName);
  if (name.empty()) return {};
  ReportProgressText(this, FormatText(TranslateText(u"Locating: %s"), {LowerCase(file.FileName)}), 0, 0);
  // The extension may differ on other systems. Try the given one first if this format uses it, and then the others.
  std::vector<String> names;
  // For VST 2, "Delay.dll" leads to "Delay.so" and "Delay.vst"; "Delay.vst" is tried as it is and
  // then as "Delay.so".
  const String ownExtension = UpperCase(WideExtractFileExt(name));
  if (std::ranges::find(extensions_, ownExtension) != extensions_.end()) names.push_back(name);
  for (const StringView extension : extensions_) {
    if (extension != ownExtension) names.push_back(ExtractFileNameNoExt(name) + LowerCase(extension));
  }
  // The order of the folders counts more than that of the extensions: all names are tried in one
  // folder before the next.
  for (const String& folder : folders) {
    for (const String& candidate : names) {
      const String path = FindFileInTree(candidate, folder);
      if (path.empty() || !IsMacExecutable(FindBundleLibrary(path))) continue;
      identity = {IsVst3Kind(Id) ? Id : file.Kind, file.UniqueId, {}, PluginBits::Bits64};
      return path;
    }
  }
  return {};
}

TPluginFormatVST2::TPluginFormatVST2()
    : TPluginFormatVST(u"VST", PluginKind::Vst2Effect, FormatFlag::HasShells | FormatFlag::ChecksFolders,
                       {u".SO", u".VST"}, {"VSTPluginMain", "main"}) {}

std::vector<TPluginSearchFolder> TPluginFormatVST2::GetDefaultSearchPaths() const {
  std::vector<TPluginSearchFolder> folders;
  // The explicit String makes the elements one type, without which the loop could not deduce its
  // list.
  for (const String& folder : {GetHomeFolder() + u"/.vst/", String(u"/usr/lib/vst/"), String(u"/usr/local/lib/vst/"),
                               String(u"/usr/lib/lxvst/")}) {
    folders.push_back({folder, PluginKind::Vst2Effect});
  }
  if (DirectoryExists(BasePath)) folders.push_back({BasePath + u"Plugins/VST/", PluginKind::Vst2Effect});
  return folders;
}

bool TPluginFormatVST2::IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned) const {
  if (!IsVst2Kind(b.Kind) || a.FileKey != b.FileKey) return false;
  // One shell file can hold several plug-ins under the same key, so the identifiers 1 and 2 tell
  // them apart once both are verified. Until then the key alone decides.
  return !AreVerified(a, b) || !IsVst2Kind(a.Kind) || a.UniqueId == b.UniqueId;
}

std::unique_ptr<TBaseAudioPlugin> TPluginFormatVST2::CreatePlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                                  const THostSettings& settings) const {
  return std::make_unique<TVSTPlugin>(host, record, settings);
}

String TPluginFormatVST2::GetPluginIDText(const TPluginFileInfo& file) const {
  // 0 means that there is no identifier. 0xFFFFFFFF is written as -1.
  return file.UniqueId == 0 ? String() : IntToText(static_cast<std::int32_t>(file.UniqueId));
}

TPluginFormatVST3::TPluginFormatVST3()
    : TPluginFormatVST(u"VST3", PluginKind::Vst3Effect, 0, {u".VST3"}, {"GetPluginFactory"}) {}

std::vector<TPluginSearchFolder> TPluginFormatVST3::GetDefaultSearchPaths() const {
  return {{GetHomeFolder() + u"/.vst3/", PluginKind::Vst3Effect},
          {u"/usr/lib/vst3/", PluginKind::Vst3Effect},
          {u"/usr/local/lib/vst3/", PluginKind::Vst3Effect}};
}

bool TPluginFormatVST3::IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned options) const {
  if (!AreVerified(a, b)) return IsVst3Kind(b.Kind) && a.FileKey == b.FileKey;
  // From here on the GUIDs decide and file keys no longer matter, so one class in two files counts
  // as the same plug-in. A VST 2 plug-in is compared if the first option is set, or if the second
  // is and its vendor matches. Empty GUIDs are ruled out, as otherwise two plug-ins without one
  // would be equal.
  const bool acrossFormats = options & CombineOption::Vst3WithVst2 ||
                             (options & CombineOption::Vst3WithVst2OfWaves && SameText(b.Vendor, u"waves"));
  return (IsVst3Kind(b.Kind) || (acrossFormats && IsVst2Kind(b.Kind))) && !IsEmptyGuid(a.GetGUID()) &&
         a.GUID == b.GetGUID();
}

std::unique_ptr<TBaseAudioPlugin> TPluginFormatVST3::CreatePlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                                  const THostSettings& settings) const {
  return std::make_unique<TVST3Plugin>(host, record, settings);
}

String TPluginFormatVST3::GetPluginIDText(const TPluginFileInfo& file) const {
  return IsEmptyGuid(file.GUID) ? String() : FUID(file.GUID).ToRegistryString();
}

}  // namespace meshlo
