#include <tuple>
#include <utility>

#include "hosting/OldPluginAdapter.h"
#include "platform/FileNames.h"
#include "platform/Files.h"
#include "plugin/MeshloPlug.h"
#include "plugin/SavedState.h"
#include "plugindb/PluginLocator.h"
#include "runtime/SpanStream.h"
#include "settings/Translation.h"
#include "vantic/MakerPlugins.h"

// Saves and restores hosted modules. Main thread, but some hosts save on another one.

namespace meshlo {
namespace {

/// Returns the name under which a native plug-in is found again: the name of the folder that contains its library.
String PluginFolderName(StringView text) {
  const String path = ReplaceAll(text, u"\\", u"/");
  String folder = ExtractFilePath(path);
  ExcludeTrailingSlash(folder);
  folder = ExtractFileName(folder);
  return StripBitnessDecoration(folder.empty() ? text : StringView(folder));
}

/// Describes the active ports first, in the order in which the user sees them, and then the disabled ones.
template <class Active, class All>
std::vector<TModularIODescription> Describe(const Active& active, const All& all) {
  std::vector<TModularIODescription> descriptions;
  const auto add = [&](const TModularIO& port) {
    descriptions.push_back({.Type = port.IOType,
                            .Index = port.GetPortIndex(),
                            .ID = port.ID,
                            .Enabled = port.Enabled,
                            .Removable = port.Removable,
                            .FixedProperties = port.Properties.Fixed});
  };
  for (const auto* port : active) add(*port);
  for (const auto& port : all) {
    if (!port->Enabled) add(*port);
  }
  return descriptions;
}

/// Returns the native plug-in that replaces an old one and can read its state. The old one may be a wrapped plug-in.
std::optional<TPluginID> FindSuccessor(std::int32_t kind, const String& name, std::span<const std::byte> state) {
  TSpanStream stream(state);
  TPluginID successor;
  const bool found = TOldPluginAdapter().AdaptWrapperState(kind, name, stream, successor, true);
  return found ? std::optional(successor) : std::nullopt;
}

/// The saved data of a module whose plug-in could not be loaded. It is saved again with the next state.
struct TMissingPlugin final : TOwnerData {
  TSavedModule Saved;
};

void ApplySettings(const TSavedModule& saved, TModularPlugin& module) {
  module.OutputGain = saved.OutputGain;
  module.SkipProcessing = saved.SkipProcessing;
  module.SetKeyRange(saved.LowestKey, saved.HighestKey, saved.RootNote);
  module.SetCaption(saved.Caption);
  module.SetThreaded(saved.Threaded);
}

}  // namespace

TSavedModule TMeshloPlug::SaveModule(TModularPlugin& module) {
  const auto* const missing = dynamic_cast<const TMissingPlugin*>(module.OwnerData.get());
  TSavedModule saved = missing ? missing->Saved : SavePlugin(module);
  saved.ID = module.ID;
  saved.Threaded = module.Threaded();
  saved.Caption = module.Caption;
  saved.OutputGain = module.OutputGain;
  saved.SkipProcessing = module.SkipProcessing;
  saved.LowestKey = module.LowestKey;
  saved.HighestKey = module.HighestKey;
  saved.RootNote = module.RootNote;
  saved.Ports = {Describe(module.ActiveInputs, module.AllInputs), Describe(module.ActiveOutputs, module.AllOutputs)};
  return saved;
}

TSavedModule TMeshloPlug::SavePlugin(TModularPlugin& module) {
  TSavedModule saved{.Kind = module.PluginRecord.Kind,
                     .EditorOpen = Editor->IsModuleEditorOpen(module),
                     .EditorPosition = module.FormCallback().GetEditorPosition(),
                     .EditorSheet = static_cast<std::uint8_t>(module.FormCallback().GetEditorSheet()),
                     .EditorSize = module.FormCallback().GetEditorSize(),
                     .Name = module.Name};
  std::tie(saved.Preset, saved.PresetName) = module.PresetForProject();
  if (IsNativeKind(saved.Kind)) {
    const String file = GetRecordText(module.PluginRecord.Path);
    saved.PluginName = PluginFolderName(file);
    // Save the path only for plug-ins that are not installed with the host.
    if (!IsInstalledPlugin(saved.PluginName, saved.Kind, file)) saved.PluginFile = file;
  }

  try {
    module.UpdatePluginState();
  } catch (...) {  // the module still has its last good state
    ReportPluginMessage(FormatText(TranslateText(u"The state of \"%s\" could not be saved: %s"),
                                   {module.Caption, CurrentExceptionMessage()}));
  }
  saved.PluginStates = module.GetPluginStates();

  if (const TChannelSample& sample = module.ChannelSample; !sample.GetFileName().empty()) {
    saved.SampleFile = RequestText(HostRequest::StoredFileName, 0, HostText(sample.GetFileName()));
    saved.SampleSettings = sample.Settings();
  }
  return saved;
}

void TMeshloPlug::ReportMissingPlugin(std::int32_t kind, StringView name) {
  const StringView family = IsNativeKind(kind) ? u"Orvane" : u"";
  ShowError(FormatText(TranslateText(u"Error|Something went wrong loading the %s plugin |%s|."), {family, name}) +
            u"\r\n" + TranslateText(u"Please make sure it's installed and registered properly."));
}

TModularPlugin* TMeshloPlug::LoadModule(const TSavedModule& saved) {
  std::int32_t kind = saved.Kind;
  String name = PluginFolderName(saved.PluginName), file = saved.PluginFile;
  TLoadPluginRec plugin;
  plugin.SavedIOs = &saved.Ports;
  plugin.States = saved.PluginStates;
  if (!plugin.States.empty()) {
    const auto successor = FindSuccessor(kind, name, *plugin.States.back());
    // Keep the old plug-in if its successor is not installed.
    if (successor && !ResolvePluginFile(successor->Kind, successor->Name).empty()) {
      plugin.LegacyName = std::exchange(name, successor->Name);
      plugin.LegacyKind = std::exchange(kind, successor->Kind);
      file.clear();
    }
  }

  plugin.Info = MakePluginRecord(kind, {}, {});
  if (IsNativeKind(kind)) {
    if (!IsUnambiguousPath(file) || !FileExistsNotDir(file)) {
      const String found = ResolvePluginFile(kind, name);
      if (!found.empty()) file = found;
    }
    plugin.Info = MakePluginRecord(kind, GetThumbnailAlias(name), file);
  } else {
    ShowError(TranslateText(u"Error|The plugin you want to open is of an unknown type."));
  }

  TModulePlacement placement;
  placement.Caption = saved.Caption;
  TModularPlugin* const module = AddModuleFromRecord(plugin, std::move(placement), saved.ID);
  if (!module) {
    ReportMissingPlugin(kind, GetRecordText(plugin.Info.Name));
    return nullptr;
  }

  ApplySettings(saved, *module);
  module->FormCallback().SetEditorPosition(saved.EditorPosition.first, saved.EditorPosition.second);
  // Load the settings first, so that the sample is processed only once.
  if (saved.SampleSettings) module->ChannelSample.SetSettings(*saved.SampleSettings);
  if (!saved.SampleFile.empty()) {
    module->LoadChosenSample(RequestText(HostRequest::AbsoluteFileName, 0, HostText(saved.SampleFile)));
  }
  if (saved.EditorOpen) module->FormCallback().SetEditorSheet(saved.EditorSheet);
  module->RestoreCurrentPreset(saved.Preset, saved.PresetName);
  return module;
}

void TMeshloPlug::AddPlaceholder(TSavedModule saved) {
  auto module = std::make_unique<TModularPlugin>(Map.get(), *pluginCallback_, saved.ID);
  module->LoadPlaceholder(saved.Name, saved.Ports);
  ApplySettings(saved, *module);
  auto missing = std::make_unique<TMissingPlugin>();
  missing->Saved = std::move(saved);
  module->OwnerData = std::move(missing);
  const std::scoped_lock links(linkLock_);
  Map->AddModule(std::move(module));
}

}  // namespace meshlo
