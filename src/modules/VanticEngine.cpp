/*
 * Answers the calls that a native plug-in makes to its engine. Most of them hand Serve a function
 * that receives the owning TVanticPlugin, and there reach the plug-in's host interface, its
 * buffers and voices, or the real host. The lock and suspend calls use owner_ directly and do
 * nothing without an owner. Signal helpers need no owner: they work on the caller's buffers and on
 * curve tables that the constructor computes in advance.
 */
#include "modules/VanticEngine.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <vector>

#include "dsp/Kernels.h"
#include "modules/VanticPlugin.h"
#include "platform/Numbers.h"
#include "runtime/MainQueue.h"
#include "vantic/NativePlugLibrary.h"

namespace meshlo {

namespace {

constexpr std::uint32_t InterfaceVersion = 21001001;
constexpr float MaximumRampStep = 0.001f;
constexpr std::size_t PromptTextSize = 261;
constexpr std::size_t CallTextSize = 256;
constexpr std::size_t RecordSize36 = 108;
constexpr std::size_t RecordSize43 = 552;

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"
// Fixes the byte positions of these fields, so that a moved or inserted member stops the build.
// Version takes bytes 8 to 11, and from 104 to 136 there is room for four 64-bit pointers.
static_assert(offsetof(TVanticEngine, Version) == 8 && offsetof(TVanticEngine, Reserved1) == 12);
static_assert(offsetof(TVanticEngine, Application) == 16 && offsetof(TVanticEngine, WaveTables) == 24);
static_assert(offsetof(TVanticEngine, Scratch) == 104 && offsetof(TVanticEngine, Reserved3) == 136);
#pragma GCC diagnostic pop

// Curves with which plug-ins shape their signals: two groups, from loud to quiet. Each curve maps inputs from 0 to 1 to
// 16-bit values.
constexpr int CurveGroups = 2;
constexpr int CurvesPerGroup = 10;
constexpr int CurveLast = 8191;
// Positions 0 to 8191 are 8192 values, so each curve takes 8194.
constexpr std::size_t CurveSize = CurveLast + 3;  // with an additional value at each end

// Computes a level in decibels, then converts it to a factor of 32767. Position 0 has no finite
// logarithm, so it gets a fixed level that is low enough to round to 0.
std::int16_t CurveValue(int group, int number, int position) {
  const double x = static_cast<double>(position) / CurveLast;
  double level = 0;  // decibels
  if (group == 0) {
    level = position == 0 ? -10000 : 20 * std::log10(x);
    // Scales only the part above -25 dB, so the curve has no jump there. At full input, number 5
    // gives 25 * 0.6 - 25 = -10 dB, and the shift of 4 * 1.6 = 6.4 dB raises that to -3.6 dB.
    if (level >= -25) level = (level + 25) * (number + 1) * 0.1 - 25;
    const double shift = (CurvesPerGroup - 1 - number) * 1.6;
    if (level <= -shift) level += shift;
  } else {
    const double attenuation = position == 0 ? 1000 : -20 * std::log10(x);
    // The attenuation is never negative for inputs up to 1, as the fractional exponent requires.
    // For number 0, an attenuation of 20 dB becomes 20 to the power of 0.8, about 11 dB.
    level = -std::pow(attenuation, 0.8 + 0.02 * number);
  }
  return static_cast<std::int16_t>(std::nearbyint(std::pow(10.0, level / 20) * 32767));
}

// The table is built once, on the first call, and the reference stays valid afterwards. Within a
// group the numbers run from 9 down to 0, an order on which the slots in RenderFromWaveTable
// depend.
const std::vector<std::int16_t>& Curves() {
  static const std::vector<std::int16_t> curves = [] {
    std::vector<std::int16_t> values;
    values.reserve(CurveGroups * CurvesPerGroup * CurveSize);
    for (int group = 0; group < CurveGroups; ++group) {
      for (int number = CurvesPerGroup - 1; number >= 0; --number) {
        // The first and the last value are stored twice, so that a read one place beyond either
        // end stays within the same curve.
        values.push_back(CurveValue(group, number, 0));
        for (int i = 0; i <= CurveLast; ++i) values.push_back(CurveValue(group, number, i));
        values.push_back(values.back());
      }
    }
    return values;
  }();
  return curves;
}

// Holds the start level and the step per frame. Both are 0 before InitLimitedRamp receives them,
// together with the caller's current level.
struct LimitedRamp {
  float Start = 0;
  float Step = 0;

