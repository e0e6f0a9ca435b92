#include <algorithm>
#include <cmath>

#include "platform/Files.h"
#include "platform/ShellFolders.h"
#include "platform/StringList.h"
#include "vst/Vst3Plugin.h"

namespace meshlo {

using namespace vst3;

namespace {

/// The unit that the list belongs to; for plug-ins that do not say it, the one at the same index.
std::int32_t UnitOfPrograms(IUnitInfo& units, std::int32_t listIndex, std::int32_t list) {
  constexpr std::int32_t mostUnits = 4096;
  UnitInfo unit{};
  for (std::int32_t i = 0; i < std::min(units.getUnitCount(), mostUnits); ++i) {
    if (units.getUnitInfo(i, unit) == kResultOk && unit.programListId == list) return unit.id;
  }
  unit = {};
  units.getUnitInfo(listIndex, unit);
  return unit.id;
}

}  // namespace

String SanitizeFileName(StringView text) {
  String name(text);
  for (char16_t& c : name) {
    if (StringView(u"\"*/:<>?\\|").find(c) != StringView::npos) c = u'_';
  }
  return name;
}

void TVST3Plugin::UpdateParameterList() {
  std::vector<ParamSlot> params;
  if (controller_) {
    GuardedCall([&] {
      params.resize(static_cast<std::size_t>(std::clamp(controller_->getParameterCount(), 0, PluginLimit::Params)));
      std::int32_t index = 0;
      for (ParamSlot& slot : params) controller_->getParameterInfo(index++, slot.Info);
    });
  }
  const std::scoped_lock lock(paramLock_);
  params_.swap(params);
  editorParamsPending_ = false;
  RebuildParamIndexMap();
}

void TVST3Plugin::RebuildParamIndexMap() {
  slotOfIndex_.assign(slotOfIndex_.size(), -1);
  for (std::size_t slot = 0; slot < params_.size(); ++slot) {
    const auto [known, isNew] = indexOfId_.try_emplace(params_[slot].Info.id, static_cast<int>(slotOfIndex_.size()));
    if (isNew) slotOfIndex_.push_back(-1);
    int& place = slotOfIndex_[static_cast<std::size_t>(known->second)];
    if (place < 0) place = static_cast<int>(slot);
  }
  ParamCount = static_cast<std::int32_t>(slotOfIndex_.size());
}

TVST3Plugin::ParamSlot* TVST3Plugin::SlotOf(int index) {
  if (index < 0 || static_cast<std::size_t>(index) >= slotOfIndex_.size()) return nullptr;
  const int slot = slotOfIndex_[static_cast<std::size_t>(index)];
  return slot < 0 ? nullptr : &params_[static_cast<std::size_t>(slot)];
}

int TVST3Plugin::ParamIndexOf(ParamID id) {
  const std::scoped_lock lock(paramLock_);
  const auto found = indexOfId_.find(id);
  return found == indexOfId_.end() ? -1 : found->second;
}

bool TVST3Plugin::FindParam(int index, ParameterInfo& info) {
  const std::scoped_lock lock(paramLock_);
  const ParamSlot* slot = SlotOf(index);
  if (slot) info = slot->Info;
  return slot != nullptr;
}

String TVST3Plugin::GetParamName(int index) {
  ParameterInfo info;
  return FindParam(index, info) ? TextOf(info.title) : String();
}

String TVST3Plugin::GetParamLabel(int index) {
  ParameterInfo info;
  return FindParam(index, info) ? TextOf(info.units) : String();
}

float TVST3Plugin::GetParamValue(int index) {
  ParamID id;
  {
    const std::scoped_lock lock(paramLock_);
    const ParamSlot* slot = SlotOf(index);
    if (!slot) return 0;
    if (slot->Pending) return static_cast<float>(slot->EditorValue);
    id = slot->Info.id;
  }
  return static_cast<float>(GuardedCall([&] { return controller_->getParamNormalized(id); }));
}

String TVST3Plugin::GetParamDisplayFor(int index, float value) {
  ParameterInfo info;
  if (!FindParam(index, info)) return {};
  struct {
    String128 Text;
    TChar Spare[128];
  } answer{};
  const tresult result = GuardedCall([&] { return controller_->getParamStringByValue(info.id, value, answer.Text); });
  return result == kResultOk ? TextOf(answer.Text) : String();
}

std::int32_t TVST3Plugin::GetParamFlags(int index) {
  ParameterInfo info;
  if (!FindParam(index, info)) return 0;
  std::int32_t flags = info.flags & kIsReadOnly ? ParamFlag::ReadOnly : 0;
  if (info.flags & kIsBypass) flags |= ParamFlag::Bypass;
  if (info.flags & kIsProgramChange) flags |= ParamFlag::SelectsProgram;
  const bool isOrdinary = info.flags & kCanAutomate && !(info.flags & kIsHidden);
  if (!isOrdinary && midiParamIds_.contains(info.id)) flags |= ParamFlag::FollowsMidi;
  if (info.flags & kCanAutomate) flags |= ParamFlag::Automatable | (info.flags & kIsBypass ? 0 : ParamFlag::Plain);
  return flags;
}

void TVST3Plugin::SetParamValue(int index, float value, bool /*updateEditor*/, bool report) {
  ParameterInfo info;
  if (!std::isfinite(value) || !FindParam(index, info) || info.flags & kIsReadOnly) return;
  QueueParamChange(info.id, 0, value);
  if (report) Host().ParamChanged(index, value);
}

void TVST3Plugin::QueueParamChange(ParamID id, int frameOffset, double value, bool toProcessor) {
  if (toProcessor) {
    const std::scoped_lock lock(inputLock_);
    std::int32_t index;
    pendingChanges_->addParameterData(id, index)->addPoint(frameOffset, value, index);
  }
  const std::scoped_lock lock(paramLock_);
  const auto known = indexOfId_.find(id);
  if (known == indexOfId_.end()) return;
  if (ParamSlot* slot = SlotOf(known->second)) {
    slot->EditorValue = value;
    slot->Pending = true;
    editorParamsPending_ = true;
  }
}

void TVST3Plugin::FlushEditorParams() {
  if (!editorParamsPending_.exchange(false) || !controller_) return;
  std::vector<std::pair<ParamID, double>> changes;
  changes.reserve(static_cast<std::size_t>(ParamCount));
  {
    const std::scoped_lock lock(paramLock_);
    for (ParamSlot& slot : params_) {
      if (std::exchange(slot.Pending, false)) changes.emplace_back(slot.Info.id, slot.EditorValue);
    }
  }
  for (const auto& [id, value] : changes) GuardedCall([&] { controller_->setParamNormalized(id, value); });
}

/// A state that is loaded counts more than what was set before.
void TVST3Plugin::DropParamChanges() {
  {
    const std::scoped_lock lock(inputLock_);
    pendingChanges_->Clear();
  }
  const std::scoped_lock lock(paramLock_);
  for (ParamSlot& slot : params_) slot.Pending = false;
  editorParamsPending_ = false;
}

void TVST3Plugin::UpdatePrograms() {
  constexpr std::int32_t mostLists = 1024, mostPrograms = PluginLimit::Programs;
  programs_.clear();
  const std::int32_t lists = unitInfo_ ? GuardedCall([&] { return unitInfo_->getProgramListCount(); }) : 0;
  for (std::int32_t i = 0; i < std::min(lists, mostLists) && std::ssize(programs_) < mostPrograms; ++i) {
    ProgramListInfo list{};
    if (GuardedCall([&] { return unitInfo_->getProgramListInfo(i, list); }) != kResultOk) continue;
    const std::int32_t unit = GuardedCall([&] { return UnitOfPrograms(*unitInfo_.Get(), i, list.id); });
    for (std::int32_t p = 0; p < std::min(list.programCount, mostPrograms); ++p)
      programs_.push_back({unit, list.id, p});
  }
  ScanPresetFiles();
  ProgramCount = static_cast<std::int32_t>(programs_.size() + presetFiles_.size());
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
  static const String extensions[] = {u".VSTPRESET"};
  const String below = SanitizeFileName(Vendor) + u"/" + SanitizeFileName(Name) + u"/";
  presetFiles_.clear();
  for (const auto& place : places) {
    if (place.Folder.empty() || !DirectoryExists(place.Folder + below)) continue;
    TStringList names;
    ScanFolderFiles(place.Folder + below, extensions, names, ScanRelativeNames | ScanWithoutExtension | ScanSubfolders);
    for (const auto& item : names) {
      presetFiles_.push_back(
          {String(PresetFolderPrefix) + place.Prefix + item.Text, place.Folder + below + item.Text + u".vstpreset"});
    }
  }
}

String TVST3Plugin::GetProgramName(int index) {
  if (index < 0) return {};
  const auto i = static_cast<std::size_t>(index);
  if (i >= programs_.size()) {
    return i - programs_.size() < presetFiles_.size() ? presetFiles_[i - programs_.size()].Name : String();
  }
  struct {
    String128 Text;
    TChar Spare[128];
  } answer{};
  const Program& program = programs_[i];
  const tresult result =
      GuardedCall([&] { return unitInfo_->getProgramName(program.List, program.Index, answer.Text); });
  return result == kResultOk ? TextOf(answer.Text) : String();
}

void TVST3Plugin::SetCurrentProgram(int index) {
  if (index < 0 || index >= ProgramCount) return;
  const auto i = static_cast<std::size_t>(index);
  if (i >= programs_.size()) {
    const String& path = presetFiles_[i - programs_.size()].Path;
    if (!FileExistsNotDir(path)) return;
    TFileStream file(path, FileMode::Read);
    if (!LoadVstPreset(file)) return;
    currentProgram_ = index;
    Host().PluginChanged(PluginChangeFlag::Display, true);
    return;
  }
  const Program& program = programs_[i];
  ParamID id = 0;
  bool hasParam = false;
  {
    const std::scoped_lock lock(paramLock_);
    for (const ParamSlot& slot : params_) {
      if (!(slot.Info.flags & kIsProgramChange) || slot.Info.unitId != program.Unit) continue;
      id = slot.Info.id;
      hasParam = true;
      break;
    }
  }
  if (hasParam) {
    QueueParamChange(id, 0, GuardedCall([&] { return controller_->plainParamToNormalized(id, program.Index); }));
    currentProgram_ = index;
    return;
  }
  if (!programData_ || GuardedCall([&] { return programData_->programDataSupported(program.List); }) != kResultOk)
    return;
  const auto data = MakeHostObject<TVST3BStream>();
  if (GuardedCall([&] { return programData_->getProgramData(program.List, program.Index, data.get()); }) != kResultOk) {
    return;
  }
  data->Memory.SetPosition(0);
  GuardedCall([&] { unitInfo_->setUnitProgramData(program.List, program.Index, data.get()); });
  currentProgram_ = index;
}

}  // namespace meshlo
