#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <thread>

#include "plugindb/DatabaseCopy.h"
#include "plugindb/InstalledPluginList.h"
#include "plugindb/PluginVerifier.h"
#include "plugindb/SearchPaths.h"

namespace meshlo {

namespace ScanOption {
enum : unsigned {
  Here = 1,            // with Verify: this program does it, not the host's own scanner
  Verify = 2,          // load new and changed plug-ins to learn what they are
  Store = 4,           // write the database
  InBackground = 8,    // on a thread of its own
  Afresh = 16,         // forget what the database knows
  RetryFailures = 64,  // also load plug-ins that failed before
  Reload = 128         // also load those that did not, and take their names as they tell them
};
}

/// Keeps the plug-in database in step with the plug-ins that are installed. Its lists are left alone by everybody else
/// while it scans.
class TPluginScanner {
 public:
  std::atomic<bool> Scanning{false};  // clearing it ends a scan at the next occasion
  bool AutoReloadSearchPaths = true;  // before each scan
  unsigned CombineOptions = CombineOption::BitSizes | CombineOption::Vst3WithVst2;
  TPluginSearchPathList SearchPaths;
  TInstalledPluginList Installed;
  TVerifyProgram VerifyProgram;

  // Called by the thread that scans, but the last two by the main thread.
  ScanLog OnLog;
  std::function<void(const String& fileName, std::int32_t kind)> OnScanProgress;
  std::function<void(const TPluginFileInfo& file)> OnFileVerified;
  /// problem: what became of its process; empty for a library that gives no plug-in.
  std::function<void(const TPluginFileInfo& file, const String& problem)> OnVerifyFailed;
  std::function<void()> OnStoring;
  std::function<void()> OnScanFinished;
  std::function<void(const String& message)> OnScanError;

  explicit TPluginScanner(StringView hostPath);
  ~TPluginScanner();
  TPluginScanner(const TPluginScanner&) = delete;
  TPluginScanner& operator=(const TPluginScanner&) = delete;

  const String& HostPath() const { return SearchPaths.HostPath; }
  void SetHostPath(StringView hostPath);
  /// options: ScanOption. Main thread.
  void Scan(unsigned options);

  /// Copies what the host ships and the user's database lacks.
  void PrepareDatabase() { databaseCopy_.Run(); }
  /// The same on a thread of its own; `onDone` is called there, if there was anything to copy.
  void PrepareDatabaseInBackground(std::function<void()> onDone);

 private:
  void Log(StringView text, int step = 0) const {
    if (OnLog) OnLog(text, step);
  }
  void ReportProgress(const String& fileName, std::int32_t kind, std::int64_t position, std::int64_t count);
  /// The answer is what went wrong.
  String TryScan(unsigned options);
  void ScanInternal(unsigned options);
  void EndScan(const String& problem);
  void EnsurePluginsStillExist();
  void RemoveUnverifiedFiles(bool alsoFailed);
  std::vector<TPluginFileInfo> FindPlugins();
  std::vector<TPluginFileInfo> VerifyPlugins(const std::vector<TPluginFileInfo>& found,
                                             const std::vector<TPluginFileInfo>& known, unsigned options);
  void TakeKnownPlugins(const std::vector<TPluginFileInfo>& files,
                        std::vector<std::optional<std::vector<TPluginFileInfo>>>& loaded, unsigned options);
  bool NeedsVerifying(const TInstalledPlugin& plugin, const TPluginFileInfo& found, unsigned options) const;
  std::vector<std::optional<std::vector<TPluginFileInfo>>> LoadPlugins(const std::vector<TPluginFileInfo>& files);
  void Complete(std::vector<TPluginFileInfo>& plugins) const;
  void EndScanThread();

  TDatabaseCopy databaseCopy_;
  std::jthread copyThread_;
  std::thread scanThread_;
};

/// The program's scanner, nullptr before InitPluginScanner.
TPluginScanner* PluginScanner();
/// Called by each instance with the host's installation folder. The first makes the scanner, and a database when the
/// user has none; that lists plug-ins without loading them.
void InitPluginScanner(StringView hostPath, bool ensureDatabase);
/// For libraries that are unloaded before the process ends.
void EndPluginScanner();

}  // namespace meshlo
