#pragma once

#include <cstdint>

namespace meshlo {

/// Tells the colour of a piece of a waveform, from the host's DSP library.
class IWaveformColouring {
 public:
  virtual void Prepare(float rate) = 0;
  /// Leaves in `output`, for each channel, where its sound lies between bass (0) and treble (1). Always writes two
  /// values, and may write as many as it reads.
  virtual void Analyse(const float* frames, float* output, std::int32_t count, bool mono) = 0;
  virtual void Initialise(float rate) = 0;
  virtual void Reset() = 0;
  virtual void Reserved() = 0;
  virtual void Release() = 0;
};

/// The entry "WaveformColouring_CreateInstance".
using CreateWaveformColouringFunction = IWaveformColouring*();

}  // namespace meshlo
