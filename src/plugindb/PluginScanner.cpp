/*
 * Runs plug-in scans, either in the caller's thread or in a background thread, and keeps the
 * program's one scanner. A scan loads the database into Installed, drops outdated entries, lists
 * the files in the search folders, verifies them, and merges and stores the result. The Scanning
 * flag is shared by all steps: clearing it makes them stop early and skip the storing. Whatever
 * thread did the work, EndScan finishes a scan, in the background case through the main thread's
 * queue. The formats must exist before the scanner is created and until it is deleted.
 */
#include "plugindb/PluginScanner.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "platform/Files.h"
#include "platform/Progress.h"
#include "plugindb/GenericFormat.h"
#include "plugindb/NativeFormat.h"
#include "runtime/DiskName.h"
#include "runtime/MainQueue.h"
#include "settings/HostPaths.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

constexpr std::uint8_t UserFolder = 0, InstalledFolder = 1;
constexpr std::uint32_t DatabasePath = 1022, ArchivePath = 1038;

TPluginScanner* programScanner = nullptr;  // never deleted at process exit, like the formats

/// Detects files that the search folders contain several times because of links. The first path that is checked is not
/// a duplicate. Each format is checked separately, because a library may have plug-ins of several formats.
class LinkedDuplicates {
 public:
  // Links are followed by stat, so two paths to one library give the same device and inode. If
  // "/A/x.vst3" is checked first, it stays, and a link "/B/x.vst3" to it is a duplicate. Checking
  // "/A/x.vst3" again returns false, so several plug-ins in one library are kept. A file that stat
  // cannot read is not treated as a duplicate.
  bool Contain(const TPluginFileInfo& file) {
    struct stat info {};
    if (::stat(DiskName(file.FileName).c_str(), &info) != 0) return false;
    const std::tuple key(info.st_dev, info.st_ino, FamilyOf(file.Kind));
    return firstPaths_.try_emplace(key, file.FileName).first->second != file.FileName;
  }

 private:
  std::map<std::tuple<dev_t, ino_t, std::int32_t>, String> firstPaths_;
};

}  // namespace

TPluginScanner::TPluginScanner(StringView hostPath) {
  const ScanLog log = [this](StringView text, int step) { Log(text, step); };
  Installed.OnLog = log;
  databaseCopy_.OnLog = log;
  VerifyProgram.Abort = [this] { return !Scanning; };
  SetHostPath(hostPath);
}

TPluginScanner::~TPluginScanner() {
  // Clearing the flag first lets a running scan stop early, so that the wait is shorter.
  Scanning = false;
  EndScanThread();
}

/// Waits for the scanning thread, and removes its pending calls from the main thread's queue.
void TPluginScanner::EndScanThread() {
  // The thread must end before its calls are removed. In the other order, it could still queue a
  // call to EndScan, which might then run on a deleted scanner or during the next scan.
  if (scanThread_.joinable()) scanThread_.join();
  MainQueue::Remove(this);
}

void TPluginScanner::SetHostPath(StringView hostPath) {
  String host(hostPath);
  // The paths below are made by appending to the host's folder, and the comparison needs one
  // spelling of it.
  IncludeTrailingSlash(host);
  const TCVPathManager paths(host);
  const String database = paths.GetPathByID(DatabasePath, UserFolder);
  // Without a change, the search paths are kept. Going on would reset them to the defaults.
  if (host == HostPath() && database == Installed.Folders.Database) return;
  SearchPaths.HostPath = VerifyProgram.HostFolder = host;
  Installed.Folders = {database, host};
  Installed.DefaultStatesFolder = host + u"Data/System/Default/";
  databaseCopy_.Source = paths.GetPathByID(DatabasePath, InstalledFolder);
  databaseCopy_.Destination = database;
  databaseCopy_.NewPlugins = host + u"Data/System/Plugin databases/New/";
  databaseCopy_.Archive = paths.GetPathByID(ArchivePath, UserFolder);
  PluginFormats().SetBasePathForAll(host);
  SearchPaths.ResetToDefaults();
}

