/*
 * Passes path queries to the host's manager, turning text into UTF-8 on the way in and host
 * strings back into `String` on the way out. Single paths return through a local buffer, while
 * searches report through a list or callback that the caller supplies.
 */
#include "vantic/PathManagerWrapper.h"

#include <algorithm>

namespace meshlo {
namespace {

/// A buffer for the host's answer, which may lack its terminating zero.
struct Answer {
  // The extra byte stays zero, so an answer that fills all PathBufferSize bytes still ends.
  char Bytes[PathBufferSize + 1] = {};

  String Text() const { return ToUtf16(Bytes); }
};

}  // namespace

void TSearchDirStringList::Add(const char* name, std::int64_t value) {
  Items.push_back({ToUtf16(name ? name : ""), value});
}

void TSearchDirStringList::Sort() {
  // Stable, so items whose names compare equal keep the order in which they were added.
  std::ranges::stable_sort(Items, [](const Item& a, const Item& b) { return CompareText(a.Name, b.Name) < 0; });
}

String TPathManagerWrapper::GetPath(std::uint32_t path, StringView subPath, std::uint32_t rootMask,
                                    std::uint32_t flags) const {
  Answer answer;
  // The temporary UTF-8 string lives until the end of this statement, so its pointer stays valid
  // throughout the call.
  const bool found = manager_ && manager_->GetPath(path, ToUtf8(subPath).c_str(), rootMask, flags, answer.Bytes) != 0;
  return found ? answer.Text() : String();
}

String TPathManagerWrapper::GetPathByID(std::uint32_t path, std::uint8_t root) const {
  Answer answer;
  return manager_ && manager_->GetRootPath(path, root, answer.Bytes) != 0 ? answer.Text() : String();
}

bool TPathManagerWrapper::FindFiles(std::uint32_t path, StringView folder, std::span<const String> masks,
                                    TSearchDirStringList& list, std::uint32_t flags, std::uint32_t rootMask,
                                    IPathListCallback* callback) const {
  std::string joined;
  for (const String& mask : masks) {
    // Skipping empty masks avoids stray separators: "*.a", "", "*.b" become "*.a|*.b".
    if (mask.empty()) continue;
    if (!joined.empty()) joined += '|';
    joined += ToUtf8(mask);
  }
  return manager_ &&
         manager_->ListFiles(path, ToUtf8(folder).c_str(), joined.c_str(), &list, flags, rootMask, callback) != 0;
}

void TPathManagerWrapper::FindFilesWithCallback(std::uint32_t path, StringView folder, StringView mask,
                                                std::uint32_t attributes, IPathSearchCallback& callback,
                                                std::uint32_t rootMask, std::uint32_t flags) const {
  if (!manager_) return;
  manager_->EnumerateFiles(path, ToUtf8(folder).c_str(), ToUtf8(mask).c_str(), attributes, &callback, rootMask, flags);
}

}  // namespace meshlo
