#include <algorithm>
#include <array>

#include "platform/GuardedCall.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"
#include "vst/VstPlugin.h"
#include "vst/VstPresetFile.h"

// The saved state, as it is written: version, flags, -2, a 64-bit chunk size, the current program, then the plug-in's
// bank chunk, or for a plug-in without chunks its parameter values and program names. Projects hold older forms too.

namespace meshlo {

using namespace vst2;

namespace {

constexpr std::int32_t StateVersion = -9;
constexpr std::int32_t EmptyStateMarker = 123456;
constexpr std::int32_t LongSizeFollows = -2;
constexpr std::size_t StoredNameSize = 25;

enum StateFlag : std::uint8_t { AllPrograms = 1, NoCyclePositions = 2, TracksPrograms = 4, ProgramChunks = 8 };

/// A chunk size, which some versions keep in 32 bits. False at the end of the stream.
bool ReadSize(TStream& stream, std::int64_t& size) {
  std::int32_t shortSize;
  if (stream.Read(&shortSize, sizeof shortSize) != sizeof shortSize) return false;
  size = shortSize;
  return shortSize != LongSizeFollows || stream.Read(&size, sizeof size) == sizeof size;
}

std::int32_t ReadProgram(TStream& stream) {
  std::int32_t program = 0;
  return stream.Read(&program, sizeof program) == sizeof program ? program : 0;
}

/// Raises EReadError when the stream does not hold so much.
std::vector<std::byte> ReadChunk(TStream& stream, std::int64_t size) {
  if (size > stream.Remaining()) throw EReadError("The chunk is cut off");
  std::vector<std::byte> chunk(static_cast<std::size_t>(std::max<std::int64_t>(size, 0)));
  stream.ReadBuffer(chunk.data(), static_cast<std::int64_t>(chunk.size()));
  return chunk;
}

std::int32_t BoundedCount(TStream& stream, std::int32_t count, std::size_t itemSize) {
  if (count < 0 || count > stream.Remaining() / static_cast<std::int64_t>(itemSize)) {
    throw EReadError("The state holds less than it says");
  }
  return count;
}

String ReadStoredName(TStream& stream) {
  std::array<char, StoredNameSize> name;
  stream.ReadBuffer(name.data(), name.size());
  name.back() = 0;
  return ToUtf16(name.data());
}

void WriteStoredName(TStream& stream, StringView name) {
  std::array<char, StoredNameSize> text{};
  CopyUtf8(text.data(), text.size(), name);
  stream.WriteBuffer(text.data(), text.size());
}

}  // namespace

void TVSTPlugin::ReportStateError(StringView what, StringView consequence) {
  const String message = ReplaceAll(TranslateText(what), u"%s", Name) + u"\r\n" + TranslateText(consequence);
  Log(message);
  Host().MessageBox(message, MessageStyle::Warning);
}

bool TVSTPlugin::SaveRestoreState(TStream& stream, bool save, bool /*paramList*/) {
  if (!effect_) return false;
  Log(save ? u"TVSTPlugin - SAVE" : u"TVSTPlugin - RESTORE", false, 1);
  if (save) {
    const bool saved = SaveState(stream);
    Log(u"Finished (SAVE)", false, -1);
    return saved;
  }
  bool restored = false;
  const During loading(Loading, true);
  try {
    const int oldProgram = GetProgramIndex();
    const bool oldOwnPrograms = GetOption(OwnPrograms);
    try {
      restored = RestoreState(stream);
    } catch (...) {
      options_[OwnPrograms] = oldOwnPrograms;
      SelectProgram(oldProgram);
      throw;
    }
  } catch (const EReadError&) {
    ReportStateError(u"Error|An error occurred reading the state of the plugin \"%s\".",
                     u"The project may still work, but might be unstable. We suggest you revert to a backup of your "
                     u"project.");
  } catch (const Exception& e) {
    Log(e.Message());
    ShowRestartWarning(
        ReplaceAll(TranslateText(u"Error|There was an error loading the settings for the plugin \"%s\"."), u"%s",
                   Name) +
        u"\r\n" + TranslateText(u"Its settings are not loaded."));
  }
  Log(u"Finished (RESTORE)", false, -1);
  return restored;
}

bool TVSTPlugin::SaveState(TStream& stream) {
  const bool chunks = HasFlag(effFlagsProgramChunks);
  stream.Put(StateVersion);
  stream.Put(static_cast<std::uint8_t>((GetOption(OwnPrograms) ? AllPrograms : 0) |
                                       (GetOption(CyclePositions) ? 0 : NoCyclePositions) |
                                       (GetOption(TrackPrograms) ? TracksPrograms : 0) | (chunks ? ProgramChunks : 0)));
  std::vector<std::byte> chunk;
  if (chunks) {
    try {
      chunk = GetChunk(false);
    } catch (const Exception& e) {
      Log(u"EXCEPTION (effGetChunk): " + e.Message());
      ShowRestartWarning(ReplaceAll(TranslateText(u"Error|There was an error retrieving the settings from the VST "
                                                  u"plugin \"%s\". Its settings will not be saved."),
                                    u"%s", Name));
      return false;
    }
  }
  const int program = GetProgramIndex();
  try {
    stream.Put(LongSizeFollows);
    stream.Put(static_cast<std::int64_t>(chunk.size()));
    stream.Put(program < effect_->numPrograms && !isVst1_ ? program : 0);
    if (chunk.empty()) {
      SaveValues(stream);
    } else {
      stream.Put(std::span<const std::byte>(chunk));
    }
    return true;
  } catch (const Exception& e) {
    Log(u"EXCEPTION (S.WriteBuffer): " + e.Message());
    ReportStateError(u"Error|There was an error writing the settings for the vst plugin \"%s\".",
                     u"The settings may not have been saved.");
    return false;
  }
}

void TVSTPlugin::SaveValues(TStream& stream) {
  const int current = GetProgramIndex();
  if (!GetOption(OwnPrograms)) {
    stream.Put(effect_->numParams);
    for (int i = 0; i < effect_->numParams; ++i) stream.Put(GetParamValue(i));
    stream.Put<std::int32_t>(1);
    WriteStoredName(stream, GetProgramName(current));
    return;
  }
  const int programs = isVst1_ ? 1 : std::max(1, effect_->numPrograms);
  const int count = HasFlag(effFlagsProgramChunks) ? 0 : programs * effect_->numParams;
  std::vector<String> names;
  stream.Put(count);
  for (int program = 0; count > 0 && program < programs; ++program) {
    if (programs > 1) SelectProgram(program);
    names.push_back(isVst1_ ? ReadText(effGetProgramName, 0, 0, 64) : GetProgramName(program));
    for (int i = 0; i < effect_->numParams; ++i) stream.Put(GetParamValue(i));
  }
  if (GetProgramIndex() != current) SelectProgram(current);
  stream.Put(static_cast<std::int32_t>(names.size()));
  for (const String& name : names) WriteStoredName(stream, name);
}

bool TVSTPlugin::RestoreState(TStream& stream) {
  const bool oldOwnPrograms = GetOption(OwnPrograms);
  const auto version = stream.Get<std::int32_t>();
  if (version == EmptyStateMarker) return true;
  if (version < StateVersion) throw EReadError("The state is of a later version");

  bool taken = true, hasChunk = false;
  int program = GetProgramIndex();
  if (program != 0) SelectProgram(0);
  const auto validProgram = [&](std::int32_t p) { return p >= 0 && p < effect_->numPrograms ? p : 0; };
  bool allPrograms = oldOwnPrograms;
  if (version <= -6) {
    const auto flags = stream.Get<std::uint8_t>();
    allPrograms = flags & AllPrograms;
    options_[CyclePositions] = !(flags & NoCyclePositions);
    options_[TrackPrograms] = true;
  }
  options_[OwnPrograms] = true;  // while the plug-in's programs are written

  constexpr std::int64_t noSizeYet = -3;
  std::int64_t size = version >= 0 ? -1 : noSizeYet;
  std::int32_t count = version;
  if (version <= -5 && !ReadSize(stream, size)) size = 0;
  if (version == -7 && size == 0 && HasFlag(effFlagsProgramChunks)) count = ReadProgram(stream);
  if (version <= -6) program = validProgram(ReadProgram(stream));
  if (size > 0 || size == noSizeYet) {
    if (version == -5 || version == -4) program = validProgram(ReadProgram(stream));
    if (version >= -4 && !ReadSize(stream, size)) throw EReadError("The state has no size");
    if (size > 0) {
      const std::vector<std::byte> chunk = ReadChunk(stream, size);
      hasChunk = true;
      const bool asProgram = version == -6 && !allPrograms;
      SelectProgram(program);  // afterwards it would take back what the chunk says of it
      try {
        RestoreChunk(chunk, asProgram);
      } catch (const Exception& e) {
        taken = false;
        Log(e.Message());
        ReportStateError(u"Error|There was an error sending the settings to the vst plugin \"%s\".",
                         u"The settings have not been loaded.");
      }
    }
  }
  const bool valuesFollow = version == -2 || (version <= -5 && (size == 0 || size == -1));
  if (valuesFollow) count = stream.Remaining() > 0 ? stream.Get<std::int32_t>() : -1;
  if (count >= 0) RestoreValues(stream, version, count, allPrograms, program);
  if (!isVst1_ && !hasChunk) SelectProgram(program);

  options_[OwnPrograms] = allPrograms;
  currentProgram_ = allPrograms ? TProgramState() : CaptureProgramState();
  NotifyPluginChanged(PluginChangeFlag::Display, true);
  IdleEditors(false);
  return taken;
}

void TVSTPlugin::RestoreChunk(std::span<const std::byte> chunk, bool asProgram) {
  // Some plug-ins take it for a text, and read on to its end.
  std::vector<std::byte> text(chunk.begin(), chunk.end());
  text.resize(chunk.size() + sizeof(char32_t));
  Dispatch(effSetChunk, asProgram, static_cast<std::intptr_t>(chunk.size()), text.data());
}

void TVSTPlugin::RestoreValues(TStream& stream, std::int32_t version, std::int32_t count, bool allPrograms,
                               int& program) {
  std::vector<float> values(static_cast<std::size_t>(BoundedCount(stream, count, sizeof(float))));
  stream.ReadBuffer(values.data(), static_cast<std::int64_t>(values.size() * sizeof(float)));
  Dispatch(effBeginSetProgram);
  if (version <= -6 && !isVst1_) SelectProgram(program);
  const int params = effect_->numParams;
  const bool spread = static_cast<std::int64_t>(count) == static_cast<std::int64_t>(params) * effect_->numPrograms;
  if (spread) SelectProgram(0);
  if (isVst1_ && count > params) values.resize(static_cast<std::size_t>(std::max(0, params)));
  int index = 0;
  for (const float value : values) {
    if (index >= params) {
      if (!spread) break;
      SelectProgram(GetProgramIndex() + 1);
      index = 0;
    }
    // Some plug-ins sound otherwise once one of their defaults was set.
    if (GetParamValue(index) != value) SetParamValue(index, value, false, false);
    ++index;
  }
  if (stream.Remaining() >= 4) {
    const std::int32_t names = BoundedCount(stream, stream.Get<std::int32_t>(), StoredNameSize);
    if (names > 0 && !allPrograms && version < -5) {
      WriteProgramName(program, ReadStoredName(stream), false);
    } else {
      for (int i = 0; i < names; ++i) WriteProgramName(i, ReadStoredName(stream), false);
    }
  }
  if (version == -5 && stream.Remaining() >= 4) program = stream.Get<std::int32_t>();
  Dispatch(effEndSetProgram);
}

std::vector<std::byte> ReadVst2StateChunk(TStream& stream, bool& cyclePositions) {
  cyclePositions = true;
  std::int32_t version = 0;
  if (stream.Read(&version, sizeof version) != sizeof version || version >= 0 || version < StateVersion) return {};
  if (version <= -6) {
    std::uint8_t flags = 0;
    stream.Read(&flags, sizeof flags);
    cyclePositions = !(flags & NoCyclePositions);
  }
  std::int64_t size = -3;
  if (version <= -5 && !ReadSize(stream, size)) return {};
  if (version <= -6) ReadProgram(stream);
  if (size > 0 && version == -5) ReadProgram(stream);
  if (version == -4) ReadProgram(stream);
  if (version >= -4 && !ReadSize(stream, size)) return {};
  if (size <= 0 || size > stream.Remaining()) return {};
  return ReadChunk(stream, size);
}

bool TVSTPlugin::ConfirmPresetID(std::int32_t id) {
  if (id != 0) return id == uniqueId_;
  return Host().MessageBox(TranslateText(u"This preset has an invalid ID. Do you want to try to load it anyway?"),
                           MessageStyle::Question) == MessageStyle::YesButton;
}

void TVSTPlugin::LoadCubasePreset(TStream& stream) {
  if (!effect_) return;
  Log(u"LoadCubasePreset", false, 1);
  if (effect_->uniqueID) uniqueId_ = effect_->uniqueID;
  std::vector<FxRecord> records;
  ReadFxChunks(stream, records);
  const auto refuse = [this] { ShowHint(TranslateText(u"^eThis preset is not for this plugin"), 0); };
  if (records.empty()) {
    refuse();
    return Log(u"Finished (LoadCubasePreset)", false, -1);
  }

  const FxRecord& first = records.front();
  const auto code = [](auto number) { return IntToFourCC(static_cast<std::uint32_t>(number)); };
  Log(FormatText(u"unique=%s magic=%s", {code(uniqueId_), code(first.Kind)}));
  Log(u"id=" + code(first.FxID));
  const int current = GetProgramIndex();
  const auto setValues = [&](const FxRecord& record, bool forceEditors) {
    const int count = std::min<std::int32_t>(ParamCount, static_cast<std::int32_t>(record.Values.size()));
    for (int i = 0; i < count; ++i) SetParamValue(i, record.Values[static_cast<std::size_t>(i)], forceEditors, true);
  };
  const bool isChunk = first.Kind == FxKind::ChunkProgram || first.Kind == FxKind::ChunkBank;
  if (!ConfirmPresetID(first.FxID) || (isChunk && !HasFlag(effFlagsProgramChunks))) {
    refuse();
  } else if (isChunk) {
    RestoreChunk(first.Chunk, first.Kind == FxKind::ChunkProgram);
  } else if (first.Kind == FxKind::Program) {
    WriteProgramName(current, first.ProgramName(), false);
    setValues(first, true);
  } else {
    const std::size_t programs =
        std::min(records.size() - 1, static_cast<std::size_t>(std::max(0, effect_->numPrograms)));
    for (std::size_t i = 0; i < programs; ++i) {
      const FxRecord& record = records[i + 1];
      const bool hasChunk = record.Kind == FxKind::ChunkProgram && HasFlag(effFlagsProgramChunks);
      if (record.Kind != FxKind::Program && !hasChunk) continue;
      SelectProgram(static_cast<int>(i));
      if (hasChunk) RestoreChunk(record.Chunk, true);
      WriteProgramName(static_cast<int>(i), record.ProgramName(), false);
      setValues(record, false);
    }
    SelectProgram(current);
  }
  if (currentProgram_.IsValid()) currentProgram_ = GetOption(OwnPrograms) ? TProgramState() : CaptureProgramState();
  UpdatePluginInfo();
  NotifyPluginChanged(PluginChangeFlag::Display, false);
  SelectProgram(GetProgramIndex());
  Log(u"Finished (LoadCubasePreset)", false, -1);
}

FxRecord TVSTPlugin::ProgramRecord(int program) {
  FxRecord record;
  record.SetProgramName(GetProgramName(program));
  record.Count = std::max(0, effect_->numParams);
  for (int i = 0; i < record.Count; ++i) record.Values.push_back(GetParamValue(i));
  record.ByteSize = static_cast<std::uint32_t>(48 + 4 * record.Count);
  return record;
}

void TVSTPlugin::SaveCubasePreset(TStream& stream, bool asProgram) {
  if (!effect_) return;
  Log(u"SaveCubasePreset", false, 1);
  if (effect_->uniqueID) uniqueId_ = effect_->uniqueID;
  const int current = GetProgramIndex();
  std::vector<FxRecord> records(1);
  FxRecord& first = records.front();
  if (HasFlag(effFlagsProgramChunks)) {
    first.Chunk = GetChunk(asProgram);
    first.Kind = asProgram ? FxKind::ChunkProgram : FxKind::ChunkBank;
    first.Count = asProgram ? 1 : effect_->numPrograms;
    first.ByteSize = static_cast<std::uint32_t>((asProgram ? 52 : 152) + first.Chunk.size());
  } else if (asProgram) {
    first = ProgramRecord(current);
  } else {
    first.Kind = FxKind::Bank;
    first.Count = effect_->numPrograms;
    first.ByteSize = static_cast<std::uint32_t>(148 + effect_->numPrograms * (56 + 4 * effect_->numParams));
    for (int i = 0; i < effect_->numPrograms; ++i) {
      SelectProgram(i);
      records.push_back(ProgramRecord(i));
    }
    SelectProgram(current);
  }
  for (FxRecord& record : records) {
    record.FxID = uniqueId_;
    record.FxVersion = effect_->version;
  }
  WriteFxChunks(stream, records);
  Log(u"Finished (SaveCubasePreset)", false, -1);
}

bool TVSTPlugin::LoadVstPreset(TStream& stream) {
  const auto preset = TVSTPresetFile::Read(stream);
  if (!preset || !preset->IsFor(GetVst3ClassID()) || !preset->Has(TVSTPresetFile::Block::ComponentState)) return false;
  RestoreChunk(preset->Data(TVSTPresetFile::Block::ComponentState), false);
  if (currentProgram_.IsValid()) currentProgram_ = CaptureProgramState();
  return true;
}

}  // namespace meshlo
