#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <thread>

#include "plugindb/DatabaseCopy.h"
#include "plugindb/InstalledPluginList.h"
#include "plugindb/PluginVerifier.h"
#include "plugindb/SearchPaths.h"

namespace meshlo {

namespace ScanOption {
enum : unsigned {
  InThisProgram = 1,    // with Verify: do not start the host's own scanner
  Verify = 2,           // load new and changed plug-ins to get their properties
  Store = 4,            // write the database
  InBackground = 8,     // on a thread of its own
  IgnoreDatabase = 16,  // replace the database instead of updating it
  RetryFailures = 64,   // also load plug-ins that failed before
  Reload = 128          // also load plug-ins that worked before, and use the names that they report
};
}

/// Keeps the plug-in database up to date with the installed plug-ins. During a scan, no other code may use its lists.
class TPluginScanner {
 public:
  std::atomic<bool> Scanning{false};  // set it to false to stop a scan
  bool AutoReloadSearchPaths = true;  // before each scan
  unsigned CombineOptions = CombineOption::BitSizes | CombineOption::Vst3WithVst2;
  TPluginSearchPathList SearchPaths;
  TInstalledPluginList Installed;
  TVerifyProgram VerifyProgram;

  // Called on the thread that scans, except for the last two, which are called on the main thread.
  ScanLog OnLog;
  std::function<void(const String& fileName, std::int32_t kind)> OnScanProgress;
  std::function<void(const TPluginFileInfo& file)> OnFileVerified;
  /// problem: the error message, or empty if the library was loaded but provides no plug-in.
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

  /// Copies the parts of the host's database that the user's database lacks.
  void PrepareDatabase() { databaseCopy_.Run(); }
  /// Does the same on another thread. If there was anything to copy, `onDone` is then called on that thread.
  void PrepareDatabaseInBackground(std::function<void()> onDone);

 private:
  void Log(StringView text, int step = 0) const {
    if (OnLog) OnLog(text, step);
  }
  void ReportProgress(const String& fileName, std::int32_t kind, std::int64_t position, std::int64_t count);
  /// Returns an error message, or an empty string on success.
  String TryScan(unsigned options);
  void ScanInternal(unsigned options);
  void EndScan(const String& problem);
  void EnsurePluginsStillExist();
  void RemoveUnverifiedFiles(bool alsoFailed);
  std::vector<TPluginFileInfo> FindPlugins();
  std::vector<TPluginFileInfo> VerifyPlugins(const std::vector<TPluginFileInfo>& found,
                                             const std::vector<TPluginFileInfo>& known, unsigned options);
  void UpdateKnownPlugins(const std::vector<TPluginFileInfo>& files,
                          std::vector<std::optional<std::vector<TPluginFileInfo>>>& loaded, unsigned options);
  bool NeedsVerifying(const TInstalledPlugin& plugin, const TPluginFileInfo& found, unsigned options) const;
  std::vector<std::optional<std::vector<TPluginFileInfo>>> LoadPlugins(const std::vector<TPluginFileInfo>& files);
  void Complete(std::vector<TPluginFileInfo>& plugins) const;
  void EndScanThread();

  TDatabaseCopy databaseCopy_;
  std::jthread copyThread_;
  std::thread scanThread_;
};

/// Returns the scanner of the program, or nullptr before InitPluginScanner.
TPluginScanner* PluginScanner();
/// Called by each instance with the host's installation folder. The first call creates the scanner. ensureDatabase: if
/// the user has no database, creates one that lists the plug-ins without loading them.
void InitPluginScanner(StringView hostPath, bool ensureDatabase);
/// Deletes the scanner. Call this if the library is unloaded before the process ends.
void EndPluginScanner();

}  // namespace meshlo
