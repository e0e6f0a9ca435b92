/*
 * Builds the module's tables of audio buses, voice outputs and parameters from what the plug-in
 * reports, and converts parameter values between floats and the plug-in's 32-bit integers.
 * UpdatePluginInfo drives the rebuild and runs again when the number of extra buses changes. New
 * tables are filled in local vectors and then swapped in, the ports under the process lock and the
 * parameters under the parameter lock. Reading or setting a parameter value starts with FindParam,
 * which copies the entry, so that the plug-in is called without the parameter lock.
 */
#include <algorithm>
#include <bit>
#include <cmath>

#include "modules/VanticPlugin.h"
#include "modules/VanticPluginEditor.h"
#include "settings/Translation.h"

// Ports and parameters of native plug-ins.

namespace meshlo {

namespace {

constexpr int MaxExtraBuses = 32;
constexpr int MaxVoiceOutputs = 256;
constexpr int VoiceOutputChannels = 16;

std::string InputName(int index) { return index == 0 ? "Main Input" : "Input " + std::to_string(index); }

// The main output comes first, then the sends, then the extra outputs, whose numbers start again
// at 1. Index SendOutputs + 1 is therefore "Output 1".
std::string OutputName(int index) {
  if (index == 0) return "Main Output";
  return index <= SendOutputs ? "Send " + std::to_string(index) : "Output " + std::to_string(index - SendOutputs);
}

/// Limits a value to the range from 0 to 1. NaN, which damaged presets may contain, becomes 0.
float ToUnitRange(float value) { return value > 0 ? std::min(value, 1.0f) : 0.0f; }

}  // namespace

/// Returns how many buses of a direction are on by default.
int TVanticPlugin::DefaultActive(std::int64_t direction, int count) {
  // An answer of 0 stands for one bus and -1 for none. Other answers are counts, limited to the
  // buses that exist: with 4 buses, 6 becomes 4 and -2 becomes 0.
  const auto answer = static_cast<std::int32_t>(Dispatch(PlugMessage::DefaultActive, direction));
  if (answer == 0) return 1;
  return answer == -1 ? 0 : std::clamp(answer, 0, count);
}

void TVanticPlugin::BuildPorts() {
  const bool hasAudio = !(InfoFlags() & PlugFlag::NoAudio);
  const int inputs = hasAudio ? 1 + Inputs.ActiveExtra : 0;
  const int outputs = hasAudio ? FirstExtraOutput + Outputs.ActiveExtra : Outputs.Count();
  const int activeInputs = DefaultActive(0, inputs);
  const int activeOutputs = DefaultActive(1, outputs);
  // Build new tables, because the audio thread may be reading the old ones.
  std::vector<TBusDescription> inputBuses, outputBuses;
  for (int i = 0; i < inputs; ++i) inputBuses.push_back({InputName(i), 2, i < activeInputs});
  for (int i = 0; i < outputs; ++i) outputBuses.push_back({OutputName(i), 2, i < activeOutputs});

  // The unary plus makes a temporary value, so std::clamp does not bind a reference to a field of
  // the plug-in's record.
  const int voiceOutputs = std::clamp(+plug_->Info->OutputVoiceCount, 0, MaxVoiceOutputs);
  const int activeVoiceOutputs = DefaultActive(2, voiceOutputs);
  std::vector<TBusDescription> eventOutputs;
  for (int i = 0; i < voiceOutputs; ++i) {
    // Voice outputs without a name are numbered from 1, so index 0 becomes "Voice output 1".
    std::string name = ToUtf8(ItemText(ItemName::VoiceOutput, i));
    if (name.empty()) name = "Voice output " + std::to_string(i + 1);
    eventOutputs.push_back(
        {std::string(CutUtf8(name, TBusDescription::MaxNameBytes)), VoiceOutputChannels, i < activeVoiceOutputs});
  }
  // Done before the new ports become visible and before the process lock is taken. It creates
  // voices in advance, so that the first output notes need no allocation.
  if (!eventOutputs.empty()) PrepareOutputVoices();
  // The lock covers only the swaps. It is declared after the vectors and so is released before
  // they free the old tables.
  const std::scoped_lock lock(processLock_);
  Inputs.Buses.swap(inputBuses);
  Outputs.Buses.swap(outputBuses);
  EventOutputs.swap(eventOutputs);
}

void TVanticPlugin::UpdatePluginInfo() {
  if (!plug_ || !plug_->Info) return;
  const TPlugInfo& info = *plug_->Info;
  Outputs.MaxExtra = MaxExtraBuses;
  // Only effects are given room for extra inputs here. ActivateNextBus refuses to go beyond this
  // limit.
  if (IsEffect) Inputs.MaxExtra = MaxExtraBuses;
  BuildPorts();
  // The marks are kept, because a refresh of the ports or names does not mean that the parameters
  // have changed.
  ReadParams(true);
  CountOutputControllers();
  Name = ToUtf16(info.LongName ? info.LongName : "");
  DisplayName = ToUtf16(info.ShortName ? info.ShortName : "");
  TakesNotes = !IsEffect || rawMidiInput_ || info.Flags & PlugFlag::TakesVoices;
  HasAudio = !(info.Flags & PlugFlag::NoAudio);
  HasSettings = info.Flags & PlugFlag::HasSettings;
  SendsMidi = info.Flags & PlugFlag::ChannelLevels;
  if (info.Flags & PlugFlag::Hybrid) {
    Valid = false;
    ErrorText = TranslateText(u"Hybrid plugins aren't supported.");
  }
  if (Editor) Editor->UpdateSize();
}

void TVanticPlugin::CountOutputControllers() {
  OutputControllerCount = std::clamp(+plug_->Info->OutputControllerCount, 0, PluginLimit::Params);
}

// The tables are rebuilt before the plug-in is told, so they already have the new layout if it
// asks for them in response.
void TVanticPlugin::BusesChanged() {
  UpdatePluginInfo();
  Dispatch(PlugMessage::IOChanged, 0, IOChange::Layout | IOChange::Reregister);
}

// Extra buses are switched on in order, one per call. Returns false, and changes nothing, once the
// limit is reached.
bool TVanticPlugin::ActivateNextBus(bool input) {
  AudioBuses& buses = Buses(input);
  if (buses.ActiveExtra >= buses.MaxExtra) return false;
  ++buses.ActiveExtra;
  BusesChanged();
  return true;
}

// Removes the last extra bus. The main bus is not counted in ActiveExtra, so it stays.
void TVanticPlugin::DeactivateBus(bool input) {
  AudioBuses& buses = Buses(input);
  if (buses.ActiveExtra == 0) return;
  --buses.ActiveExtra;
  BusesChanged();
}

// The flag is stored as well, because UpdatePluginInfo calculates TakesNotes again and would
// otherwise lose the request.
void TVanticPlugin::SetRawMidiInput(bool on) {
  rawMidiInput_ = on;
  TakesNotes = !IsEffect || on || InfoFlags() & PlugFlag::TakesVoices;
  module_.SetRawMidiInput(on);
}

// Calculated with doubles, because the difference of the limits may not fit into a 32-bit integer.
float TVanticPlugin::ParamEntry::ToFloat(std::int32_t raw) const {
  // A float parameter carries the bits of its value in the integer, so nothing is scaled.
  if (IsFloat()) return std::bit_cast<float>(raw);
  // With limits of -100 and 100, raw 50 becomes 150 / 200 = 0.75. Equal limits would divide by
  // zero and give 0 instead.
  const double range = static_cast<double>(Maximum) - Minimum;
  return range == 0 ? 0.0f : static_cast<float>((static_cast<double>(raw) - Minimum) / range);
}

// The inverse of ToFloat. With limits of -100 and 100, 0.75 becomes -100 + 150 = 50. Integer
// parameters are limited to their range, while float parameters keep their bits unchanged.
std::int32_t TVanticPlugin::ParamEntry::FromFloat(float value) const {
  if (IsFloat()) return std::bit_cast<std::int32_t>(value);
  const double range = static_cast<double>(Maximum) - Minimum;
  return static_cast<std::int32_t>(Minimum + std::nearbyint(range * ToUnitRange(value)));
}

/// With `keepMarks`, parameters that were marked as floats stay marked. The marks last until the plug-in reports that
/// its parameters have changed.
void TVanticPlugin::ReadParams(bool keepMarks) {
  // Build a new table, because the audio thread may be reading the old one.
  std::vector<ParamEntry> params(
      static_cast<std::size_t>(std::clamp(+plug_->Info->ParamCount, 0, PluginLimit::Params)));
  const std::int32_t fullScale = FullScale();
  Ask([&] {
    for (std::size_t i = 0; i < params.size(); ++i) {
      const auto index = static_cast<std::int32_t>(i);
      params[i].Flags = static_cast<std::uint32_t>(plug_->HandleMessage(PlugMessage::ParamInfo, index, 0));
      // Without the Set flag, the value is only converted. The two ends of the full scale yield
      // the limits of the parameter in its own units.
      params[i].Minimum = plug_->AccessParam(index, 0, ParamAccess::FullScale);
      params[i].Maximum = plug_->AccessParam(index, fullScale, ParamAccess::FullScale);
    }
  });
  const std::scoped_lock lock(paramLock_);
  // Marks are carried over by index. If the count differs, an index may mean another parameter, so
  // they are dropped.
  if (keepMarks && params.size() == params_.size()) {
    for (std::size_t i = 0; i < params.size(); ++i) params[i].IsMarkedFloat = params_[i].IsMarkedFloat;
  }
  params_.swap(params);
  ParamCount = static_cast<std::int32_t>(params_.size());
}

TVanticPlugin::ParamEntry TVanticPlugin::QueryParamInfo(int index) {
  ParamEntry entry;
  // Starting from the stored entry preserves its float mark, which the plug-in's answers below do
  // not include.
  if (!FindParam(index, entry)) return entry;
  Ask([&] {
    entry.Flags = static_cast<std::uint32_t>(plug_->HandleMessage(PlugMessage::ParamInfo, index, 0));
    entry.Minimum = plug_->AccessParam(index, 0, ParamAccess::FullScale);
    entry.Maximum = plug_->AccessParam(index, FullScale(), ParamAccess::FullScale);
  });
  const std::scoped_lock lock(paramLock_);
  // The index is checked again, because the table may have been replaced by a shorter one while
  // the lock was free.
  if (index < static_cast<int>(params_.size())) params_[static_cast<std::size_t>(index)] = entry;
  return entry;
}

// The range includes `last`, and parts of it outside the table are ignored.
void TVanticPlugin::MarkParamsAsFloat(int first, int last) {
  const std::scoped_lock lock(paramLock_);
  for (int i = std::max(first, 0); i <= last && i < static_cast<int>(params_.size()); ++i) {
    params_[static_cast<std::size_t>(i)].IsMarkedFloat = true;
  }
}

// Returns a copy, which stays valid when the table is swapped. For an unknown index, `entry` is
// left as it was.
bool TVanticPlugin::FindParam(int index, ParamEntry& entry) const {
  const std::scoped_lock lock(paramLock_);
  if (index < 0 || index >= static_cast<int>(params_.size())) return false;
  entry = params_[static_cast<std::size_t>(index)];
  return true;
}

void TVanticPlugin::AccessParam(int index, std::int32_t value, std::int32_t flags) {
  Ask([&] { plug_->AccessParam(index, value, flags); });
}

float TVanticPlugin::GetParamValue(int index) {
  ParamEntry entry;
  if (!FindParam(index, entry)) return 0;
  return entry.ToFloat(Ask([&] { return plug_->AccessParam(index, 0, ParamAccess::Get); }));
}

void TVanticPlugin::SetParamValue(int index, float value, bool updateEditor, bool report) {
  ParamEntry entry;
  if (!FindParam(index, entry)) return;
  std::int32_t flags = ParamAccess::Set | (updateEditor ? ParamAccess::UpdateEditor : 0);
  std::int32_t raw = std::bit_cast<std::int32_t>(value);
  if (!entry.IsFloat()) {
    flags |= ParamAccess::FullScale;
    // Integer parameters get a position on the full scale, which the plug-in maps to its own
    // limits. A value of 0.5 is sent as half of FullScale().
    raw = static_cast<std::int32_t>(std::nearbyint(static_cast<double>(FullScale()) * ToUnitRange(value)));
  }
  AccessParam(index, raw, flags);
  // The editor was not updated by the call, so the index is queued for it instead.
  if (!updateEditor) paramNotices_.PostUnique(0, index);
  if (report) Host().ParamChanged(index, value);
}

void TVanticPlugin::SetParamRaw(int index, std::int32_t value, bool updateEditor, bool normalized) {
  ParamEntry entry;
  if (!FindParam(index, entry)) return;
  // A normalized value holds the bits of a float from 0 to 1, not a number in the parameter's
  // units.
  if (normalized) {
    value = entry.FromFloat(std::bit_cast<float>(value));
  } else if (entry.IsFloat()) {
    // This copy has the limits but no float mark, so ToFloat scales the integer. With limits of 0
    // and 200, 50 is sent as the bits of 0.25.
    const ParamEntry integer{entry.Minimum, entry.Maximum};
    value = std::bit_cast<std::int32_t>(integer.ToFloat(value));
  }
  AccessParam(index, value, ParamAccess::Set | (updateEditor ? ParamAccess::UpdateEditor : 0));
}

String TVanticPlugin::GetParamName(int index) { return ItemText(ItemName::Param, index); }

// The value is converted to the plug-in's raw form first, and the parameter itself is not changed.
// An unknown index gives an empty text.
String TVanticPlugin::GetParamDisplayFor(int index, float value) {
  ParamEntry entry;
  return FindParam(index, entry) ? ItemText(ItemName::ParamValue, index, entry.FromFloat(value)) : String();
}

std::int32_t TVanticPlugin::GetParamKind(int index) {
  return static_cast<std::int32_t>(Dispatch(PlugMessage::ParamKind, index));
}

String TVanticPlugin::GetOutputControllerName(int index) {
  if (index < 0 || index >= OutputControllerCount) return {};
  return ItemText(ItemName::OutputController, index);
}

}  // namespace meshlo
