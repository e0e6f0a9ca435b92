#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <vector>

#include "audio/RateConversion.h"
#include "audio/WAVRegion.h"
#include "audio/WavePeaks.h"
#include "platform/GuardedCall.h"

namespace meshlo {

class TMappedFile;
class TStream;
class TWAVStreaming;
class TWaveColors;

enum TSampleFormat : std::uint8_t {
  sfInt16,  // -32768 to 32767 stand for -1 to 1
  sfFloat,
};

enum TLoopMode : std::uint8_t { lmForward, lmAlternating };

/// The curve of a fade from one gain to another.
enum TFadeCurve : int { fcOnePole, fcSmooth, fcLinear, fcExponential, fcCosine };

/// Everything about a sample except its frames.
struct TSampleInfo {
  String FileName;  // the file that the sample was loaded from
  String Name, Comment;

  TWAVRegions Regions;  // sorted by Start
  TWAVRegion Loop{.Kind = rkLoop};
  TLoopMode LoopMode = lmForward;
  bool LoopToEnd = true;      // rate conversions continue at the start of a loop that ends with the sample
  bool RegionsLocked = true;  // loop and regions stay where they are when frames are inserted, deleted or reversed

  double FineTune = 0;  // cents
  std::int32_t RootNote = 60;
  std::int32_t LowNote = 0, HighNote = 127;
  std::int32_t LowVelocity = 0, HighVelocity = 127;

  double Tempo = 0;  // beats per minute, 0 when unknown
  bool TempoEstimated = false;
  bool IsLoop = false;  // follows the tempo of the music, unlike a single hit
};

/// Options for loading a file.
struct TSampleRequests {
  bool StreamFromDisk = false;  // leave the frames in the file if they have the same format there as in memory
  bool ReadRegions = true;
  bool ReadSlices = false;
};

/// An audio sample of one or two channels, in memory or in a mapped file. Ranges include their last frame and are
/// limited to the sample. Edits first load a mapped sample into memory. If there is not enough memory (std::bad_alloc)
/// or the file cannot be read (EReadError), the sample stays as it was. Several threads may read a sample at the same
/// time; changes need exclusive access.
class TWAVSample : public TSampleInfo {
 public:
  TSampleRequests Requests;

  /// Creates an empty sample: stereo, 16 bits, 44100 Hz.
  TWAVSample();
  /// Creates a silent sample.
  TWAVSample(int channels, TSampleFormat format, std::int64_t frames = 0);
  ~TWAVSample();
  /// Copies share a mapped file.
  TWAVSample(const TWAVSample& other);
  TWAVSample(TWAVSample&& other) noexcept;
  TWAVSample& operator=(TWAVSample other) noexcept;

  /// Resets everything except the requests.
  void Clear();

  // --- Frames (WAVSample.cpp)

  int Channels() const { return frames_.Channels; }
  TSampleFormat Format() const { return frames_.Format; }
  std::int64_t Length() const { return frames_.Length; }
  bool IsEmpty() const { return Length() == 0; }
  int FrameSize() const { return Channels() * (Format() == sfFloat ? 4 : 2); }
  std::int64_t DataBytes() const { return Length() * FrameSize(); }

  void ClearData() { SetLength(0); }
  /// Changes the format and deletes all frames.
  void SetFormat(int channels, TSampleFormat format);
  /// Replaces all frames by silence.
  void SetLength(std::int64_t frames);
  /// Replaces the frames by uninitialized ones, all of which the caller must write.
  std::span<std::byte> NewFrames(std::int64_t frames);
  /// Moves the frames and their format from `source`, but nothing else, and leaves it empty.
  void TakeFrames(TWAVSample& source);
  void ChangeFormat(int channels, TSampleFormat format);

  /// Inserts `count` silent frames, or deletes -`count`.
  void ResizeAt(std::int64_t at, std::int64_t count);
  void DeleteRange(std::int64_t first, std::int64_t last);
  void Crop(std::int64_t first, std::int64_t last);
  void SilenceRange(std::int64_t first, std::int64_t last);

  /// Returns the address of an interleaved frame in the sample's own format. If the sample is in a mapped file, reading
  /// fails when the file was truncated or its disk fails: read under GuardedCall, as Visit does.
  const std::byte* FrameAddress(std::int64_t frame) const { return FirstFrame() + frame * FrameSize(); }
  /// Calls visitor(values, count) with blocks of interleaved values: `const float*` or `const std::int16_t*`. Returns
  /// false if the file can no longer be read. Memory that the visitor holds at that moment is leaked.
  template <class Visitor>
  bool Visit(std::int64_t first, std::int64_t last, Visitor&& visitor) const;

