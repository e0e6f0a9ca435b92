/*
 * Makes colouring objects through an entry that is looked up once, on the first call; nullptr
 * without it.
 */
#include "platform/WaveformColouring.h"

#include "platform/DynamicLibrary.h"

namespace meshlo {

IWaveformColouring* CreateWaveformColouring() {
  static const auto create =
      Entry<CreateWaveformColouringFunction>(LoadCVLibrary(u"cvdsp"), "WaveformColouring_CreateInstance");
  return create ? create() : nullptr;
}

}  // namespace meshlo
