#include "bindings/WaveformColouring.h"

#include <atomic>

#include "bindings/DynamicLibrary.h"

namespace meshlo {

IWaveformColouring* CreateWaveformColouring() {
  static std::atomic<CreateWaveformColouringFunction*> create = nullptr;
  if (!create)
    create = Entry<CreateWaveformColouringFunction>(LoadCVLibrary(u"cvdsp"), "WaveformColouring_CreateInstance");
  return create ? create.load()() : nullptr;
}

}  // namespace meshlo