  /// Returns all frames for editing, in the sample's own format. Clears the caches of the sample, so request the frames
  /// again for every edit.
  std::span<std::byte> EditFrames();
  /// Returns the interleaved values of a range for editing. Converts the sample to floats.
  std::span<float> EditFloats(std::int64_t first, std::int64_t last);
  std::span<float> EditFloats() { return EditFloats(0, Length() - 1); }

  /// Reads frames as floats. Frames outside the sample, and those that cannot be read, are silent. Two channels are
  /// averaged to one.
  void ReadFloats(std::int64_t first, std::int64_t count, int channels, float* dest) const;
  // These read or write one channel. Frames outside the sample are not written.
  void ReadChannel(int channel, std::int64_t first, std::int64_t count, float* dest) const;
  void WriteChannel(int channel, std::int64_t first, std::int64_t count, const float* source);
  float GetValue(std::int64_t frame, int channel) const;
  void SetValue(std::int64_t frame, int channel, float value) { WriteChannel(channel, frame, 1, &value); }
  /// Writes the frames unchanged. Throws EReadError, and what the stream throws.
  void WriteData(TStream& stream, std::int64_t first, std::int64_t last) const;

  // --- Frames in a mapped file

  bool IsResident() const { return !frames_.File; }
  void MakeResident();
  /// Uses the frames from the byte `offset` of the file on. The file must contain them all, with values aligned to
  /// their size.
  void MapFrames(std::shared_ptr<const TMappedFile> file, std::int64_t offset, std::int64_t frames);
  /// Reports the frame that is playing, so that the following ones are read ahead from a mapped file. Audio thread.
  void SetPlayPosition(std::int64_t frame) const;

  // --- Rate, tempo

  double SampleRate() const { return rate_; }
  /// The rate before the sample was adapted to the host's.
  double BaseRate() const { return baseRate_; }
  /// Sets the rate at which the frames are played, without converting them.
  void SetSampleRate(double rate) { rate_ = baseRate_ = rate; }
  // The next two convert the frames, with a level from 1 (fastest) to 10 (best). They return false, and change
  // nothing, if no sample can have this rate.
  bool SetSampleRate(double rate, int level);
  bool Resample(double ratio, int level, TRateCutoff cutoff = rcBelow);
  bool AdaptToHostRate(double hostRate);

  double MsToFrames(double ms) const { return ms * rate_ * 0.001; }
  double FramesToMs(double frames) const { return frames * 1000 / rate_; }
  double BeatsOf(double frames, double tempo) const { return frames * tempo / (rate_ * 60); }
  /// Returns 0 if there are no frames.
  double TempoOf(double frames, double beats) const { return frames > 0 ? rate_ * beats * 60 / frames : 0; }
  /// Sets the tempo at which the sample lasts this number of beats.
  void SetBeats(double beats) { Tempo = TempoOf(static_cast<double>(Length()), beats); }

  // --- Loop and regions (WAVSampleRegions.cpp)

  enum TValidation : unsigned { vaEndMarkers = 1, vaNoDuplicates = 2, vaKeepLoop = 4 };
  /// Removes regions that are empty or outside the sample, limits the others and the loop to the sample, and sorts the
  /// regions. `options`: vaEndMarkers turns markers into regions that end before the next one, vaNoDuplicates removes
  /// duplicates, and vaKeepLoop leaves the loop alone.
  void Validate(unsigned options = 0);
  bool HasLoop() const { return Loop.Start >= 0; }
  void SetLoop(std::int64_t start, std::int64_t end);
  /// Returns the index of the new region. `end` is TWAVRegion::Marker for a marker.
  std::size_t AddRegion(StringView name, std::int64_t start, std::int64_t end);
  /// Returns the last frame of the region or, for a marker, of its part.
  std::int64_t RegionEnd(std::size_t index) const;
  /// Deletes the regions that begin or end inside the range and whose bit (1 << kind) is set in `kinds`. This includes
  /// the loop.
  void DeleteRegions(std::int64_t first, std::int64_t last, unsigned kinds);
  void DeleteRegions(unsigned kinds) { DeleteRegions(0, TWAVRegion::Marker, kinds); }
  void ScaleRegions(double ratio);

  // --- Levels and edits (WAVSampleProcess.cpp). All but the last three edits convert the sample to floats.

  float GetPeakLevel(std::int64_t first, std::int64_t last) const;
  float GetRMSLevel(std::int64_t first, std::int64_t last) const;
  /// Returns the length without the silent frames at the end, but at least up to the end of the loop.
  std::int64_t TrimmedLength() const;
  /// Returns the best frame for a cut between `from` and `to` or, by default, within 50 ms around `position`.
  std::int64_t FindZeroCrossing(std::int64_t position, std::int64_t from = -1, std::int64_t to = -1) const;

