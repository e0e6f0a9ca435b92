#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "audio/RateConversion.h"
#include "audio/WAVRegion.h"
#include "audio/WavePeaks.h"
#include "platform/GuardedCall.h"

namespace meshlo {

class TMappedFile;
class TStream;
class TWAVStreaming;
class TWaveColours;

enum TSampleFormat : std::uint8_t {
  sfInt16,  // -32768 to 32767 stand for -1 to 1
  sfFloat,
};

enum TLoopMode : std::uint8_t { lmForward, lmAlternating };

/// How the gain of a fade goes from one value to the other.
enum TFadeCurve : int { fcOnePole, fcSmooth, fcLinear, fcExponential, fcCosine };

/// What is known of a sample besides its frames.
struct TSampleInfo {
  String FileName;  // from which it was loaded
  String Name, Comment;

  TWAVRegions Regions;  // in the order of their starts
  TWAVRegion Loop{.Kind = rkLoop};
  TLoopMode LoopMode = lmForward;
  bool LoopToEnd = true;      // a loop up to the last frame goes round while the rate is converted
  bool RegionsLocked = true;  // loop and regions stay where they are when frames are inserted, deleted or reversed

  double FineTune = 0;  // cents
  std::int32_t RootNote = 60;
  std::int32_t LowNote = 0, HighNote = 127;
  std::int32_t LowVelocity = 0, HighVelocity = 127;

  double Tempo = 0;  // beats per minute, 0 when unknown
  bool TempoEstimated = false;
  bool IsLoop = false;  // follows the tempo of the music, unlike a single hit
};

/// What whoever loads a file wants from it.
struct TSampleRequests {
  bool StreamFromDisk = false;  // leave the frames in the file, if it has them as they are in memory
  bool ReadRegions = true;
  bool ReadSlices = false;
};

/// An audio sample of one or two channels, in memory or in a mapped file. Ranges name their first and their last frame,
/// and are cut to the sample. Changes bring a mapped sample into memory first; when memory is short (std::bad_alloc) or
/// the file cannot be read (EReadError), the sample stays as it was. One thread at a time; several may read.
class TWAVSample : public TSampleInfo {
 public:
  TSampleRequests Requests;

  /// Empty: stereo, 16 bits, 44100 Hz.
  TWAVSample();
  /// Silence.
  TWAVSample(int channels, TSampleFormat format, std::int64_t frames = 0);
  ~TWAVSample();
  /// Copies share a mapped file.
  TWAVSample(const TWAVSample& other);
  TWAVSample(TWAVSample&& other) noexcept;
  TWAVSample& operator=(TWAVSample other) noexcept;

  /// Back to an empty sample; the requests stay.
  void Clear();

  // --- Frames (WAVSample.cpp)

  int Channels() const { return frames_.Channels; }
  TSampleFormat Format() const { return frames_.Format; }
  std::int64_t Length() const { return frames_.Length; }
  bool IsEmpty() const { return Length() == 0; }
  int FrameSize() const { return Channels() * (Format() == sfFloat ? 4 : 2); }
  std::int64_t DataBytes() const { return Length() * FrameSize(); }

  void ClearData() { SetLength(0); }
  /// Both replace the frames: by none, and by silence.
  void SetFormat(int channels, TSampleFormat format);
  void SetLength(std::int64_t frames);
  /// The same with frames of any content, all of which the caller writes.
  std::span<std::byte> NewFrames(std::int64_t frames);
  /// Takes frames and format, but nothing else, and leaves `source` empty.
  void TakeFrames(TWAVSample& source);
  void ChangeFormat(int channels, TSampleFormat format);

  /// Inserts `count` silent frames, or deletes -`count`.
  void ResizeAt(std::int64_t at, std::int64_t count);
  void DeleteRange(std::int64_t first, std::int64_t last);
  void Crop(std::int64_t first, std::int64_t last);
  void SilenceRange(std::int64_t first, std::int64_t last);

  /// Frames as they are, channels in turn. A mapped file may be cut short, or its disk fail: read it under GuardedCall,
  /// as Visit does.
  const std::byte* FrameAddress(std::int64_t frame) const { return FirstFrame() + frame * FrameSize(); }
  /// Calls visitor(values, count) with blocks of values, channels in turn: `const float*` or `const std::int16_t*`.
  /// False when the file cannot be read any more; what the visitor holds then is not freed.
  template <class Visitor>
  bool Visit(std::int64_t first, std::int64_t last, Visitor&& visitor) const;

  /// All frames for changing, in the sample's own format. Do not keep it: the caches of the sample end here.
  std::span<std::byte> EditFrames();
  /// The values of a range for changing, channels in turn. Turns the sample into floats.
  std::span<float> EditFloats(std::int64_t first, std::int64_t last);
  std::span<float> EditFloats() { return EditFloats(0, Length() - 1); }

  /// Silence outside the sample, and for what cannot be read. Two channels become one by their average.
  void ReadFloats(std::int64_t first, std::int64_t count, int channels, float* dest) const;
  /// One channel of it, or one to be written. What would be written outside the sample is left out.
  void ReadChannel(int channel, std::int64_t first, std::int64_t count, float* dest) const;
  void WriteChannel(int channel, std::int64_t first, std::int64_t count, const float* source);
  float GetValue(std::int64_t frame, int channel) const;
  void SetValue(std::int64_t frame, int channel, float value) { WriteChannel(channel, frame, 1, &value); }
  /// The frames unchanged. Raises EReadError, and what the stream raises.
  void WriteData(TStream& stream, std::int64_t first, std::int64_t last) const;

  // --- Frames that stay in their file

