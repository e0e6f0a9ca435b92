#include <algorithm>
#include <cstring>
#include <vector>

#include "bindings/REXLibrary.h"
#include "bundle/Export.h"

// Replaces the library that reads REX loops. Its files are lists of numbers: the number of channels, then the length of
// each slice in frames. Each slice lasts one beat. Its samples have the slice's number as their value, negated in the
// right channel.

using namespace meshlo;

struct meshlo::REXObject {
  std::vector<std::int32_t> Numbers;
};

MESHLO_EXPORT std::int32_t REXInitializeDLL() { return REXSuccess; }
MESHLO_EXPORT void REXUninitializeDLL() {}

MESHLO_EXPORT std::int32_t REXCreate(REXObject** loop, const void* file, std::int32_t size, void*, void*) {
  if (size < 4) return 2;
  std::vector<std::int32_t> numbers(static_cast<std::size_t>(size) / 4);
  std::memcpy(numbers.data(), file, numbers.size() * 4);
  *loop = new REXObject{std::move(numbers)};
  return REXSuccess;
}
MESHLO_EXPORT void REXDelete(REXObject** loop) {
  delete *loop;
  *loop = nullptr;
}

MESHLO_EXPORT std::int32_t REXGetInfo(REXObject* loop, std::int32_t size, TREXInfo* info) {
  const auto slices = static_cast<std::int32_t>(loop->Numbers.size()) - 1;
  *info = {loop->Numbers[0], 44100, slices, {}, 15360 * slices, {}};
  return size == sizeof *info ? REXSuccess : 2;
}
MESHLO_EXPORT std::int32_t REXGetCreatorInfo(REXObject*, std::int32_t, TREXCreatorInfo* info) {
  std::strcpy(info->Name, "Ann");
  std::strcpy(info->Text, "Free");
  return REXSuccess;
}
MESHLO_EXPORT std::int32_t REXGetSliceInfo(REXObject* loop, std::int32_t slice, std::int32_t, TREXSliceInfo* info) {
  *info = {15360 * slice, loop->Numbers[static_cast<std::size_t>(slice) + 1]};
  return REXSuccess;
}
MESHLO_EXPORT std::int32_t REXRenderSlice(REXObject*, std::int32_t slice, std::int32_t frames, float* const* buffers) {
  const auto value = static_cast<float>(slice + 1);
  std::fill_n(buffers[0], frames, value);
  if (buffers[1]) std::fill_n(buffers[1], frames, -value);
  return REXSuccess;
}
