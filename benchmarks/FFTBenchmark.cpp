/*
 * Times transforms of one size, forward or inverse by the template argument, and passes a loop for
 * each library to CompareWithPeer, which sets the manual time that the registrations ask for.
 */
#include <fftw3.h>

#include "Peer.h"
#include "bindings/SignalLibrary.h"
#include "dsp/FFT.h"

using namespace meshlo;

// Compares real transforms with FFTW, on which they are built. FFTW gets an estimated plan and separate buffers for
// input and output.

namespace {

template <bool IsForward>
void Transform(benchmark::State& state) {
  StartSignalLibrary();
  // Small transforms are repeated within one measurement: order 8 gives 1 + 65536 / 256 = 257
  // rounds, order 18 gives 1 + 0 = 1.
  const int order = static_cast<int>(state.range(0)), size = 1 << order, rounds = 1 + (1 << 16) / size;
  TFFT fft;
  if (!fft.Init(order, ippAlgHintNone, IPP_FFT_NODIV_BY_ANY)) return state.SkipWithError("no transform");
  std::vector<float> source(static_cast<std::size_t>(size), 0.5f), dest(source);
  float* const values = fftwf_alloc_real(source.size());
  fftwf_complex* const bins = fftwf_alloc_complex(source.size() / 2 + 1);
  std::fill_n(values, size, 0.5f);
  // The size / 2 + 1 complex bins are size + 2 floats.
  std::fill_n(&bins[0][0], size + 2, 0.5f);
  // A complex-to-real transform may overwrite its input unless FFTW_PRESERVE_INPUT is set, and the
  // next round reads the same bins again.
  const fftwf_plan plan = IsForward ? fftwf_plan_dft_r2c_1d(size, values, bins, FFTW_ESTIMATE)
                                    : fftwf_plan_dft_c2r_1d(size, bins, values, FFTW_ESTIMATE | FFTW_PRESERVE_INPUT);
  CompareWithPeer(
      state,
      [&] {
        for (int i = 0; i < rounds; ++i) {
          if constexpr (IsForward) {
            fft.Forward(source.data(), dest.data());
          } else {
            fft.Inverse(source.data(), dest.data());
          }
        }
      },
      [&] {
        for (int i = 0; i < rounds; ++i) fftwf_execute(plan);
      });
  fftwf_destroy_plan(plan);
  fftwf_free(values);
  fftwf_free(bins);
}
BENCHMARK(Transform<true>)->Name("Forward")->ArgName("order")->DenseRange(8, 18, 2)->UseManualTime();
BENCHMARK(Transform<false>)->Name("Inverse")->ArgName("order")->DenseRange(8, 18, 2)->UseManualTime();

}  // namespace
