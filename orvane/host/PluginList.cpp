/*
 * Scans for plug-ins and prints the database as sorted lines of format, name and file, separated
 * by tabs. Both public functions work on the one scanner that PluginScanner returns, and call
 * InitPluginScanner before they use it. The list itself goes to the standard output, while
 * progress and failures go to the error output, so that they do not mix when the list is
 * redirected.
 */
#include "host/PluginList.h"

#include <algorithm>
#include <cerrno>
#include <iostream>
#include <string>
#include <vector>

#include "host/PluginFile.h"
#include "hosting/PluginKinds.h"
#include "plugindb/PluginScanner.h"

namespace meshlo::host {
namespace {

/// Returns an error message, or nothing.
std::string Scan(TPluginScanner& scanner, unsigned options) {
  // A later error replaces an earlier one. Plug-ins that fail to load do not count as a problem
  // here: they are only printed.
  std::string problem;
  scanner.OnScanError = [&problem](const String& message) { problem = ToUtf8(message); };
  scanner.OnScanProgress = [](const String& file, std::int32_t) { std::cerr << ToUtf8(file) << std::endl; };
  scanner.OnVerifyFailed = [](const TPluginFileInfo& file, const String& problem) {
    std::cerr << ToUtf8(file.FileName + u" could not be loaded" + (problem.empty() ? String() : u": " + problem))
              << std::endl;
  };
  scanner.Scan(ScanOption::InThisProgram | ScanOption::Verify | ScanOption::Store | options);
  return problem;
}

}  // namespace

void ScanPluginsOnce() {
  InitPluginScanner(ToUtf16(MainFolder()), false);
  TPluginScanner& scanner = *PluginScanner();
  scanner.Installed.LoadExisting();
  for (const TPluginFileInfo& file : scanner.Installed.CollectFiles()) {
    // One file of a non-native format that was loaded, or failed to, proves that a scan has taken
    // place. Native plug-ins prove nothing here.
    if (!IsNativeKind(file.Kind) && file.ScanFlags & (ScanFlag::Verified | ScanFlag::Failed)) return;
  }
  std::cerr << "Scanning for plug-ins. This can take a minute, but only the first time: later, \""
            << program_invocation_name << " plugins --scan\" finds new ones." << std::endl;
  scanner.Scan(ScanOption::InThisProgram | ScanOption::Verify | ScanOption::Store);
}

void ListPlugins(bool scan, bool retry) {
  InitPluginScanner(ToUtf16(MainFolder()), !scan);
  TPluginScanner& scanner = *PluginScanner();
  const std::string problem =
      scan ? Scan(scanner, retry ? ScanOption::RetryFailures | ScanOption::Reload : 0u) : std::string();
  // After a scan the list may be filled already; it is read from the database only if it is empty.
  if (scanner.Installed.Plugins().empty()) scanner.Installed.LoadExisting();
  std::vector<std::string> lines;
  std::string failed;
  int unknown = 0;
  for (const auto& plugin : scanner.Installed.Plugins()) {
    for (const auto& [slot, file] : plugin->Files()) {
      if (file->ScanFlags & ScanFlag::Verified) {
        lines.push_back(ToUtf8(KindName(file->Kind, false) + u"\t" + plugin->Name + u"\t" + file->FileName));
      } else if (file->ScanFlags & ScanFlag::Failed) {
        failed += "  " + ToUtf8(file->FileName) + "\n";
      } else {
        ++unknown;
      }
    }
  }
  std::ranges::sort(lines);
  for (const std::string& line : lines) std::cout << line << "\n";
  // Flushing brings out write errors, such as a full disk. They are thrown only below, after the
  // failed plug-ins have been reported.
  const bool written = !!std::cout.flush();
  if (!failed.empty()) std::cerr << "These plug-ins could not be loaded (to try again, use --retry):\n" << failed;
  if (!scan && unknown > 0)
    std::cerr << unknown << " plug-in files have not been loaded yet. To load them, use --scan.\n";
  if (!written) throw Exception("The list could not be written completely.");
  if (!problem.empty()) throw Exception("The plug-in database could not be written. " + problem);
}

}  // namespace meshlo::host
