#include <algorithm>
#include <functional>

#include "hosting/PluginKinds.h"
#include "hosting/StateFile.h"
#include "hosting/WrapperState.h"
#include "modules/ModularPlugin.h"
#include "modules/OVPluginCallback.h"
#include "platform/FileNames.h"
#include "platform/Files.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"
#include "vantic/PathManagerWrapper.h"

// The presets of a hosted module: the plug-in's programs, then the state files of the host's database.

namespace meshlo {
namespace {

/// Also returns false if the file is damaged.
bool ReadPreset(StringView fileName, TPluginPresetInfo& preset) {
  try {
    return ReadPluginPresetInfo(fileName, preset);
  } catch (const EReadError&) {
    return false;
  }
}

}  // namespace

String TModularPlugin::PresetFolder() const {
  return (IsEffect() ? u"Effects/" : u"Generators/") + ValidateFileName(GetInfoText()) + u"/";
}

void TModularPlugin::ListPresets() {
  presetFiles_.emplace();
  if (!Map->PathManager) return;
  const String extension(StateFileExtension);
  TSearchDirStringList found;
  Map->PathManager->FindFiles(
      PathId::PluginPresets, PresetFolder(), {&extension, 1}, found,
      ListFlag::Sorted | ListFlag::RelativeNames | ListFlag::Subfolders | ListFlag::NumberByRoot, 0);
  for (const auto& item : found.Items) presetFiles_->push_back({item.Name, static_cast<std::uint8_t>(item.Value)});
}

int TModularPlugin::ProgramCount() const { return plugin_ ? +plugin_->ProgramCount : 0; }

int TModularPlugin::GetPresetCount() {
  if (!presetFiles_) ListPresets();
  return ProgramCount() + static_cast<int>(presetFiles_->size());
}

void TModularPlugin::GetPresetLists(std::vector<String>& programs, std::vector<String>& files) {
  programs.clear();
  files.clear();
  for (int i = 0; i < ProgramCount(); ++i) programs.push_back(plugin_->GetProgramName(i));
  ListPresets();
  for (const PresetFile& file : *presetFiles_) files.push_back(WideChangeFileExt(file.Name, {}));
}

const TModularPlugin::PresetFile* TModularPlugin::FindPresetFile(int index) const {
  const int file = index - ProgramCount();
  const bool exists = presetFiles_ && file >= 0 && file < static_cast<int>(presetFiles_->size());
  return exists ? &(*presetFiles_)[static_cast<std::size_t>(file)] : nullptr;
}

String TModularPlugin::PathOf(const PresetFile& file) const {
  return Map->PathManager->GetPathByID(PathId::PluginPresets, file.Root) + PresetFolder() + file.Name;
}

/// Returns the index of the preset, or -1 if there is no such file. Names can differ only in letter case, so the exact
/// one is preferred.
int TModularPlugin::FindPreset(StringView fileName) {
  const auto find = [&](const auto& isSame) {
    const auto found =
        std::ranges::find_if(*presetFiles_, [&](const PresetFile& f) { return isSame(PathOf(f), fileName); });
    return found == presetFiles_->end() ? -1 : ProgramCount() + static_cast<int>(found - presetFiles_->begin());
  };
  if (!presetFiles_ || find(std::equal_to<>()) < 0) ListPresets();  // the file may be new
  const int exact = find(std::equal_to<>());
  return exact < 0 ? find(SameText) : exact;
}

String TModularPlugin::GetPresetName(int index) {
  if (index >= 0 && index < ProgramCount()) return plugin_->GetProgramName(index);
  const PresetFile* file = FindPresetFile(index);
  return file ? WideChangeFileExt(file->Name, {}) : String();
}

/// Finds the chosen preset in the current lists. A file is found by its name, because other presets may have been added
/// or removed before it. One of the plug-in's own programs keeps its index: it can be renamed, and a plug-in can have
/// thousands of programs, whose names take too long to read.
int TModularPlugin::GetCurrentPreset() {
  auto& [index, name] = chosenPreset_;
  if (index < 0) return -1;
  const int count = GetPresetCount();
  const auto isProgram = [this](int i, StringView listed) {
    return i < ProgramCount() && !listed.starts_with(PresetFolderPrefix);
  };
  const String listed = GetPresetName(index);
  if (isProgramChosen_) {
    if (!isProgram(index, listed)) return -1;
    if (!listed.empty()) name = listed;  // a plug-in that has crashed returns no names
    return index;
  }
  if (index < count && listed == name) {
    isProgramChosen_ = isProgram(index, listed);
    return index;
  }
  for (int i = count - 1; i >= 0; --i) {  // files come last
    const String other = GetPresetName(i);
    if (isProgram(i, other)) break;
    if (other == name) return index = i;
  }
  return -1;
}

void TModularPlugin::RestoreCurrentPreset(int index, StringView name) {
  const int current = GetCurrentPreset();
  chosenPreset_ = {index, String(name)};
  isProgramChosen_ = false;
  if (GetCurrentPreset() < 0 && current >= 0) ChoosePreset(current);
}

std::pair<int, String> TModularPlugin::PresetForProject() {
  GetCurrentPreset();  // updates the index and name
  return chosenPreset_;
}

void TModularPlugin::ChoosePreset(int index) {
  chosenPreset_ = {index, GetPresetName(index)};
  isProgramChosen_ = false;
  ShowPresetName();
}

void TModularPlugin::ShowPresetName() {
  const String name = PresetForProject().second;
  if (TPluginWindow* window = formCallback_->Window()) window->SetPresetName(name);
}

bool TModularPlugin::SetCurrentPreset(int index) {
  Callback.LogMessage(u"SetCurrentPreset(" + IntToText(index) + u")");
  if (index < 0) return false;
  if (const PresetFile* file = FindPresetFile(index)) return LoadPreset(PathOf(*file));
  if (index < ProgramCount()) {
    const bool suspends = plugin_->IsWrapper();  // native plug-ins change their programs without a gap in the sound
    if (suspends) plugin_->SuspendProcessing();
    plugin_->SetCurrentProgram(index);
    EndSentNotes();
    if (suspends) plugin_->ResumeProcessing();
  }
  if (plugin_ && !plugin_->HasFailed()) ChoosePreset(index);
  return true;  // also after a crash, so that StepPreset stops
}

void TModularPlugin::StepPreset(int delta) {
  const int count = GetPresetCount(), first = std::max(GetCurrentPreset(), 0);
  const auto after = [&](int steps) { return ((first + delta * steps) % count + count) % count; };
  bool failed = false;
  for (int steps = 1; steps <= count; ++steps) {
    const PresetFile* const file = FindPresetFile(after(steps));
    if (GetPresetName(after(steps)).empty() || (file && !ReasonToRefuse(PathOf(*file)).empty())) continue;
    const During quiet(quiet_, quiet_ || failed);
    if (SetCurrentPreset(after(steps))) return;
    failed = true;
  }
  if (count > 0 && !failed) SetCurrentPreset(after(1));  // no preset has a name, or all were skipped
}

TPresetFormats TModularPlugin::PresetFormats() {
  if (!plugin_ || !plugin_->IsWrapper()) return 0;
  return static_cast<TPresetFormats>(NativeDispatch(PlugMessage::PresetFormats, 0, 0));
}

/// VST 2 plug-ins also read the presets of their VST 3 versions.
bool TModularPlugin::AcceptsPresetFile(StringView fileName) {
  const TPresetFormat* const format = FindPresetFormat(fileName);
  const TPresetFormats written = format ? PresetFormats() : 0;
  return written && ((written | pfVst3Preset) & format->Flag);
}

bool TModularPlugin::IsOwnStateFile(StringView fileName) {
  TPluginPresetInfo preset;
  if (!plugin_ || !ReadPreset(fileName, preset)) return false;
  if (!preset.AdaptedFromName.empty()) return false;  // only a new module can convert these values
  if (!plugin_->IsWrapper()) {
    return SameText(preset.PluginName, ExtractFolderName(GetRecordText(plugin_->Record.Path)));
  }
  TMemoryStream state(std::move(preset.State)), own;
  SaveRestorePluginState(own, true);
  own.SetPosition(0);
  TWrapperContents contents, ownContents;
  return ReadWrapperContents(state, contents) && ReadWrapperContents(own, ownContents) &&
         AreSamePlugin(contents, ownContents);
}

bool TModularPlugin::AcceptsDroppedPreset(StringView fileName) {
  return SameText(WideExtractFileExt(fileName), StateFileExtension) || AcceptsPresetFile(fileName);
}

bool TModularPlugin::LoadDroppedPreset(StringView fileName) {
  const bool isState = SameText(WideExtractFileExt(fileName), StateFileExtension);
  if (isState && IsOwnStateFile(fileName)) return ConfirmReplace() && LoadPreset(fileName);
  if (!isState && AcceptsPresetFile(fileName) && LoadPreset(fileName)) return true;
  Callback.MessageBox(
      FormatText(TranslateText(u"Error|The preset |%s| is not for this plugin."), {ExtractFileName(fileName)}),
      MessageStyle::Warning);
  return false;
}

/// Returns the reason why the preset must not be loaded, or an empty text. Plug-ins with the same name share a folder,
/// so the preset may be for another one. The VST 2 or VST 3 version of the plug-in numbers its parameters differently,
/// so their ports would control the wrong ones.
String TModularPlugin::ReasonToRefuse(StringView fileName) {
  TPluginPresetInfo preset;
  if (!plugin_ || !plugin_->IsWrapper() || !ReadPreset(fileName, preset)) return {};
  TMemoryStream state(std::move(preset.State));
  TWrapperContents contents;
  if (!ReadWrapperContents(state, contents)) return {};
  const auto compare = [&] { return NativeDispatch(PlugMessage::ComparePlugin, 0, AddressOf(&contents)); };
  // After a crash, the project still saves the state of the preset. The wrapper itself continues to work.
  const std::int64_t difference = plugin_->HasFailed() ? plugin_->TryAgain(compare) : compare();
  if (difference == PluginDifference::OtherPlugin) return TranslateText(u"This preset is for another plugin.");
  if (difference == PluginDifference::None || paramInputs_.empty()) return {};
  return TranslateText(u"This preset is for another version of this plugin. Remove the red dots to load it.");
}

/// Resumes the plug-in after loading a preset. The plug-in may have forgotten the notes that it has sent, so they are
/// ended first: once it is resumed, it may immediately start new ones.
void TModularPlugin::EndNotesAndResume() {
  EndSentNotes();
  plugin_->ResumeProcessing();
}

/// Loads a state into the plug-in. If that fails, the plug-in gets its previous state back.
bool TModularPlugin::ApplyPresetState(std::vector<std::byte> bytes) {
  TMemoryStream state(std::move(bytes)), before;
  SaveRestorePluginState(before, true);
  bool taken = false;
  {
    plugin_->SuspendProcessing();
    const AtExit resume([this] { EndNotesAndResume(); });
    const AtExit goBack([&] {
      if (taken) return;
      const During quiet(quiet_, true);  // the failure was already reported
      before.SetPosition(0);
      SaveRestorePluginState(before, false);
    });
    taken = SaveRestorePluginState(state, false);
  }
  if (!taken) return false;
  if (!plugin_->IsWrapper()) UpdatePluginState();  // some plug-ins in a graph save more than they have loaded
  keptState_ = plugin_->State();
  return true;
}

bool TModularPlugin::ConfirmReplace() {
  if (!plugin_ || plugin_->IsWrapper()) return true;
  UpdatePluginState();
  // A preset that was written for a drag is moved to the trash, but the next drag may use its name again.
  const bool isTemporary = ExtractFilePath(keptFile_) == nativeCallback_->GetHostPath(HostFolder::Data, 0);
  if (isTemporary || !FileExistsNotDir(keptFile_)) keptState_ = ShareBytes({});
  const auto isIn = [&](std::span<const std::byte> kept) { return !Callback.IsNewWork(*plugin_->State(), kept); };
  const PresetFile* const file = FindPresetFile(GetCurrentPreset());  // not in keptState_ if the project named it
  TPluginPresetInfo preset;
  if (isIn(*keptState_) || (file && ReadPreset(PathOf(*file), preset) && isIn(preset.State))) return true;
  const String question = TranslateText(u"Do you want to replace the graph in \"%s\" with the preset?");
  return Callback.MessageBox(FormatText(question, {Caption}), MessageStyle::Replace) == MessageStyle::YesButton;
}

bool TModularPlugin::LoadPreset(StringView fileName) {
  if (!plugin_ || !FileExistsNotDir(fileName)) return false;
  const During naming(loadingPreset_, ExtractFileName(fileName));
  if (AcceptsPresetFile(fileName)) {
    const During restoring(restoringState_, true);
    {
      plugin_->SuspendProcessing();
      const AtExit resume([this] { EndNotesAndResume(); });
      if (!plugin_->LoadFile(fileName, false)) return false;
    }
    ChoosePreset(FindPreset(fileName));
    return true;
  }
  if (const String hint = ReasonToRefuse(fileName); !hint.empty()) {
    Callback.LogMessage(hint);  // because the hint disappears when the menu closes
    Callback.ShowHintMsg(u"^e" + hint, false);
    return false;
  }
  TPluginPresetInfo preset;
  if (!ReadPreset(fileName, preset)) {
    ReportFailedLoad(fileName);
    return false;
  }

  bool taken = true;
  if (preset.IsParamList) {
    // In a preset of another plug-in, the values are normalized.
    const bool convert = !plugin_->IsWrapper() && !SameText(preset.Name, plugin_->Name);
    ByteReader reader(preset.State);
    const int count = std::clamp(reader.Get<std::int32_t>(), 0, +plugin_->ParamCount);
    for (int i = 0; i < count && reader.Remaining() >= sizeof(std::int32_t); ++i) {
      plugin_->SetParamRaw(i, reader.Get<std::int32_t>(), true, convert);
    }
  } else {
    taken = ApplyPresetState(std::move(preset.State));
    if (taken) keptFile_ = fileName;
  }
  if (taken) ChoosePreset(FindPreset(fileName));
  if (std::exchange(flagsChangedWhileRestoring_, false)) Callback.ThreadingChanged();
  return taken;
}

void TModularPlugin::SavePreset(StringView fileName) {
  if (!plugin_) return;
  if (const String problem = GetProblem(); !problem.empty()) {
    Callback.MessageBox(problem, MessageStyle::Warning);
    return;
  }
  if (const TPresetFormat* const format = FindPresetFormat(fileName); format && (PresetFormats() & format->Flag)) {
    const std::string name = ToUtf8(fileName);
    NativeDispatch(PlugMessage::SavePresetFile, 0, AddressOf(name.c_str()));
    return;
  }
  TMemoryStream state;
  if (!SaveRestorePluginState(state, true)) return;  // the plug-in has reported the reason
  const TOVPluginInfo info{.PluginName = ExtractFolderName(GetRecordText(plugin_->Record.Path)),
                           .DisplayName = plugin_->Name,
                           .Kind = PluginKind::NativeEffect,
                           .State = std::as_const(state).Bytes(),
                           .IsGenerator = !plugin_->IsEffect};
  ReplaceFile(fileName, [&](TFileStream& file) { WriteSinglePluginStateFile(file, StateFileFormat, info); });
  keptState_ = plugin_->State();
  keptFile_ = fileName;
  if (const int index = FindPreset(fileName); index >= 0) ChoosePreset(index);
}

bool TModularPlugin::LoadSampleFile(StringView fileName) { return ChannelSample.LoadSample(fileName); }

void TModularPlugin::LoadChosenSample(StringView fileName) {
  if (!LoadSampleFile(fileName)) ReportFailedLoad(fileName);
}

/// The old sample is deleted after the lock was released, when the audio thread can no longer use it.
void TModularPlugin::ReplaceSample(TWAVSample& processed) {
  if (!processed.IsEmpty() || !ChannelSample.IsEmpty()) {
    const std::scoped_lock hold(Map->Lock());
    ChannelSample.AssignOutput(processed);
    SendSample();
  }
  if (TPluginWindow* window = formCallback_->Window()) window->UpdateSampleSheet();
}

/// Native plug-ins play the sample directly from this address.
void TModularPlugin::SendSample() {
  const TWAVSample& sample = ChannelSample.Output();
  NativeDispatch(PlugMessage::SampleData, 0,
                 sample.IsEmpty() ? 0 : reinterpret_cast<std::intptr_t>(sample.FrameAddress(0)));
}

}  // namespace meshlo
