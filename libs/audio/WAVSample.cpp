/*
 * Stores the frames of a sample, as 16-bit integers or floats with one or two channels, either in
 * its own memory or as a view of a mapped file. Methods that edit first call MakeResident, which
 * copies mapped frames to memory, and drop the caches computed from the old frames. Conversions
 * build a second sample and move its frames over with TakeFrames, so an exception on the way
 * leaves the old frames intact. Reads outside the sample give silence.
 */
#include "audio/WAVSample.h"

#include <cmath>
#include <limits>
#include <new>

#include "audio/WAVStreaming.h"
#include "bindings/SignalLibrary.h"
#include "dsp/Kernels.h"
#include "platform/MappedFile.h"
#include "platform/Progress.h"
#include "runtime/Streams.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

constexpr float FullScale = 32768;  // scale of 16-bit values
constexpr std::int64_t MaxBytes = std::numeric_limits<std::int64_t>::max();

float ToFloat(float value) { return value; }
float ToFloat(std::int16_t value) { return static_cast<float>(value) / FullScale; }

// Mixes two channels to one by their average, or doubles one channel. The last two branches rely
// on there being no channel counts but 1 and 2.
template <class T>
void CopyAsFloats(const T* source, int sourceChannels, float* dest, int destChannels, std::ptrdiff_t frames) {
  if (sourceChannels == destChannels) {
    for (std::ptrdiff_t i = 0; i < frames * destChannels; ++i) dest[i] = ToFloat(source[i]);
  } else if (destChannels == 1) {
    for (std::ptrdiff_t i = 0; i < frames; ++i) dest[i] = (ToFloat(source[2 * i]) + ToFloat(source[2 * i + 1])) * 0.5f;
  } else {
    for (std::ptrdiff_t i = 0; i < frames; ++i) dest[2 * i] = dest[2 * i + 1] = ToFloat(source[i]);
  }
}

}  // namespace

TWAVSample::TWAVSample() = default;
TWAVSample::~TWAVSample() = default;

// Creates silence, which is all zero bytes in both formats. A channel count other than 1 becomes
// 2, and a negative length becomes 0.
TWAVSample::TWAVSample(int channels, TSampleFormat format, std::int64_t frames) {
  frames_.Channels = channels == 1 ? 1 : 2;
  frames_.Format = format;
  frames_.Length = std::max<std::int64_t>(frames, 0);
  frames_.Memory = MemoryFor(Length(), FrameSize());
  std::ranges::fill(frames_.Memory, std::byte());
}

// A copy of a mapped sample shares the file but gets its own streaming, as play positions differ.
// Caches are not copied.
TWAVSample::TWAVSample(const TWAVSample& other)
    : TSampleInfo(other),
      Requests(other.Requests),
      frames_(other.frames_),
      rate_(other.rate_),
      baseRate_(other.baseRate_) {
  StartStreaming();
}

// Leaves the other sample without frames, caches or streaming, so that its length cannot refer to
// memory that has moved away.
TWAVSample::TWAVSample(TWAVSample&& other) noexcept
    : TSampleInfo(std::move(other)),
      Requests(other.Requests),
      frames_(std::exchange(other.frames_, {})),
      rate_(other.rate_),
      baseRate_(other.baseRate_),
      caches_(std::exchange(other.caches_, {})),
      streaming_(std::move(other.streaming_)) {}

// The parameter is already a copy, so a failed allocation happens before anything changes here,
// and assigning a sample to itself works.
TWAVSample& TWAVSample::operator=(TWAVSample other) noexcept {
  TSampleInfo::operator=(std::move(other));
  Requests = other.Requests;
  rate_ = other.rate_;
  baseRate_ = other.baseRate_;
  TakeFrames(other);
  return *this;
}

void TWAVSample::Clear() {
  const TSampleRequests requests = Requests;
  *this = TWAVSample();
  Requests = requests;
}

TWAVSample::TMemory TWAVSample::MemoryFor(std::int64_t frames, int frameSize) {
  // Divides instead of multiplying, so that the check itself cannot overflow.
  if (frames > MaxBytes / frameSize) throw std::bad_alloc();
  return TMemory(static_cast<std::size_t>(frames * frameSize));
}

const std::byte* TWAVSample::FirstFrame() const {
  return frames_.File ? frames_.File->Bytes().data() + frames_.Offset : frames_.Memory.data();
}

