#pragma once

#include <string_view>
#include <vector>

#include "plugindb/PluginFormat.h"

namespace meshlo {

/// The base of the two VST formats. Their plug-ins are libraries and bundles anywhere below the search paths. A plug-in
/// must be loaded to find out its name, and whether it is an instrument.
class TPluginFormatVST : public TPluginFormat {
 public:
  bool AcceptsKind(std::int32_t kind) const override { return IsVst2Kind(kind) || IsVst3Kind(kind); }
  void ListPlugins(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) override;
  /// Also finds plug-ins by their file names on other systems, such as "Delay.dll".
  String LocatePluginFile(std::span<const String> folders, const TPluginFileInfo& file,
                          TPluginIdentity& identity) const override;

 protected:
  /// extensions: in upper case, with their dots. entries: the library of a plug-in exports at least one of these.
  TPluginFormatVST(StringView name, std::int32_t id, unsigned flags, std::vector<StringView> extensions,
                   std::vector<std::string_view> entries)
      : TPluginFormat(name, id,
                      flags | FormatFlag::NeedsLoading | FormatFlag::FileBased | FormatFlag::HasIdentifiers |
                          FormatFlag::Bundles),
        extensions_(std::move(extensions)),
        entries_(std::move(entries)) {}

 private:
  const std::vector<StringView> extensions_;
  const std::vector<std::string_view> entries_;
};

class TPluginFormatVST2 final : public TPluginFormatVST {
 public:
  TPluginFormatVST2();

  std::vector<TPluginSearchFolder> GetDefaultSearchPaths() const override;
  bool IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned options) const override;
  std::unique_ptr<TBaseAudioPlugin> CreatePlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                 const THostSettings& settings) const override;
  /// Returns the identifier as a signed number.
  String GetPluginIDText(const TPluginFileInfo& file) const override;
};

class TPluginFormatVST3 final : public TPluginFormatVST {
 public:
  TPluginFormatVST3();

  std::vector<TPluginSearchFolder> GetDefaultSearchPaths() const override;
  /// Depending on CombineOption, a VST 2 plug-in is the same if its identifier belongs to this VST 3 class.
  bool IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned options) const override;
  std::unique_ptr<TBaseAudioPlugin> CreatePlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                 const THostSettings& settings) const override;
  String GetPluginIDText(const TPluginFileInfo& file) const override;
};

}  // namespace meshlo
