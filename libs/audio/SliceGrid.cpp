/*
 * Turns a slice file into regions, a tempo and the loop flag of a sample. The file is first parsed
 * into a grid, and the sample is touched only if that yields slices and regions were requested.
 * Only the entry point that takes a file name checks for existing regions; the other one appends
 * to them.
 */
#include "audio/SliceGrid.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "audio/SampleReading.h"
#include "platform/Files.h"
#include "platform/WideText.h"

namespace meshlo {
namespace {

struct TSliceGrid {
  struct TSlice {
    std::int32_t Position;  // in frames at the sample's own rate
    String Name;
  };
  double Tempo = 0;
  std::vector<TSlice> Slices;
};

std::optional<TSliceGrid> ReadSliceGrid(std::span<const std::byte> bytes) {
  constexpr std::size_t headerSize = 51;
  constexpr char magic[] = "Zero-X Grid";
  ByteReader file(bytes);
  // A stated size below 51 leaves the header too short, which rejects the file below.
  const auto size = std::min<std::size_t>(file.Get<std::uint32_t>(), headerSize);
  const std::span<const std::byte> header = file.Take(size);
  if (header.size() < headerSize || std::memcmp(header.data(), magic, sizeof magic - 1) != 0) return {};
  TSliceGrid grid;
  // The tempo is at offset 27, the key at 43, and the field that must be zero at 47, which ends
  // the header at 51.
  ByteReader fields(header.subspan(27));
  grid.Tempo = fields.Get<double>();
  fields.Skip(8);
  const auto key = fields.Get<std::uint32_t>();
  if (key == 0 || fields.Get<std::uint32_t>() != 0) return {};  // an older format

  file.Skip(9);
  const auto count = file.BoundedCount(file.Get<std::uint32_t>(), sizeof(std::int32_t));
  for (std::size_t i = 0; i < count; ++i) {
    // The product wraps at 32 bits and is formed before the XOR: with key 3, a stored 13 gives 9 ^
    // 13 = 4.
    grid.Slices.push_back({static_cast<std::int32_t>(key * key ^ file.Get<std::uint32_t>()), {}});
  }
  // Must precede the names, which are stored in the opposite order: the first name belongs to the
  // last position.
  std::ranges::reverse(grid.Slices);
  file.Skip(5);
  const auto names = std::min<std::size_t>(file.Get<std::uint32_t>(), count);
  for (std::size_t i = 0; i < names && !file.Failed(); ++i) {
    const std::span<const std::byte> name = file.Take(file.Get<std::uint32_t>());
    grid.Slices[i].Name = AnsiBufToString(reinterpret_cast<const char*>(name.data()), name.size());
  }
  return grid;
}

}  // namespace

void ApplySliceGrid(TWAVSample& sample, std::span<const std::byte> bytes) {
  const std::optional<TSliceGrid> grid = ReadSliceGrid(bytes);
  if (!grid || grid->Slices.empty() || !sample.Requests.ReadRegions) return;
  // At a base rate of 44100 and a sample rate of 88200, position 1000 becomes frame 2000.
  const double ratio = sample.SampleRate() / sample.BaseRate();
  for (const auto& [position, name] : grid->Slices) {
    TWAVRegion& region = sample.Regions.emplace_back();
    region.Start = std::llrint(position * ratio);
    region.Name = name;
    region.Text = u"ZGR slice #" + IntToText(static_cast<std::int64_t>(sample.Regions.size()));
  }
  sample.Validate();
  // Zero, negative, infinite or NaN values keep the sample's tempo.
  if (grid->Tempo > 0 && std::isfinite(grid->Tempo)) sample.Tempo = grid->Tempo;
  sample.IsLoop = true;
}

void ApplySliceGridFile(TWAVSample& sample, StringView fileName) {
  const String path = WideChangeFileExt(fileName, u".ZGR");
  // The size is checked before reading, so that a huge file is not loaded into memory.
  if (!sample.Regions.empty() || !FileExistsNotDir(path) || FileSizeByName(path) > LargestInfo) return;
  try {
    ApplySliceGrid(sample, ReadFile(path));
  } catch (const std::exception&) {  // the file cannot be read
  }
}

}  // namespace meshlo
