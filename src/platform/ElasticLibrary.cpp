/*
 * Creates time-stretch engines and resamplers through functions of a library that is loaded by way
 * of the font cache library. The first creator called fills the one table of entries, which later
 * calls only read. When the entry for an object is null there, its creator answers null.
 */
#include "platform/ElasticLibrary.h"

#include "platform/FontCacheLibrary.h"

namespace meshlo {
namespace {

constexpr std::int64_t ResamplerCacheSize = 0x1000000;

struct ElasticEntries {
  ISharedElastic* Shared = nullptr;
  ElProCreateFunction* ElPro = nullptr;
  ElProV3CreateFunction* ElProV3 = nullptr;
  ElResampleSourceCreateFunction* ResampleSource = nullptr;

  ElasticEntries() {
    const auto load = FontCacheEntry<LoadSharedElasticFunction>("LoadSharedElasticDll");
    LibraryHandle library = nullptr;
    // The function pointers start as null, so leaving here makes each creator answer null.
    if (!load || !load(&library, &Shared)) return;
    ElPro = Entry<ElProCreateFunction>(library, "ElPro_CreateInstance");
    ElProV3 = Entry<ElProV3CreateFunction>(library, "ElProV3_CreateInstance");
    ResampleSource = Entry<ElResampleSourceCreateFunction>(library, "ElResampleSource_CreateInstance");
  }
};

const ElasticEntries& Elastic() {
  // Built once, even when several threads come first together. A failed load is kept, too: later
  // calls do not try again.
  static const ElasticEntries entries;
  return entries;
}

}  // namespace

IElasticEngine* CreateElPro(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate) {
  return Elastic().ElPro ? Elastic().ElPro(blockSize, channels, mode, rate) : nullptr;
}

IElasticEngine* CreateElProV3(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate,
                              float detail) {
  return Elastic().ElProV3 ? Elastic().ElProV3(blockSize, channels, mode, rate, detail) : nullptr;
}

IElasticResampler* CreateResampleSource(void* source, std::int32_t a, std::int32_t b, std::int32_t c, std::int32_t d,
                                        float e, float f, float g) {
  const ElasticEntries& elastic = Elastic();
  if (!elastic.ResampleSource) return nullptr;
  // The shared object is set up anew before each resampler, not just before the first.
  if (elastic.Shared) {
    elastic.Shared->Prepare();
    elastic.Shared->SetCacheSize(ResamplerCacheSize);
  }
  return elastic.ResampleSource(source, a, b, c, d, e, f, g);
}

}  // namespace meshlo
