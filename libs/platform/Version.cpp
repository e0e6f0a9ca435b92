#include "platform/Version.h"

#include <algorithm>

#include "platform/Executables.h"
#include "platform/Files.h"
#include "runtime/Streams.h"

namespace meshlo {
namespace {

constexpr std::string_view Mark = "ProductVersion=";
constexpr std::size_t LongestVersion = 64;

/// The version of this program. GetFileProductVersion finds this text in the program's file.
constexpr char OwnVersion[] = "ProductVersion=" MESHLO_VERSION;

String VersionFile(StringView path) {
  if (!DirectoryExists(path)) return String(path);
  String bundle(path);
  ExcludeTrailingSlash(bundle);
  const String engine = bundle + u"/Contents/Libs/OVEngine_x64.dylib";
  return FileExistsNotDir(engine) ? engine : FindBundleLibrary(bundle);
}

}  // namespace

VersionNumber ParseVersionNumber(StringView text) {
  VersionNumber version{};
  const std::vector<String> parts = Split(text, u'.');
  for (std::size_t i = 0; i < std::min(parts.size(), version.size()); ++i)
    version[i] = static_cast<std::uint16_t>(TextToInt(parts[i], 0));
  return version;
}

String NormalizeVersionText(StringView text) {
  const auto [major, minor, release, build] = ParseVersionNumber(text);
  String normal = IntToText(major) + u"." + IntToText(minor);
  if (release || build) normal += u"." + IntToText(release);
  if (build) normal += u"." + IntToText(build);
  return normal;
}

String GetFileProductVersion(StringView path) {
  try {
    const std::vector<std::byte> bytes = ReadFile(VersionFile(path));
    const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const std::boyer_moore_horspool_searcher mark(Mark.begin(), Mark.end());
    for (auto at = content.begin(); (at = std::search(at, content.end(), mark)) != content.end();) {
      at += Mark.size();
      const std::string_view version(at, content.end());
      const std::size_t length = std::min(version.find('\0'), LongestVersion);
      // Programs that search for versions contain "ProductVersion=" as well, but no version after it.
      if (length > 0) return ToUtf16(version.substr(0, length));
    }
    return {};
  } catch (const Exception&) {
    return {};
  }
}

String GetFileVersionText(StringView path, unsigned flags) {
  String text = GetFileProductVersion(path);
  if (flags & PlainSeparators) {
    std::ranges::replace(text, u',', u'.');
    std::erase(text, u' ');
  }
  return flags & NormalizedVersion ? NormalizeVersionText(text) : text;
}

String GetOwnProductVersion() { return ToUtf16(OwnVersion + Mark.size()); }

}  // namespace meshlo
