#pragma once

#include <cstdint>

namespace meshlo {

/// Tells the colour of a piece of a waveform, from the host's DSP library.
class IWaveformColouring {
 public:
  virtual void Prepare(float rate) = 0;
  /// Leaves two values from 0 to 1 in `output`: where the sound lies between bass and treble, and how loud it is.
  virtual void Analyse(const float* frames, float* output, std::int32_t count, bool mono) = 0;
  virtual void Initialise(float rate) = 0;
  virtual void Reset() = 0;
  virtual void Reserved() = 0;
  virtual void Release() = 0;
};

/// The entry "WaveformColouring_CreateInstance".
using CreateWaveformColouringFunction = IWaveformColouring*();

}  // namespace meshlo
