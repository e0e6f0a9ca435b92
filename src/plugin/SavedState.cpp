/*
 * Writes a TSavedState as a version number and a tree of chunks, and reads such a stream back. The
 * records have fixed offsets, so matching write and read functions have to change together.
 * ReadSavedState goes by the ID of each chunk, passes over unknown ones, and lets modules and host
 * ports collect the chunks that follow their header. Damage inside the chunks clears Complete,
 * while the parts that could be read are kept. StateWithoutViews runs both directions to bring
 * states into a comparable form.
 */
#include "plugin/SavedState.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "plugin/HostPort.h"
#include "plugin/ParamLinkTable.h"
#include "plugin/StateRecord.h"
#include "runtime/SpanStream.h"
#include "settings/Translation.h"

// A state is a version number, followed by a tree of chunks.

namespace meshlo {
namespace {

// Written at the start of a state; ReadSavedState rejects higher numbers. It also demands an end
// chunk only from states of this version, so raising it to 5 would let a version 4 state without
// one pass as complete.
constexpr std::int32_t CurrentVersion = 4;
constexpr std::int32_t FirstUtf16Version = 4;
constexpr std::int32_t FirstVersionWithTabOrder = 2;
// Keeps a damaged tab number from enlarging the list of sizes without limit.
constexpr int MaxTabs = 256;
constexpr std::uint32_t MaxPorts = 4096;      // on each side of a module
constexpr std::size_t MaxPluginStates = 8;    // per module; older versions read only the first one
constexpr std::int64_t MaxSceneBytes = 4096;  // in the scene's record

namespace GlobalFlag {
// Both bits mean off, so a flags value of 0 reads as LinkVelocity and ThreadingEnabled both true.
enum : std::uint32_t { LinkVelocityOff = 1, ThreadingOff = 2 };
}
namespace ModuleFlag {
enum : std::uint32_t { EditorOpen = 1, ThreadingOff = 4 };
}
namespace PortFlag {
enum : std::uint32_t { Input = 1, Enabled = 2, Removable = 4, OwnProperties = 8 };
}
namespace HostPortFlag {
enum : std::uint32_t { FromNode = 1, MainAudio = 2, Enabled = 4 };
}
namespace ConnectionFlag {
enum : std::uint32_t { Muted = 1, HasType = 2 };
}
constexpr std::uint32_t SkipProcessingFlag = 1;

using TGlobalRecord = TStateRecord<64>;
using TEditorRecord = TStateRecord<44>;
using TTabRecord = TStateRecord<12>;
using TModuleRecord = TStateRecord<40>;
using TSettingsRecord = TStateRecord<40>;
using TPortRecord = TStateRecord<28>;
using TLinkRecord = TStateRecord<32>;
using THostPortRecord = TStateRecord<28>;
using TConnectionRecord = TStateRecord<32>;
using TViewRecord = TStateRecord<40>;
using TPositionRecord = TStateRecord<24>;

/// Returns the flag if the condition holds, otherwise 0.
constexpr std::uint32_t FlagIf(bool condition, std::uint32_t flag) { return condition ? flag : 0; }

/// Unknown codes are read as audio.
constexpr PortType ToPortType(std::uint32_t code) {
  // Ports are written with the numeric value of PortType, so these codes only work while Event is
  // 1 and Param is 2 in that enumeration.
  return code == 1 ? PortType::Event : code == 2 ? PortType::Param : PortType::Audio;
}

/// Before version 2, the two pages next to the graph had the opposite order.
int CurrentTab(int tab, std::int32_t version) {
  // 3 - tab swaps the two: 1 becomes 2 and 2 becomes 1. Other pages keep their number.
  return version < FirstVersionWithTabOrder && (tab == 1 || tab == 2) ? 3 - tab : tab;
}

// --- The instance and its editor

void WriteGlobal(const TChunkStreamRef& ref, const TSavedState& state) {
  WriteRecord(ref, StateChunk::Global,
              TGlobalRecord()
                  .Put(0, state.NextID)
                  .Put(8, state.Counter)
                  .Put(12, FlagIf(!state.LinkVelocity, GlobalFlag::LinkVelocityOff) |
                               FlagIf(!state.ThreadingEnabled, GlobalFlag::ThreadingOff)));
}

// Raises both counters to at least 1. The ID is compared as a signed number, so a stored value
// with the top bit set counts as negative and becomes 1 too.
void ReadGlobal(const TGlobalRecord& record, TSavedState& state) {
  const auto flags = record.Get<std::uint32_t>(12);
  state.NextID = static_cast<std::uint64_t>(std::max<std::int64_t>(1, record.Get<std::int64_t>(0)));
  state.Counter = std::max(1, record.Get<std::int32_t>(8));
  state.LinkVelocity = !(flags & GlobalFlag::LinkVelocityOff);
  state.ThreadingEnabled = !(flags & GlobalFlag::ThreadingOff);
}

// The page takes a single byte, so 300 is stored as 255 and -1 as 0. The four-byte fields from
// offset 17 on are not aligned; the offsets are part of the format and must not be rounded.
void WriteEditor(const TChunkStreamRef& ref, const TSavedEditor& editor) {
  const TEditorState& state = editor.State;
  WriteRecord(ref, StateChunk::Editor,
              TEditorRecord()
                  .Put(0, static_cast<std::uint8_t>(std::clamp(state.Page, 0, 255)))
                  .Put(17, state.Flags)
                  .Put(21, editor.FromNode.X)
                  .Put(25, editor.FromNode.Y)
                  .Put(29, editor.ToNode.X)
                  .Put(33, editor.ToNode.Y));
  if (!(state.Flags & EditorFlag::RememberTabSizes)) return;
  for (std::size_t i = 0; i < state.TabSizes.size(); ++i) {
    const TTabSize& size = state.TabSizes[i];
    WriteRecord(ref, StateChunk::TabSize,
                TTabRecord().Put(0, static_cast<std::int32_t>(i)).Put(4, size.Width).Put(8, size.Height));
  }
}

/// Returns nothing if the position is damaged, or too far away for the user to reach.
template <std::size_t Size>
std::optional<TScenePoint> ReadPlace(const TStateRecord<Size>& record, std::size_t offset) {
  constexpr float farthest = 1 << 23;
  const TScenePoint place{record.template Get<float>(offset), record.template Get<float>(offset + 4)};
  // A NaN fails these comparisons and so counts as out of reach. The limit is 8388608.
  const bool inReach = std::abs(place.X) <= farthest && std::abs(place.Y) <= farthest;
  return inReach ? std::optional(place) : std::nullopt;
}

// TabSizes stays empty here, because the sizes come in chunks of their own and ReadSavedState adds
// them at the end.
TSavedEditor ReadEditor(const TEditorRecord& record, std::int32_t version) {
  constexpr TScenePoint corner{0, 0};
  return {.State = {.Page = CurrentTab(record.Get<std::uint8_t>(0), version),
                    .Flags = record.Get<std::uint32_t>(17),
                    .TabSizes = {}},
          .FromNode = ReadPlace(record, 21).value_or(corner),
          .ToNode = ReadPlace(record, 29).value_or(corner)};
}

void ReadTabSize(const TTabRecord& record, std::int32_t version, std::vector<TTabSize>& sizes) {
  const int tab = CurrentTab(record.Get<std::int32_t>(0), version);
  if (tab < 0 || tab >= MaxTabs) return;
  // The chunks may leave gaps: tab 5 in an empty list makes six entries, of which 0 to 4 keep
  // default sizes until their own chunks come.
  if (sizes.size() <= std::size_t(tab)) sizes.resize(std::size_t(tab) + 1);
  sizes[std::size_t(tab)] = {record.Get<std::int32_t>(4), record.Get<std::int32_t>(8)};
}

// --- Hosted modules

void WritePorts(const TChunkStreamRef& ref, const TIOIDList& ports) {
  for (const bool isInput : {true, false}) {
    for (const TModularIODescription& port : ports.Side(isInput)) {
      // Only parameter ports can have this flag. An audio or event port therefore reads back with
      // FixedProperties set, whatever it had before.
      const bool ownProperties = port.Type == PortType::Param && !port.FixedProperties;
      const std::uint32_t flags = FlagIf(isInput, PortFlag::Input) | FlagIf(port.Enabled, PortFlag::Enabled) |
                                  FlagIf(port.Removable, PortFlag::Removable) |
                                  FlagIf(ownProperties, PortFlag::OwnProperties);
      WriteRecord(ref, StateChunk::ModulePort,
                  TPortRecord()
                      .Put(0, static_cast<std::uint32_t>(port.Type))
                      .Put(4, port.Index)
                      .Put(8, port.ID)
                      .Put(16, flags));
    }
  }
}

// Writes the header first, since ReadModule takes the port limits from it. The caller wraps the
// chunks in a block that ends with ModuleEnd. The pointers in PluginStates must not be null.
void WriteModule(const TChunkStreamRef& ref, const TSavedModule& module) {
  TModuleRecord header;
  header.Put(0, module.Kind)
      .Put(4, module.ID)
      .Put(12, FlagIf(module.EditorOpen, ModuleFlag::EditorOpen) | FlagIf(!module.Threaded, ModuleFlag::ThreadingOff))
      .Put(16, static_cast<std::uint32_t>(module.Ports.Inputs.size()))
      .Put(20, static_cast<std::uint32_t>(module.Ports.Outputs.size()));
  // The window's place is stored only for an open editor. StateWithoutViews relies on this: it
  // clears EditorOpen, and the position and sheet then drop out of its result.
  if (module.EditorOpen) {
    header.Put(24, module.EditorPosition.first).Put(28, module.EditorPosition.second).Put(32, module.EditorSheet);
  }
  WriteRecord(ref, StateChunk::Module, header);
  if (!module.PluginName.empty()) WriteStringChunk(ref, StateChunk::PluginName, module.PluginName);
  if (!module.PluginFile.empty()) WriteStringChunk(ref, StateChunk::PluginFile, module.PluginFile);
  WriteStringChunk(ref, StateChunk::ModuleName, module.Name);
  WriteStringChunk(ref, StateChunk::ModuleCaption, module.Caption);
  for (const TSharedBytes& state : module.PluginStates) WriteChunk(ref, StateChunk::PluginState, *state);
  WriteRecord(ref, StateChunk::ModuleSettings,
              TSettingsRecord()
                  .Put(0, module.OutputGain)
                  .Put(4, module.Preset)
                  .Put(8, FlagIf(module.SkipProcessing, SkipProcessingFlag))
                  .Put(12, module.LowestKey)
                  .Put(16, module.HighestKey)
                  .Put(20, module.RootNote)
                  .Put(24, module.EditorSize.first)
                  .Put(28, module.EditorSize.second));
  if (module.Preset >= 0) WriteStringChunk(ref, StateChunk::PresetName, module.PresetName);
  WritePorts(ref, module.Ports);
  if (!module.SampleFile.empty()) WriteStringChunk(ref, StateChunk::SampleFile, module.SampleFile);
  // Stored as the raw bytes of the structure, so its memory layout is part of the format.
  if (module.SampleSettings) {
    WriteChunk(ref, StateChunk::SampleSettings, std::as_bytes(std::span(&*module.SampleSettings, 1)));
  }
}

void ReadSettings(const TSettingsRecord& record, TSavedModule& module) {
  module.OutputGain = record.GetFinite(0, 1);
  module.Preset = record.Get<std::int32_t>(4);
  module.SkipProcessing = (record.Get<std::uint32_t>(8) & SkipProcessingFlag) != 0;
  module.LowestKey = record.Get<std::int32_t>(12);
  module.HighestKey = record.Get<std::int32_t>(16);
  module.RootNote = record.Get<std::int32_t>(20);
  module.EditorSize = {record.Get<std::int32_t>(24), record.Get<std::int32_t>(28)};
}

// Adds a port to its side in the order of the chunks. If the header announced two inputs, a third
// input chunk is ignored.
void ReadPort(const TPortRecord& record, TIOIDList& ports, std::uint32_t maxInputs, std::uint32_t maxOutputs) {
  const auto flags = record.Get<std::uint32_t>(16);
  const bool isInput = flags & PortFlag::Input;
  auto& side = ports.Side(isInput);
  if (side.size() >= (isInput ? maxInputs : maxOutputs)) return;
  side.push_back({.Type = ToPortType(record.Get<std::uint32_t>(0)),
                  .Index = record.Get<std::uint32_t>(4),
                  .ID = record.Get<std::uint64_t>(8),
                  .Enabled = (flags & PortFlag::Enabled) != 0,
                  .Removable = (flags & PortFlag::Removable) != 0,
                  .FixedProperties = !(flags & PortFlag::OwnProperties)});
}

/// Ignores incomplete settings.
void ReadSampleSettings(std::span<const std::byte> data, std::optional<TSave_ChannelSampleParams>& settings) {
  // Checked before emplace, so that short data leaves the optional as it was and does not yield
  // half-filled settings.
  if (data.size() < sizeof(TSave_ChannelSampleParams)) return;
  std::memcpy(&settings.emplace(), data.data(), sizeof(TSave_ChannelSampleParams));
}

// Reads the header and then the chunks after it, up to the end chunk or the next module. The
// module is added even if it is damaged or cut off, so only Complete tells the caller about that.
void ReadModule(const TChunkStreamRef& ref, const TChunkInfo& chunk, TSavedState& state) {
  const TModuleRecord header(ref, chunk);
  const auto flags = header.Get<std::uint32_t>(12);
  // A damaged header could announce billions of ports. A count of 5000 is cut to 4096.
  const auto inputs = std::min(header.Get<std::uint32_t>(16), MaxPorts);
  const auto outputs = std::min(header.Get<std::uint32_t>(20), MaxPorts);
  TSavedModule module{.Kind = header.Get<std::int32_t>(0),
                      .ID = header.Get<std::uint64_t>(4),
                      .Threaded = !(flags & ModuleFlag::ThreadingOff),
                      .EditorOpen = (flags & ModuleFlag::EditorOpen) != 0,
                      .EditorPosition = {header.Get<std::int32_t>(24), header.Get<std::int32_t>(28)},
                      .EditorSheet = header.Get<std::uint8_t>(32)};
  const auto read = [&](const TChunkStreamRef& rest, const TChunkInfo& part) {
    switch (part.ID) {
      case StateChunk::Module:
        return false;  // the current module has no end chunk
      case StateChunk::PluginName:
        module.PluginName = ReadStringChunk(rest, part);
        break;
      case StateChunk::PluginFile:
        module.PluginFile = ReadStringChunk(rest, part);
        break;
      case StateChunk::ModuleName:
        module.Name = ReadStringChunk(rest, part);
        break;
      case StateChunk::ModuleCaption:
        module.Caption = ReadStringChunk(rest, part);
        break;
      case StateChunk::PluginState:
        if (module.PluginStates.size() < MaxPluginStates) {
          module.PluginStates.push_back(ShareBytes(ReadChunkData(rest, part)));
        }
        break;
      case StateChunk::ModuleSettings:
        ReadSettings(TSettingsRecord(rest, part), module);
        break;
      case StateChunk::PresetName:
        module.PresetName = ReadStringChunk(rest, part);
        break;
      case StateChunk::ModulePort:
        ReadPort(TPortRecord(rest, part), module.Ports, inputs, outputs);
        break;
      case StateChunk::SampleFile:
        module.SampleFile = ReadStringChunk(rest, part);
        break;
      case StateChunk::SampleSettings:
        ReadSampleSettings(ReadChunkData(rest, part, sizeof(TSave_ChannelSampleParams)), module.SampleSettings);
        break;
      default:
        break;
    }
    return true;
  };
  // ForEachSibling stands on the left so that it still runs when Complete is already false. The
  // other way round, modules after a damaged chunk would lose their names, ports and states.
  state.Complete = ForEachSibling(ref, chunk, StateChunk::ModuleEnd, read) && state.Complete;
  state.Modules.push_back(std::move(module));
}

// --- Links, host ports and connections

void ReadLink(const TLinkRecord& record, std::int32_t number, TSavedState& state) {
  // Old states do not store the index of a link. It results from the order of the links.
  const auto stored = record.Get<std::int32_t>(8);
  // Three old links that store 0 get 0, 1 and 2. A current state also stores 0 for index 0, which
  // reads back correctly only if that link comes first, so the writer needs it at the front of
  // Links.
  const std::int32_t index = stored == 0 ? number : stored;
  if (index >= 0 && index < TParamLinkTable::Size) state.Links.emplace_back(index, record.Get<std::uint64_t>(0));
}

// Channels takes one byte at 16, so HostIndex starts at the odd offset 17. ReadHostPort does not
// use the MainAudio bit.
void WriteHostPort(const TChunkStreamRef& ref, const TSavedHostPort& port) {
  const bool mainAudio = port.Type == PortType::Audio && port.HostIndex == 0;
  WriteRecord(ref, StateChunk::HostPort,
              THostPortRecord()
                  .Put(0, port.ID)
                  .Put(8, static_cast<std::uint32_t>(port.Type))
                  .Put(12, FlagIf(!port.IsInput, HostPortFlag::FromNode) | FlagIf(mainAudio, HostPortFlag::MainAudio) |
                               FlagIf(port.Enabled, HostPortFlag::Enabled))
                  .Put(16, port.Channels)
                  .Put(17, port.HostIndex));
  WriteStringChunk(ref, StateChunk::HostPortName, port.Name);
}

void ReadHostPort(const TChunkStreamRef& ref, const TChunkInfo& chunk, TSavedState& state) {
  // Further ports are dropped whole: ReadSavedState has no case for their name chunks and passes
  // over them.
  if (state.HostPorts.size() >= MaxHostPorts) return;
  const THostPortRecord record(ref, chunk);
  const auto type = record.Get<std::uint32_t>(8);
  const auto flags = record.Get<std::uint32_t>(12);
  TSavedHostPort port{.IsInput = !(flags & HostPortFlag::FromNode),
                      .Type = ToPortType(type),
                      .ID = record.Get<std::uint64_t>(0),
                      .HostIndex = record.Get<std::int32_t>(17),
                      .Channels = record.Get<std::uint8_t>(16),
                      .Enabled = (flags & HostPortFlag::Enabled) != 0};
  const auto readName = [&](const TChunkStreamRef& block, const TChunkInfo& sibling) {
    if (sibling.ID != StateChunk::HostPortName) return false;
    port.Name = ReadStringChunk(block, sibling);
    return true;
  };
  state.Complete = ForEachSibling(ref, chunk, StateChunk::HostPortEnd, readName) && state.Complete;
  // Tests the stored code, because ToPortType has already turned unknown codes into audio.
  // Parameter ports, code 2, are dropped as well.
  if (type > 1) return;
  const bool isEvent = port.Type == PortType::Event;
  if (isEvent && !port.IsInput && port.Name == u"Notes") return;  // only old versions have this port
  // A nameless event port with host index 3 becomes "MIDI Port 3", or its translation.
  if (port.Name.empty()) {
    port.Name = isEvent ? FormatText(TranslateText(u"MIDI Port %d"), {IntToText(port.HostIndex)})
                        : String(MainPortName(port.IsInput));
  }
  state.HostPorts.push_back(std::move(port));
}

// Sets HasType on each record. ReadConnection passes the bit on, because the type alone cannot
// show whether it was really stored.
void WriteConnection(const TChunkStreamRef& ref, const TModularConnectionInfo& connection) {
  WriteRecord(ref, StateChunk::Connection,
              TConnectionRecord()
                  .Put(0, connection.InputID)
                  .Put(8, connection.OutputID)
                  .Put(16, connection.Gain)
                  .Put(20, FlagIf(connection.Muted, ConnectionFlag::Muted) | ConnectionFlag::HasType)
                  .Put(24, connection.Type));
}

TModularConnectionInfo ReadConnection(const TConnectionRecord& record) {
  const auto flags = record.Get<std::uint32_t>(20);
  return {.InputID = record.Get<std::uint64_t>(0),
          .OutputID = record.Get<std::uint64_t>(8),
          .Gain = record.GetFinite(16, 1),
          .Muted = (flags & ConnectionFlag::Muted) != 0,
          .HasType = (flags & ConnectionFlag::HasType) != 0,
          .Type = ToPortType(record.Get<std::uint8_t>(24))};
}

}  // namespace

// The version stands before the first chunk and is not a chunk itself. The end chunk must come
// last, since the reader stops there and takes a current state without it as incomplete.
void WriteSavedState(TStream& stream, const TSavedState& state) {
  stream.Put(CurrentVersion);
  const TChunkStreamRef ref = MakeChunkStreamRef(stream, ChunkText::Utf16);
  WriteGlobal(ref, state);
  if (state.Editor) WriteEditor(ref, *state.Editor);
  WriteChunk(ref, StateChunk::Scene, state.Scene);
  for (const TSavedModule& module : state.Modules) {
    WriteBlock(ref, StateChunk::ModuleEnd, [&] { WriteModule(ref, module); });
  }
  for (const auto& [index, port] : state.Links) {
    WriteRecord(ref, StateChunk::ParamLink, TLinkRecord().Put(0, port).Put(8, index));
  }
  for (const TSavedHostPort& port : state.HostPorts) {
    WriteBlock(ref, StateChunk::HostPortEnd, [&] { WriteHostPort(ref, port); });
  }
  for (const TModularConnectionInfo& connection : state.Connections) {
    WriteBlock(ref, StateChunk::ConnectionEnd, [&] { WriteConnection(ref, connection); });
  }
  const auto [x, y] = state.ScrollPosition;
  WriteRecord(ref, StateChunk::View, TViewRecord().Put(0, 1.0f).Put(12, x).Put(16, y));
  for (const auto& [module, place] : state.Positions) {
    const std::int64_t block = BeginChunkBlock(ref, 0);
    WriteRecord(ref, StateChunk::Position, TPositionRecord().Put(0, module).Put(8, place.X).Put(12, place.Y));
    EndChunkBlock(ref, block);
  }
  WriteChunk(ref, StateChunk::End);
}

// Returns nothing if the stream has fewer than four bytes or the version is not supported. A
// damaged state still gives a result, so the caller has to look at Complete.
std::optional<TSavedState> ReadSavedState(TStream& stream) {
  if (stream.Remaining() < 4) return {};
  TSavedState state;
  state.Version = stream.Get<std::int32_t>();
  if (state.Version < 0 || state.Version > CurrentVersion) return {};
  const auto ref = MakeChunkStreamRef(stream, state.Version >= FirstUtf16Version ? ChunkText::Utf16 : ChunkText::Ansi);
  // Collected apart from the editor, because a TabSize chunk may come before the Editor chunk,
  // which replaces state.Editor as a whole.
  std::vector<TTabSize> tabSizes;
  std::int32_t linkCount = 0;
  bool hasEnd = state.Version < CurrentVersion;  // old states may have no end chunk
  state.Complete = ref.More();
  while (ref.More()) {
    const TChunkInfo chunk = ReadChunkHeader(ref);
    state.Complete = state.Complete && chunk.IsWhole;
    switch (chunk.ID) {
      case StateChunk::Global:
        ReadGlobal(TGlobalRecord(ref, chunk), state);
        break;
      case StateChunk::Editor:
        state.Editor = ReadEditor(TEditorRecord(ref, chunk), state.Version);
        break;
      case StateChunk::TabSize:
        ReadTabSize(TTabRecord(ref, chunk), state.Version, tabSizes);
        break;
      case StateChunk::Scene:
        state.Scene = ReadChunkData(ref, chunk, MaxSceneBytes);
        break;
      case StateChunk::Module:
        ReadModule(ref, chunk, state);
        break;
      case StateChunk::ParamLink:
        // The count goes up even for a link that ReadLink rejects, so that old links after it
        // still get the index that matches their place.
        ReadLink(TLinkRecord(ref, chunk), linkCount++, state);
        break;
      case StateChunk::HostPort:
        ReadHostPort(ref, chunk, state);
        break;
      case StateChunk::Connection:
        state.Connections.push_back(ReadConnection(TConnectionRecord(ref, chunk)));
        break;
      case StateChunk::Position: {
        const TPositionRecord record(ref, chunk);
        if (const auto place = ReadPlace(record, 8)) state.Positions.push_back({record.Get<std::uint64_t>(0), *place});
        break;
      }
      case StateChunk::Controller:
        state.Controllers.ReadController(ref, chunk);
        break;
      case StateChunk::ControllerExtra:
        state.Controllers.ReadExtra(ref, chunk);
        break;
      case StateChunk::End:
        hasEnd = true;
        break;
      default:
        break;
    }
    // The break inside the switch leaves only the switch, so the loop is ended here.
    if (chunk.ID == StateChunk::End) break;
    // Also reached for chunks that have no case above, so an unknown kind does not end the
    // reading.
    SkipChunk(ref, chunk);
  }
  state.Complete = state.Complete && hasEnd;
  if (state.Editor && state.Editor->State.Flags & EditorFlag::RememberTabSizes) {
    state.Editor->State.TabSizes = std::move(tabSizes);
  }
  return state;
}

// Returns the state in the current version, without the parts that only concern what the user
// looks at. Unreadable bytes give the same result as a default state. The places of modules and of
// the two host nodes remain, so moving one in the graph still makes a difference.
std::vector<std::byte> StateWithoutViews(std::span<const std::byte> bytes, int level) {
  TSpanStream stream(bytes);
  TSavedState work = ReadSavedState(stream).value_or(TSavedState());
  if (work.Editor) work.Editor->State = {};
  work.Scene.clear();
  work.ScrollPosition = {};
  for (TSavedModule& module : work.Modules) {
    module.EditorOpen = false;
    module.EditorSize = {};
    // If there is a name, the number does not count: 7 becomes 0, while -1 stays. It must not
    // become negative, because WriteModule leaves out the name of a preset below 0.
    if (!module.PresetName.empty()) module.Preset = std::min(module.Preset, 0);
    if (module.PluginName != u"Meshlo" || level == MaxStateLevels) continue;
    // A nested instance has views of its own in its state. The level goes up by one for each
    // nesting, and at MaxStateLevels the inner states stay as they are.
    for (TSharedBytes& inner : module.PluginStates) inner = ShareBytes(StateWithoutViews(*inner, level + 1));
  }
  TMemoryStream state;
  WriteSavedState(state, work);
  return state.Take();
}

}  // namespace meshlo
