#pragma once

#include "plugindb/PluginFormat.h"

namespace meshlo {

/// The library of a native plug-in in its own folder, which ends with "/". Empty when there is none.
String FindNativeLibrary(StringView folder, StringView name);

/// The plug-ins that are installed with the host, each in a folder of its own. The hosting code loads them itself.
class TPluginFormatOV final : public TPluginFormat {
 public:
  TPluginFormatOV()
      : TPluginFormat(u"OV", PluginKind::NativeEffect, FormatFlag::FileBased | FormatFlag::CombinesBitSizes) {}

  std::vector<TPluginSearchFolder> GetDefaultSearchPaths() const override;
  bool CanScanFolder(StringView folder) const override;
  bool IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned options) const override;
  void CreateFileInfo(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) override;
  String GetPluginNameFromFile(StringView fileName) const override;
  std::unique_ptr<TBaseAudioPlugin> CreatePlugin(TAudioPluginHostIf*, const TPluginRecord&,
                                                 const THostSettings&) const override {
    return nullptr;
  }
  bool PluginFileExists(const TPluginFileInfo& file) const override;
  String LocatePluginFile(std::span<const String> folders, const TPluginFileInfo& file,
                          TPluginIdentity& identity) const override;
};

/// Starts the host's own program that scans for plug-ins. Nothing waits for it. The settings of the host say where it
/// is below "System/Tools/": "Plugin manager" under "Software\Corvalis\Shared\Paths". The answer: what went wrong. Main
/// thread.
String LaunchPluginManager(StringView hostFolder);
/// What it is started with. vstFolder: one more place to look at, or empty.
String BuildManagerCommandLine(bool deepScan, StringView hostFolder, StringView caption, StringView vstFolder);

}  // namespace meshlo
