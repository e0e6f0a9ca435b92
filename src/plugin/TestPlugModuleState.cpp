/*
 * Writes one hosted module as a chunk block and builds a live module again from such a block.
 * WriteModule puts the header first, then the plug-in's identity, texts, state, settings, ports
 * and sample, and closes with an end chunk. ReadModule works in two stages: ReadBlock collects the
 * chunks into a TModuleBlock without touching the graph, and only then is the plug-in chosen, the
 * module added and its settings applied. Both directions share the record offsets and flag bits,
 * so a change on one side needs the same change on the other.
 */
#include <algorithm>
#include <optional>
#include <utility>

#include "hosting/OldPluginAdapter.h"
#include "platform/FileNames.h"
#include "platform/Files.h"
#include "plugin/LoadedState.h"
#include "plugin/TestPlug.h"
#include "plugindb/PluginLocator.h"
#include "settings/MakerPlugins.h"
#include "settings/Translation.h"

// A hosted module as a block of the saved state. Main thread.

namespace meshlo {
namespace {

namespace ModuleFlag {
// Threading is stored as "off", so a header with missing bytes, which read as zeros, stands for a
// threaded module with a closed editor.
enum : std::uint32_t { EditorOpen = 1, ThreadingOff = 4 };
}
namespace PortFlag {
// OwnProperties is the reverse of FixedProperties in the port list that is read: a port without
// the bit counts as fixed. An enabled input that is fixed and cannot be removed has 1 + 2 = 3.
enum : std::uint32_t { Input = 1, Enabled = 2, Removable = 4, OwnProperties = 8 };
}
constexpr std::uint32_t SkipProcessingFlag = 1;
// The counts in the header are read as unsigned, so a stored -1 becomes 4294967295 and is then cut
// to 4096.
constexpr std::uint32_t MostPorts = 4096;  // of each side of a module

using THeaderRecord = TStateRecord<40>;
using TSettingsRecord = TStateRecord<40>;
using TPortRecord = TStateRecord<28>;

/// The name under which a native plug-in is found again: that of the folder that holds its library.
String PluginFolderName(StringView text) {
  // Example: D:\Plug\Echo\Echo.dll becomes D:/Plug/Echo/Echo.dll, then D:/Plug/Echo, then Echo. A
  // bare name has no folder part and is used itself, so ReadBlock can pass stored names through
  // here again, whether they are names or paths.
  const String path = ReplaceAll(text, u"\\", u"/");
  String folder = ExtractFilePath(path);
  ExcludeTrailingSlash(folder);
  folder = ExtractFileName(folder);
  return StripBitnessDecoration(folder.empty() ? text : StringView(folder));
}

// The order of the chunks is the order of the ports, because ReadPort appends each one to its
// side.
template <class Ports>
void WritePorts(const TChunkStreamRef& ref, const Ports& ports) {
  for (const auto& port : ports) {
    const bool ownProperties = port->IOType == PortType::Param && !port->Properties.Fixed;
    const std::uint32_t flags = When(port->IsInput, PortFlag::Input) | When(port->Enabled, PortFlag::Enabled) |
                                When(port->Removable, PortFlag::Removable) |
                                When(ownProperties, PortFlag::OwnProperties);
    WriteRecord(ref, StateChunk::ModulePort,
                TPortRecord()
                    .Put(0, static_cast<std::uint32_t>(port->IOType))
                    .Put(4, port->GetPortIndex())
                    .Put(8, port->ID)
                    .Put(16, flags));
  }
}

}  // namespace

void TTestPlug::WriteModule(const TChunkStreamRef& ref, TModularPlugin& module) {
  // The header has to be the first chunk of the block: ReadBlock starts from it and needs its port
  // counts before it meets a port.
  const std::int64_t block = BeginChunkBlock(ref, 0);
  const bool editorOpen = Editor->IsModuleEditorOpen(module);
  THeaderRecord header;
  header.Put(0, module.PluginRecord.Kind)
      .Put(4, module.ID)
      .Put(12, When(editorOpen, ModuleFlag::EditorOpen) | When(!module.Threaded(), ModuleFlag::ThreadingOff))
      .Put(16, static_cast<std::int32_t>(module.AllInputs.size()))
      .Put(20, static_cast<std::int32_t>(module.AllOutputs.size()));
  // With a closed editor these bytes stay zero, and ApplySettings then sets the position to 0, 0.
  if (editorOpen) {
    const auto [x, y] = module.FormCallback().GetPosition();
    header.Put(24, x).Put(28, y).Put(32, static_cast<std::uint8_t>(module.FormCallback().GetSheet()));
  }
  WriteRecord(ref, StateChunk::Module, header);
  if (IsNativeKind(module.PluginRecord.Kind)) {
    const String file = GetRecordText(module.PluginRecord.Path);
    const String name = PluginFolderName(file);
    WriteStringChunk(ref, StateChunk::PluginName, name);
    // Only a plug-in that is not installed with the host needs its place remembered.
    if (!IsInstalledPlugin(name, module.PluginRecord.Kind, file)) {
      WriteStringChunk(ref, StateChunk::PluginFile, file);
    }
  }
  WriteStringChunk(ref, StateChunk::ModuleName, module.Name);
  WriteStringChunk(ref, StateChunk::ModuleCaption, module.Caption);

  // The plug-in writes into a stream of its own, so an exception cannot leave a half-written chunk
  // in the block. Whatever it wrote until then still becomes the PluginState chunk, and the rest
  // of the module is saved as usual.
  TMemoryStream state;
  try {
    module.SaveRestorePluginState(state, true);
  } catch (...) {  // what it was last is in there
    ReportPluginMessage(FormatText(TranslateText(u"The state of \"%s\" could not be saved: %s"),
                                   {module.Caption, CurrentExceptionMessage()}));
  }
  WriteChunk(ref, StateChunk::PluginState, state.Bytes());

  const int preset = module.GetCurrentPreset();
  const auto [width, height] = module.FormCallback().GetEditorSize();
  WriteRecord(ref, StateChunk::ModuleSettings,
              TSettingsRecord()
                  .Put(0, float(module.OutputGain))
                  .Put(4, preset)
                  .Put(8, When(module.SkipProcessing, SkipProcessingFlag))
                  .Put(12, module.LowestKey)
                  .Put(16, module.HighestKey)
                  .Put(20, module.RootNote)
                  .Put(24, width)
                  .Put(28, height));
  if (preset >= 0) WriteStringChunk(ref, StateChunk::PresetName, module.GetPresetName(preset));

  WritePorts(ref, module.AllInputs);
  WritePorts(ref, module.AllOutputs);
  // Without a sample file neither chunk is written, so its settings are not saved either. The host
  // turns the path into its stored form, and ReadModule asks it for the absolute path again.
  if (const TChannelSample& sample = module.ChannelSample; !sample.GetFileName().empty()) {
    const String stored = RequestText(HostRequest::StoredFileName, 0, HostText(sample.GetFileName()));
    WriteStringChunk(ref, StateChunk::SampleFile, stored);
    // The memory of the struct is the stored format. ReadSampleSettings rejects data shorter than
    // the struct and copies the rest byte for byte, so a new size or field order affects existing
    // states.
    WriteChunk(ref, StateChunk::SampleSettings, std::as_bytes(std::span(&sample.SaveToRecord(), 1)));
  }
  WriteChunk(ref, StateChunk::ModuleEnd);
  EndChunkBlock(ref, block);
}

namespace {

/// A module block as it was read.
struct TModuleBlock {
  THeaderRecord Header;
  std::int32_t Kind = 0;
  std::uint32_t Flags = 0;  // of ModuleFlag
  // Empty if the chunk was missing. The gain, the processing flag and the key range of the new
  // module then stay as they are.
  std::optional<TSettingsRecord> Settings;
  TIOIDList Ports;
  // A missing state differs from an empty one: only if the chunk exists does ReadModule pass a
  // state on and look for a successor.
  std::optional<std::vector<std::byte>> State;
  String PluginName;
  String PluginFile;
  String Caption;
  String SampleFile;  // in the host's stored form
  std::optional<TSave_ChannelSampleParams> SampleSettings;
};

// Drops ports beyond the count that the header gives for their side. With 2 inputs in the header,
// a third input record is ignored while outputs are still taken.
void ReadPort(const TPortRecord& record, TIOIDList& ports, std::uint32_t mostInputs, std::uint32_t mostOutputs) {
  const auto flags = record.Get<std::uint32_t>(16);
  const bool isInput = flags & PortFlag::Input;
  auto& side = ports.Side(isInput);
  if (side.size() >= (isInput ? mostInputs : mostOutputs)) return;
  side.push_back({.Type = ToPortType(record.Get<std::uint32_t>(0)),
                  .Index = record.Get<std::uint32_t>(4),
                  .ID = record.Get<std::uint64_t>(8),
                  .Enabled = (flags & PortFlag::Enabled) != 0,
                  .Removable = (flags & PortFlag::Removable) != 0,
                  .FixedProperties = !(flags & PortFlag::OwnProperties)});
}

/// Settings that are cut off count for nothing.
void ReadSampleSettings(std::span<const std::byte> data, std::optional<TSave_ChannelSampleParams>& settings) {
  if (data.size() < sizeof(TSave_ChannelSampleParams)) return;
  std::memcpy(&settings.emplace(), data.data(), sizeof(TSave_ChannelSampleParams));
}

TModuleBlock ReadBlock(const TChunkStreamRef& ref, const TChunkInfo& chunk) {
  TModuleBlock block;
  block.Header = THeaderRecord(ref, chunk);
  block.Kind = block.Header.Get<std::int32_t>(0);
  block.Flags = block.Header.Get<std::uint32_t>(12);
  const auto inputs = std::min(block.Header.Get<std::uint32_t>(16), MostPorts);
  const auto outputs = std::min(block.Header.Get<std::uint32_t>(20), MostPorts);
  ForEachSibling(ref, chunk, StateChunk::ModuleEnd, [&](const TChunkStreamRef& rest, const TChunkInfo& part) {
    switch (part.ID) {
      case StateChunk::Module:
        return false;  // the end of this one is missing
      case StateChunk::PluginName:
        block.PluginName = PluginFolderName(ReadStringChunk(rest, part));
        break;
      case StateChunk::PluginFile:
        block.PluginFile = ReadStringChunk(rest, part);
        break;
      case StateChunk::PluginState:
        // The first state counts and later ones are ignored, whereas a repeated text chunk
        // replaces the earlier one.
        if (!block.State) block.State = ReadChunkData(rest, part);
        break;
      case StateChunk::ModuleSettings:
        block.Settings.emplace(rest, part);
        break;
      case StateChunk::ModulePort:
        ReadPort(TPortRecord(rest, part), block.Ports, inputs, outputs);
        break;
      case StateChunk::ModuleCaption:
        block.Caption = ReadStringChunk(rest, part);
        break;
      case StateChunk::SampleFile:
        block.SampleFile = ReadStringChunk(rest, part);
        break;
      case StateChunk::SampleSettings:
        ReadSampleSettings(ReadChunkData(rest, part, sizeof(TSave_ChannelSampleParams)), block.SampleSettings);
        break;
      default:
        break;
    }
    return true;
  });
  return block;
}

/// Some plug-ins, also wrapped ones, have a native successor that takes over their state.
std::optional<TPluginID> FindSuccessor(const TModuleBlock& block) {
  // The block must have a state here; ReadModule checks that before the call.
  TMemoryStream stream{std::span(*block.State)};
  TPluginID successor;
  const bool found = TOldPluginAdapter().AdaptWrapperState(block.Kind, block.PluginName, stream, successor, true);
  return found ? std::optional(successor) : std::nullopt;
}

void ApplySettings(const TModuleBlock& block, TModularPlugin& module) {
  if (const auto& settings = block.Settings) {
    module.OutputGain = settings->GetFinite(0, 1);
    module.SkipProcessing = (settings->Get<std::uint32_t>(8) & SkipProcessingFlag) != 0;
    module.SetKeyRange(settings->Get<std::int32_t>(12), settings->Get<std::int32_t>(16),
                       settings->Get<std::int32_t>(20));
  }
  module.SetCaption(block.Caption);
  module.FormCallback().SetPosition(block.Header.Get<std::int32_t>(24), block.Header.Get<std::int32_t>(28));
  module.SetThreaded(!(block.Flags & ModuleFlag::ThreadingOff));
}

}  // namespace

// A module that cannot be added is reported to the user, and the function returns normally without
// an entry in `state`.
void TTestPlug::ReadModule(const TChunkStreamRef& ref, const TChunkInfo& chunk, TLoadedState& state) {
  TModuleBlock block = ReadBlock(ref, chunk);

  TLoadPluginRec plugin;
  // This points into `block`, which therefore has to outlive the call of AddModuleFromRecord.
  plugin.SavedIOs = &block.Ports;
  if (block.State) {
    plugin.State = *block.State;
    const auto successor = FindSuccessor(block);
    // The old plug-in serves on where the new one is not installed.
    if (successor && !ResolvePluginFile(successor->Kind, successor->Name).empty()) {
      // From here on the block names the successor, while the legacy fields keep the name and kind
      // under which the state was saved. The saved path belongs to the old plug-in and must go, or
      // the file check below could pick the old library again.
      plugin.LegacyName = std::exchange(block.PluginName, successor->Name);
      plugin.LegacyKind = std::exchange(block.Kind, successor->Kind);
      block.PluginFile.clear();
    }
  }

  plugin.Info = MakePluginRecord(block.Kind, {}, {});
  if (IsNativeKind(block.Kind)) {
    // The saved path comes first, and the search by name is only for when no file is there.
    String file = block.PluginFile;
    if (!FileExistsNotDir(file)) file = ResolvePluginFile(block.Kind, block.PluginName);
    if (file.empty()) file = block.PluginFile;  // the message names it
    plugin.Info = MakePluginRecord(block.Kind, GetThumbnailAlias(block.PluginName), file);
  } else {
    ShowError(TranslateText(u"Error|The plugin you want to open is of an unknown type."));
  }

  // The module gets its saved ID back, because other parts of the state, such as the positions,
  // refer to modules by ID.
  TModularPlugin* const module = AddModuleFromRecord(plugin, {}, block.Header.Get<std::uint64_t>(4));
  if (!module) {
    const StringView family = IsNativeKind(block.Kind) ? u"Orvane" : u"";
    ShowError(FormatText(TranslateText(u"Error|Something went wrong loading the %s plugin |%s|."),
                         {family, GetRecordText(plugin.Info.Name)}) +
              u"\r\n" + TranslateText(u"Please make sure it's installed and registered properly."));
    return;
  }

  ApplySettings(block, *module);
  // In this order the sample is processed once.
  if (block.SampleSettings) module->ChannelSample.LoadFromRecord(*block.SampleSettings);
  if (!block.SampleFile.empty()) {
    module->LoadSampleFile(RequestText(HostRequest::AbsoluteFileName, 0, HostText(block.SampleFile)));
  }
  // The editor is not opened here but noted for later. The sheet is taken only in this case, since
  // WriteModule stores it only for an open editor.
  if (block.Flags & ModuleFlag::EditorOpen) {
    state.PendingEditors.push_back(module);
    module->FormCallback().SetSheet(block.Header.Get<std::uint8_t>(32));
  }
}

}  // namespace meshlo
