#include <algorithm>
#include <array>
#include <cmath>

#include "platform/GuardedCall.h"
#include "platform/WideText.h"
#include "runtime/Scope.h"
#include "vst/VstPlugin.h"

namespace meshlo {

using namespace vst2;

namespace {

constexpr std::intptr_t AllCategories = -1;
// The limit for values in all programs together. No real bank has more, and this many are read within a second.
constexpr std::int64_t MaxValues = 1 << 22;

}  // namespace

String ConvertBarDisplay(StringView text, char16_t filled, char16_t empty) {
  constexpr std::size_t barLength = 19;
  constexpr char16_t del = 127;
  String bar(text);
  if (text.size() != barLength) return bar;
  for (char16_t& c : bar) {
    if (c != del && c != u'-') return String(text);
    c = c == del ? filled : empty;
  }
  return bar;
}

String TVSTPlugin::GetParamName(int index) {
  if (index < 0 || index >= ParamCount) return {};
  if (vst1ParamNames_ && static_cast<std::size_t>(index) < vst1ParamNames_->size()) {
    return (*vst1ParamNames_)[static_cast<std::size_t>(index)];
  }
  return ReadText(effGetParamName, index);
}

String TVSTPlugin::GetParamLabel(int index) {
  return index >= 0 && index < ParamCount ? ReadText(effGetParamLabel, index) : String();
}

String TVSTPlugin::GetParamDisplay(int index) {
  return index >= 0 && index < ParamCount ? ConvertBarDisplay(ReadText(effGetParamDisplay, index), u'|', u'\'')
                                          : String();
}

float TVSTPlugin::GetParamValue(int index) {
  if (!effect_ || HasFailed() || index < 0 || index >= CountParams()) return 0;
  return GuardedCall([&] { return effect_->getParameter(effect_, index); });
}

void TVSTPlugin::SetParamValue(int index, float value, bool updateEditor, bool report) {
  if (!std::isfinite(value)) return;  // from a damaged file
  if (effect_ && !HasFailed() && index >= 0 && index < CountParams()) {
    const auto set = [&] { GuardedCall([&] { effect_->setParameter(effect_, index, value); }); };
    if (!HasFlag(effFlagsHasEditor)) {
      const ProcessingLock lock(*this);
      set();
    } else {
      set();
    }
    if (updateEditor) IdleEditor();
  }
  if (report) Host().ParamChanged(index, value);
}

void TVSTPlugin::SelectProgram(int index) {
  if (vst1Programs_.empty() && index == GetCurrentProgram()) return;
  Dispatch(effSetProgram, 0, index);
}

/// Selects each program and calls `visit`, beginning with the current one. Some plug-ins lose all edits whenever a
/// program is selected, so the state of the current program is restored at the end.
void TVSTPlugin::VisitPrograms(FunctionRef<void(int program)> visit) {
  const int current = GetCurrentProgram();
  const std::vector<std::byte> chunk = HasFlag(effFlagsProgramChunks) ? GetChunk(true) : std::vector<std::byte>();
  std::vector<float> values;
  for (int i = 0; i < CountParams(); ++i) values.push_back(GetParamValue(i));
  if (current >= 0 && current < CountPrograms()) visit(current);
  Dispatch(effBeginSetProgram);
  const AtExit back([&] {
    SelectProgram(current);
    Dispatch(effEndSetProgram);
    if (!chunk.empty()) RestoreChunk(chunk, true);
    SetChangedValues(values);
  });
  for (int i = 0; i < CountPrograms(); ++i) {
    if (i == current) continue;
    SelectProgram(i);
    visit(i);
  }
}

/// Reads the names of all programs, if the plug-in can only report that of the current one. Each program must be
/// selected for that, which is audible and may lose edits. This is therefore done only before a state is loaded.
void TVSTPlugin::ReadProgramNames() {
  std::array<char, 2048> name{};
  if (CountPrograms() < 2) return;
  if (!isVst1_ && Dispatch(effGetProgramNameIndexed, 1, AllCategories, name.data()) >= 1) return;
  std::vector<String> names(static_cast<std::size_t>(CountPrograms()));
  VisitPrograms([&](int program) {
    if (program < std::ssize(names)) names[static_cast<std::size_t>(program)] = ReadText(effGetProgramName);
  });
  programNames_ = std::move(names);
}

/// The plug-in may have loaded another bank or renamed the program by itself. The names of the other programs are
/// updated when they are selected.
bool TVSTPlugin::UpdateProgramName() {
  if (effect_->numPrograms < 2) return false;
  const int current = GetCurrentProgram();
  const String* const listed = ListedName(current);
  const String known = listed ? *listed : currentProgram_.Name;
  return ReadProgramName(current) != known;
}

String* TVSTPlugin::ListedName(int program) {
  const bool isListed = programNames_ && program >= 0 && program < std::ssize(*programNames_);
  return isListed ? &(*programNames_)[static_cast<std::size_t>(program)] : nullptr;
}

bool TVSTPlugin::CanReadAllValues() const { return std::int64_t{CountPrograms()} * CountParams() <= MaxValues; }

void TVSTPlugin::SetChangedValues(std::span<const float> values, bool report) {
  for (int i = 0; i < CountParams() && static_cast<std::size_t>(i) < values.size(); ++i) {
    ChangeParam(i, values[static_cast<std::size_t>(i)], report);
  }
}

/// Returns a program's name without selecting the program. Empty if the name is unknown.
String TVSTPlugin::ReadProgramName(int index) {
  if (!effect_ || index < 0 || index >= CountPrograms()) return {};
  const bool isCurrent = index == GetCurrentProgram();
  String* const listed = ListedName(index);
  if (listed && !isCurrent) return *listed;
  std::array<char, 2048> buffer{};
  if (!isVst1_ && Dispatch(effGetProgramNameIndexed, index, AllCategories, buffer.data()) >= 1) {
    return AnsiBufToString(buffer.data(), 512);
  }
  if (!isCurrent) return {};
  const String name = ReadText(effGetProgramName);
  if (listed) *listed = name;
  return name;
}

void TVSTPlugin::WriteProgramName(int index, StringView name, bool notify) {
  std::array<char, 2048> buffer{};
  CopyUtf8(buffer.data(), 64, name);
  const int current = GetCurrentProgram();
  if (index != current && (index < 0 || index >= CountPrograms())) return;
  if (index != current) SelectProgram(index);
  Dispatch(effSetProgramName, 0, 0, buffer.data());
  Dispatch(effGetProgramName, 0, 0, buffer.data());
  if (String* const listed = ListedName(index)) *listed = AnsiBufToString(buffer.data(), 512);
  if (index != current) SelectProgram(current);
  if (notify) Host().PluginChanged(PluginChangeFlag::Display);
}

String TVSTPlugin::GetProgramName(int index) {
  if (!Valid) return {};
  try {
    if (!ownPrograms_ && currentProgram_.IsValid() && index == currentProgram_.Program &&
        index == GetCurrentProgram()) {
      return currentProgram_.Folder.empty() ? currentProgram_.Name
                                            : currentProgram_.Folder + u"\\" + currentProgram_.Name;
    }
    return ReadProgramName(index);
  } catch (const Exception&) {
    return {};
  }
}

/// Only the plug-in's own programs can be renamed.
void TVSTPlugin::SetProgramName(int index, String& name, bool notify) {
  if (!ownPrograms_) return TBaseAudioPlugin::SetProgramName(index, name, notify);
  WriteProgramName(index, name, notify);
}

void TVSTPlugin::SetCurrentProgram(int index) {
  if (index < 0 || index >= ProgramCount) return;
  if (!ownPrograms_ && currentProgram_.IsValid()) {
    // Restore the old program to the state that it had when it was selected.
    if (GetCurrentProgram() != currentProgram_.Program) SelectProgram(currentProgram_.Program);
    ApplyProgramState(currentProgram_);
  } else if (index >= 0 && static_cast<std::size_t>(index) < vst1Programs_.size()) {
    ApplyProgramState(vst1Programs_[static_cast<std::size_t>(index)]);
  }
  Dispatch(effSetProgram, 0, index);  // also if it is already current: its settings may have changed
  StoreCurrentProgram();
  IdleEditor();
}

void TVSTPlugin::UseOwnPrograms(bool value) {
  ownPrograms_ = value;
  StoreCurrentProgram();
}

std::span<const std::byte> TVSTPlugin::RequestChunk(bool asProgram) {
  void* data = nullptr;
  const std::intptr_t size = Dispatch(effGetChunk, asProgram, 0, &data);
  if (!data || size <= 0) return {};
  return {static_cast<const std::byte*>(data), static_cast<std::size_t>(size)};
}

std::vector<std::byte> TVSTPlugin::GetChunk(bool asProgram) {
  const auto chunk = RequestChunk(asProgram);
  return GuardedCall([&] { return std::vector(chunk.begin(), chunk.end()); });
}

TProgramState TVSTPlugin::CaptureProgramState() {
  TProgramState state;
  if (!effect_) return state;
  for (int i = 0; i < CountParams(); ++i) state.Values.push_back(GetParamValue(i));
  state.Program = GetCurrentProgram();
  state.Name = ReadProgramName(state.Program);
  return state;
}

void TVSTPlugin::ApplyProgramState(const TProgramState& state) {
  if (!effect_ || !state.IsValid()) return;
  SetChangedValues(state.Values);
  WriteProgramName(GetCurrentProgram(), state.Name, true);
}

/// Stores nothing if there is no other program to select.
void TVSTPlugin::StoreCurrentProgram() {
  const bool isNeeded = !ownPrograms_ && effect_ && effect_->numPrograms > 1;
  currentProgram_ = isNeeded ? CaptureProgramState() : TProgramState();
}

void TVSTPlugin::CacheVst1Programs() {
  if (vstVersion_ >= 2 || HasFlag(effFlagsProgramChunks) || !CanReadAllValues()) return;
  const int current = GetCurrentProgram();
  std::vector<TProgramState> programs;
  for (int i = 0; i < CountPrograms(); ++i) {
    Dispatch(effSetProgram, 0, i);
    programs.push_back(CaptureProgramState());
  }
  Dispatch(effSetProgram, 0, current);
  vst1Programs_ = std::move(programs);
}

}  // namespace meshlo
