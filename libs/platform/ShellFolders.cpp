#include "platform/ShellFolders.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/Files.h"
#include "platform/StringList.h"

namespace meshlo {
namespace {

constexpr StringView Applications = u"/opt/", Fonts = u"/usr/share/fonts/truetype/";

/// Returns the home folder, even if HOME is not set.
String UserFolder() {
  String home = GetHomeFolder();
  if (home.empty()) {
    const passwd* user = ::getpwuid(::getuid());
    home = ToUtf16(user && user->pw_dir ? user->pw_dir : "/");
  }
  ExcludeTrailingSlash(home);
  return home;
}

/// Returns a folder that users can choose in their desktop's settings, which contain lines such as
/// XDG_DOCUMENTS_DIR="$HOME/Dokumente".
String ConfiguredFolder(StringView name, StringView usual) {
  const char* config = std::getenv("XDG_CONFIG_HOME");
  const String file = (config && *config ? ToUtf16(config) : UserFolder() + u"/.config") + u"/user-dirs.dirs";
  String folder;
  if (FileExistsNotDir(file)) {
    try {
      TStringList entries;
      entries.LoadFromFile(file);
      folder = ReplaceAll(ReplaceAll(entries.Value(name), u"\"", u""), u"$HOME", UserFolder());
    } catch (const Exception&) {
    }
  }
  if (!folder.starts_with(u'/')) folder = UserFolder() + String(usual);
  return ForceDirectories(folder) ? folder : String();
}

}  // namespace

String GetHomeFolder() {
  const char* home = std::getenv("HOME");
  return home ? ToUtf16(home) : String();
}

String GetUserLibraryFolder() { return UserFolder() + u"/Library"; }

String GetShellFolder(int number) {
  String folder;
  switch (number) {
    case ProgramsFolder:
    case DocumentsFolder:
    case AppDataFolder:
      folder = ConfiguredFolder(u"XDG_DOCUMENTS_DIR", u"/Documents");
      break;
    case DesktopFolder:
    case CommonDesktopFolder:
      folder = ConfiguredFolder(u"XDG_DESKTOP_DIR", u"/Desktop");
      break;
    case ProgramFilesFolder:
    case CommonFilesFolder:
      folder = Applications;
      break;
    case UserProfileFolder:
      folder = UserFolder();
      break;
  }
  IncludeTrailingSlash(folder);
  return folder;
}

String GetSpecialFolderPath(int number) {
  switch (number) {
    case DocumentsFolder:
      return GetHomeFolder() + u"/Documents/";
    case FontsFolder:
      return String(Fonts);
    default:
      return {};
  }
}

}  // namespace meshlo
