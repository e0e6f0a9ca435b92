#include <algorithm>
#include <cmath>

#include "platform/Numbers.h"
#include "runtime/ChunkStream.h"
#include "settings/Translation.h"
#include "vst/FxFile.h"
#include "vst/Vst3Plugin.h"
#include "vst/VstPresetFile.h"

// The saved state consists of a version and a sequence of chunks.

namespace meshlo {

using namespace vst3;

namespace {

constexpr std::uint32_t StateVersion = 1;
enum StateChunk : std::uint32_t {
  Options = 1,
  ControllerState = 2,
  ComponentState = 3,
  ParamMap = 4,
  PendingParams = 5,  // ID and value of each parameter change that no block has delivered yet
};
constexpr std::size_t OptionRecordSize = 64;
constexpr std::uint32_t CyclePositionsBit = 1;
constexpr StringView SettingFailed = u"Error|There was an error setting the state of the VST3 plugin \"%s\".";
constexpr StringView ComponentLost = u"The component state wasn't restored.";

/// Returns whether the plug-in accepted a call for its state. Plug-ins that have no such state return kNotImplemented.
bool IsAccepted(tresult result) { return result == kResultOk || result == kNotImplemented; }

/// Returns a VST 2 bank in the form that the VST 3 version of the plug-in expects.
std::vector<std::byte> WrapVst2Bank(std::int32_t uniqueId, std::int32_t version, std::vector<std::byte> chunk) {
  TMemoryStream stream;
  constexpr std::uint32_t headerSize = 8, wrapVersion = 1, bypass = 0;
  for (std::uint32_t number : {FourCCToInt("VstW"), headerSize, wrapVersion, bypass}) {
    stream.Put(SwapBytes32(number));
  }
  FxRecord bank;
  bank.Kind = FxKind::ChunkBank;
  bank.Version = 2;
  bank.FxID = uniqueId;
  bank.FxVersion = version;
  bank.Count = 1;
  bank.Chunk = std::move(chunk);
  WriteFxChunks(stream, {&bank, 1});
  return stream.Take();
}

}  // namespace

/// Some plug-ins return an error if they have no state. It is only reported if the component had a state before.
TVST3Plugin::StateResult TVST3Plugin::GetState(TVST3BStream& stream, bool ofController) {
  try {
    FlushEditorParams();
    const tresult result =
        GuardedCall([&] { return ofController ? controller_->getState(&stream) : GetComponentState(stream); });
    if (result == kResultOk && !ofController) hasState_ = true;
    if (result == kResultOk) return StateResult::Done;
    if (ofController || result == kNotImplemented || !hasState_) return StateResult::None;
  } catch (const Exception& e) {
    Log(u"  Exception message: " + e.Message());
  }
  ReportStateError(u"Error|There was an error getting the state of the VST3 plugin \"%s\".",
                   u"The state wasn't saved.");
  return StateResult::Failed;
}

/// Reads the component's state. If the component has not applied the loaded state yet, provides the loaded one instead.
tresult TVST3Plugin::GetComponentState(TVST3BStream& stream) {
  // Read before the state, because a block may be processed at any time.
  const bool mayBeLate = awaitsBlock_.load(std::memory_order_acquire);
  const tresult result = component_->getState(&stream);
  if (!mayBeLate) {
    lateState_ = {};
  } else if (std::ranges::equal(stream.Memory.Bytes(), lateState_.Returned)) {
    stream.Memory = TMemoryStream(lateState_.Loaded);
  }
  return result;
}

/// Returns kResultOk if the component then has this state, because some plug-ins report an error although they have
/// accepted it.
tresult TVST3Plugin::SetComponentState(TVST3BStream& stream) {
  const tresult result = GuardedCall([&] { return component_->setState(&stream); });
  const auto current = MakeVst3Object<TVST3BStream>();
  TryGuardedCall([&] { component_->getState(current.get()); });
  const auto loaded = stream.Memory.Bytes(), returned = current->Memory.Bytes();
  if (std::ranges::equal(loaded, returned)) {
    awaitsBlock_.store(false, std::memory_order_relaxed);
    return kResultOk;
  }
  if (IsAccepted(result)) {
    lateState_ = {{loaded.begin(), loaded.end()}, {returned.begin(), returned.end()}};
    awaitsBlock_.store(true, std::memory_order_relaxed);
  }
  return result;
}

bool TVST3Plugin::SetState(std::vector<std::byte> component, std::vector<std::byte> controller, bool hasController) {
  DropParamChanges();
  bool taken = true;
  const auto give = [&](TVST3BStream& stream, auto call, StringView consequence) {
    stream.Memory.SetPosition(0);
    String reason = u"refused";
    try {
      if (GuardedCall([&] { return call(&stream); })) return true;
    } catch (const Exception& e) {
      reason = e.Message();
    }
    if (taken) ReportStateError(SettingFailed, consequence);
    taken = false;
    Log(u"  Exception message: " + reason);
    return false;
  };
  const auto stream = MakeVst3Object<TVST3BStream>();
  if (!component.empty()) {
    stream->Memory = TMemoryStream(std::move(component));
    const auto set = [&](TVST3BStream* s) { return IsAccepted(SetComponentState(*s)); };
    const bool isNew = give(*stream, set, ComponentLost);
    hasState_ = true;
    // The result is ignored, because many controllers return arbitrary values.
    const auto tell = [&](IBStream* s) { return controller_->setComponentState(s), true; };
    if (isNew && !singleComponent_) give(*stream, tell, ComponentLost);
  }
  if (hasController) {
    stream->Memory = TMemoryStream(std::move(controller));
    const auto set = [&](IBStream* s) { return controller_->setState(s), true; };
    give(*stream, set, u"The controller state wasn't restored.");
  }
  return taken;
}

bool TVST3Plugin::SaveRestoreState(TStream& stream, bool save) {
  if (!component_ || IsShell) return true;
  return save ? SaveState(stream) : RestoreState(stream);
}

/// Returns the parameter changes that the processor receives with the current or a later block. Until then, its state
/// lacks them.
std::vector<std::pair<ParamID, double>> TVST3Plugin::PendingChanges() {
  std::vector<std::pair<ParamID, double>> changes;
  {
    const std::scoped_lock lock(inputLock_);
    for (TVST3ParameterChanges* list : {inputChanges_.get(), pendingChanges_.get()}) {
      for (std::int32_t i = 0; IParamValueQueue* queue = list->getParameterData(i); ++i) {
        auto& [id, value] = changes.emplace_back(queue->getParameterId(), 0);
        std::int32_t offset = 0;
        queue->getPoint(queue->getPointCount() - 1, offset, value);
      }
    }
  }
  // The pitch wheel or a pedal would stay in its saved position.
  std::erase_if(changes, [this](const auto& change) { return FollowsMidi(change.first); });
  return changes;
}

bool TVST3Plugin::SaveState(TStream& stream) {
  stream.Put(StateVersion);
  const TChunkStreamRef chunks = MakeChunkStreamRef(stream, ChunkText::Utf16);
  TMemoryStream options;
  options.Put(cyclePositions_ ? CyclePositionsBit : 0u);
  options.SetSize(OptionRecordSize);
  WriteChunk(chunks, Options, options.Bytes());
  TMemoryStream changes;  // read first, because a block may deliver them at any time
  for (const auto& [id, value] : PendingChanges()) {
    changes.Put(id);
    changes.Put(value);
  }
  bool saved = true;
  for (const StateChunk id : {ComponentState, ControllerState}) {
    const auto state = MakeVst3Object<TVST3BStream>();
    const StateResult result = GetState(*state, id == ControllerState);
    if (result == StateResult::Done) WriteChunk(chunks, id, state->Memory.Bytes());
    saved = saved && result != StateResult::Failed;
  }
  std::vector<std::int32_t> ids;  // also those of parameters that the plug-in lacks at present
  {
    const std::scoped_lock lock(paramLock_);
    ids.assign(slotOfIndex_.size(), -1);
    for (const auto& [id, index] : indexOfId_) ids[static_cast<std::size_t>(index)] = static_cast<std::int32_t>(id);
  }
  TMemoryStream map;
  map.Put(static_cast<std::uint32_t>(ids.size()));
  map.Put(std::as_bytes(std::span(ids)));
  WriteChunk(chunks, ParamMap, map.Bytes());
  if (changes.Size() > 0) WriteChunk(chunks, PendingParams, changes.Bytes());
  return saved;
}

bool TVST3Plugin::RestoreState(TStream& stream) {
  std::uint32_t version = 0;
  if (stream.Read(&version, sizeof version) != sizeof version) return false;
  if (version > StateVersion) {
    ReportStateError(SettingFailed, ComponentLost);
    return false;
  }
  const TChunkStreamRef chunks = MakeChunkStreamRef(stream, ChunkText::Utf16);
  std::vector<std::byte> component, controller, map, changes;
  bool hasController = false;
  while (chunks.More()) {
    const TChunkInfo chunk = ReadChunkHeader(chunks);
    if (!chunk.IsWhole && (chunk.ID == ComponentState || chunk.ID == ControllerState)) {
      ReportStateError(SettingFailed, ComponentLost);
      return false;
    }
    switch (chunk.ID) {
      case Options: {
        const auto bytes = ReadChunkData(chunks, chunk, OptionRecordSize);
        cyclePositions_ = ByteReader(bytes).Get<std::uint32_t>() & CyclePositionsBit;
        break;
      }
      case ComponentState:
        component = ReadChunkData(chunks, chunk);
        break;
      case ControllerState:
        controller = ReadChunkData(chunks, chunk);
        hasController = true;
        break;
      case ParamMap:
        map = ReadChunkData(chunks, chunk);
        break;
      case PendingParams:
        changes = ReadChunkData(chunks, chunk);
        break;
      default:
        break;
    }
    SkipChunk(chunks, chunk);
  }
  const bool taken = SetState(std::move(component), std::move(controller), hasController);
  RestoreParamMap(map);
  if (taken) RestoreChanges(changes);
  return taken;
}

/// Gives the parameters the indexes that were saved with the state. Indexes that are already in use stay, unless the
/// state has replaced all parameters of the plug-in.
void TVST3Plugin::RestoreParamMap(std::span<const std::byte> chunk) {
  ByteReader reader(chunk);
  const std::size_t count = reader.BoundedCount(reader.Get<std::uint32_t>(), sizeof(std::int32_t));
  if (count == 0) return;
  std::unordered_map<ParamID, int> saved;
  for (std::size_t i = 0; i < count; ++i) {
    const auto id = reader.Get<std::int32_t>();
    if (id != -1) saved.emplace(static_cast<ParamID>(id), static_cast<int>(i));
  }
  if (indexesInUse_) {
    const auto isSaved = [&](const ParamSlot& slot) { return saved.contains(slot.Info.id); };
    if (std::ranges::any_of(params_, isSaved)) return;
    UpdateParameterList();
    if (std::ranges::none_of(params_, isSaved)) return;
  }
  const std::scoped_lock lock(paramLock_);
  indexOfId_ = std::move(saved);
  slotOfIndex_.assign(count, -1);
  RebuildParamIndexMap();
}

void TVST3Plugin::RestoreChanges(std::span<const std::byte> chunk) {
  ByteReader reader(chunk);
  while (reader.Remaining() >= sizeof(ParamID) + sizeof(double)) {
    const auto id = reader.Get<ParamID>();
    const auto value = reader.Get<double>();
    ParameterInfo info;
    if (std::isfinite(value) && FindParam(ParamIndexOf(id), info)) QueueParamChange(id, 0, value);
  }
  FlushEditorParams();
}

/// Restores the state of a VST 2 plug-in without chunks, which consists of parameter values. The VST 3 version has the
/// same parameters, and others that the user cannot set. Changes that no block has delivered yet stay queued, because
/// only values that differ from them are set.
bool TVST3Plugin::RestoreVst2Values(const TVst2State& saved) {
  std::vector<int> params;
  for (int i = 0; i < ParamCount; ++i) {
    constexpr std::int32_t kinds = ParamFlag::Plain | ParamFlag::ReadOnly | ParamFlag::SelectsProgram;
    if ((GetParamFlags(i) & kinds) == ParamFlag::Plain) params.push_back(i);
  }
  const std::size_t programs = std::max<std::size_t>(saved.Names.size(), 1);
  if (saved.Values.size() != programs * params.size()) return saved.Values.empty();
  const auto current = static_cast<std::size_t>(saved.Program.value_or(0));
  auto value = current < programs ? current * params.size() : 0;
  for (const int param : params) ChangeParam(param, saved.Values[value++], false);
  return true;
}

bool TVST3Plugin::RestoreVst2Bank(std::int32_t uniqueId, std::int32_t version, std::vector<std::byte> chunk) {
  DropParamChanges();
  const auto state = MakeVst3Object<TVST3BStream>(WrapVst2Bank(uniqueId, version, std::move(chunk)));
  const bool taken = SetComponentState(*state) == kResultOk;
  state->Memory.SetPosition(0);
  if (!singleComponent_) GuardedCall([&] { controller_->setComponentState(state.get()); });
  return taken;
}

bool TVST3Plugin::LoadVst2Chunk(TStream& stream, std::int32_t uniqueId, std::int32_t version) {
  if (!component_) return false;
  String reason = u"refused";
  try {
    TVst2State saved = ReadVst2State(stream, false);
    cyclePositions_ = saved.CyclePositions;
    const bool taken =
        saved.Chunk.empty() ? RestoreVst2Values(saved) : RestoreVst2Bank(uniqueId, version, std::move(saved.Chunk));
    if (taken) return true;
  } catch (const Exception& e) {
    reason = e.Message();
  }
  Log(u"  Exception message: " + reason);
  Host().MessageBox(
      FormatText(
          TranslateText(u"Error|There was an error setting the state of a VST2 plugin in the VST3 plugin \"%s\"."),
          {Name}),
      MessageStyle::Warning);
  return false;
}

bool TVST3Plugin::LoadVstPreset(TStream& stream) {
  using Block = TVSTPresetFile::Block;
  const auto preset = TVSTPresetFile::Read(stream);
  if (!component_ || !preset || !preset->IsFor(FUID(Record.ClassId)) || !preset->Has(Block::ComponentState))
    return false;
  DropParamChanges();
  const auto give = [&](Block block, auto call) {
    const auto window = MakeVst3Object<TVST3BStream>(preset->Data(block));
    return IsAccepted(GuardedCall([&] { return call(window.get()); }));
  };
  if (!give(Block::ComponentState, [&](TVST3BStream* s) { return SetComponentState(*s); })) return false;
  // The processor now has the preset, so errors of the controller are ignored. Many controllers return arbitrary
  // values.
  if (!singleComponent_) give(Block::ComponentState, [&](IBStream* s) { return controller_->setComponentState(s); });
  if (preset->Has(Block::ControllerState)) {
    give(Block::ControllerState, [&](IBStream* s) { return controller_->setState(s); });
  }
  return true;
}

bool TVST3Plugin::SaveVstPreset(TStream& stream, std::string_view metaInfo) {
  using Block = TVSTPresetFile::Block;
  if (!component_) return false;
  FlushEditorParams();
  TVSTPresetFile preset{FUID(Record.ClassId)};
  const auto take = [&](Block block, auto call) {
    const auto state = MakeVst3Object<TVST3BStream>();
    const bool accepted = IsAccepted(GuardedCall([&] { return call(state.get()); }));
    if (accepted) preset.Add(block, state->Memory.Take());
    return accepted;
  };
  if (!take(Block::ComponentState, [&](TVST3BStream* s) { return GetComponentState(*s); }) ||
      !take(Block::ControllerState, [&](IBStream* s) { return controller_->getState(s); })) {
    return false;
  }
  const auto info = std::as_bytes(std::span(metaInfo));
  if (!info.empty()) preset.Add(Block::MetaInfo, {info.begin(), info.end()});
  preset.Write(stream);
  return true;
}

}  // namespace meshlo
