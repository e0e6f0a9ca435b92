#include "platform/FileNames.h"

#include <algorithm>
#include <iterator>

namespace meshlo {
namespace {

constexpr std::size_t LongestFileName = 255;  // bytes, a limit of the file system

constexpr StringView DeviceNames[] = {u"CON",  u"PRN",  u"AUX",  u"NUL",  u"COM1", u"COM2", u"COM3", u"COM4",
                                      u"COM5", u"COM6", u"COM7", u"COM8", u"COM9", u"LPT1", u"LPT2", u"LPT3",
                                      u"LPT4", u"LPT5", u"LPT6", u"LPT7", u"LPT8", u"LPT9"};

/// Returns where the extension begins, or the length of the path if there is none.
std::size_t ExtensionStart(StringView path) {
  const std::size_t at = path.find_last_of(u"./");
  return at != StringView::npos && path[at] == u'.' ? at : path.size();
}

}  // namespace

String WideExtractFileExt(StringView path) { return String(path.substr(ExtensionStart(path))); }

String WideChangeFileExt(StringView path, StringView extension) {
  return String(path.substr(0, ExtensionStart(path))).append(extension);
}

String ExtractFileName(StringView path) { return String(path.substr(path.rfind(u'/') + 1)); }

String ExtractFileNameNoExt(StringView path) { return WideChangeFileExt(ExtractFileName(path), {}); }

String ExtractFilePath(StringView path) { return String(path.substr(0, path.rfind(u'/') + 1)); }

String ExtractFolderName(StringView path) {
  String folder = ExtractFilePath(path);
  ExcludeTrailingSlash(folder);
  return ExtractFileName(folder);
}

void IncludeTrailingSlash(String& path) {
  if (!path.empty() && path.back() != u'/') path += u'/';
}

void ExcludeTrailingSlash(String& path) {
  if (path.ends_with(u'/')) path.pop_back();
}

String CleanFileName(StringView name) {
  String clean(name);
  for (char16_t& c : clean) {
    if (c == u'/' || c == u':' || c == 0) c = u'_';
  }
  return clean;
}

String ValidateFileName(StringView name, StringView forbidden) {
  String valid = CleanFileName(name);
  const String upper = UpperCase(valid);
  const bool device = std::ranges::find(DeviceNames, upper) != std::end(DeviceNames);
  if (device || valid == u"." || valid == u"..") valid = forbidden;
  return ToUtf16(CutUtf8(ToUtf8(valid), LongestFileName));
}

}  // namespace meshlo
