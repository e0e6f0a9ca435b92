/*
 * Combines the module's programs and the preset files into one series of indexes, supplies their
 * names and switches between them. UpdatePrograms fills programs_ and, through ScanPresetFiles,
 * presetFiles_; an index past the end of the first continues in the second. SetCurrentProgram
 * loads a preset file, or changes the program parameter of the unit and has it processed at once.
 * If the unit has no such parameter, it copies the data of the program into the module instead.
 */
#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "platform/Files.h"
#include "platform/ShellFolders.h"
#include "platform/StringList.h"
#include "vst/Vst3Plugin.h"

// The programs of VST 3 plug-ins: first those in their program lists, then preset files in the system's folders.

namespace meshlo {

using namespace vst3;

namespace {

/// Returns the unit to which the program list belongs. If the plug-in does not report it, returns the unit with the
/// same index.
std::int32_t UnitOfPrograms(IUnitInfo& units, std::int32_t listIndex, std::int32_t list) {
  // Bounds the loop if a module reports an absurd number of units.
  constexpr std::int32_t maxUnits = 4096;
  UnitInfo unit{};
  for (std::int32_t i = 0; i < std::min(units.getUnitCount(), maxUnits); ++i) {
    if (units.getUnitInfo(i, unit) == kResultOk && unit.programListId == list) return unit.id;
  }
  // The loop leaves the last unit it has read in here. Without the reset, a failing call below
  // would return the ID of that unrelated unit.
  unit = {};
  units.getUnitInfo(listIndex, unit);
  return unit.id;
}

}  // namespace

String SanitizeFileName(StringView text) {
  String name(text);
  for (char16_t& c : name) {
    // The length stays the same: "A/B: C" becomes "A_B_ C".
    if (StringView(u"\"*/:<>?\\|").find(c) != StringView::npos) c = u'_';
  }
  return name;
}

void TVST3Plugin::UpdatePrograms() {
  constexpr std::int32_t maxLists = 1024, maxPrograms = PluginLimit::Programs;
  // The position among the preset files has to be taken before the lists change. If the module had
  // 10 programs and now has 12, current program 13 is file 3 and becomes 15.
  const int file = currentProgram_ - static_cast<int>(programs_.size());
  const bool isFile = file >= 0 && !presetFiles_.empty();
  programs_.clear();
  std::set<std::pair<String, std::vector<String>>> known;
  const std::int32_t lists = unitInfo_ ? GuardedCall([&] { return unitInfo_->getProgramListCount(); }) : 0;
  for (std::int32_t i = 0; i < std::min(lists, maxLists) && std::ssize(programs_) < maxPrograms; ++i) {
    ProgramListInfo list{};
    if (GuardedCall([&] { return unitInfo_->getProgramListInfo(i, list); }) != kResultOk) continue;
    // Some synthesizers have a copy of the same list for each MIDI channel. A single list needs no comparison, and
    // reading thousands of names can take seconds.
    const std::int32_t count = std::min(list.programCount, maxPrograms);
    std::vector<String> names;
    if (lists > 1) {
      for (std::int32_t p = 0; p < count; ++p) names.push_back(ReadProgramName(list.id, p));
    }
    // A list counts as a copy only if its own name and the names of its programs both match those
    // of an earlier list.
    if (!known.emplace(TextOf(list.name), std::move(names)).second) continue;
    const std::int32_t unit = GuardedCall([&] { return UnitOfPrograms(*unitInfo_.Get(), i, list.id); });
    for (std::int32_t p = 0; p < count; ++p) programs_.push_back({unit, list.id, p});
  }
  ScanPresetFiles();
  if (isFile) currentProgram_ = static_cast<int>(programs_.size()) + file;
  ProgramCount = static_cast<std::int32_t>(programs_.size() + presetFiles_.size());
  // Without any programs the upper bound would be -1, but std::clamp requires it not to be below
  // the lower one. The index is then 0.
  currentProgram_ = std::clamp(currentProgram_, 0, std::max(0, ProgramCount - 1));
}

void TVST3Plugin::ScanPresetFiles() {
  const String home = GetHomeFolder();
  const struct {
    const char16_t* Prefix;
    String Folder;
  } places[] = {
      {u"User/", home.empty() ? String() : home + u"/.vst3/presets/"},
      {u"User factory/", u"/usr/local/share/vst3/presets/"},
      {u"Shared/", u"/usr/share/vst3/presets/"},
  };
  static const String extensions[] = {UpperCase(Vst3PresetExtension)};
  // A slash in one of the names would otherwise lead to a different folder.
  const String below = SanitizeFileName(Vendor) + u"/" + SanitizeFileName(Name) + u"/";
  presetFiles_.clear();
  for (const auto& place : places) {
    // The first place is empty if the home folder is unknown. The rest of the path alone would be
    // looked up in the working directory.
    if (place.Folder.empty() || !DirectoryExists(place.Folder + below)) continue;
    TStringList names;
    ScanFolderFiles(place.Folder + below, extensions, names, ScanRelativeNames | ScanWithoutExtension | ScanSubfolders);
    for (const auto& item : names) {
      // A file Deep in the subfolder Bass of the first place is shown as User/Bass/Deep, after the
      // common prefix. The path needs the extension again, which the scan has removed.
      presetFiles_.push_back({String(PresetFolderPrefix) + place.Prefix + item.Text,
                              place.Folder + below + item.Text + String(Vst3PresetExtension)});
    }
  }
}

String TVST3Plugin::GetProgramName(int index) {
  if (index < 0) return {};
  const auto i = static_cast<std::size_t>(index);
  if (i >= programs_.size()) {
    // With 10 programs in the module, index 12 is the preset file at position 2.
    return i - programs_.size() < presetFiles_.size() ? presetFiles_[i - programs_.size()].Name : String();
  }
  return ReadProgramName(programs_[i].List, programs_[i].Index);
}

// Requires unitInfo_. The entries of programs_ come from it, so they can be passed here.
String TVST3Plugin::ReadProgramName(std::int32_t list, std::int32_t index) {
  TVST3Text answer;
  const tresult result = GuardedCall([&] { return unitInfo_->getProgramName(list, index, answer.Text); });
  return result == kResultOk ? TextOf(answer.Text) : String();
}

/// Selects a program with the parameter for program changes. The plug-in receives the change on this thread, because
/// some plug-ins then change their window.
void TVST3Plugin::SelectProgram(ParamID param, std::int32_t program) {
  constexpr double tolerance = 1e-6;
  const auto deliverChanges = [&] {
    // The silent block takes the queued changes to the processor, and the flush takes them to the
    // controller, without waiting for playback or the next Idle.
    Host().ProcessSilence();
    FlushEditorParams();
  };
  const auto valueOf = [&](std::int32_t number) {
    return GuardedCall([&] { return controller_->plainParamToNormalized(param, number); });
  };
  const auto select = [&](double value) {
    QueueParamChange(param, 0, value);
    deliverChanges();
  };
  deliverChanges();  // otherwise, earlier changes could replace settings of the program
  // The current value is read after the delivery above, so it includes earlier changes. If it
  // already matches, a neighbour is selected first: program 5 goes through 4, and program 0
  // through 1.
  const double value = valueOf(program), current = GuardedCall([&] { return controller_->getParamNormalized(param); });
  // Many plug-ins ignore a program that is already current, although its settings may have changed.
  if (std::abs(current - value) < tolerance) select(valueOf(program > 0 ? program - 1 : 1));
  select(value);
}

void TVST3Plugin::SetCurrentProgram(int index) {
  if (index < 0 || index >= ProgramCount) return;
  const auto i = static_cast<std::size_t>(index);
  if (i >= programs_.size()) {
    const String& path = presetFiles_[i - programs_.size()].Path;
    // The file may have been deleted since the last scan. The current program then stays as it is,
    // as it does when loading fails.
    if (!FileExistsNotDir(path)) return;
    TFileStream file(path, FileMode::Read);
    if (!LoadVstPreset(file)) return;
    currentProgram_ = index;
    Host().PluginChanged(PluginChangeFlag::Display);
    return;
  }
  const Program& program = programs_[i];
  std::optional<ParamID> param;
  {
    // Just the ID leaves this block, because the module must not be called under the lock.
    const std::scoped_lock lock(paramLock_);
    const auto selects = [&](const ParamSlot& slot) {
      // Units can have program parameters of their own, and that of another unit would switch a
      // different part of the plug-in.
      return slot.Info.flags & kIsProgramChange && slot.Info.unitId == program.Unit;
    };
    if (const auto found = std::ranges::find_if(params_, selects); found != params_.end()) param = found->Info.id;
  }
  if (param) {
    SelectProgram(*param, program.Index);
    currentProgram_ = index;
    return;
  }
  if (!programData_ || GuardedCall([&] { return programData_->programDataSupported(program.List); }) != kResultOk)
    return;
  const auto data = MakeVst3Object<TVST3BStream>();
  if (GuardedCall([&] { return programData_->getProgramData(program.List, program.Index, data.get()); }) != kResultOk) {
    return;
  }
  // Writing has left the position at the end, where the module would find nothing to read.
  data->Memory.SetPosition(0);
  GuardedCall([&] { unitInfo_->setUnitProgramData(program.List, program.Index, data.get()); });
  currentProgram_ = index;
}

}  // namespace meshlo
