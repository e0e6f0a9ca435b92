#pragma once

#include <map>
#include <memory>
#include <span>
#include <vector>

#include "hosting/BaseAudioPlugin.h"
#include "hosting/PluginFileInfo.h"
#include "hosting/PluginKinds.h"

namespace meshlo {

/// The properties of a format.
namespace FormatFlag {
enum : unsigned {
  NeedsLoading = 1,      // a plug-in must be loaded to get its name and type
  FileBased = 2,         // plug-ins are files in the search paths
  CombinesBitSizes = 4,  // files of different bit sizes belong to one plug-in
  HasIdentifiers = 16,   // plug-ins can be found by their identifiers
  HasShells = 32,        // a library may hold several plug-ins
  ChecksFolders = 64,    // search paths can be disabled, and CanScanFolder can reject them
  Bundles = 256,         // a plug-in may be a folder
};
}

/// Which files are combined into one plug-in.
namespace CombineOption {
enum : unsigned {
  BitSizes = 1,
  Vst3WithVst2 = 2,
  Vst3WithVst2OfWaves = 4,
};
}

struct TPluginSearchFolder {
  String Path;
  std::int32_t Kind;  // kind of the plug-ins in the folder
};

/// The identity of a plug-in that was found.
struct TPluginIdentity {
  std::int32_t Kind = PluginKind::None;
  std::uint32_t UniqueId = 0;  // only for VST 2
  TGuid GUID = {};
  std::uint8_t BitSize = PluginBits::Unknown;
};

/// A plug-in format: where its plug-ins are on this machine, how they are listed, and how they are loaded.
class TPluginFormat {
 public:
  const String Name;
  const std::int32_t Id;  // the effect kind of its family
  const unsigned Flags;   // FormatFlag
  String BasePath;        // the host's installation folder

  virtual ~TPluginFormat() = default;

  bool Has(unsigned flag) const { return Flags & flag; }
  bool IsOwnKind(std::int32_t kind) const { return kind == KindFor(true, Id) || kind == KindFor(false, Id); }
  virtual std::vector<TPluginSearchFolder> GetDefaultSearchPaths() const { return {}; }
  /// Rejects general folders of the user, such as the home folder and the desktop.
  virtual bool CanScanFolder(StringView folder) const;
  /// options: CombineOption.
  virtual bool IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned options) const = 0;
  /// Returns whether this format may also contain plug-ins of another format's kind.
  virtual bool AcceptsKind(std::int32_t) const { return false; }
  /// Appends a record for each plug-in in the folder.
  virtual void ListPlugins(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) = 0;
  virtual String GetPluginNameFromFile(StringView fileName) const;
  /// Returns nullptr if plug-ins of this format are loaded in another way.
  virtual std::unique_ptr<TBaseAudioPlugin> CreatePlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                         const THostSettings& settings) const = 0;
  /// Returns false for a relative path, because it depends on the current folder and may lead to any file.
  virtual bool PluginFileExists(const TPluginFileInfo& file) const;
  /// Returns the text that identifies the plug-in within the format. It may be empty.
  virtual String GetPluginIDText(const TPluginFileInfo&) const { return {}; }
  /// Searches the folders for a plug-in that was described on another machine. Returns the path of its file. If there
  /// is none, the path is empty and `identity` has no kind.
  virtual String LocatePluginFile(std::span<const String> folders, const TPluginFileInfo& file,
                                  TPluginIdentity& identity) const = 0;
  /// Returns the date in days since 30 December 1899. This function and the next one return 0 if there is no file.
  double GetPluginFileDate(const TPluginFileInfo& file) const;
  std::int64_t GetPluginFileSize(const TPluginFileInfo& file) const;
  bool IsSameFile(const TPluginFileInfo& a, const TPluginFileInfo& b) const;

 protected:
  TPluginFormat(StringView name, std::int32_t id, unsigned flags) : Name(name), Id(id), Flags(flags) {}
};

/// The formats that this program supports, by their identifiers. Only one thread may use the list at a time.
class TPluginFormatList {
 public:
  TPluginFormatList();

  auto begin() const { return formats_.begin(); }
  auto end() const { return formats_.end(); }
  TPluginFormat* FindFormatById(std::int32_t id) const;
  TPluginFormat* FindFormatForKind(std::int32_t kind) const;
  /// Does nothing if the list already has a format with this identifier.
  void Add(std::unique_ptr<TPluginFormat> format);
  void SetBasePathForAll(StringView path);

 private:
  std::map<std::int32_t, std::unique_ptr<TPluginFormat>> formats_;
};

/// Returns the list of the program. The first call creates it.
TPluginFormatList& PluginFormats();
/// Deletes the list. Call this if the library is unloaded before the process ends.
void EndPluginFormats();

}  // namespace meshlo
