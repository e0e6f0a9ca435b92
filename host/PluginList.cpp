/*
 * Prints what the plug-in database knows as sorted lines of kind, name and file name, separated by
 * tabs. A scan, when asked for, runs first on the same scanner whose presets are listed
 * afterwards. The list alone goes to standard output; progress, load failures and the count of
 * untried files go to standard error, so that the output can be piped.
 */
#include "host/PluginList.h"

#include <algorithm>
#include <iostream>
#include <string>
#include <vector>

#include "host/PluginFile.h"
#include "plugindb/PluginScanner.h"

namespace meshlo::host {
namespace {

/// The answer is what went wrong.
std::string Scan(TPluginScanner& scanner) {
  std::string problem;
  scanner.OnScanError = [&problem](const String& message) { problem = ToUtf8(message); };
  scanner.OnScanProgress = [](const String& file, std::int32_t) { std::cerr << ToUtf8(file) << std::endl; };
  scanner.OnVerifyFailed = [](const TPluginFileInfo& file, const String& problem) {
    std::cerr << ToUtf8(file.FileName + u" does not load" + (problem.empty() ? String() : u": " + problem))
              << std::endl;
  };
  scanner.Scan(ScanOption::Here | ScanOption::Verify | ScanOption::Store | ScanOption::RetryFailures);
  return problem;
}

}  // namespace

void ListPlugins(bool scan) {
  InitPluginScanner(ToUtf16(MainFolder()), !scan);
  TPluginScanner& scanner = *PluginScanner();
  const std::string problem = scan ? Scan(scanner) : std::string();
  if (scanner.PresetList.Presets().empty()) scanner.PresetList.LoadExistingPresets();
  std::vector<std::string> lines;
  int unknown = 0;
  for (const auto& preset : scanner.PresetList.Presets()) {
    preset->ForEachFile([&](int, TPluginFileInfo& file) {
      if (file.ScanFlags & ScanFlag::Verified) {
        lines.push_back(ToUtf8(KindName(file.PlugClass, false) + u"\t" + preset->Name + u"\t" + file.FileName));
      } else {
        // Adds 1 for a file neither verified nor failed; one that has only failed is neither
        // listed nor counted.
        unknown += !(file.ScanFlags & ScanFlag::Failed);
      }
      return true;
    });
  }
  std::ranges::sort(lines);
  for (const std::string& line : lines) std::cout << line << "\n";
  std::cout.flush();
  if (!scan && unknown > 0) std::cerr << "Not loaded yet: " << unknown << " plug-in files. --scan tries them.\n";
  // Raised last, so that the list is printed even when the scan went wrong.
  if (!problem.empty()) throw Exception("The plug-in database was not written. " + problem);
}

}  // namespace meshlo::host
