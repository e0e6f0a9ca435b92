#pragma once

#include <string_view>
#include <vector>

#include "plugindb/PluginFormat.h"

namespace meshlo {

/// What the two VST formats have in common: libraries and bundles anywhere below the search paths. What a plug-in is
/// called, and whether it is an instrument, is known only once it was loaded.
class TPluginFormatVST : public TPluginFormat {
 public:
  bool AcceptsKind(std::int32_t kind) const override { return IsVst2Kind(kind) || IsVst3Kind(kind); }
  void CreateFileInfo(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) override;
  /// Projects name plug-ins as they are called on other systems, "Delay.dll" for example.
  String LocatePluginFile(std::span<const String> folders, const TPluginFileInfo& file,
                          TPluginIdentity& identity) const override;

 protected:
  /// extensions: in upper case, with their dots. entries: what the libraries of plug-ins export, one of them at least.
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
  /// The identifier as a signed number.
  String GetPluginIDText(const TPluginFileInfo& file) const override;
};

class TPluginFormatVST3 final : public TPluginFormatVST {
 public:
  TPluginFormatVST3();

  std::vector<TPluginSearchFolder> GetDefaultSearchPaths() const override;
  /// By CombineOption a VST2 plug-in is the same when its identifier belongs to this VST3 class.
  bool IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned options) const override;
  std::unique_ptr<TBaseAudioPlugin> CreatePlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                 const THostSettings& settings) const override;
  String GetPluginIDText(const TPluginFileInfo& file) const override;
};

}  // namespace meshlo