/// Limits the range to the sample. Returns false if no frame is left.
bool TWAVSample::ClampRange(std::int64_t& first, std::int64_t& last) const {
  first = std::max<std::int64_t>(first, 0);
  last = std::min(last, Length() - 1);
  return first <= last;
}

// Discards the frames. Rate, regions and text are not touched.
void TWAVSample::SetFormat(int channels, TSampleFormat format) {
  TWAVSample none(channels, format);
  TakeFrames(none);
}

// Replaces the whole content with silence of the new length. ResizeAt is the method that keeps
// existing frames.
void TWAVSample::SetLength(std::int64_t frames) {
  TWAVSample silence(Channels(), Format(), frames);
  TakeFrames(silence);
}

// The caller has to fill the returned memory. The length is set only after the allocation has
// succeeded.
std::span<std::byte> TWAVSample::NewFrames(std::int64_t frames) {
  ClearData();
  frames_.Memory = MemoryFor(frames, FrameSize());
  frames_.Length = frames;
  return frames_.Memory;
}

// Moves only what belongs to the frames; rate, regions and requests stay those of this sample. The
// old streaming ends before the frames it reads are replaced.
void TWAVSample::TakeFrames(TWAVSample& source) {
  streaming_ = std::move(source.streaming_);
  caches_ = std::exchange(source.caches_, {});
  frames_ = std::exchange(source.frames_, {});
}

void TWAVSample::ChangeFormat(int channels, TSampleFormat format) {
  if (channels == Channels() && format == Format()) return;
  constexpr std::int64_t blockFrames = 4096, reportBytes = 4 << 20;
  TWAVSample changed(channels, format);
  changed.NewFrames(Length());
  // The constructor turns channel counts other than 1 into 2, and the buffers below must match
  // that.
  channels = changed.Channels();
  const String stage = changed.DataBytes() > reportBytes ? TranslateText(u"Converting sample format") : String();
  // 16-bit values that remain in this format keep their scale.
  const float scale = Format() == sfInt16 ? FullScale : FullScale - 1;

  // ReadFloats answers a failed read with silence, whereas this throws. Without it, an unreadable
  // file could be replaced by silent frames.
  MakeResident();
  std::vector<float> block(format == sfInt16 ? static_cast<std::size_t>(blockFrames * channels) : 0);
  for (std::int64_t frame = 0; frame < Length(); frame += blockFrames) {
    const std::int64_t count = std::min(blockFrames, Length() - frame);
    std::byte* dest = changed.frames_.Memory.data() + frame * changed.FrameSize();
    if (format == sfFloat) {
      ReadFloats(frame, count, channels, reinterpret_cast<float*>(dest));
    } else {
      const int values = static_cast<int>(count) * channels;
      ReadFloats(frame, count, channels, block.data());
      ClipMagnitude(block.data(), values, 1);
      FloatToInt16(block.data(), reinterpret_cast<std::int16_t*>(dest), values, scale);
    }
    if (!stage.empty() && frame % (1 << 20) == 0) {
      // Units of 256 bytes keep the numbers within 32 bits for samples up to half a terabyte. The
      // reports come every 256 blocks.
      ReportProgressText(this, stage, static_cast<std::int32_t>(frame * changed.FrameSize() >> 8),
                         static_cast<std::int32_t>(changed.DataBytes() >> 8));
    }
  }
  TakeFrames(changed);
}

// Inserts `count` frames of silence before frame `at`, or removes -count frames from there on if
// it is negative. Regions are moved along.
void TWAVSample::ResizeAt(std::int64_t at, std::int64_t count) {
  at = std::clamp<std::int64_t>(at, 0, Length());
  // Removes no more than there is: with 100 frames, at 90, a count of -30 becomes -10.
  count = std::max(count, at - Length());
  if (count == 0) return;
  const bool appended = at == Length();
  MakeResident();
  TMemory& memory = frames_.Memory;
  const auto place = memory.begin() + at * FrameSize();
  if (count < 0) {
    // `count` is negative, so the subtraction moves the end of the range forward.
    memory.erase(place, place - count * FrameSize());
  } else {
    if (count > MaxBytes / FrameSize() - Length()) throw std::bad_alloc();
    memory.insert(place, static_cast<std::size_t>(count * FrameSize()), std::byte());
  }
  frames_.Length += count;
  // Appending leaves the earlier frames in place, so the caches are kept.
  if (!appended) caches_ = {};
  MoveRegions(at, count);
}

