#include "settings/CatalogueFile.h"

#include <algorithm>
#include <functional>

#include "platform/FileNames.h"
#include "platform/Files.h"
#include "runtime/Streams.h"
#include "settings/CatalogueCipher.h"

namespace meshlo {
namespace {

using Bytes = std::span<const std::byte>;

constexpr std::size_t PositionSize = 8;

/// Returns the bytes after a string, or none if it does not occur. `before` receives the bytes in front of it.
Bytes FindAfter(Bytes bytes, std::string_view text, Bytes* before = nullptr) {
  const auto wanted = std::as_bytes(std::span(text));
  const auto found =
      std::search(bytes.begin(), bytes.end(), std::boyer_moore_horspool_searcher(wanted.begin(), wanted.end()));
  if (found == bytes.end()) return {};
  const auto at = static_cast<std::size_t>(found - bytes.begin());
  if (before) *before = bytes.first(at);
  return bytes.subspan(at + wanted.size());
}

std::optional<Bytes> FindAppended(Bytes library, StringView name) {
  const CatalogueMarkers markers;
  Bytes area;
  FindAfter(FindAfter(library, markers.Begin), markers.End, &area);
  if (area.size() < PositionSize) return {};
  const auto read = [&area](std::uint64_t place) { return ByteReader(area.subspan(place)); };

  auto place = read(area.size() - PositionSize).Get<std::uint64_t>();
  while (place < area.size()) {
    ByteReader entry = read(place);
    const auto next = entry.Get<std::uint64_t>(), content = entry.Get<std::uint64_t>(),
               size = entry.Get<std::uint64_t>();
    const std::uint64_t nameStart = place + entry.Position();
    if (entry.Failed() || next <= nameStart) return {};  // end of the directory, or a damaged entry that points back
    const Bytes path = entry.Take(next - nameStart);
    if (SameText(Trim(ToUtf16({reinterpret_cast<const char*>(path.data()), path.size()})), name)) {
      return content < area.size() ? read(content).Take(size) : Bytes();
    }
    place = next;
  }
  return {};
}

}  // namespace

// The markers are joined at run time. Otherwise this library would contain them, even without any catalogues.
CatalogueMarkers::CatalogueMarkers() : Begin("MLC"), End("MLC") {
  Begin += "3E5B0C71-8D42-4F6A-9C17-52A8E6B0D394";
  End += "A94D27F6-1B3E-4C85-8E60-7F12C5D9B048";
}

std::optional<TMoFile> ReadCatalogue(StringView path, StringView libraryFile) {
  const String folder = ExtractFilePath(libraryFile);
  if (!folder.empty() && path.starts_with(folder)) {
    const std::vector<std::byte> library = ReadFile(libraryFile);
    if (const auto image = FindAppended(library, path.substr(folder.size()))) {
      return TMoFile({image->begin(), image->end()});
    }
  }
  if (!FileExistsNotDir(path)) return {};
  std::vector<std::byte> file = ReadFile(path);
  if (SameText(WideExtractFileExt(path), u".moe")) file = DecryptCatalogue(file, CatalogueKey::FromSettings());
  return TMoFile(std::move(file));
}

}  // namespace meshlo
