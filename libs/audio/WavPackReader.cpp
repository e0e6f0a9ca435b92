/*
 * Unpacks WavPack data into a sample through the WavPack library, which reads from a TStream by
 * way of a table of callbacks. Read opens the file and makes sure that it is closed; Unpack checks
 * the format, appends the values block by block and finally reads the chunks that followed the
 * frames of the original WAV file. Both public functions run this inside ReadSample and differ
 * only in where the stream comes from.
 */
#include "audio/WavPackReader.h"

#include <algorithm>
#include <cmath>

#include "audio/SampleReading.h"
#include "audio/WAVReader.h"
#include "bindings/WavPackLibrary.h"
#include "dsp/Kernels.h"
#include "platform/BufferedFileStream.h"
#include "platform/Progress.h"
#include "runtime/Scope.h"

namespace meshlo {
namespace {

TStream& StreamOf(void* stream) { return *static_cast<TStream*>(stream); }

template <class Change>
int Move(Change change) {
  // Stays false if the change does not complete, which tells the library about the failure.
  // Exceptions must not unwind through its C code.
  bool moved = false;
  ServeForeign([&] {
    change();
    moved = true;
  });
  return moved ? 0 : -1;
}

WavpackStreamReader StreamReader = {
    .ReadBytes = [](void* stream, void* data, std::int32_t count) -> std::int32_t {
      return ServeForeign([=] { return static_cast<std::int32_t>(StreamOf(stream).Read(data, count)); });
    },
    .GetPosition = [](void* stream) -> std::uint32_t {
      return ServeForeign([=] { return static_cast<std::uint32_t>(StreamOf(stream).Position()); });
    },
    .SetPosition = [](void* stream,
                      std::uint32_t position) { return Move([=] { StreamOf(stream).SetPosition(position); }); },
    .MovePosition =
        [](void* stream, std::int32_t delta, int origin) {
          return Move([=] { StreamOf(stream).Seek(delta, static_cast<SeekOrigin>(origin)); });
        },
    .PushBackByte =
        [](void* stream, int byte) {
          // The stream is only read, so stepping back one byte is enough to deliver the same byte
          // again.
          return Move([=] { StreamOf(stream).Seek(-1, SeekOrigin::Current); }) == 0 ? byte : -1;
        },
    .GetLength = [](void* stream) -> std::uint32_t {
      return ServeForeign([=] { return static_cast<std::uint32_t>(StreamOf(stream).Size()); });
    },
    .CanSeek = [](void*) { return 1; },
    .WriteBytes = [](void*, void*, std::int32_t) -> std::int32_t { return 0; },
};

/// `bits`: the size of the integers, which use their whole range.
void AddFrames(TWAVSample& sample, const std::vector<std::int32_t>& values, std::int64_t frames, bool isFloat,
               int bits) {
  // Happens for the last block if the length is a multiple of the block size.
  if (frames == 0) return;
  const std::int64_t at = sample.Length();
  const std::ptrdiff_t count = frames * sample.Channels();
  sample.ResizeAt(at, frames);
  // Fetched after the resizing, which can move the frames.
  std::byte* const dest = sample.EditFrames().data() + at * sample.FrameSize();
  if (isFloat) {
    // For float files the library delivers the bits of floats in its integer buffer, so they are
    // copied and not converted.
    std::memcpy(dest, values.data(), static_cast<std::size_t>(count) * sizeof(float));
    ZeroNonFinite(reinterpret_cast<float*>(dest), static_cast<int>(count));
  } else if (sample.Format() == sfFloat) {
    // Maps the full range to -1 to 1. For 24 bits the scale is 2^-23, and 4194304 becomes 0.5.
    const float scale = std::ldexp(1.0f, 1 - bits);
    for (std::ptrdiff_t i = 0; i < count; ++i) {
      reinterpret_cast<float*>(dest)[i] = static_cast<float>(values[static_cast<std::size_t>(i)]) * scale;
    }
  } else {
    for (std::ptrdiff_t i = 0; i < count; ++i) {
      // Moves smaller integers to the top of the 16 bits: with 8 bits, 127 becomes 32512. With 16
      // bits the shift is 0.
      reinterpret_cast<std::int16_t*>(dest)[i] =
          static_cast<std::int16_t>(values[static_cast<std::size_t>(i)] << (16 - bits));
    }
  }
}

TLoadResult Unpack(TWAVSample& sample, TStream& stream, WavpackContext* file) {
  const bool isFloat = WavpackGetMode(file) & WavpackFloatMode;
  const int channels = WavpackGetReducedChannels(file), bytes = WavpackGetBytesPerSample(file);
  const std::uint32_t rate = WavpackGetSampleRate(file);
  if (channels < 1 || channels > 2 || bytes < 1 || bytes > 4 || rate == 0) return lrUnsupported;
  // Integers of 3 or 4 bytes become floats, because 16 bits would lose precision.
  sample.SetFormat(channels, isFloat || bytes > 2 ? sfFloat : sfInt16);
  sample.SetSampleRate(rate);

  const std::int64_t maxFrames = MaxUnpackedFrames(stream.Size());
  constexpr std::uint32_t blockValues = 1 << 17;
  // Leaves room for the file's full number of channels, even if the library reduces them to two.
  // Six channels give blocks of 21845 frames, stereo 65536.
  const auto allChannels = static_cast<std::uint32_t>(std::max(WavpackGetNumChannels(file), channels));
  const std::uint32_t blockFrames = std::max(blockValues / allChannels, 1u);
  std::vector<std::int32_t> values(std::size_t{blockFrames} * allChannels);
  // A block that is not full is the last one.
  for (std::uint32_t frames = blockFrames; frames == blockFrames;) {
    frames = GuardedCall([&] { return WavpackUnpackSamples(file, values.data(), blockFrames); });
    // Checked before the sample grows, so a small file cannot make it arbitrarily large.
    if (sample.Length() + frames > maxFrames) return lrOutOfMemory;
    AddFrames(sample, values, frames, isFloat, 8 * bytes);
    // Counts in KiB, so that large files fit into the 32-bit values.
    ReportProgressValue(&sample, static_cast<std::int32_t>(stream.Position() >> 10),
                        static_cast<std::int32_t>(stream.Size() >> 10));
  }
  if (sample.IsEmpty()) return lrNoFrames;
  const auto isZero = [](std::byte byte) { return byte == std::byte(); };
  // Errors alone do not reject the file. It counts as damaged only if nothing but zeros was
  // decoded.
  if (WavpackGetNumErrors(file) > 0 && std::ranges::all_of(sample.EditFrames(), isZero)) return lrDamaged;

  GuardedCall([=] { WavpackSeekTrailingWrapper(file); });
  // The memory belongs to the library's context, so it must be used before Read closes the file.
  const std::span wrapper(WavpackGetWrapperData(file), WavpackGetWrapperBytes(file));
  if (!wrapper.empty()) {
    TMemoryStream info(std::as_bytes(wrapper));
    ReadWAVInfo(sample, info, true);
  }
  return lrLoaded;
}

TLoadResult Read(TWAVSample& sample, TStream& stream) {
  if (!LoadWavPackLibrary()) return lrRefused;
  stream.SetPosition(0);
  char error[81] = {};
  WavpackContext* const file = GuardedCall([&] {
    return WavpackOpenFileInputEx(&StreamReader, &stream, nullptr, error, WavpackKeepWrapper | WavpackTwoChannels, 0);
  });
  if (!file) return lrOtherFormat;
  // Also closes the file if Unpack returns early or throws.
  const AtExit close([=] { TryGuardedCall([=] { WavpackCloseFile(file); }); });
  return Unpack(sample, stream, file);
}

}  // namespace

TLoadResult LoadWavPackStream(TWAVSample& sample, TStream& stream) {
  return ReadSample(sample, [&] { return Read(sample, stream); });
}

TLoadResult LoadWavPackFile(TWAVSample& sample, StringView fileName) {
  return ReadSample(sample, [&] {
    TBufferedFileStream file(fileName, FileMode::Read);
    const TLoadResult result = Read(sample, file);
    // Set whatever the result is, unless Read throws.
    sample.FileName = fileName;
    return result;
  });
}

}  // namespace meshlo