void TWAVSample::DeleteRange(std::int64_t first, std::int64_t last) {
  // Both ends are inclusive: frames 10 to 19 give 10 - 19 - 1 = -10.
  if (ClampRange(first, last)) ResizeAt(first, first - last - 1);
}

void TWAVSample::Crop(std::int64_t first, std::int64_t last) {
  // The end goes first, because deleting the start would shift `last`. To keep 20 to 59 of 100
  // frames, 60 to 99 are deleted, then 0 to 19. If nothing lies outside, the ranges are empty and
  // DeleteRange does nothing.
  DeleteRange(last + 1, Length() - 1);
  DeleteRange(0, first - 1);
}

void TWAVSample::SilenceRange(std::int64_t first, std::int64_t last) {
  const std::span<std::byte> range = EditAs<std::byte>(first, last);
  IppsZeroBytes(range.data(), static_cast<std::int64_t>(range.size()));
}

std::span<std::byte> TWAVSample::EditFrames() {
  MakeResident();
  // The caller can write through the returned span, so the caches cannot be trusted from here on.
  caches_ = {};
  return frames_.Memory;
}

// Converts the whole sample to floats, not just the range. A range without frames leaves the
// format alone.
std::span<float> TWAVSample::EditFloats(std::int64_t first, std::int64_t last) {
  if (ClampRange(first, last)) ChangeFormat(Channels(), sfFloat);
  return EditAs<float>(first, last);
}

void TWAVSample::ReadFloats(std::int64_t first, std::int64_t count, int channels, float* dest) const {
  if (count <= 0) return;
  const auto silence = [=](std::int64_t from, std::int64_t to) {
    std::fill(dest + from * channels, dest + to * channels, 0.0f);
  };
  // `begin` and `end` bound the part of `dest` that the sample covers. With 100 frames, first -10
  // and count 200, they are 10 and 110, and the rest is silence. If the range misses the sample,
  // they are equal.
  const std::int64_t begin = std::clamp<std::int64_t>(-first, 0, count);
  const std::int64_t end = std::clamp(Length() - first, begin, count);
  silence(0, begin);
  silence(end, count);
  if (begin == end) return;
  float* next = dest + begin * channels;
  // Visit may deliver the frames in several blocks, so `next` carries the place in `dest` from one
  // to the next.
  const bool read = Visit(first + begin, first + end - 1, [&](const auto* values, int valueCount) {
    const int frames = valueCount / Channels();
    CopyAsFloats(values, Channels(), next, channels, frames);
    next += std::ptrdiff_t{frames} * channels;
  });
  // Overwrites what blocks before the failure may have left, so the result is never partly filled.
  if (!read) silence(begin, end);
}

// A mono sample gives its only channel for any `channel`. Stereo goes through a small block on the
// stack, so nothing is allocated.
void TWAVSample::ReadChannel(int channel, std::int64_t first, std::int64_t count, float* dest) const {
  if (Channels() == 1) return ReadFloats(first, count, 1, dest);
  constexpr std::int64_t blockFrames = 1024;
  float block[2 * blockFrames];
  for (; count > 0; first += blockFrames, count -= blockFrames) {
    const std::int64_t frames = std::min(blockFrames, count);
    ReadFloats(first, frames, 2, block);
    for (std::int64_t i = 0; i < frames; ++i) *dest++ = block[2 * i + channel];
  }
}

void TWAVSample::WriteChannel(int channel, std::int64_t first, std::int64_t count, const float* source) {
  std::int64_t last = first + count - 1;
  // Skips the values for frames before the sample: with first -3, writing starts at source[3].
  // This has to precede ClampRange, which sets `first` to 0.
  source -= std::min<std::int64_t>(first, 0);
  if (!ClampRange(first, last)) return;
  const auto write = [&](auto values, auto convert) {
    for (std::size_t i = static_cast<std::size_t>(channel); i < values.size();
         i += static_cast<std::size_t>(Channels()))
      values[i] = convert(*source++);
  };
  if (Format() == sfFloat) return write(EditAs<float>(first, last), [](float value) { return value; });
  write(EditAs<std::int16_t>(first, last), [](float value) {
    // 1.0 would become 32768, so it is limited to 32767.
    return static_cast<std::int16_t>(std::clamp(std::nearbyint(value * FullScale), -FullScale, FullScale - 1));
  });
}

