#include "runtime/DiskName.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>

namespace meshlo {
namespace {

bool Exists(const std::string& path) {
  struct stat info {};
  return ::lstat(path.c_str(), &info) == 0;
}

bool IsAscii(std::string_view name) {
  return std::ranges::all_of(name, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

bool SameName(std::string_view a, std::string_view b) {
  // Bytes can be compared one by one. Only A to Z have a case here, and in UTF-8 their bytes never belong to other
  // characters.
  const auto same = [](char x, char y) {
    return x == y || ToLower(static_cast<unsigned char>(x)) == ToLower(static_cast<unsigned char>(y));
  };
  if (std::ranges::equal(a, b, same)) return true;
  return !IsAscii(a) && !IsAscii(b) && SameText(NormalizeStringNFC(ToUtf16(a)), NormalizeStringNFC(ToUtf16(b)));
}

/// Returns the entry of a folder that matches the name: the first in byte order if there are several, or an empty
/// string.
std::string FindEntry(const std::string& folder, std::string_view name) {
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(::opendir(folder.empty() ? "." : folder.c_str()), ::closedir);
  if (!entries) return {};
  std::string found;
  while (const dirent* entry = ::readdir(entries.get())) {
    const std::string_view candidate = entry->d_name;
    if (SameName(candidate, name) && (found.empty() || candidate < found)) found = candidate;
  }
  return found;
}

}  // namespace

std::string DiskName(StringView path) {
  const std::string given = ToUtf8(path);
  if (given.empty() || Exists(given)) return given;

  std::string disk;
  for (std::size_t from = 0; from < given.size();) {
    const std::size_t slash = given.find('/', from);
    const std::size_t end = slash == std::string::npos ? given.size() : slash;
    const std::string_view element = std::string_view(given).substr(from, end - from);
    if (element.empty() || Exists(disk + std::string(element))) {
      disk += element;
    } else if (const std::string entry = FindEntry(disk, element); !entry.empty()) {
      disk += entry;
    } else {
      return disk + given.substr(from);
    }
    if (slash == std::string::npos) break;
    disk += '/';
    from = slash + 1;
  }
  return disk;
}

}  // namespace meshlo
