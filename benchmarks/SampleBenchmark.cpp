/*
 * Times work on one minute of stereo noise: computing peaks, loading, saving and changing the
 * format. Noise supplies the samples for all of these, with the same values in each run. Load and
 * Save build a TFile for the requested bit depth and hand CompareWithPeer two closures, first ours
 * and then the one for libsndfile, so that both handle the same amount of audio in the same
 * encoding.
 */
#include <sndfile.h>

#include <filesystem>

#include "Peer.h"
#include "audio/WAVReader.h"
#include "audio/WAVSample.h"
#include "audio/WAVWriter.h"
#include "bindings/SignalLibrary.h"
#include "runtime/Streams.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;

namespace {

constexpr std::int64_t Minute = 60 * 44100;

// The seed is fixed and unsigned arithmetic wraps at 32 bits, so the sequence repeats exactly.
// Multiplying by 2^-32 brings it into the range from 0 to 1: the first value is 1015568748 / 2^32,
// about 0.236. The noise is made as floats and converted only at the end.
TWAVSample Noise(TSampleFormat format) {
  TWAVSample sample(2, sfFloat, Minute);
  std::uint32_t random = 1;
  for (float& value : sample.EditFloats())
    value = static_cast<float>((random = random * 1664525 + 1013904223) * 0x1p-32);
  sample.ChangeFormat(2, format);
  return sample;
}

/// Computes the peaks that a waveform needs before it can be drawn for the first time.
void Peaks(benchmark::State& state) {
  TWAVSample sample = Noise(TSampleFormat(state.range(0)));
  for (auto _ : state) {
    // The result is not used; the call is here for its effect on the sample. It precedes GetMipMap
    // in each pass, and its own cost is part of the measured time.
    sample.EditFrames();
    auto last = sample.GetMipMap(256, -1).Mins.back();
    benchmark::DoNotOptimize(last);
  }
}
BENCHMARK(Peaks)->ArgName("float")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// Reads and writes files of one minute, and compares the time with that of libsndfile. 0 bits stands for floating
// point.

struct TFile {
  // Only 16 bits gives an integer sample. For 24 bits the sample stays in floating point and
  // wo24Bit selects the width in the file, so saving includes that conversion.
  TFile(int bits)
      : Sample(Noise(bits == 16 ? sfInt16 : sfFloat)),
        Options(bits == 24 ? wo24Bit | woOnlyFrames : woOnlyFrames),
        Path((Folder.Path() / "ours.wav").string()),
        PeerPath((Folder.Path() / "theirs.wav").string()) {
    const int encoding = bits == 0 ? SF_FORMAT_FLOAT : bits == 16 ? SF_FORMAT_PCM_16 : SF_FORMAT_PCM_24;
    Info = {0, 44100, 2, SF_FORMAT_WAV | encoding, 0, 0};
  }

  // Has to stay ahead of the paths: members are initialized in the order of their declaration, and
  // both paths are built from this folder.
  TemporaryFolder Folder;
  TWAVSample Sample;
  unsigned Options;
  std::string Path, PeerPath;
  SF_INFO Info{};
};

void Load(benchmark::State& state) {
  StartSignalLibrary();
  TFile file(static_cast<int>(state.range(0)));
  SaveWAVToFile(file.Sample, ToUtf16(file.Path), 0, Minute, file.Options);
  const bool isFloat = file.Sample.Format() == sfFloat;
  CompareWithPeer(
      state,
      [&] {
        TWAVSample sample;
        LoadWAVFile(sample, ToUtf16(file.Path));
      },
      [&] {
        SF_INFO info{};
        SNDFILE* const sound = sf_open(file.Path.c_str(), SFM_READ, &info);
        // libsndfile counts frames, but the buffer holds single values: 2646000 frames of 2
        // channels need 5292000. The memory is left uninitialized, so that clearing it does not
        // add to the peer's time.
        const std::size_t values = static_cast<std::size_t>(info.frames * info.channels);
        if (isFloat) {
          const auto memory = std::make_unique_for_overwrite<float[]>(values);
          sf_readf_float(sound, memory.get(), info.frames);
        } else {
          const auto memory = std::make_unique_for_overwrite<short[]>(values);
          sf_readf_short(sound, memory.get(), info.frames);
        }
        sf_close(sound);
      });
}
BENCHMARK(Load)->ArgName("bits")->Arg(0)->Arg(16)->Arg(24)->UseManualTime()->Unit(benchmark::kMillisecond);

void Save(benchmark::State& state) {
  StartSignalLibrary();
  TFile file(static_cast<int>(state.range(0)));
  const bool isFloat = file.Sample.Format() == sfFloat;
  CompareWithPeer(
      state,
      [&] {
        TFileStream stream(ToUtf16(file.Path), FileMode::Create);
        WriteWAV(file.Sample, stream, 0, Minute, file.Options);
      },
      [&] {
        // sf_open takes a pointer through which it can write, so each pass starts from a fresh
        // copy.
        SF_INFO info = file.Info;
        SNDFILE* const sound = sf_open(file.PeerPath.c_str(), SFM_WRITE, &info);
        const std::byte* const frames = file.Sample.FrameAddress(0);
        if (isFloat) {
          sf_writef_float(sound, reinterpret_cast<const float*>(frames), file.Sample.Length());
        } else {
          sf_writef_short(sound, reinterpret_cast<const short*>(frames), file.Sample.Length());
        }
        sf_close(sound);
      });
}
BENCHMARK(Save)->ArgName("bits")->Arg(0)->Arg(16)->Arg(24)->UseManualTime()->Unit(benchmark::kMillisecond);

void ChangeFormat(benchmark::State& state) {
  const TWAVSample sample = Noise(sfFloat);
  for (auto _ : state) {
    // Converts a new copy each time, because a sample that is already sfInt16 would leave nothing
    // to convert. The copying is inside the measured time.
    TWAVSample changed = sample;
    changed.ChangeFormat(static_cast<int>(state.range(0)), sfInt16);
  }
}
BENCHMARK(ChangeFormat)->ArgName("channels")->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

}  // namespace
