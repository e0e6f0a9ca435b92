#pragma once

#include <cstdint>
#include <type_traits>

#include "runtime/Text.h"

namespace meshlo {

/// One loop in the REX library.
struct REXObject;

// The records of the library. Calls also pass the size of a record.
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

/// The result of calls that succeeded.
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

// Function pointers with the names of the entries. Call them only after InitREX has returned true.
#define MESHLO_ENTRY(name, ...) extern std::add_pointer_t<__VA_ARGS__> name;
MESHLO_REX_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY

/// Returns the path of the library in the folder of the shared libraries.
String REXLibraryPath();
/// Opens and initializes the library, unless it is already open. Returns false if that fails, or if an entry is
/// missing.
bool InitREX(StringView path = REXLibraryPath());
void UninitREX();

}  // namespace meshlo
