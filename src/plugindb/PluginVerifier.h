#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "hosting/BaseAudioPlugin.h"
#include "hosting/PluginFileInfo.h"

// A plug-in must be loaded to find out its name, whether it is an instrument, and how many plug-ins its library
// contains.

namespace meshlo {

/// Returns nullptr if the format is unknown or loads no plug-ins.
std::unique_ptr<TBaseAudioPlugin> LoadToVerify(const TPluginFileInfo& file);
/// Returns the record with the properties of the plug-in, followed by records for further plug-ins in the library. If
/// the plug-in has failed, its record keeps the old name.
std::vector<TPluginFileInfo> DescribePlugin(const TPluginFileInfo& file, TBaseAudioPlugin& plugin);

/// Loads and describes a plug-in in this process. Throws EForeignCode if the plug-in's code fails. The process is not
/// protected from a plug-in that damages its memory or never returns.
std::vector<TPluginFileInfo> VerifyPlugin(const TPluginFileInfo& file);

/// Does the same in a separate process, where the plug-in may crash, hang, print text or exit. Throws EForeignCode if
/// the plug-in provides no result. Any other exception means that the plug-in could not be checked. Any thread.
struct TVerifyProgram {
  String HostFolder;
  double Seconds = 20;  // time limit for a plug-in
  std::function<bool()> Abort;

  bool Exists() const;
  std::vector<TPluginFileInfo> Verify(const TPluginFileInfo& file) const;
  /// The main function of the program, with its command-line arguments.
  static int Main(StringView hostFolder, StringView exchangeFile);

 private:
  String Path() const;
};

}  // namespace meshlo