  LimitedRamp(float& current, int frames, float target) {
    InitLimitedRamp(Step, current, Start, frames, target, MaximumRampStep);
  }
};

}  // namespace

TVanticEngine::TVanticEngine(TVanticPlugin& owner) : owner_(&owner) {
  Version = InterfaceVersion;
  Application = HostApplication();
  Curves();  // computes them now, not on the audio thread
}

// Queued functions capture this engine and are queued under its address, so they must be removed
// before it is gone.
TVanticEngine::~TVanticEngine() { MainQueue::Remove(this); }

// On the main thread the function has run when this returns. On other threads it may run later, so
// it must own what it uses and not refer to the caller's local variables.
void TVanticEngine::ServeOnMainThread(std::function<void(TVanticPlugin&)> function) {
  if (MainQueue::OnMainThread()) {
    Serve(function);
  } else {
    MainQueue::Queue([this, function = std::move(function)] { Serve(function); }, this);
  }
}

// The buffers only grow. Growing replaces all of them, so their contents are lost and pointers
// taken from Scratch before become invalid. If the allocation throws, the old buffers and their
// size remain as they were.
void TVanticEngine::GrowScratch(std::int32_t frames) {
  if (frames <= scratchFrames_) return;
  constexpr std::size_t floatsPerUnit = 8;  // 32 bytes
  // Two floats per frame, rounded up to a multiple of 8: 101 frames need 202 floats and get 208.
  // The starts of the buffers are thus multiples of 32 bytes apart.
  const std::size_t size = (static_cast<std::size_t>(frames) * 2 + floatsPerUnit - 1) / floatsPerUnit * floatsPerUnit;
  scratch_ = std::make_unique<float[]>(size * Scratch.size());
  for (std::size_t i = 0; i < Scratch.size(); ++i) Scratch[i] = scratch_.get() + i * size;
  scratchFrames_ = frames;
}

void TVanticEngine::LockProcessing() {
  // Read once, so that the test and the calls below use the same pointer.
  TVanticPlugin* owner = owner_;
  if (!owner) return;
  owner->EnterProcessLock();
  // Counted only once the lock is held. UnlockProcessing goes the opposite way and lowers the
  // count before it lets go of the lock.
  owner->processHolds_.Entered();
}

void TVanticEngine::UnlockProcessing() {
  TVanticPlugin* owner = owner_;
  // An unlock without a counted lock is ignored, as it would release a lock that was not taken
  // here.
  if (!owner || owner->processHolds_.Depth() == 0) return;
  owner->processHolds_.Leaving();
  owner->LeaveProcessLock();
}

// Follows the pattern of LockProcessing, with its own count, for the lock that the module
// provides.
std::int64_t TVanticEngine::LockStatic(std::int64_t /*value*/) {
  if (TVanticPlugin* owner = owner_) {
    owner->module_.LockStatic();
    owner->staticHolds_.Entered();
  }
  return 0;
}

std::int64_t TVanticEngine::UnlockStatic(std::int64_t /*value*/) {
  TVanticPlugin* owner = owner_;
  if (owner && owner->staticHolds_.Depth() > 0) {
    owner->staticHolds_.Leaving();
    owner->module_.UnlockStatic();
  }
  return 0;
}

void TVanticEngine::SuspendProcessing() {
  if (TVanticPlugin* owner = owner_) owner->SuspendProcessing();
}

void TVanticEngine::ResumeProcessing() {
  if (TVanticPlugin* owner = owner_) owner->ResumeProcessing();
}

void TVanticEngine::NotifyParamChanged(std::int64_t /*tag*/, std::int32_t index, std::int32_t value) {
  Serve([&](TVanticPlugin& owner) {
    TVanticPlugin::ParamEntry entry;
    // An index that FindParam does not know is ignored.
    if (owner.FindParam(index, entry)) owner.Host().ParamChanged(index, entry.ToFloat(value));
  });
}

void TVanticEngine::ShowHint(std::int64_t /*tag*/, const char* text) {
  Serve([&](TVanticPlugin& owner) { owner.Host().ShowHint(ToUtf16(text), 0); });
}

void TVanticEngine::SendMIDIOut(std::int64_t /*tag*/, std::uint32_t message) {
  Serve([&](TVanticPlugin& owner) { owner.Host().OutputMidiMessage(message); });
}

void TVanticEngine::HostCall23(std::int64_t /*tag*/, std::uint32_t message) {
  Serve([&](TVanticPlugin& owner) { owner.Host().OutputMidiMessage(message); });
}

void TVanticEngine::SendParamValueOut(std::int64_t /*tag*/, std::int32_t index, std::int32_t value) {
  Serve([&](TVanticPlugin& owner) {
    constexpr std::int64_t wideOverNarrow = ParamAccess::FullScaleValue / ParamAccess::NarrowScaleValue;
    // Values on the narrow scale are multiplied in 64 bits, so the product cannot overflow before
    // it is clamped and converted back to 32 bits.
    const std::int64_t wide = owner.wideScale_ ? value : value * wideOverNarrow;
    owner.Host().OutputParamValue(
        index, static_cast<std::int32_t>(std::clamp<std::int64_t>(wide, INT32_MIN, ParamAccess::FullScaleValue)));
  });
}

// Signals.

void TVanticEngine::PanVolumeToLevelsInt(std::int32_t pan, float volume, float* left, float* right) {
  // Maps -64 to 64 onto -1 to 1, so that 32 becomes 0.5.
  ComputePanVolume(*left, *right, static_cast<float>(pan) / 64, volume);
}

void TVanticEngine::PanVolumeToLevels(float pan, float volume, float* left, float* right) {
  ComputePanVolume(*left, *right, pan, volume);
}

void TVanticEngine::AddMonoToStereoRamped(const float* source, float* destination, std::int32_t frames,
                                          float targetLeft, float targetRight, float* currentLeft,
                                          float* currentRight) {
  const LimitedRamp left(*currentLeft, frames, targetLeft), right(*currentRight, frames, targetRight);
  // The cheaper constant mix needs both sides at rest. If only one side moves, the ramp runs for
  // both, with a step of 0 on the other.
  if (left.Step == 0 && right.Step == 0) {
    AddMonoToStereoLR(source, destination, frames, left.Start, right.Start);
  } else {
    AddMonoToStereoLRRamp(source, destination, frames, left.Start, right.Start, left.Step, right.Step);
  }
}

void TVanticEngine::AddStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                                    float targetRight, float* currentLeft, float* currentRight) {
  const LimitedRamp left(*currentLeft, frames, targetLeft), right(*currentRight, frames, targetRight);
  if (left.Step == 0 && right.Step == 0) {
    AddStereoLR(source, destination, frames, left.Start, right.Start);
  } else {
    AddStereoLRRamp(source, destination, frames, left.Start, right.Start, left.Step, right.Step);
  }
}

