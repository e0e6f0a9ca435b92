#pragma once

#include <cstdint>
#include <type_traits>

#include "runtime/Text.h"

namespace meshlo {

/// One loop in the REX library.
struct REXObject;

// Its records travel with their sizes.
struct TREXInfo {
  std::int32_t Channels;
  std::int32_t SampleRate;
  std::int32_t SliceCount;
  std::int32_t Reserved[2];
  std::int32_t Length;  // in ticks
  std::int32_t Reserved2[3];
};
static_assert(sizeof(TREXInfo) == 36);
struct TREXCreatorInfo {
  char Name[256], Copyright[256], URL[256], Email[256], Text[256];
};
struct TREXSliceInfo {
  std::int32_t Position;  // in ticks
  std::int32_t Length;    // in frames
};
constexpr double REXTicksPerBeat = 15360;

/// What its calls answer when they worked.
constexpr std::int32_t REXSuccess = 1;

// The entries, as X(name, type).
// clang-format off
#define MESHLO_REX_ENTRIES(X) \
  X(REXInitializeDLL, std::int32_t()) \
  X(REXUninitializeDLL, void()) \
  X(REXCreate, std::int32_t(REXObject** loop, const void* file, std::int32_t size, void* progress, void* userData)) \
  X(REXDelete, void(REXObject** loop)) \
  X(REXGetInfo, std::int32_t(REXObject* loop, std::int32_t size, TREXInfo* info)) \
  X(REXGetCreatorInfo, std::int32_t(REXObject* loop, std::int32_t size, TREXCreatorInfo* info)) \
  X(REXGetSliceInfo, std::int32_t(REXObject* loop, std::int32_t slice, std::int32_t size, TREXSliceInfo* info)) \
  /* The second buffer is null for mono. */ \
  X(REXRenderSlice, std::int32_t(REXObject* loop, std::int32_t slice, std::int32_t frames, float* const* buffers))
// clang-format on

// Pointers of their own names. Call them only after InitREX answered true.
#define MESHLO_ENTRY(name, ...) extern std::add_pointer_t<__VA_ARGS__> name;
MESHLO_REX_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY

/// Where the library is, among those that the host's plug-ins share.
String REXLibraryPath();
/// Opens the library once. False when it or one of its entries is missing.
bool InitREX(StringView path = REXLibraryPath());
void UninitREX();

}  // namespace meshlo
