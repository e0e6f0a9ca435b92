#pragma once

#include <map>
#include <memory>
#include <span>
#include <vector>

#include "hosting/BaseAudioPlugin.h"
#include "hosting/PluginFileInfo.h"
#include "hosting/PluginKinds.h"

namespace meshlo {

/// What a format is like.
namespace FormatFlag {
enum : unsigned {
  NeedsLoading = 1,      // only a plug-in that was loaded tells what it is
  FileBased = 2,         // plug-ins are files in the search paths
  CombinesBitSizes = 4,  // files of different bit sizes are one plug-in
  HasIdentifiers = 16,   // plug-ins can be found by their identifiers
  HasShells = 32,        // a library may hold several plug-ins
  ChecksFolders = 64,    // search paths may be switched off, and are refused when CanScanFolder says so
  Bundles = 256,         // a plug-in may be a folder
};
}

/// How records of one plug-in in two formats may match.
namespace CombineOption {
enum : unsigned {
  BitSizes = 1,
  Vst3WithVst2 = 2,
  Vst3WithVst2OfWaves = 4,
};
}

struct TPluginSearchFolder {
  String Path;
  std::int32_t Kind;  // of the plug-ins there
};

/// What was found when a plug-in was looked for.
struct TPluginIdentity {
  std::int32_t Kind = PluginKind::None;
  std::uint32_t Magic = 0;  // VST2 identifier
  TGuid GUID = {};
  std::uint8_t BitSize = PluginBits::Unknown;
};

/// One family of plug-ins on this machine: where they are, how their files become records, and how they are hosted.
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
  /// Refuses the folders that hold all of a user's files.
  virtual bool CanScanFolder(StringView folder) const;
  /// options: CombineOption.
  virtual bool IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned options) const = 0;
  /// Whether plug-ins of a kind that is not its own may be found in this format.
  virtual bool AcceptsKind(std::int32_t) const { return false; }
  /// Appends a record for each plug-in in the folder.
  virtual void CreateFileInfo(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) = 0;
  virtual String GetPluginNameFromFile(StringView fileName) const;
  /// nullptr when plug-ins of this format are hosted otherwise.
  virtual std::unique_ptr<TBaseAudioPlugin> CreatePlugin(TAudioPluginHostIf* host, const TPluginRecord& record,
                                                         const THostSettings& settings) const = 0;
  /// False for a path that depends on the current folder: the file there may be anybody's.
  virtual bool PluginFileExists(const TPluginFileInfo& file) const;
  /// What identifies the plug-in within the format; may be empty.
  virtual String GetPluginIDText(const TPluginFileInfo&) const { return {}; }
  /// The file in one of the folders that belongs to a record from elsewhere. Empty, with no kind in the identity, when
  /// there is none.
  virtual String LocatePluginFile(std::span<const String> folders, const TPluginFileInfo& file,
                                  TPluginIdentity& identity) const = 0;
  /// Days since 30 December 1899. These two are 0 when there is no file to measure.
  double GetPluginFileDate(const TPluginFileInfo& file) const;
  std::int64_t GetPluginFileSize(const TPluginFileInfo& file) const;
  bool IsSameFile(const TPluginFileInfo& a, const TPluginFileInfo& b) const;

 protected:
  TPluginFormat(StringView name, std::int32_t id, unsigned flags) : Name(name), Id(id), Flags(flags) {}
};

/// The formats that this program knows, by their identifiers. Used by one thread at a time.
class TPluginFormatList {
 public:
  TPluginFormatList();

  auto begin() const { return formats_.begin(); }
  auto end() const { return formats_.end(); }
  TPluginFormat* FindFormatById(std::int32_t id) const;
  TPluginFormat* FindFormatForKind(std::int32_t kind) const;
  /// An identifier that is taken already stays with the format that has it.
  void Add(std::unique_ptr<TPluginFormat> format);
  void SetBasePathForAll(StringView path);

 private:
  std::map<std::int32_t, std::unique_ptr<TPluginFormat>> formats_;
};

/// Made by the first call.
TPluginFormatList& PluginFormats();
/// For libraries that are unloaded before the process ends.
void EndPluginFormats();

}  // namespace meshlo
