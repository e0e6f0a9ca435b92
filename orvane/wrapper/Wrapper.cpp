#include "wrapper/Wrapper.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "hosting/PluginKinds.h"
#include "platform/DecimalPoint.h"
#include "platform/Files.h"
#include "platform/OleStream.h"
#include "plugindb/GenericFormat.h"
#include "plugindb/PluginLocator.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "runtime/StreamWindow.h"
#include "settings/Translation.h"

namespace meshlo {

namespace {

constexpr char LongName[] = "Vantic Wrapper";  // identifies wrapped plug-ins in saved projects
constexpr bool IsGenerator = WRAPPER_IS_GENERATOR;

const TPluginFormat* FormatOf(std::int32_t kind, StringView hostFolder) {
  if (!PluginFormats().FindFormatForKind(kind)) InitGenericFormats(hostFolder);
  return PluginFormats().FindFormatForKind(kind);
}

/// Returns a hash of all parameter names (FNV-1a), which is the same on all machines.
std::uint32_t HashParamNames(TBaseAudioPlugin& plugin) {
  std::uint32_t hash = 2166136261;
  for (int i = 0; i < plugin.ParamCount; ++i) {
    for (const char16_t c : plugin.GetParamName(i) + u'\0') hash = (hash ^ c) * 16777619;
  }
  return hash;
}

String LoadErrorText(const TPluginRecord& record, StringView reason) {
  return FormatText(TranslateText(u"\"%s\" could not be loaded. %s"), {GetRecordText(record.Name), reason});
}

}  // namespace

TVanticWrapper::TVanticWrapper(TVanticPlugHost& host, std::int64_t tag) : TNativeVanticPlug(host, tag) {
  info_.Version = 1;
  info_.LongName = LongName;
  info_.ShortName = shortName_.c_str();
  info_.Flags = PlugFlag::ChannelLevels | PlugFlag::FloatVoiceLevels | (IsGenerator ? PlugFlag::Generator : 0u);
  Info = &info_;
  Request(HostRequest::IdleMode, 0, IdleWhen::Always);
}

TVanticWrapper::~TVanticWrapper() {
  DeleteHosted();
  // If this is the last wrapper, nothing else would run the queued calls.
  MainQueue::RunQueued();
}

void TVanticWrapper::DeleteHosted() {
  hostIf_.CloseMenu();
  std::unique_ptr<TBaseAudioPlugin> old;
  {
    const RenderLock lock(Host);
    old = std::move(hosted_);
  }
}

/// Returns whether the plug-in is the one that was saved. Its file may contain another one by now, which could not use
/// the saved settings. A plug-in that was added from the plug-in list always gets the saved identifier. If it reports
/// another identifier itself, for example after an update, it must also report the saved vendor, if that is known.
bool TVanticWrapper::IsSavedPlugin(TBaseAudioPlugin& plugin, const TWrapperContents& saved) {
  const bool isSavedVendor =
      saved.Vendor.empty() || (!plugin.Vendor.empty() && MayBeSameVendor(plugin.Vendor, saved.Vendor));
  const bool isSavedId =
      plugin.GetUniqueID() == saved.UniqueId && (plugin.GetReportedID() == saved.UniqueId || isSavedVendor);
  if (saved.UniqueId == 0 || isSavedId) return true;
  const String reason = FormatText(TranslateText(u"Its file \"%s\" now contains another plug-in, \"%s\"."),
                                   {GetRecordText(plugin.Record.Path), plugin.Name});
  ReportPluginMessage(LoadErrorText(plugin.Record, reason));
  return false;
}

/// Replaces the hosted plug-in. If the new one cannot be loaded, or is not the saved one, returns false and changes
/// nothing.
bool TVanticWrapper::Create(const TPluginRecord& record, const TWrapperContents& saved) {
  const SavedSignalHandlers signals;
  const DecimalPoint decimalPoint;
  const During creating(creating_, true);
  const TPluginFormat* const format = FormatOf(record.Kind, PluginFolder);
  // Reject relative paths. A project may come with a library of its own, which must not be loaded just because it is in
  // the current folder.
  const String path = GetRecordText(record.Path);
  const bool isAmbiguous = format && format->Has(FormatFlag::FileBased) && !IsUnambiguousPath(path);
  auto plugin = format && !isAmbiguous ? format->CreatePlugin(&hostIf_, record, settings_) : nullptr;
  if (!plugin || !plugin->Valid || plugin->HasFailed()) {
    const String reason = plugin        ? plugin->ErrorText
                          : isAmbiguous ? FormatText(TranslateText(u"Its folder is unknown: \"%s\"."), {path})
                                        : FormatText(TranslateText(u"Its format is not supported: \"%s\"."),
                                                     {KindName(record.Kind, false)});
    ReportPluginMessage(LoadErrorText(record, reason));
    return false;
  }
  if (!IsSavedPlugin(*plugin, saved)) return false;
  if (plugin->IsShell && !(record.Flags & PluginRecordFlag::SubPlugin)) return CreateFirstOf(*plugin);
  const TViewHandle editorParent = editorParent_;
  if (hosted_) {
    ShowEditor(0);
    plugin->KeepParamIndexes(*hosted_);
  }
  DeleteHosted();
  record_ = plugin->Record;
  if (!plugin->Name.empty()) SetRecordText(record_.Name, plugin->Name);  // used to find its VST 3 version
  plugin->SetActive(active_);  // so that the first block does not have to do it
  plugin->SetPlaying(playing_);
  plugin->SetIOLatency(inputLatency_, outputLatency_);
  if (processMode_ != plugin->ProcessMode) plugin->SetProcessMode(processMode_);
  {
    const ProcessingPause pause(*plugin);
    {
      const RenderLock lock(Host);
      if (plugin->Tempo != settings_.Tempo) plugin->SetTempo(settings_.Tempo);  // it has changed during the load
      hosted_ = std::move(plugin);
      failure_ = nullptr;
      hasFailure_ = false;
    }
    PrepareBuffers();
  }
  ReportAll();
  if (editorParent) {
    ShowEditor(editorParent);
    Request(HostRequest::EditorResized);
  }
  return true;
}

/// Loads the first plug-in that a shell offers, for requests that do not select one.
bool TVanticWrapper::CreateFirstOf(const TBaseAudioPlugin& shell) {
  TPluginRecord record = shell.Record;
  record.Flags |= PluginRecordFlag::SubPlugin;
  if (const TShellPluginInfo* first = shell.ShellPlugins.GetItem(0)) {
    record.Kind = first->Kind;
    record.ClassId = first->ClassId;
    record.SubPluginId = static_cast<std::int32_t>(first->UniqueId);
    SetRecordText(record.Name, first->Name);
  }
  return Create(record);
}

/// Processes a very short block, because some VST 2 plug-ins know their latency only afterwards. The graph needs the
/// latency before the first audible block, to align its branches.
void TVanticWrapper::ProbeLatency() {
  if (!hosted_ || !IsVst2Kind(record_.Kind)) return;
  const ProcessingPause pause(*hosted_);
  hosted_->SetActive(true);
#ifdef __x86_64__
  constexpr int frames = 1;
#else
  // On ARM, some of LSP's plug-ins stay silent if their first block has fewer than 4 frames.
  const int frames = std::clamp(settings_.BlockSize, 1, 4);
#endif
  try {
    hosted_->Process(inputs_.CopyPointers(), outputs_.CopyPointers(), frames);
  } catch (const EForeignCode& error) {
    return FailNextBlock(error.Message());
  }
  hosted_->SetActive(false);
  hosted_->SetActive(active_);
  ReportLatency();
}

void TVanticWrapper::ProcessSilence() {
  std::ranges::fill(inputs_.Samples, 0.f);
  hosted_->Process(inputs_.CopyPointers(), outputs_.CopyPointers(), std::max(1, settings_.BlockSize));
  if (!active_) hosted_->SetActive(false);
}

void TVanticWrapper::FailNextBlock(StringView message) {
  if (creating_ && MainQueue::OnMainThread()) return;  // Create checks for failures itself
  const RenderLock lock(Host);
  failure_ = std::make_exception_ptr(EForeignCode(String(message)));
  hasFailure_ = true;
}

void TVanticWrapper::ReportAll() {
  if (!hosted_) return;
  shortName_ = ToUtf8(hosted_->DisplayName.empty() ? hosted_->Name : hosted_->DisplayName);
  info_.ShortName = shortName_.c_str();
  std::uint32_t flags = info_.Flags & ~(PlugFlag::WantsTicks | PlugFlag::HasSettings);
  if (hosted_->WantsTicks) flags |= PlugFlag::WantsTicks;
  if (hosted_->HasSettings) flags |= PlugFlag::HasSettings;
  if (flags != info_.Flags) {  // the audio thread reads them
    const RenderLock lock(Host);
    info_.Flags = flags;
  }
  Request(HostRequest::SetDisplayName, 0, HostText(ToUtf16(shortName_)));
  // The module's preset folder is named after this text, so each plug-in needs its own. The name comes from the record,
  // which projects keep, because the host's list may show another one.
  Request(HostRequest::SetInfoText, 0, HostText(GetRecordText(record_.Name)));
  Request(HostRequest::WantsNotes, 0, hosted_->TakesNotes);
  ReportChanges(PluginChangeFlag::ParamCount | PluginChangeFlag::Display);
  ReportLatency();
}

void TVanticWrapper::ReportLatency() {
  if (hosted_) Request(HostRequest::LatencyChanged, 0, hosted_->Latency);
}

void TVanticWrapper::ReportChanges(std::uint8_t flags) {
  if (!hosted_) return;
  if (flags & PluginChangeFlag::ParamCount) {
    info_.ParamCount = hosted_->ParamCount;
    Request(HostRequest::ParamCountChanged);
  }
  if (flags & PluginChangeFlag::Display) Request(HostRequest::ProgramCount, 0, hosted_->ProgramCount);
}

void TVanticWrapper::SaveOrLoadState(IHostStream* stream, std::int32_t save) {
  const DecimalPoint decimalPoint;
  bool done = false;
  ReportProblems([&] {
    TOleStream adapter(*stream);
    if (!save) {
      done = LoadState(adapter);
    } else if (save == SaveAfterFailure && hosted_) {
      done = hosted_->TryAgain([&] { return SaveState(adapter); });
    } else {
      if (hasFailure_) throw EForeignCode(TranslateText(u"This plugin crashed and is disabled"));
      done = SaveState(adapter);
    }
  });
  if (!done) Request(HostRequest::StateFailed);
}

/// Returns whether to save parameter values beside the plug-in's own state, which may omit some settings. The state of
/// a VST 3 plug-in is complete, and its values may be older: the edit controller, which provides them, does not know
/// what a preset has changed in the processor.
bool TVanticWrapper::SavesValues() const { return FamilyOf(record_.Kind) != PluginKind::Vst3Effect; }

bool TVanticWrapper::SaveState(TStream& stream) {
  if (!hosted_) return false;
  std::vector<float> values;
  for (int i = 0; SavesValues() && i < hosted_->ParamCount; ++i) values.push_back(hosted_->GetParamValue(i));
  WriteWrapperStateData(stream, record_, false, false, hosted_->Vendor, {}, values, hosted_->GetUniqueID(),
                        values.empty() ? 0 : HashParamNames(*hosted_));
  const bool saved = AppendWrapperData(stream, [this](TStream& data) { return hosted_->SaveRestoreState(data, true); });
  return saved && !hosted_->HasFailed();  // a failed plug-in returns 0 for all values
}

/// Finds the plug-in on this machine. The project may come from another one, where the plug-in had another path, or was
/// installed as VST 2 while here it is only available as VST 3. Returns false if it is not found.
bool TVanticWrapper::LocatePlugin(TPluginRecord& record, std::int32_t savedId) {
  const TPluginFormat* format = PluginFormats().FindFormatForKind(record.Kind);
  if (!format) return false;
  String info = GetRecordText(record.Path) + u"|name=" + GetRecordText(record.Name) + u"|class=" +
                IntToText(record.Kind) + u"|vstid=" + IntToText(savedId ? savedId : record.SubPluginId);
  if (!IsEmptyGuid(record.ClassId)) info += u"|guid=" + GuidToText(record.ClassId);
  PluginFormats().SetBasePathForAll(PluginFolder);
  TPluginSearchPathList folders;
  folders.HostPath = PluginFolder;
  folders.ResetToDefaults();
  const String database = RequestText(HostRequest::GetFolder, HostFolder::PluginDatabase);
  TPluginIdentity identity;
  const String found =
      ParsePluginID(meshlo::LocatePlugin(database, folders, info, PluginBits::Bits64, record.Kind), identity);
  if (found.empty()) return false;
  SetRecordText(record.Path, found);
  if (identity.Kind == PluginKind::None || FamilyOf(identity.Kind) == FamilyOf(record.Kind)) return true;
  record.Kind = identity.Kind;
  record.ClassId = identity.GUID;
  record.SubPluginId = 0;
  record.Flags = 0;
  return true;
}

bool TVanticWrapper::LoadState(TStream& stream) {
  if (stream.Remaining() <= 0) return true;
  // Create the note input first, so that its connections survive even if the plug-in cannot be loaded.
  if (!hosted_) Request(HostRequest::WantsNotes, 0, 1);
  TWrapperContents contents;
  if (!ReadWrapperContents(stream, contents)) throw EReadError("The state does not name a plug-in.");
  const std::int32_t savedFamily = FamilyOf(contents.Plugin.Kind), savedId = contents.UniqueId;
  LocatePlugin(contents.Plugin, savedId);
  const bool hasMoved = FamilyOf(contents.Plugin.Kind) != savedFamily;  // from VST 2 to VST 3
  if (hasMoved) contents.UniqueId = 0;
  const bool sameFile = hosted_ && SameText(GetRecordText(contents.Plugin.Path), GetRecordText(record_.Path)) &&
                        contents.Plugin.SubPluginId == record_.SubPluginId &&
                        contents.Plugin.ClassId == record_.ClassId;
  if (sameFile ? !IsSavedPlugin(*hosted_, contents) : !Create(contents.Plugin, contents)) return false;
  TStreamWindow data(stream, contents.DataStart, contents.DataSize);
  const bool taken = data.Size() == 0 ||
                     (hasMoved ? hosted_->LoadVst2Chunk(data, savedId, 1) : hosted_->SaveRestoreState(data, false));
  // Another version may number its parameters differently.
  if (taken && SavesValues() && contents.NamesHash == HashParamNames(*hosted_)) RestoreOmittedSettings(contents.Values);
  ReportAll();
  if (!sameFile) ProbeLatency();
  return taken;
}

/// Restores settings that a plug-in leaves out of its own state, from the parameter values that are saved beside it.
void TVanticWrapper::RestoreOmittedSettings(std::span<const float> values) {
  constexpr float tolerance = 1e-6f;
  if (std::ssize(values) != hosted_->ParamCount) return;  // the file is damaged
  for (int i = 0; const float value : values) {
    const int index = i++;
    if (std::abs(hosted_->GetParamValue(index) - value) > tolerance) hosted_->SetParamValue(index, value, false, false);
  }
}

/// Loads a preset file. Returns whether the plug-in accepted it. If it did not, the user sees a hint.
bool TVanticWrapper::LoadFile(StringView path) {
  const TPresetFormat* const format = FindPresetFormat(path);
  if (!format || !FileExistsNotDir(path)) return false;
  TFileStream file(path, FileMode::Read);
  const ProcessingPause pause(*hosted_);
  const bool taken = format->Load(*hosted_, file);
  if (taken) {
    ReportChanges(PluginChangeFlag::Display);
  } else {
    ShowHint(TranslateText(u"^eThis preset is not for this plugin"));
  }
  return taken;
}

void TVanticWrapper::SaveFile(StringView path) {
  TMemoryStream preset;
  if (const TPresetFormat* const format = FindPresetFormat(path)) format->Save(*hosted_, preset);
  if (preset.Size() == 0 || hosted_->HasFailed())
    throw Exception(TranslateText(u"The plug-in cannot save this preset."));
  ReplaceFile(path, preset.Bytes());
}

}  // namespace meshlo
