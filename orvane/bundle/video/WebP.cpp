#include <webp/decode.h>

#include <cstdio>
#include <memory>
#include <vector>

#include "bindings/abi/VideoLibrary.h"
#include "bundle/Export.h"

namespace {

std::vector<std::uint8_t> ReadFile(const char* fileName) {
  std::vector<std::uint8_t> bytes;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(fileName, "rb"), &std::fclose);
  std::uint8_t part[65536];
  for (std::size_t got; file && (got = std::fread(part, 1, sizeof part, file.get())) > 0;) {
    bytes.insert(bytes.end(), part, part + got);
  }
  return bytes;
}

}  // namespace

MESHLO_EXPORT std::int32_t CVVideo_LoadBitmap(const char* fileName, void* userData,
                                              meshlo::CVVideoBitmapCallback* callback) {
  // Plain areas take almost no data, so a small file may contain a large image. Only very large ones are limited by the
  // size of the file.
  constexpr std::size_t ordinaryPixels = 1 << 24, maxPerByte = 4096;
  const std::vector<std::uint8_t> bytes = ReadFile(fileName);
  int width = 0, height = 0;
  if (!WebPGetInfo(bytes.data(), bytes.size(), &width, &height)) return 1;
  const std::size_t count = static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
  if (count > ordinaryPixels && count > bytes.size() * maxPerByte) return 1;
  const std::unique_ptr<std::uint8_t, void (*)(void*)> pixels(
      WebPDecodeBGRA(bytes.data(), bytes.size(), &width, &height), &WebPFree);
  if (!pixels) return 1;
  callback(userData, width, height, 0, 32, pixels.get());
  return 0;
}
