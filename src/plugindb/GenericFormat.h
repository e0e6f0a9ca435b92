#pragma once

#include "bindings/LibraryLocator.h"
#include "hosting/GenericInterface.h"
#include "plugindb/PluginFormat.h"

namespace meshlo {

/// Returns the libraries for further plug-in formats that the host's installation lists. Missing libraries are left
/// out.
std::vector<String> ListFormatLibraries(StringView hostFolder);

/// Loads these libraries, and adds their formats to PluginFormats. Later calls do that only if `force` is set, and add
/// only new formats.
void InitGenericFormats(StringView hostFolder, bool force = false);

/// A loaded format library, with its list of formats.
class TFormatLibrary {
 public:
  /// Formats stays nullptr if the library has none.
  explicit TFormatLibrary(StringView path);
  ~TFormatLibrary();
  TFormatLibrary(const TFormatLibrary&) = delete;
  TFormatLibrary& operator=(const TFormatLibrary&) = delete;

  const String Path;
  generic::IFormatList* Formats = nullptr;

 private:
  LibraryHandle handle_;
};

/// A format from a library, which finds the plug-ins of the format itself.
class TPluginFormatGeneric final : public TPluginFormat {
 public:
  /// Returns nullptr if the library has no format with this index, or cannot list the plug-ins of the format.
  static std::unique_ptr<TPluginFormatGeneric> Create(StringView libraryPath, std::int32_t index);
  ~TPluginFormatGeneric() override;

  bool IsSamePlugin(TPluginFileInfo&, TPluginFileInfo&, unsigned) const override { return false; }
  void ListPlugins(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) override;
  std::unique_ptr<TBaseAudioPlugin> CreatePlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                 const THostSettings& settings) const override;
  String GetPluginIDText(const TPluginFileInfo& file) const override;
  String LocatePluginFile(std::span<const String>, const TPluginFileInfo&, TPluginIdentity& identity) const override {
    identity = {};
    return {};
  }

 private:
  TPluginFormatGeneric(std::unique_ptr<TFormatLibrary> library, generic::IFormat* format, generic::IScanner* scanner);

  const std::unique_ptr<TFormatLibrary> library_;
  generic::IFormat* const format_;
  generic::IScanner* const scanner_;
};

}  // namespace meshlo
