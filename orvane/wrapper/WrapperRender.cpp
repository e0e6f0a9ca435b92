/*
 * Renders one host block at a time. Render cuts it into slices no longer than the block size, and
 * for each slice it sets the song position, copies the host's audio into the wrapper's own
 * buffers, lets the plug-in process them and writes the result back at the same offset.
 * PrepareBuffers sizes those buffers, so it must run again before Render whenever the block size
 * or the plug-in's channels change. The musical position moves on slice by slice, but only while
 * playing.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "wrapper/Wrapper.h"

// Renders blocks: buses, buffers and musical time.

namespace meshlo {

// Lays out all channels in one allocation, each starting on a cache line and followed by at least
// 17 unused floats. For 100 frames the distance is (6 + 2) * 16 = 128. The first channel starts 17
// to 32 floats in, depending on the address of the allocation, which is why 2 * line extra floats
// are reserved. The pointers lead into Samples, so they hold only until the next Resize.
void TVanticWrapper::Channels::Resize(int channels, int frames) {
  constexpr std::size_t line = 16;  // samples per cache line, the length of the longest vector
  const std::size_t distance = (static_cast<std::size_t>(frames) / line + 2) * line;
  Samples.assign(static_cast<std::size_t>(channels) * distance + 2 * line, 0.f);
  const std::size_t misplaced = reinterpret_cast<std::uintptr_t>(Samples.data()) / sizeof(float) % line;
  Pointers.resize(static_cast<std::size_t>(channels));
  for (std::size_t i = 0; i < Pointers.size(); ++i) Pointers[i] = &Samples[2 * line - misplaced + i * distance];
  PointerCopies.resize(Pointers.size());
}

// The plug-in gets this copy, so if it changes the pointer array, the next call restores it.
float* const* TVanticWrapper::Channels::CopyPointers() {
  std::ranges::copy(Pointers, PointerCopies.begin());
  return PointerCopies.data();
}

/// Activates each side chain that has an input on the module, and each further output that has a port there. Starts the
/// pause before the first change.
void TVanticWrapper::ActivateBuses(std::optional<ProcessingPause>& pause) {
  for (const bool input : {true, false}) {
    const auto ports = Request(HostRequest::CountIO, input ? 0 : 1);
    const int firstPort = input ? 1 : FirstExtraOutput;
    const TBusTable& table = hosted_->Buses(input);
    for (int bus = 1; bus < table.Count(); ++bus) {
      // The port count includes the main one: side chain 1 uses input 1, so it needs at least two
      // inputs. A bus that is active by default stays on even without a port.
      const bool isOn = table.Buses[static_cast<std::size_t>(bus)].ActiveByDefault || firstPort + bus - 1 < ports;
      if (table.Active[static_cast<std::size_t>(bus)] == isOn) continue;
      if (!pause) pause.emplace(*hosted_);
      hosted_->SetBusActive(input, bus, isOn);
    }
  }
}

void TVanticWrapper::PrepareBuffers() {
  if (!hosted_) return;
  std::optional<ProcessingPause> pause;  // a plug-in may change its channels together with its buses
  ActivateBuses(pause);
  const int frames = std::max(1, settings_.BlockSize);
  Channels inputs, outputs;
  if (hosted_->StereoFrames) {
    inputs.Resize(hosted_->Inputs.Count(), 2 * frames);
    outputs.Resize(hosted_->Outputs.Count(), 2 * frames);
  } else {
    inputs.Resize(hosted_->ChannelCount(true), frames);
    outputs.Resize(hosted_->ChannelCount(false), frames);
  }
  // The new buffers are allocated before the lock is taken, and the old ones are freed after its
  // release, since locals die in reverse order. Only the two swaps happen under it.
  const RenderLock lock(Host);
  std::swap(inputs_, inputs);
  std::swap(outputs_, outputs);
}

/// Copies the audio for all input buses. The first bus gets `source`, the others get the module's further inputs.
/// Generators have no `source`, so all their buses get inputs of the module.
void TVanticWrapper::ReadInputs(const float* source, std::int32_t offset, std::int32_t frames) {
  const int buses = hosted_->Inputs.Count();
  const auto hostInputs = buses > (source ? 1 : 0) ? Request(HostRequest::CountIO, 0) : 0;
  std::size_t channel = 0;
  for (int bus = 0; bus < buses; ++bus) {
    const float* stereo = bus == 0 ? source : nullptr;
    if (!stereo) {
      TBufferInfo info{};
      if (bus < hostInputs) Host.GetInputBufferInfo(HostTag, bus, &info);
      stereo = info.Buffer;
    }
    // The host's buffers span the whole block, so only they are shifted by the offset. The
    // wrapper's buffers are filled from their start for each slice.
    if (stereo) stereo += 2 * offset;
    if (hosted_->StereoFrames) {
      float* target = inputs_.Pointers[static_cast<std::size_t>(bus)];
      stereo ? std::copy_n(stereo, 2 * frames, target) : std::fill_n(target, 2 * frames, 0.f);
      continue;
    }
    const int count = hosted_->Inputs.Buses[static_cast<std::size_t>(bus)].Channels;
    for (int c = 0; c < count; ++c, ++channel) {
      float* target = inputs_.Pointers[channel];
      // Channels beyond the second get silence, and a mono bus gets the mean of left and right.
      if (!stereo || c > 1) {
        std::fill_n(target, frames, 0.f);
      } else if (count == 1) {
        for (std::int32_t i = 0; i < frames; ++i) target[i] = 0.5f * (stereo[2 * i] + stereo[2 * i + 1]);
      } else {
        for (std::int32_t i = 0; i < frames; ++i) target[i] = stereo[2 * i + c];
      }
    }
  }
}

/// Copies the first bus to `destination`, and adds the others to the module's further outputs if they exist.
void TVanticWrapper::WriteOutputs(float* destination, std::int32_t offset, std::int32_t frames) {
  const int buses = hosted_->Outputs.Count();
  const auto hostOutputs = buses > 1 ? Request(HostRequest::CountIO, 1) : 1;
  const std::ptrdiff_t step = hosted_->StereoFrames ? 2 : 1;
  bool isSilent = true;
  std::size_t channel = 0;
  for (int bus = 0; bus < buses; ++bus) {
    const int count = hosted_->StereoFrames ? 1 : hosted_->Outputs.Buses[static_cast<std::size_t>(bus)].Channels;
    // A first bus without channels leaves `isSilent` set, so the destination is still filled, with
    // silence.
    if (count == 0) continue;
    const float* left = outputs_.Pointers[channel];
    const float* right = hosted_->StereoFrames ? left + 1 : count > 1 ? outputs_.Pointers[channel + 1] : left;
    // Must come before the exits below, so that a skipped bus still counts: with buses of 2, 1 and
    // 2 channels, they start at channels 0, 2 and 3.
    channel += static_cast<std::size_t>(count);
    if (bus == 0) {
      float* target = destination + 2 * offset;
      for (std::int32_t i = 0; i < frames; ++i) {
        target[2 * i] = left[i * step];
        target[2 * i + 1] = right[i * step];
      }
      isSilent = false;
      continue;
    }
    const int output = FirstExtraOutput + bus - 1;
    if (output >= hostOutputs) continue;
    TBufferInfo info{};
    Host.GetOutputBufferInfo(HostTag, output, &info);
    if (!info.Buffer) continue;
    float* target = info.Buffer + 2 * offset;
    for (std::int32_t i = 0; i < frames; ++i) {
      target[2 * i] += left[i * step];
      target[2 * i + 1] += right[i * step];
    }
    info.Flags = 1;
    Host.GetOutputBufferInfo(HostTag, output, &info);
  }
  if (isSilent) std::fill_n(destination + 2 * offset, 2 * frames, 0.f);
}

void TVanticWrapper::Render(const float* source, float* destination, std::int32_t frames) {
  if (!hosted_) {
    std::fill_n(destination, 2 * frames, 0.f);
    AdvancePosition(frames);
    return;
  }
  // Takes the stored exception out as it throws it, so one failure is raised once and does not
  // stop the blocks after it.
  if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  const std::int32_t max = std::max(1, settings_.BlockSize);
  // 1000 frames at a block size of 512 give slices of 512 and 488. The limit is the one that
  // PrepareBuffers uses for its sizes, and being at least 1 it keeps the loop from standing still.
  for (std::int32_t offset = 0; offset < frames; offset += max) {
    const std::int32_t count = std::min(max, frames - offset);
    hosted_->SetSongPosition(position_.Samples, false);
    ReadInputs(source, offset, count);
    hosted_->Process(inputs_.CopyPointers(), outputs_.CopyPointers(), count);
    WriteOutputs(destination, offset, count);
    AdvancePosition(count);
  }
  hosted_->FlushVoices();
}

void TVanticWrapper::RenderEffect(const float* source, float* destination, std::int32_t frames) {
  Render(source, destination, frames);
}

void TVanticWrapper::RenderGenerator(float* destination, std::int32_t& frames) {
  Render(nullptr, destination, frames);
  // Comes after Render, so that a voice released before this block is deleted only once the block
  // has been processed.
  EndVoices();
}

void TVanticWrapper::AdvancePosition(std::int32_t frames) {
  if (!playing_) return;
  position_.Samples += frames;
  // At 120 beats per minute and 44100 Hz, 22050 frames make one quarter. Adding up per slice keeps
  // the quarters already passed when the tempo changes.
  const double quarters = frames * settings_.Tempo / (60.0 * std::max(1, settings_.SampleRate));
  position_.Quarters = position_.Quarters + quarters;
}

/// Returns milliseconds. Between blocks, the caller must not hold the render lock, because the host may wait for its
/// audio thread.
double TVanticWrapper::GetHostSongTime() {
  THostTime time{};
  Request(HostRequest::HostTime, 1, reinterpret_cast<std::int64_t>(&time));
  return time.Time;
}

void TVanticWrapper::SetSongTime(double milliseconds) {
  // Leaves the position alone for values that cannot be converted. Otherwise 1500 ms at 44100 Hz
  // and 120 beats per minute become sample 66150 and quarter 3, as if the current tempo had held
  // from the start.
  if (!std::isfinite(milliseconds) || milliseconds < 0) return;
  position_.Samples = std::llrint(milliseconds * settings_.SampleRate / 1000);
  position_.Quarters = milliseconds * settings_.Tempo / 60000;
}

}  // namespace meshlo
