/*
 * Binds the time-stretch engine, which the font-cache library loads, and creates engines and
 * resamplers with it. Each of the creating functions calls BindElastic first and returns nullptr
 * if that fails. The handle, the shared object and the entries are kept for the whole process, and
 * a mutex lets one thread at a time bind them.
 */
#include "bindings/ElasticLibrary.h"

#include <mutex>
#include <type_traits>

#include "bindings/FontCacheLibrary.h"

namespace meshlo {
namespace {

constexpr std::int64_t ResamplerCacheSize = 0x1000000;

std::mutex binding;
LibraryHandle library = nullptr;
ISharedElastic* shared = nullptr;

struct {
#define MESHLO_ENTRY(name, ...) std::add_pointer_t<__VA_ARGS__> name = nullptr;
  MESHLO_ELASTIC_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
} entries;

}  // namespace

LibraryHandle BindElastic() {
  const std::scoped_lock lock(binding);
  const auto load = FontCacheEntry<LoadSharedElasticFunction>("LoadSharedElasticDll");
  // Also clears a handle from an earlier call, so that the creating functions see that there is no
  // engine.
  if (!load) return library = nullptr;
  if (!load(&library, &shared)) return library;
  bool complete = true;
#define MESHLO_ENTRY(name, ...)                      \
  entries.name = Entry<__VA_ARGS__>(library, #name); \
  complete &= entries.name != nullptr;
  MESHLO_ELASTIC_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
  if (!complete) library = nullptr;
  return library;
}

IElasticEngine* CreateElPro(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate) {
  // The entry is tested too, because BindElastic can return the handle without binding entries if
  // `load` returns zero.
  return BindElastic() && entries.ElPro_CreateInstance ? entries.ElPro_CreateInstance(blockSize, channels, mode, rate)
                                                       : nullptr;
}

IElasticEngine* CreateElProV3(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate,
                              float detail) {
  return BindElastic() && entries.ElProV3_CreateInstance
             ? entries.ElProV3_CreateInstance(blockSize, channels, mode, rate, detail)
             : nullptr;
}

IElasticResampler* CreateResampleSource(void* source, std::int32_t a, std::int32_t b, std::int32_t c, std::int32_t d,
                                        float e, float f, float g) {
  if (!BindElastic() || !entries.ElResampleSource_CreateInstance) return nullptr;
  // The shared object is optional. If there is one, it is prepared and its cache size set before
  // each resampler is created.
  if (shared) {
    shared->Prepare();
    shared->SetCacheSize(ResamplerCacheSize);
  }
  return entries.ElResampleSource_CreateInstance(source, a, b, c, d, e, f, g);
}

}  // namespace meshlo
