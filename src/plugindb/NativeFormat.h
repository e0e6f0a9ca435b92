#pragma once

#include "plugindb/PluginFormat.h"

namespace meshlo {

/// Returns the library of a native plug-in in the plug-in's own folder, or an empty string if there is none. The folder
/// ends with "/".
String FindNativeLibrary(StringView folder, StringView name);

/// The plug-ins that are installed with the host, each in a folder of its own. CreatePlugin returns nullptr, because
/// modules load these plug-ins directly.
class TPluginFormatOV final : public TPluginFormat {
 public:
  TPluginFormatOV()
      : TPluginFormat(u"OV", PluginKind::NativeEffect, FormatFlag::FileBased | FormatFlag::CombinesBitSizes) {}

  std::vector<TPluginSearchFolder> GetDefaultSearchPaths() const override;
  bool CanScanFolder(StringView folder) const override;
  bool IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned options) const override;
  void ListPlugins(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) override;
  String GetPluginNameFromFile(StringView fileName) const override;
  std::unique_ptr<TBaseAudioPlugin> CreatePlugin(TAudioPluginHostIf*, const TPluginRecord&,
                                                 const THostSettings&) const override {
    return nullptr;
  }
  bool PluginFileExists(const TPluginFileInfo& file) const override;
  String LocatePluginFile(std::span<const String> folders, const TPluginFileInfo& file,
                          TPluginIdentity& identity) const override;
};

/// Starts the host's own program that scans for plug-ins, and does not wait for it. The program is in "System/Tools/".
/// Its name is in the host's settings, as "Plugin manager" under "Software\Corvalis\Shared\Paths". Returns an error
/// message, or an empty string on success. Main thread.
String LaunchPluginManager(StringView hostFolder);
/// Returns the parameters for that program. vstFolder: another folder to search, or empty.
String BuildManagerCommandLine(bool deepScan, StringView hostFolder, StringView caption, StringView vstFolder);

}  // namespace meshlo
