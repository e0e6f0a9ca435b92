#pragma once

#include "bindings/DynamicLibrary.h"
#include "hosting/GenericInterface.h"
#include "plugindb/PluginFormat.h"

namespace meshlo {

/// The libraries that serve further plug-in formats, as the host's installation lists them; only those that are there.
std::vector<String> ListFormatLibraries(StringView hostFolder);

/// Adds the formats that these libraries serve to PluginFormats. The first call loads them; later ones do so only when
/// `force` is set, and add what is new.
void InitGenericFormats(StringView hostFolder, bool force = false);

/// A format library in memory, with its list of formats.
class TFormatLibrary {
 public:
  /// Formats is nullptr when the library serves none.
  explicit TFormatLibrary(StringView path);
  ~TFormatLibrary();
  TFormatLibrary(const TFormatLibrary&) = delete;
  TFormatLibrary& operator=(const TFormatLibrary&) = delete;

  const String Path;
  generic::IFormatList* Formats = nullptr;

 private:
  LibraryHandle handle_;
};

/// A format that a library serves: it knows its plug-ins itself.
class TPluginFormatGeneric final : public TPluginFormat {
 public:
  /// nullptr when the library has no such format, or nothing that lists the format's plug-ins.
  static std::unique_ptr<TPluginFormatGeneric> Create(StringView libraryPath, std::int32_t index);
  ~TPluginFormatGeneric() override;

  bool IsSamePlugin(TPluginFileInfo&, TPluginFileInfo&, unsigned) const override { return false; }
  void CreateFileInfo(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) override;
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
