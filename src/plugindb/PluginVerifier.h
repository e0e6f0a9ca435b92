#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "hosting/BaseAudioPlugin.h"
#include "hosting/PluginFileInfo.h"

// Only a loaded plug-in tells what it is called, whether it is an instrument, and how many plug-ins its library holds.

namespace meshlo {

/// nullptr for a format that is unknown or loads nothing.
std::unique_ptr<TBaseAudioPlugin> LoadToVerify(const TPluginFileInfo& file);
/// The record as the plug-in completes it, followed by those of further plug-ins in the library. One that failed keeps
/// its name.
std::vector<TPluginFileInfo> DescribePlugin(const TPluginFileInfo& file, TBaseAudioPlugin& plugin);

/// Both in this process. Raises EForeignCode when the plug-in's code fails; what it damages or blocks stays so.
std::vector<TPluginFileInfo> VerifyPlugin(const TPluginFileInfo& file);

/// The same in a process of its own, which may crash, hang, print and end as it likes: then EForeignCode is raised,
/// too. Another exception tells that the plug-in could not be tried. Any thread.
struct TVerifyProgram {
  String HostFolder;
  double Seconds = 20;  // that a plug-in may take
  std::function<bool()> Abort;

  bool Exists() const;
  std::vector<TPluginFileInfo> Verify(const TPluginFileInfo& file) const;
  /// What the program itself does, with the words that it was started with.
  static int Main(StringView hostFolder, StringView exchangeFile);

 private:
  String Path() const;
};

}  // namespace meshlo
