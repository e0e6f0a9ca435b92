/*
 * Moves a plug-in's settings to and from streams, as project states, as presets made of FxRecords
 * and as VST 3 preset files. A plug-in with chunks hands over opaque bytes; otherwise parameter
 * values and names are copied, program by program if a bank is wanted. Selecting a program can
 * change the plug-in's values, so the order of selecting, setting chunks and writing values
 * matters throughout. A completed load ends by storing the current program again, so that a later
 * program change does not bring back settings from before it.
 */
#include <algorithm>
#include <array>

#include "platform/GuardedCall.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"
#include "vst/VstPlugin.h"
#include "vst/VstPresetFile.h"

// The format in which states are saved: version, flags, -2, a 64-bit chunk size, the current program, then the
// plug-in's bank chunk or, for a plug-in without chunks, its parameter values and program names. Vst2State also reads
// older formats.

namespace meshlo {

using namespace vst2;

namespace {

// Each name fills exactly NameSize bytes, so the names can be read back without lengths. The array
// starts as zeros, which pad the short ones.
void WriteStoredName(TStream& stream, StringView name) {
  std::array<char, TVst2State::NameSize> text{};
  CopyUtf8(text.data(), text.size(), name);
  stream.WriteBuffer(text.data(), text.size());
}

}  // namespace

bool TVSTPlugin::SaveRestoreState(TStream& stream, bool save) {
  if (!effect_) return false;
  Log(save ? u"TVSTPlugin - SAVE" : u"TVSTPlugin - RESTORE", 1);
  if (save) {
    const bool saved = SaveState(stream);
    Log(u"Finished (SAVE)", -1);
    return saved;
  }
  bool restored = false;
  // Set for the whole restore and put back on each way out, also after an exception.
  const During loading(loading_, true);
  try {
    const int oldProgram = GetCurrentProgram();
    const bool oldOwnPrograms = ownPrograms_;
    try {
      restored = RestoreState(stream);
    } catch (...) {
      // RestoreState switches ownPrograms_ on and selects other programs while it works. If it
      // throws halfway, both are put back here before the outer handlers report the error.
      ownPrograms_ = oldOwnPrograms;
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
        FormatText(TranslateText(u"Error|There was an error loading the settings for the plugin \"%s\"."), {Name}) +
        u"\r\n" + TranslateText(u"Its settings are not loaded."));
  }
  Log(u"Finished (RESTORE)", -1);
  return restored;
}

bool TVSTPlugin::SaveState(TStream& stream) {
  // Without chunks, saving a bank means reading each value, so a plug-in with too many of them
  // saves only its current program. The flag written below tells the reader which case applies.
  const bool chunks = HasFlag(effFlagsProgramChunks), all = ownPrograms_ && (chunks || CanReadAllValues());
  stream.Put(TVst2State::Version);
  stream.Put(static_cast<std::uint8_t>((all ? TVst2State::AllProgramsFlag : 0) |
                                       (cyclePositions_ ? 0 : TVst2State::NoCyclePositionsFlag) |
                                       TVst2State::TracksProgramsFlag | (chunks ? TVst2State::HasChunksFlag : 0)));
  const int program = GetCurrentProgram();
  std::span<const std::byte> chunk;  // owned by the plug-in
  if (chunks) {
    try {
      chunk = RequestChunk(false);
      // An empty chunk is an error only if the plug-in has given or taken one before. Otherwise
      // its values are saved instead. The exception goes to the handler just below, which warns
      // the user.
      if (chunk.empty() && hasChunk_) throw Exception(u"nothing");
      hasChunk_ = !chunk.empty();
    } catch (const Exception& e) {
      Log(u"EXCEPTION (effGetChunk): " + e.Message());
      ShowRestartWarning(FormatText(TranslateText(u"Error|There was an error retrieving the settings from the VST "
                                                  u"plugin \"%s\". Its settings will not be saved."),
                                    {Name}));
      return false;
    }
  }
  try {
    stream.Put(TVst2State::LongSizeFollows);
    stream.Put(static_cast<std::int64_t>(chunk.size()));
    // A number beyond the last program is saved as 0, and so is that of a VST 1 plug-in.
    stream.Put(program < CountPrograms() && !isVst1_ ? program : 0);
    if (chunk.empty()) {
      SaveValues(stream, all);
    } else {
      // The bytes are copied straight from the plug-in's memory, so the read itself is guarded.
      GuardedCall([&] { stream.Put(chunk); });
    }
    return true;
  } catch (const Exception& e) {
    Log(u"EXCEPTION (S.WriteBuffer): " + e.Message());
    ReportStateError(u"Error|There was an error writing the settings for the vst plugin \"%s\".",
                     u"The settings may not have been saved.");
    return false;
  }
}

void TVSTPlugin::SaveValues(TStream& stream, bool all) {
  std::vector<FxRecord> programs;
  // Both counts are then written as 0, which keeps the layout complete.
  if (all && HasFlag(effFlagsProgramChunks)) {
    // The plug-in returned an empty chunk, so there is nothing to save.
  } else if (all && !isVst1_ && CountPrograms() > 1) {
    programs = ProgramRecords();
  } else {
    programs.push_back(ProgramRecord(GetCurrentProgram()));
  }
  std::vector<float> values;
  // The values of the programs lie end to end: 4 programs with 10 parameters give 40 values.
  // RestoreValues recognises a bank by this total.
  for (const FxRecord& program : programs) values.insert(values.end(), program.Values.begin(), program.Values.end());
  stream.Put(static_cast<std::int32_t>(values.size()));
  stream.Put(std::as_bytes(std::span(values)));
  stream.Put(static_cast<std::int32_t>(programs.size()));
  for (const FxRecord& program : programs) WriteStoredName(stream, program.ProgramName());
}

// Returns false only if the plug-in refused the chunk. An empty state counts as restored, and
// errors in reading the stream leave as exceptions.
bool TVSTPlugin::RestoreState(TStream& stream) {
  TVst2State state = ReadVst2State(stream, HasFlag(effFlagsProgramChunks));
  if (state.IsEmpty) return true;
  // A state that does not say whether it holds all programs leaves the present setting as it is.
  const bool allPrograms = state.AllPrograms.value_or(ownPrograms_);
  if (state.AllPrograms) cyclePositions_ = state.CyclePositions;
  ownPrograms_ = true;  // while the plug-in's programs are written
  int program = state.Program.value_or(GetCurrentProgram());
  // An unusable program number does not make the state fail; the first program is taken instead.
  if (program < 0 || program >= CountPrograms()) program = 0;
  if (GetCurrentProgram() != 0) SelectProgram(0);

  bool taken = true;
  // Must be read before the chunk is moved away below, since the last selection depends on it too.
  const bool hasChunk = !state.Chunk.empty();
  if (hasChunk) {
    SelectProgram(program);  // selecting it afterwards would undo what the chunk changes
    try {
      RestoreChunk(std::move(state.Chunk), state.IsProgramChunk);
    } catch (const Exception& e) {
      taken = false;
      Log(e.Message());
      ReportStateError(u"Error|There was an error sending the settings to the vst plugin \"%s\".",
                       u"The settings have not been loaded.");
    }
  }
  if (!state.Values.empty() || !state.Names.empty()) RestoreValues(state, program);
  // With a chunk, the program was selected before the chunk was set and is not selected again
  // here.
  if (!isVst1_ && !hasChunk) SelectProgram(program);

  // Needs its final value before StoreCurrentProgram, which captures the program only if this is
  // false.
  ownPrograms_ = allPrograms;
  UpdateProgramName();
  StoreCurrentProgram();
  Host().PluginChanged(PluginChangeFlag::Display);
  return taken;
}

/// Sets a chunk and restarts the plug-in. Some plug-ins apply parts of a chunk only when they are activated.
void TVSTPlugin::RestoreChunk(std::vector<std::byte> chunk, bool asProgram) {
  // Taken before the padding is added: a chunk of 100 bytes is announced as 100, and the zeros
  // after it are not counted.
  const auto size = static_cast<std::intptr_t>(chunk.size());
  chunk.resize(chunk.size() + TVst2State::ChunkRoom);  // some plug-ins read it as a string, up to a terminating zero
  Dispatch(effSetChunk, asProgram, size, chunk.data());
  hasChunk_ = true;
  {
    // The pause covers only the restart and ends with this block, before the late values are
    // reported.
    const ProcessingPause pause(*this);
    Reset();
  }
  // Some plug-ins report their parameters before the new values apply. If these values were read again later, the host
  // would take them for changes that the user makes after opening a project.
  ReportLateValues();
}

/// Loads a bank that replaces all settings. If each program must be selected to read the names, the bank is loaded a
/// second time afterwards, because selecting may change it.
void TVSTPlugin::LoadBank(std::vector<std::byte> chunk) {
  if (programNames_) {
    const ProcessingPause pause(*this);  // so that the selections are not audible
    // Passes a copy, because the same bytes are needed again after the names are read.
    RestoreChunk(chunk, false);
    ReadProgramNames();
  }
  RestoreChunk(std::move(chunk), false);
}

void TVSTPlugin::RestoreValues(const TVst2State& state, int program) {
  Dispatch(effBeginSetProgram);
  if (state.AllPrograms && !isVst1_) SelectProgram(program);
  const int params = CountParams();
  const auto count = static_cast<std::int64_t>(state.Values.size());
  // With 10 parameters and 4 programs, 40 values fill the whole bank, while 10 values go to one
  // program only.
  const bool spread = count == static_cast<std::int64_t>(params) * CountPrograms();
  if (spread) SelectProgram(0);
  int index = 0;
  for (const float value : state.Values) {
    // A program is full, so the next value belongs to parameter 0 of the following one. In a bank
    // with 10 parameters, the 11th value does this. Without a bank, surplus values are dropped.
    if (index >= params) {
      if (!spread || isVst1_) break;
      SelectProgram(GetCurrentProgram() + 1);
      index = 0;
    }
    ChangeParam(index++, value, false);
  }
  // True only if the state says that it holds a single program. Its one name then goes to the
  // selected program, while otherwise the names are numbered from program 0.
  const bool onlyCurrent = state.AllPrograms && !*state.AllPrograms;
  for (int i = 0; i < std::ssize(state.Names); ++i) {
    if (!onlyCurrent || i == 0) {
      WriteProgramName(onlyCurrent ? program : i, state.Names[static_cast<std::size_t>(i)], false);
    }
  }
  if (spread && !isVst1_) {
    // The part from program * params on begins with this program's values, at 20 for program 2
    // with 10 parameters. The programs after it do no harm, because SetChangedValues stops at the
    // last parameter.
    SelectProgram(program);
    // Some plug-ins have lost the values because of the selection.
    SetChangedValues(std::span(state.Values).subspan(static_cast<std::size_t>(program * params)));
  }
  Dispatch(effEndSetProgram);
}

// An identifier of zero names no plug-in, so the user decides. Other identifiers must match
// exactly.
bool TVSTPlugin::ConfirmPresetID(std::int32_t id) {
  if (id != 0) return id == uniqueId_;
  return Host().MessageBox(TranslateText(u"This preset has an invalid ID. Do you want to try to load it anyway?"),
                           MessageStyle::Question) == MessageStyle::YesButton;
}

bool TVSTPlugin::LoadCubasePreset(TStream& stream) {
  if (!effect_) return false;
  Log(u"LoadCubasePreset", 1);
  // If the plug-in reports zero, the identifier known so far stays in use.
  if (effect_->uniqueID) uniqueId_ = effect_->uniqueID;
  std::vector<FxRecord> records;
  ReadFxChunks(stream, records);
  const auto refuse = [this] {
    Log(u"Finished (LoadCubasePreset)", -1);
    return false;
  };
  if (records.empty()) return refuse();

  const FxRecord& first = records.front();
  const auto code = [](auto number) { return IntToFourCC(static_cast<std::uint32_t>(number)); };
  Log(FormatText(u"unique=%s magic=%s", {code(uniqueId_), code(first.Kind)}));
  Log(u"id=" + code(first.FxID));
  const int current = GetCurrentProgram();
  const bool isChunk = first.Kind == FxKind::ChunkProgram || first.Kind == FxKind::ChunkBank;
  // These checks come before the first change to the plug-in, so a refused preset leaves its
  // settings alone.
  if (!ConfirmPresetID(first.FxID) || (isChunk && !HasFlag(effFlagsProgramChunks))) return refuse();
  if (first.Kind == FxKind::ChunkBank) {
    LoadBank(first.Chunk);
  } else if (isChunk) {
    RestoreChunk(first.Chunk, true);
  } else if (first.Kind == FxKind::Program) {
    WriteProgramName(current, first.ProgramName(), false);
    SetChangedValues(first.Values, true);
  } else {
    // The first record describes the bank and the programs start at index 1. With 65 records and
    // 16 programs, 16 are loaded. A plug-in that reports no programs still gets one.
    const std::size_t programs = std::min(records.size() - 1, static_cast<std::size_t>(std::max(CountPrograms(), 1)));
    // Does nothing if the file has no record for the current program.
    const auto setCurrent = [&](bool report) {
      if (current < 0 || static_cast<std::size_t>(current) >= programs) return;
      SetChangedValues(records[static_cast<std::size_t>(current) + 1].Values, report);
    };
    // The owner shows only the current program. Its values are set first, because only differences are reported, and a
    // selection may change the values without a report.
    setCurrent(true);
    for (std::size_t i = 0; i < programs; ++i) {
      const FxRecord& record = records[i + 1];
      const bool hasChunk = record.Kind == FxKind::ChunkProgram && HasFlag(effFlagsProgramChunks);
      // A skipped record still uses up its number, so the later ones reach the right programs.
      if (record.Kind != FxKind::Program && !hasChunk) continue;
      SelectProgram(static_cast<int>(i));
      // The chunk replaces the settings of the selected program, so the selection has to come
      // first.
      if (hasChunk) RestoreChunk(record.Chunk, true);
      WriteProgramName(static_cast<int>(i), record.ProgramName(), false);
      SetChangedValues(record.Values);
    }
    SelectProgram(current);
    setCurrent(false);  // a selection may reset them
  }
  UpdateProgramName();
  StoreCurrentProgram();
  UpdatePluginInfo();
  Host().PluginChanged(PluginChangeFlag::Display);
  SelectProgram(GetCurrentProgram());
  Log(u"Finished (LoadCubasePreset)", -1);
  return true;
}

// The values are those of the current program, whatever number is passed; only the name goes by
// the number. The caller must therefore select the program first, as VisitPrograms does.
FxRecord TVSTPlugin::ProgramRecord(int program) {
  FxRecord record;
  record.SetProgramName(GetProgramName(program));
  record.Count = CountParams();
  for (int i = 0; i < record.Count; ++i) record.Values.push_back(GetParamValue(i));
  return record;
}

std::vector<FxRecord> TVSTPlugin::ProgramRecords() {
  if (CountPrograms() == 0) return {ProgramRecord(GetCurrentProgram())};  // the plug-in still has settings
  std::vector<FxRecord> records(static_cast<std::size_t>(CountPrograms()));
  VisitPrograms([&](int program) {
    // The plug-in could report more programs during the visit than when the list was made.
    if (program < std::ssize(records)) records[static_cast<std::size_t>(program)] = ProgramRecord(program);
  });
  return records;
}

void TVSTPlugin::SaveCubasePreset(TStream& stream, bool asProgram) {
  if (!effect_) return;
  Log(u"SaveCubasePreset", 1);
  if (effect_->uniqueID) uniqueId_ = effect_->uniqueID;
  std::vector<FxRecord> records(1);
  FxRecord& first = records.front();
  if (HasFlag(effFlagsProgramChunks)) {
    first.Chunk = GetChunk(asProgram);
    if (first.Chunk.empty()) return;
    first.Kind = asProgram ? FxKind::ChunkProgram : FxKind::ChunkBank;
    first.Count = asProgram ? 1 : CountPrograms();
  } else if (asProgram) {
    first = ProgramRecord(GetCurrentProgram());
  } else if (CanReadAllValues()) {
    const std::vector<FxRecord> programs = ProgramRecords();
    first.Kind = FxKind::Bank;
    first.Count = static_cast<std::int32_t>(programs.size());
    // Inserting may move the records in memory, so `first` must not be used from here on. The
    // header followed by the programs is the order that LoadCubasePreset expects.
    records.insert(records.end(), programs.begin(), programs.end());
  } else {
    records.clear();
  }
  for (FxRecord& record : records) {
    // Runs once the list is complete, so that the programs inside a bank carry the identifier and
    // version as well as the header.
    record.FxID = uniqueId_;
    record.FxVersion = effect_->version;
  }
  WriteFxChunks(stream, records);
  Log(u"Finished (SaveCubasePreset)", -1);
}

bool TVSTPlugin::LoadVstPreset(TStream& stream) {
  const auto preset = TVSTPresetFile::Read(stream);
  // The class is checked before the plug-in is touched. A preset with only controller state or
  // information is refused, as there would be no chunk to set.
  if (!preset || !preset->IsFor(GetVst3ClassID()) || !preset->Has(TVSTPresetFile::Block::ComponentState)) return false;
  const auto chunk = preset->Data(TVSTPresetFile::Block::ComponentState);
  // The component state is loaded as a bank chunk, so it replaces the settings of the whole
  // plug-in.
  LoadBank({chunk.begin(), chunk.end()});
  StoreCurrentProgram();
  return true;
}

}  // namespace meshlo