void TVanticEngine::RenderFromWaveTable(std::int32_t group, std::int32_t curve, float* destination, std::int32_t count,
                                        float a, float b, float c) {
  // Groups count from 0, but curves from 1. Other values leave the destination as it is.
  if (group < 0 || group >= CurveGroups || curve < 1 || curve > CurvesPerGroup) return;
  // For group 1 and curve 3 the slot is 10 + 2 = 12, which holds number 7. Its data begins at 12 *
  // 8194 + 1 = 98329, where the 1 skips the extra value in front. The signal is shaped in place.
  const std::size_t slot = static_cast<std::size_t>(group * CurvesPerGroup + curve - 1);
  ShapeInt16Table(destination, destination, count, Curves().data() + slot * CurveSize + 1, CurveLast, a, b, c);
}

// Buffers of the block that is being processed.

float* TVanticEngine::HostCall33(std::int32_t index) {
  return Serve([&](TVanticPlugin& owner) -> float* {
    // The index is one lower than the position in outputs_: with three outputs, -1 to 1 are valid.
    // Others give nullptr, as does a missing outputs_.
    const bool exists = owner.outputs_ && index >= -1 && index + 1 < owner.Outputs.Count();
    return exists ? owner.outputs_[index + 1] : nullptr;
  });
}

float* TVanticEngine::GetOutputBufferPtr(std::int32_t index) {
  return Serve([&](TVanticPlugin& owner) { return owner.GetIOBuffer(false, index).Buffer; });
}

float* TVanticEngine::GetOutputBufferPtrEx(std::int64_t /*tag*/, std::int32_t index) {
  // Negative indexes mean the first output here, while GetOutputBufferPtr passes them on
  // unchanged.
  return GetOutputBufferPtr(std::max(index, 0));
}

void TVanticEngine::GetInputBufferInfo(std::int64_t /*tag*/, std::int32_t index, TBufferInfo* record) {
  Serve([&](TVanticPlugin& owner) { *record = owner.GetIOBuffer(true, index); });
}

void TVanticEngine::GetOutputBufferInfo(std::int64_t /*tag*/, std::int32_t index, TBufferInfo* record) {
  Serve([&](TVanticPlugin& owner) { *record = owner.GetIOBuffer(false, index); });
}

// Voices.

void TVanticEngine::ReleaseVoice(std::int64_t voice) {
  Serve([&](TVanticPlugin& owner) { owner.ReleaseHostVoice(voice); });
}

void TVanticEngine::DeleteVoice(std::int64_t voice, std::int64_t flags) {
  Serve([&](TVanticPlugin& owner) { owner.DeleteHostVoice(voice, flags != 0); });
}

std::int64_t TVanticEngine::HostVoiceEvent(std::int64_t voice, std::int64_t event, std::int64_t value,
                                           std::int64_t /*flags*/) {
  return Serve([&](TVanticPlugin& owner) { return owner.HostVoiceEvent(voice, event, value); });
}