  bool IsResident() const { return !frames_.File; }
  void MakeResident();
  /// The frames begin at a byte of the file, which must hold them all; values are aligned to their size.
  void MapFrames(std::shared_ptr<const TMappedFile> file, std::int64_t offset, std::int64_t frames);
  /// For whoever plays a mapped sample: reads on ahead of this frame. Audio thread.
  void SetPlayPosition(std::int64_t frame) const;

  // --- Rate, tempo

  double SampleRate() const { return rate_; }
  /// The rate before the sample was adapted to the host's.
  double BaseRate() const { return baseRate_; }
  /// Says at which rate the frames are to be played.
  void SetSampleRate(double rate) { rate_ = baseRate_ = rate; }
  /// The next two convert the frames, at a level from 1 (fastest) to 10 (best). False, with all as it was, for a rate
  /// that no sample can have.
  bool SetSampleRate(double rate, int level);
  bool Resample(double ratio, int level, TRateCutoff cutoff = rcBelow);
  bool AdaptToHostRate(double hostRate);

  double MsToFrames(double ms) const { return ms * rate_ * 0.001; }
  double FramesToMs(double frames) const { return frames * 1000 / rate_; }
  double BeatsOf(double frames, double tempo) const { return frames * tempo / (rate_ * 60); }
  /// 0 when there are no frames.
  double TempoOf(double frames, double beats) const { return frames > 0 ? rate_ * beats * 60 / frames : 0; }
  /// The tempo at which the sample lasts so many beats.
  void SetBeats(double beats) { Tempo = TempoOf(static_cast<double>(Length()), beats); }

  // --- Loop and regions (WAVSampleRegions.cpp)

  enum TValidation : unsigned { vaEndMarkers = 1, vaNoDuplicates = 2, vaKeepLoop = 4 };
  /// Drops regions that are empty or outside, cuts the others and the loop to the sample, and sorts.
  /// `options`: gives markers the ends of their parts, drops what is there twice, leaves the loop alone.
  void Validate(unsigned options = 0);
  bool HasLoop() const { return Loop.Start >= 0; }
  void SetLoop(std::int64_t start, std::int64_t end);
  /// Returns the index. The end is TWAVRegion::Marker for a marker.
  std::size_t AddRegion(StringView name, std::int64_t start, std::int64_t end);
  /// Where the region's part ends.
  std::int64_t RegionEnd(std::size_t index) const;
  /// Those that begin or end inside the range and whose bit is set in `kinds` (1 << kind). The loop counts as one.
  void DeleteRegions(std::int64_t first, std::int64_t last, unsigned kinds);
  void DeleteRegions(unsigned kinds) { DeleteRegions(0, TWAVRegion::Marker, kinds); }
  void ScaleRegions(double ratio);

  // --- Levels and edits (WAVSampleProcess.cpp). All but the last three edits turn the sample into floats.

  float GetPeakLevel(std::int64_t first, std::int64_t last) const;
  float GetRMSLevel(std::int64_t first, std::int64_t last) const;
  /// The length without silent frames at the end, but with the loop.
  std::int64_t TrimmedLength() const;
  /// The frame between `from` and `to` where a cut is heard least; without them, within 50 ms.
  std::int64_t FindZeroCrossing(std::int64_t position, std::int64_t from = -1, std::int64_t to = -1) const;

  /// Brings the peak, or the root mean square, to `target`, and returns what it was.
  float Normalize(std::int64_t first, std::int64_t last, float target = 1, bool useRMS = false,
                  bool onlyIfLouder = false);
  void Amplify(std::int64_t first, std::int64_t last, float gain);
  void RemoveDC(std::int64_t first, std::int64_t last);
  /// `shape` is the steepness of fcExponential, whose curve slows down when it is below 0, and how softly fcSmooth
  /// starts (0 to 1); 0 stands for the usual one. With `cosineIfShort`, 50 ms and less get fcCosine.
  void Fade(std::int64_t first, std::int64_t last, TFadeCurve curve, double gainStart, double gainEnd, double shape = 0,
            bool cosineIfShort = false);
  /// Lets the first frame, or the last one, begin at 0 without a step.
  void Declick(std::int64_t first, std::int64_t last, bool fromEnd, float amount);
  void Reverse(std::int64_t first, std::int64_t last);
  void Invert(std::int64_t first, std::int64_t last);
  void SwapChannels(std::int64_t first, std::int64_t last);

  // --- Peaks and colours for drawing (WavePeaks.cpp, WaveColours.cpp). Main thread.

  /// The peaks of all blocks of so many frames, of one channel or (-1) of all. Kept until the frames change.
  const TWAVMipMap& GetMipMap(std::int32_t blockFrames, int channel);
  /// Returns whether these peaks are up to date, so that GetMipMap has no frames to read.
  bool HasMipMap(std::int32_t blockFrames, int channel) const;
  /// Widens `peak` by that of some frames. `map`: where to look most of them up. With `wholeBlocks` its blocks are
  /// taken as they are, also where they reach over the range's ends.
  void GetRangePeak(std::int64_t first, std::int64_t count, int channel, TWAVPeak& peak,
                    const TWAVMipMap* map = nullptr, bool wholeBlocks = false) const;
  /// How the waveform is to be coloured there: from 0 for bass to 255 for treble.
  std::uint8_t GetColour(std::int64_t frame, int channel);

 private:
  /// Leaves bytes as they are that nobody gave a value: large memory is not written twice.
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
    std::shared_ptr<const TMappedFile> File;  // in place of the memory
    std::int64_t Offset = 0;
  };

  struct TCaches {
    std::list<TWAVMipMap> MipMaps;  // in place, as callers hold them
    std::shared_ptr<TWaveColours> Colours;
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