void TPluginScanner::PrepareDatabaseInBackground(std::function<void()> onDone) {
  if (!databaseCopy_.Run(true)) return;
  // The thread works on its own copy of the settings, so a later SetHostPath does not change them
  // during the copying. `onDone` runs in that thread, not in the caller's. Assigning to a jthread
  // that is still running waits for it first.
  copyThread_ = std::jthread([copy = databaseCopy_, onDone = std::move(onDone)] {
    copy.Run();
    if (onDone) onDone();
  });
}

void TPluginScanner::Scan(unsigned options) {
  // Verification is left to the separate plug-in manager, unless this program is told to do it.
  // This path returns without touching Installed or Scanning and without calling OnScanFinished.
  if (options & ScanOption::Verify && !(options & ScanOption::InThisProgram)) {
    const String problem = LaunchPluginManager(HostPath());
    if (!problem.empty()) Log(problem);
    if (!problem.empty() && OnScanError) OnScanError(problem);
    return;
  }

  EndScanThread();  // waits for a scan that is still running
  if (AutoReloadSearchPaths) SearchPaths.Load();
  Scanning = true;
  Installed.Clear();
  if (!(options & ScanOption::InBackground)) {
    return EndScan(TryScan(options));
  }
  // The capture `problem` is computed when the inner lambda is created, so TryScan runs in the new
  // thread and just EndScan runs in the main thread. The last argument is the owner by which
  // EndScanThread removes the call.
  scanThread_ = std::thread(
      [this, options] { MainQueue::Queue([this, problem = TryScan(options)] { EndScan(problem); }, this); });
}

String TPluginScanner::TryScan(unsigned options) {
  try {
    ScanInternal(options);
    return {};
  } catch (...) {
    // An exception that left the function of a std::thread would end the program. It is turned
    // into text, and an empty text means success.
    return CurrentExceptionMessage();
  }
}

void TPluginScanner::EndScan(const String& problem) {
  if (!problem.empty()) Log(u"Thread crashed: " + problem);
  if (!problem.empty() && OnScanError) OnScanError(problem);
  // The flag is cleared before the callback, so that a handler finds the scanner idle and a new
  // scan that it starts is not marked as ended. The callback also follows a failed scan.
  Scanning = false;
  if (OnScanFinished) OnScanFinished();
}

void TPluginScanner::ReportProgress(const String& fileName, std::int32_t kind, std::int64_t position,
                                    std::int64_t count) {
  if (OnScanProgress) OnScanProgress(fileName, kind);
  String path = fileName;
  // With the slash, a folder would have no file name: "/Plug-Ins/VST3/" is shown as "VST3". If no
  // name remains, the full path is shown.
  ExcludeTrailingSlash(path);
  const String name = ExtractFileNameNoExt(path);
  ReportProgressText(
      this, FormatText(TranslateText(u"Scanning %s [%s]"), {name.empty() ? fileName : name, KindName(kind, true)}),
      static_cast<std::int32_t>(position), static_cast<std::int32_t>(count));
}

void TPluginScanner::ScanInternal(unsigned options) {
  Log(u"Scan - internal", 1);
  PrepareDatabase();
  const bool ignoreDatabase = options & ScanOption::IgnoreDatabase;
  if (!ignoreDatabase) Installed.LoadExisting();
  // This copy is taken before the removals below, so the later steps still know the entries that
  // are about to be dropped.
  const std::vector<TPluginFileInfo> known = Installed.CollectFiles();
  LinkedDuplicates duplicates;
  if (!ignoreDatabase) {
    EnsurePluginsStillExist();
    RemoveUnverifiedFiles(options & ScanOption::RetryFailures);
    // The same `duplicates` object checks the database first and the found files later. A path
    // that is already in the database therefore wins over a new link to the same file.
    Installed.RemoveFiles([&](TInstalledPlugin&, TPluginFileInfo& file) { return duplicates.Contain(file); });
  }

  std::vector<TPluginFileInfo> files = FindPlugins();
  std::erase_if(files, [&](const TPluginFileInfo& file) { return duplicates.Contain(file); });
  if (Scanning) files = VerifyPlugins(files, known, options);
  // The flag is tested again after each long step, because the scan may have been stopped
  // meanwhile. A stopped scan must not merge or store incomplete results.
  if (Scanning) {
    Log(u"Add plugins to list");
    Installed.AddPluginFiles(files, CombineOptions);
    if (!ignoreDatabase) {
      std::vector<TPluginFileInfo> others = Installed.FilesOfOtherProcesses(known);
      Installed.AddPluginFiles(others, CombineOptions);
    }
    Installed.CleanUpNames();
    Log(u"Added new files as presets and combined - count=" + IntToText(std::ssize(Installed.Plugins())));
  }
  if (Scanning && options & ScanOption::Store && !Installed.Folders.Database.empty()) {
    if (OnStoring) OnStoring();
    ReportProgressText(this, TranslateText(u"Storing plugin presets"), 0, 0);
    Installed.StoreAll();
    Installed.StoreVerifiedIDs();
  }
  Log(u"Finished (Scan - internal)", -1);
}

