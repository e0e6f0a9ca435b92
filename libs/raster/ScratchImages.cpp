/*
 * Lends out 32-bit images and keeps them after release, so that AcquireScratchDIB can reuse the
 * first free one of a suitable kind, enlarging it if needed. Images stay in the pool until
 * FreeUnusedScratchDIBs removes those not in use.
 */
#include "raster/ScratchImages.h"

#include <algorithm>
#include <vector>

namespace meshlo {

namespace {

struct Scratch {
  Owned<TDIB> Image;
  bool MemoryImage;
  bool InUse;
};

std::vector<Scratch>& Pool() {
  static auto& pool = *new std::vector<Scratch>;  // never destroyed, because EndLook runs after static destructors
  return pool;
}

}  // namespace

TDIB* AcquireScratchDIB(std::int32_t width, std::int32_t height, bool memoryImage) {
  width = std::max(width, 1);
  height = std::max(height, 1);
  auto& pool = Pool();
  // A request for a memory image accepts both kinds, any other request only an image that is not
  // plain memory.
  auto free = std::ranges::find_if(
      pool, [&](const Scratch& scratch) { return !scratch.InUse && scratch.MemoryImage <= memoryImage; });
  if (free == pool.end()) {
    pool.push_back({TDIB::CreateDIB(width, height, 32, memoryImage), memoryImage, false});
    free = pool.end() - 1;
  }
  TDIB& image = *free->Image;
  // If either side is too small, both are set to the requested size, so the other side can shrink.
  if (image.GetWidth() < width || image.GetHeight() < height) image.SetSize(width, height, 32);
  free->InUse = true;
  image.SetClipRect({0, 0, width, height});
  return &image;
}

void ReleaseScratchDIB(TDIB* image) {
  for (Scratch& scratch : Pool()) {
    if (scratch.Image.get() != image) continue;
    if (scratch.MemoryImage) image->ReleasePixels();
    scratch.InUse = false;
  }
}

void FreeUnusedScratchDIBs() {
  std::erase_if(Pool(), [](const Scratch& scratch) { return !scratch.InUse; });
}

}  // namespace meshlo