  /// Scales the range so that its peak, or its root mean square, becomes `target`. Returns the previous value.
  float Normalize(std::int64_t first, std::int64_t last, float target = 1, bool useRMS = false,
                  bool onlyIfLouder = false);
  void Amplify(std::int64_t first, std::int64_t last, float gain);
  void RemoveDC(std::int64_t first, std::int64_t last);
  /// `shape`: for fcExponential the steepness, where a negative value makes the curve slow down; for fcSmooth how
  /// softly the curve starts (0 to 1). 0 selects the default. With `cosineIfShort`, ranges of up to 50 ms use fcCosine.
  void Fade(std::int64_t first, std::int64_t last, TFadeCurve curve, double gainStart, double gainEnd, double shape = 0,
            bool cosineIfShort = false);
  /// Makes the range start (or end, with `fromEnd`) at 0 without a click.
  void Declick(std::int64_t first, std::int64_t last, bool fromEnd, float amount);
  void Reverse(std::int64_t first, std::int64_t last);
  void Invert(std::int64_t first, std::int64_t last);
  void SwapChannels(std::int64_t first, std::int64_t last);

  // --- Peaks and colors for drawing (WavePeaks.cpp, WaveColors.cpp). Main thread.

  /// Returns the peaks of all blocks of `blockFrames` frames, for one channel or (-1) for all. They are kept until the
  /// frames change.
  const TWAVMipMap& GetMipMap(std::int32_t blockFrames, int channel);
  /// Returns whether these peaks are up to date. GetMipMap then has no frames to read.
  bool HasMipMap(std::int32_t blockFrames, int channel) const;
  /// Extends `peak` by the peak of some frames. `map`: the known peaks of blocks, so that only the rest has to be read.
  /// With `wholeBlocks`, blocks that are only partly inside the range are included as a whole.
  void GetRangePeak(std::int64_t first, std::int64_t count, int channel, TWAVPeak& peak,
                    const TWAVMipMap* map = nullptr, bool wholeBlocks = false) const;
  /// Returns the color of the waveform at a frame, from 0 for bass to 255 for treble.
  std::uint8_t GetColour(std::int64_t frame, int channel);

 private:
  /// Leaves new bytes uninitialized if no value is given, so that large memory is not written twice.
  struct TByteAllocator : std::allocator<std::byte> {
    template <class T>
    struct rebind {
      using other = TByteAllocator;
    };
    template <class... Values>
    void construct(std::byte* place, Values... values) {
      ::new (place) std::byte(values...);
    }
    void construct(std::byte* place) { ::new (place) std::byte; }
  };
  using TMemory = std::vector<std::byte, TByteAllocator>;

  struct TFrames {
    int Channels = 2;
    TSampleFormat Format = sfInt16;
    std::int64_t Length = 0;
    TMemory Memory;
    std::shared_ptr<const TMappedFile> File;  // used instead of Memory
    std::int64_t Offset = 0;
  };

  struct TCaches {
    std::list<TWAVMipMap> MipMaps;  // a list, because callers keep references to its elements
    std::shared_ptr<TWaveColors> Colors;
  };

  static TMemory MemoryFor(std::int64_t frames, int frameSize);
  const std::byte* FirstFrame() const;
  bool ClampRange(std::int64_t& first, std::int64_t& last) const;
  template <class T>
  std::span<T> EditAs(std::int64_t first, std::int64_t last);
  void MoveRegions(std::int64_t at, std::int64_t count);
  TWAVPeak BlockPeak(std::int64_t first, std::int64_t count, int channel) const;
  void StartStreaming();

  TFrames frames_;
  double rate_ = 44100;
  double baseRate_ = 44100;
  TCaches caches_;
  std::unique_ptr<TWAVStreaming> streaming_;
};

template <class Visitor>
bool TWAVSample::Visit(std::int64_t first, std::int64_t last, Visitor&& visitor) const {
  constexpr std::int64_t blockFrames = 1 << 20;
  if (!ClampRange(first, last)) return true;
  const auto visit = [&] {
    for (std::int64_t frame = first; frame <= last; frame += blockFrames) {
      const int count = static_cast<int>(std::min(blockFrames, last - frame + 1)) * Channels();
      if (Format() == sfFloat) {
        visitor(reinterpret_cast<const float*>(FrameAddress(frame)), count);
      } else {
        visitor(reinterpret_cast<const std::int16_t*>(FrameAddress(frame)), count);
      }
    }
  };
  if (!IsResident()) return TryGuardedCall(visit);
  visit();
  return true;
}

template <class T>
std::span<T> TWAVSample::EditAs(std::int64_t first, std::int64_t last) {
  if (!ClampRange(first, last)) return {};
  const std::span<std::byte> frames = EditFrames();
  return {reinterpret_cast<T*>(frames.data() + first * FrameSize()),
          static_cast<std::size_t>((last - first + 1) * FrameSize()) / sizeof(T)};
}

}  // namespace meshlo