void TPluginScanner::EnsurePluginsStillExist() {
  Log(u"Ensure plugins still exist");
  Installed.RemoveFiles([this](TInstalledPlugin&, TPluginFileInfo& file) {
    const TPluginFormat* format = PluginFormats().FindFormatForKind(file.Kind);
    // Files of a kind that no format handles are removed too.
    if (format && format->PluginFileExists(file)) return false;
    Log(u"file removed: " + file.FileName);
    return true;
  });
}

void TPluginScanner::RemoveUnverifiedFiles(bool alsoFailed) {
  Installed.RemoveFiles([alsoFailed](TInstalledPlugin&, TPluginFileInfo& file) {
    // Verified files stay, even if they are also marked as failed. Files that are only marked as
    // failed stay unless `alsoFailed` is set, and files with neither mark go.
    return !(file.ScanFlags & ScanFlag::Verified) && (alsoFailed || !(file.ScanFlags & ScanFlag::Failed));
  });
}

std::vector<TPluginFileInfo> TPluginScanner::FindPlugins() {
  Log(u"Find plugins", 1);
  std::vector<TPluginFileInfo> files;
  for (const auto& [id, format] : PluginFormats()) {
    if (!Scanning) break;
    Log(u"Scanning " + format->Name, 1);
    const auto before = std::ssize(files);
    // Formats without files are asked once, with no folder. The others are asked once for each
    // selected folder of their own kinds.
    if (!format->Has(FormatFlag::FileBased)) format->ListPlugins({}, PluginKind::None, files);
    for (const TPluginSearchPath& path : SearchPaths.Paths()) {
      if (!Scanning) break;
      if (!format->Has(FormatFlag::FileBased) || !path.Selected || !format->IsOwnKind(path.Kind)) continue;
      ReportProgress(path.Path, path.Kind, 0, 0);
      Log(u"search path: " + path.Path);
      format->ListPlugins(path.Path, path.Kind, files);
    }
    Log(FormatText(u"Found %d plugins", {IntToText(std::ssize(files) - before)}));
    Log(u"Finished (" + format->Name + u")", -1);
  }
  Log(u"Finished (find plugins)", -1);
  return files;
}

TPluginScanner* PluginScanner() { return programScanner; }

void InitPluginScanner(StringView hostPath, bool ensureDatabase) {
  // The formats come first, because the scanner's constructor already sets their base path.
  InitGenericFormats(hostPath);
  if (!programScanner) programScanner = new TPluginScanner(hostPath);
  programScanner->SetHostPath(hostPath);
  const TInstalledPluginList& list = programScanner->Installed;
  if (ensureDatabase && !list.Folders.Database.empty() && !DirectoryExists(list.InstalledFolder())) {
    // Without the options for verifying and for the background, this scan runs in the caller's
    // thread, and the call returns after it has ended.
    programScanner->Scan(ScanOption::Store);
  }
}

void EndPluginScanner() {
  // The pointer is cleared before the destructor runs, so PluginScanner() already returns nullptr
  // meanwhile. The destructor waits for the scanning thread, which uses the formats, so they must
  // be ended afterwards.
  delete std::exchange(programScanner, nullptr);
  EndPluginFormats();
}

}  // namespace meshlo
