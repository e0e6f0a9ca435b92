#include <algorithm>

#include "dsp/Kernels.h"
#include "graph/ModularMap.h"
#include "graph/ModularModule.h"

// What a module does for each block. Audio thread or a worker, under the graph lock.

namespace meshlo {

void TModularModule::BeginBlock(std::uint32_t) {
  for (TModularInput* input : ActiveInputs) {
    input->ClearEvents();
    input->PrepareBlock();
  }
  for (TModularOutput* output : ActiveOutputs) output->PrepareBlock();
}

void TModularModule::EndBlock() {
  for (TModularInput* input : ActiveInputs) input->FinishBlock();
  for (TModularOutput* output : ActiveOutputs) {
    output->FinishBlock();
    output->ClearEvents();
  }
}

void TModularModule::MeasurePeaks(bool applyGain) {
  const float gain = applyGain ? float{OutputGain} : 1;
  float moduleLeft = 0, moduleRight = 0;
  for (TModularOutput* output : ActiveOutputs) {
    const int frames = static_cast<int>(output->FramesWritten);
    if (frames == 0) continue;  // ClearEvents has set the peaks to 0
    float left, right;
    if (gain != 1) CopyMonoGain(output->Buffer(), output->Buffer(), 2 * frames, gain);
    PeakStereo(output->Buffer(), frames, left, right);
    output->Peaks[0] = left;
    output->Peaks[1] = right;
    moduleLeft = std::max(moduleLeft, left);
    moduleRight = std::max(moduleRight, right);
  }
  PeakLeft = moduleLeft;
  PeakRight = moduleRight;
}

void TModularModule::DecayMeters(std::uint32_t frames) {
  const float fall = static_cast<float>(frames) * Map->MeterDecay();
  for (TModularOutput* output : ActiveOutputs) {
    float level = 0;
    if (output->IOType == PortType::Audio) {
      // Not a number counts as full scale.
      const float peak = std::max<float>(output->Peaks[0], output->Peaks[1]);
      const float below = peak < 1 ? 1 - peak : 0;
      level = 1 - below * below * below;
    }
    output->Activity = std::max(level, output->Activity - fall);
  }
}

}  // namespace meshlo
