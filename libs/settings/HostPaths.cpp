#include "settings/HostPaths.h"

#include "bindings/LibraryLocator.h"

namespace meshlo {
namespace {

enum Root : std::uint8_t { User = 0, Installed = 1, Downloaded = 2 };

/// The root sets. Each has a base folder for every root.
enum RootSet { Host, Plugins, Data, Settings, VersionSettings, Downloads, RootSetCount };

struct PathRow {
  std::uint32_t Path;
  RootSet Set;
  std::uint32_t Flags;         // TPathManager::PathTrait
  const char16_t* Folders[3];  // by root; nullptr for none
};

constexpr PathRow Rows[] = {
    {1000, Host, 1, {u"Projects/", u"System/Config/Browser/Infos/Projects", nullptr}},
    {1001, Host, 1, {u"Projects/Backup", u"System/Config/Browser/Infos/Backup", nullptr}},
    {1002, Host, 1, {u"Projects/Backup", u"System/Config/Browser/Infos/Backup", nullptr}},
    {1003, Host, 1, {u"Support/Logs", u"System/Config/Browser/Infos/Logs", nullptr}},
    {1005, Host, 1, {nullptr, u"System/Internet/About/", nullptr}},
    {1006, Host, 1, {u"Artwork/Screenshots", u"System/Config/Browser/Infos/Screenshots", nullptr}},
    {1007, Host, 1, {u"Audio/Recorded", u"System/Config/Browser/Infos/Recorded", nullptr}},
    {1008, Host, 1, {u"Audio/Rendered", u"System/Config/Browser/Infos/Rendered", nullptr}},
    {1009, Host, 1, {u"Audio/Sliced audio", u"System/Config/Browser/Infos/Sliced audio", nullptr}},
    {1010, Host, 1, {u"Presets/Clipboard files", u"System/Config/Browser/Infos/Clipboard files", nullptr}},
    {1011, Host, 1, {u"Presets/Plugin presets", u"Data/Patches/Plugin presets/", u"Plugin presets"}},
    {1012, Host, 1, {u"Artwork/Thumbnails", u"System/Config/Thumbnails/", nullptr}},
    {1013, Host, 1, {u"Projects/Templates", u"Data/Templates/", nullptr}},
    {1015, Host, 1, {u"Presets/Channel presets", u"Data/Patches/Channel presets/", nullptr}},
    {1016, Host, 1, {u"Presets/Mixer presets", u"Data/Patches/Mixer presets/", nullptr}},
    {1017, Host, 1, {u"Presets/Scores", u"Data/Patches/Scores/", u"Scores"}},
    {1018, Host, 1, {u"Projects/Project bones", u"System/Config/Browser/Infos/Project bones", nullptr}},
    {1019, Plugins, 3, {u"", u"Effects/", nullptr}},
    {1020, Plugins, 3, {u"", u"Generators/", nullptr}},
    {1021, Settings, 1, {u"Internet/", u"System/Internet/", nullptr}},
    {1022, Host, 0, {u"Presets/Plugin database/", u"Data/Patches/Plugin database", nullptr}},
    {1023, Settings, 1, {nullptr, u"System/Tools/", nullptr}},
    {1024, Settings, 1, {u"Browser", u"System/Config/Browser", nullptr}},
    {1025, Settings, 1, {u"Data", u"Data/System/", nullptr}},
    {1026, Settings, 1, {u"Lists", u"System/Config/", nullptr}},
    {1027, Settings, 1, {u"Typing to piano", u"System/Config/Typing to piano", nullptr}},
    {1028, Settings, 1, {u"Toolbar presets", u"System/Config/Toolbar presets/", nullptr}},
    {1029, Settings, 1, {u"Touch keyboard", u"System/Config/Touch keyboard/", nullptr}},
    {1030, Settings, 1, {u"Hardware", u"System/Hardware specific/", nullptr}},
    {1031, Settings, 1, {u"Mapping", u"System/Config/Mapping/", nullptr}},
    {1032, Settings, 1, {u"Mapping/Generic", u"System/Config/Mapping/Generic", nullptr}},
    {1033, Settings, 1, {u"Skins", u"Artwork/Skins/", nullptr}},
    {1034, Host, 1, {u"Help", u"Help", nullptr}},
    {1035, Host, 1, {u"Presets/Speech", u"Data/Patches/Speech", nullptr}},
    {1036, Host, 1, {u"Presets/Envelopes", u"Data/Patches/Envelopes/", nullptr}},
    {1037, Data, 1, {nullptr, u"Data/Patches/Packs", u"Packs"}},
    {1038, Host, 1, {u"Support/New plugin archive", nullptr, nullptr}},
    {1039, Settings, 1, {u"Languages/", u"System/Languages/", u"Languages/"}},
    {1040, Host, 1, {nullptr, u"Data/Patches/Impulses", nullptr}},
    {1041, Settings, 1, {u"Note color presets", u"System/Config/Note color presets/", nullptr}},
    {1042, Host, 1, {u"Audio/Shapes", u"Data/Patches/Shapes", nullptr}},
    {1044, Settings, 1, {u"Edge/", u"System/Edge/", nullptr}},
    {1045, Data, 3, {u"", u"Data/Patches/Packs", u"Packs"}},
    {1046, Settings, 1, {u"Audio scripts", u"System/Config/Audio scripts", nullptr}},
    {1048, Data, 1, {nullptr, nullptr, u"Orvane Mobile Factory Data"}},
    {1049, Downloads, 1, {nullptr, nullptr, u"Nimbrel Sounds"}},
    {1050, Host, 1, {nullptr, nullptr, u"Optional Features"}},
    {1051, Settings, 0, {nullptr, u"System/Config/Master", u"Master"}},
};

}  // namespace

TCVPathManager::TCVPathManager(StringView installFolder, StringView hostVersion, bool pluginFolders)
    : InstallFolder(installFolder.empty() ? GetHostEngineFolder() : String(installFolder)),
      UserDataRoot(GetSharedDataFolder()) {
  const String user = UserDataRoot + u"Orvane/";
  const String downloads = UserDataRoot + u"Downloads/";
  const String settings =
      GetHostSettingsFolder(InstallFolder, hostVersion, SettingsInSharedData | SettingsOfAllVersions);
  const String versionSettings = GetHostSettingsFolder(InstallFolder, hostVersion, SettingsInSharedData);

  for (const Root root : {User, Downloaded, Installed}) AddRoot(root);
  const String plugins = pluginFolders ? InstallFolder + u"Plugins/Vantic/" : InstallFolder;
  const String folders[RootSetCount][3] = {
      {user, InstallFolder, downloads},         {UserDataRoot, plugins, UserDataRoot},
      {UserDataRoot, InstallFolder, downloads}, {settings, InstallFolder, downloads},
      {versionSettings, InstallFolder, {}},     {{}, {}, downloads},
  };
  for (const auto& set : folders) {
    const int index = NewRootSet();
    for (const Root root : {User, Installed, Downloaded}) SetRootSetFolder(index, root, set[root]);
  }
  for (const PathRow& row : Rows) {
    AddPath(row.Path, row.Set, row.Flags);
    for (const Root root : {User, Installed, Downloaded}) {
      const bool isBase = row.Set == Plugins && !pluginFolders;
      if (row.Folders[root]) SetPathFolder(row.Path, root, isBase ? u"" : row.Folders[root]);
    }
  }
}

}  // namespace meshlo