float TWAVSample::GetValue(std::int64_t frame, int channel) const {
  float value;
  ReadChannel(channel, frame, 1, &value);
  return value;
}

void TWAVSample::WriteData(TStream& stream, std::int64_t first, std::int64_t last) const {
  if (!ClampRange(first, last)) return;
  if (IsResident()) {
    stream.WriteBuffer(FrameAddress(first), (last - first + 1) * FrameSize());
    return;
  }
  constexpr std::int64_t blockBytes = 1 << 20;
  std::vector<std::byte> block(blockBytes);
  const std::byte* const end = FrameAddress(last + 1);
  for (const std::byte* next = FrameAddress(first); next < end; next += blockBytes) {
    const std::int64_t count = std::min<std::int64_t>(blockBytes, end - next);
    // Reading mapped memory can fail at any page. Only this copy is guarded, so errors of the
    // output stream are not mistaken for it.
    if (!TryGuardedCall([&] { std::copy_n(next, count, block.data()); })) throw EReadError("The sample cannot be read");
    stream.WriteBuffer(block.data(), count);
  }
}

// Copies everything before it lets go of streaming and file, so a failed read throws and leaves
// the sample mapped as before.
void TWAVSample::MakeResident() {
  if (IsResident()) return;
  TMemory memory = MemoryFor(Length(), FrameSize());
  if (!TryGuardedCall([&] { IppsMoveBytes(FirstFrame(), memory.data(), static_cast<std::int64_t>(memory.size())); }))
    throw EReadError("The sample cannot be read");
  streaming_.reset();
  frames_.Memory = std::move(memory);
  frames_.File.reset();
}

// Uses the channels and format set before. The sample rate has to be set by then too, since
// StartStreaming derives its read-ahead from it.
void TWAVSample::MapFrames(std::shared_ptr<const TMappedFile> file, std::int64_t offset, std::int64_t frames) {
  ClearData();
  frames_ = {Channels(), Format(), frames, {}, std::move(file), offset};
  StartStreaming();
}

void TWAVSample::StartStreaming() {
  if (IsResident()) return;
  constexpr double ahead = 10000;  // ms
  // Ten seconds are 441000 frames at 44100 Hz. At 192000 Hz they would be 1920000, which is
  // limited to 1048576.
  const double frames = std::clamp(MsToFrames(ahead), 1024.0, 1048576.0);
  streaming_ = std::make_unique<TWAVStreaming>(frames_.File, static_cast<std::int64_t>(frames) * FrameSize());
}

void TWAVSample::SetPlayPosition(std::int64_t frame) const {
  if (streaming_) streaming_->SetPosition(frames_.Offset + frame * FrameSize());
}

// Converts the frames to the new rate, then records it. The rate stays as it was if the conversion
// is refused.
bool TWAVSample::SetSampleRate(double rate, int level) {
  if (rate != rate_ && !Resample(rate / rate_, level)) return false;
  SetSampleRate(rate);
  return true;
}

bool TWAVSample::AdaptToHostRate(double hostRate) {
  constexpr int level = 7;
  if (hostRate != rate_ && !Resample(hostRate / rate_, level, rcAt)) return false;
  rate_ = hostRate;
  return true;
}

// Changes the number of frames by `ratio`, the new rate divided by the old one: 44100 frames
// become 48000 from 44100 to 48000 Hz. The frames end up as floats, regions are scaled along, and
// setting the rate is left to the callers.
bool TWAVSample::Resample(double ratio, int level, TRateCutoff cutoff) {
  if (ratio == 1) return true;
  const double length = static_cast<double>(Length()) * ratio;
  // Rejects NaN as well, and keeps the length in the range of llrint. Nothing has changed at this
  // point.
  if (!(ratio > 0 && length < 0x1p60)) return false;
  if (!IsEmpty()) {
    MakeResident();
    TWAVSample converted(Channels(), sfFloat);
    converted.NewFrames(std::llrint(length));
    // Holds only if the loop ends exactly at the last frame.
    const bool loop = LoopToEnd && HasLoop() && Loop.End == Length() - 1;
    ConvertRate(*this, converted, 1 / ratio, loop, level, cutoff);
    TakeFrames(converted);
  }
  ScaleRegions(ratio);
  return true;
}

}  // namespace meshlo