std::int64_t TVanticEngine::CreateOutputVoice(TVoiceParams* params, std::int32_t output, std::int64_t plugVoice) {
  // Remains the result if the function below does not run to its end.
  std::int64_t voice = -1;
  Serve([&](TVanticPlugin& owner) { voice = owner.CreateOutputVoice(params, output, plugVoice); });
  return voice;
}

void TVanticEngine::SendOutputNoteOff(std::int64_t voice) {
  Serve([&](TVanticPlugin& owner) { owner.SendOutputNoteOff(voice); });
}

void TVanticEngine::ReleaseOutputVoice(std::int64_t voice) {
  Serve([&](TVanticPlugin& owner) { owner.ReleaseOutputVoice(voice); });
}

// Calls that are passed on to the real host. Records and strings are copied in our guarded code, where a bad address
// from the plug-in does no harm.

std::int64_t TVanticEngine::PromptText(std::int64_t /*tag*/, char* text, std::int64_t value, std::int64_t flags) {
  return Serve([&](TVanticPlugin& owner) -> std::int64_t {
    char edited[1024];
    CopyUtf8(edited, sizeof edited, ToUtf16(text));
    const TRealHost host = owner.module_.RealHost();
    // Only the low byte of the host's answer counts, so 256 is taken as a refusal.
    const std::int64_t accepted = host.Host.PromptText(host.Tag, edited, value, flags) & 0xFF;
    // Makes sure that the text ends within the array, whatever the host wrote. It is copied back
    // even if the user refused, cut to the 261 bytes that the plug-in's buffer must hold.
    edited[sizeof edited - 1] = 0;
    CopyUtf8(text, PromptTextSize, ToUtf16(edited));
    return accepted != 0;
  });
}

std::int64_t TVanticEngine::HostCall27(std::int64_t index, std::int64_t value) {
  return Serve([&](TVanticPlugin& owner) { return owner.module_.RealHost().Host.HostCall27(index, value); });
}

std::int64_t TVanticEngine::GetSongTimeInt() {
  // The same time as in GetSongTime, rounded to a whole number.
  return Serve([&](TVanticPlugin& owner) { return RoundToInt64(owner.module_.RealHost().SongTime()); });
}

double TVanticEngine::GetSongTime(std::int64_t /*value*/) {
  return Serve([&](TVanticPlugin& owner) { return owner.module_.RealHost().SongTime(); });
}

std::int64_t TVanticEngine::HostCall31(std::int64_t value) {
  return Serve([&](TVanticPlugin& owner) { return owner.module_.RealHost().Host.HostCall31(value); });
}

std::int64_t TVanticEngine::HostCall36(std::int64_t buffer, void* record) {
  return Serve([&](TVanticPlugin& owner) {
    // Starts as zeros, so bytes that the host leaves alone reach the plug-in as 0. All 108 bytes
    // are copied whatever the result is, so the plug-in's record must have that size.
    std::array<std::byte, RecordSize36> local{};
    const std::int64_t result = owner.module_.RealHost().Host.HostCall36(buffer, local.data());
    std::copy_n(local.data(), local.size(), static_cast<std::byte*>(record));
    return result;
  });
}

std::int64_t TVanticEngine::HostCall43(std::int64_t index, std::int64_t value, void* record) {
  return Serve([&](TVanticPlugin& owner) {
    // Works as in HostCall36, but the record must have 552 bytes.
    std::array<std::byte, RecordSize43> local{};
    const std::int64_t result = owner.module_.RealHost().Host.HostCall43(index, value, local.data());
    std::copy_n(local.data(), local.size(), static_cast<std::byte*>(record));
    return result;
  });
}

std::int64_t TVanticEngine::HostCall55(std::int64_t code, std::int64_t index, const char* text, char* buffer,
                                       std::int64_t a, std::int64_t b, std::int64_t c, std::int64_t d, std::int64_t e) {
  return Serve([&](TVanticPlugin& owner) -> std::int64_t {
    char answer[CallTextSize];
    // The buffer is both input and output: its text goes to the host, and the answer replaces it,
    // within 256 bytes.
    CopyUtf8(answer, sizeof answer, ToUtf16(buffer));
    // A named string, because the host reads its characters during the call below.
    const std::string sent = ToUtf8(ToUtf16(text));
    const std::int64_t done =
        owner.module_.RealHost().Host.HostCall55(code, index, sent.c_str(), answer, a, b, c, d, e);
    answer[sizeof answer - 1] = 0;
    CopyUtf8(buffer, CallTextSize, ToUtf16(answer));
    // Every result other than 0 becomes -1.
    return done ? -1 : 0;
  });
}

}  // namespace meshlo
