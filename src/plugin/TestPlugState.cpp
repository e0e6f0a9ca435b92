/*
 * Writes a plug-in instance to the host's stream and rebuilds it from there. Saving first makes
 * the port identifiers unique, because links and connections name their ports by identifier. It
 * then writes the chunks to memory and hands them to the host together. Loading resets the
 * instance and reads the chunks in two passes: the first looks for the identifier counter, the
 * second creates modules and ports. Links, connections and module positions wait in TLoadedState
 * until the second pass is over, because they refer to objects that may come later in the stream.
 */
#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "platform/FloatingPoint.h"
#include "platform/OleStream.h"
#include "plugin/LoadedState.h"
#include "plugin/TestPlug.h"
#include "settings/Translation.h"

// The saved state of an instance: a version, then a tree of chunks. Main thread.

namespace meshlo {
namespace {

constexpr std::int32_t CurrentVersion = 4;
constexpr std::int32_t FirstUtf16Version = 4;
constexpr std::int32_t FirstVersionWithTabOrder = 2;
constexpr std::int32_t FirstVersionWithoutDefaultModule = 3;
// Bounds the tab number taken from a state before TabSizes grows to hold it.
constexpr int MostTabs = 256;
constexpr std::size_t MostHostPorts = 4096;  // far more than hosts have; each takes some kilobytes

namespace GlobalFlag {
// Both bits mean "off", so a flags field of 0 turns link velocity and threading on.
enum : std::uint32_t { LinkVelocityOff = 1, ThreadingOff = 2 };
}
namespace HostPortFlag {
enum : std::uint32_t { FromNode = 1, MainAudio = 2, Enabled = 4 };
}
namespace ConnectionFlag {
enum : std::uint32_t { Muted = 1, HasType = 2 };
}

using TGlobalRecord = TStateRecord<64>;
using TTabRecord = TStateRecord<12>;
using TLinkRecord = TStateRecord<32>;
using THostPortRecord = TStateRecord<28>;
using TConnectionRecord = TStateRecord<32>;
using TViewRecord = TStateRecord<40>;
using TPositionRecord = TStateRecord<24>;

/// Counts up in every state that is saved and loaded again; nothing else uses it.
std::int32_t unitCounter = 1;

/// The two pages beside the graph once stood the other way round.
int CurrentTab(int tab, std::int32_t version) {
  // 3 - tab swaps 1 and 2. In a version 1 state, tab 1 becomes 2 and tab 2 becomes 1, while tab 0
  // stays 0.
  return version < FirstVersionWithTabOrder && (tab == 1 || tab == 2) ? 3 - tab : tab;
}

std::int32_t FloorToInt(float value) {
  // The clamp must come before the cast, because casting a value outside the 32-bit range is
  // undefined. 2.7 gives 2, -0.5 gives -1, and 5e9 gives 1000000000.
  return static_cast<std::int32_t>(std::clamp(std::floor(double(value)), -1e9, 1e9));
}

template <class Ports>
void WriteHostPorts(const TChunkStreamRef& ref, const Ports& ports, PortType type) {
  for (const auto& port : ports) {
    const auto* host = dynamic_cast<const THostPort*>(port.get());
    if (!host || port->IOType != type) continue;
    const bool mainAudio = type == PortType::Audio && host->HostPortIndex == 0;
    const std::uint32_t flags = When(!port->IsInput, HostPortFlag::FromNode) |
                                When(mainAudio, HostPortFlag::MainAudio) | When(port->Enabled, HostPortFlag::Enabled);
    // The name follows the record as a chunk of its own. ReadHostPort searches for it up to the
    // end chunk, so both must stay inside this block.
    WriteBlock(ref, StateChunk::HostPortEnd, [&] {
      WriteRecord(ref, StateChunk::HostPort,
                  THostPortRecord()
                      .Put(0, port->ID)
                      .Put(8, static_cast<std::uint32_t>(type))
                      .Put(12, flags)
                      .Put(16, static_cast<std::uint8_t>(port->Channels))
                      .Put(17, host->HostPortIndex));
      WriteStringChunk(ref, StateChunk::HostPortName, port->Name);
    });
  }
}

void WriteConnection(const TChunkStreamRef& ref, const TModularConnectionInfo& connection) {
  WriteBlock(ref, StateChunk::ConnectionEnd, [&] {
    // HasType is set for all connections saved here. It tells the loader that the type at offset
    // 24 was really stored.
    WriteRecord(ref, StateChunk::Connection,
                TConnectionRecord()
                    .Put(0, connection.InputID)
                    .Put(8, connection.OutputID)
                    .Put(16, connection.Gain)
                    .Put(20, When(connection.Muted, ConnectionFlag::Muted) | ConnectionFlag::HasType)
                    .Put(24, connection.Type));
  });
}

}  // namespace

void TTestPlug::SaveOrLoadState(IHostStream* stream, std::int32_t save) {
  const ProgressScope progress = PassProgressOn();
  TOleStream host(*stream);
  if (save) {
    // The state is finished in memory before the host's stream gets its first byte. If WriteState
    // throws, nothing has been written to the host.
    TMemoryStream state;
    MakePortIDsUnique();
    WriteState(state);
    host.Put(state.Bytes());
  } else {
    if (host.Remaining() < 4) return;
    const auto version = host.Get<std::int32_t>();
    // An unknown version is refused before LoadState resets anything, so the instance keeps its
    // present content. With CurrentVersion 4, a state of version 5 ends here.
    if (version < 0 || version > CurrentVersion) return;
    LoadState(host, version);
  }
  ResetFPUState();
  ResetSSEState();
}

// The first port with an identifier keeps it, and later ones with the same number get a new one.
// The host's ports are visited first, so they win over module ports. The lock is released on
// return, before WriteState takes it again.
void TTestPlug::MakePortIDsUnique() {
  std::unordered_set<std::uint64_t> seen;
  const auto check = [&](const auto& ports) {
    // A new identifier may also be taken already, so the loop repeats until the insertion
    // succeeds. With ports 5, 5 and 7, just the second port changes, unless it draws 7: then the
    // third port changes too.
    for (const auto& port : ports) {
      while (!seen.insert(port->ID).second) port->SetID(Map->NewID());
    }
  };
  const std::scoped_lock lock(linkLock_);
  check(Map->FromNode->AllOutputs);
  check(Map->ToNode->AllInputs);
  for (const auto& module : Map->Modules) {
    check(module->AllInputs);
    check(module->AllOutputs);
  }
}

void TTestPlug::WriteState(TStream& stream) {
  stream.Put(CurrentVersion);
  const TChunkStreamRef ref = MakeChunkStreamRef(stream, ChunkText::Utf16);
  const std::uint32_t globalFlags =
      When(!linkVelocity_, GlobalFlag::LinkVelocityOff) | When(!Map->ThreadingEnabled(), GlobalFlag::ThreadingOff);
  WriteRecord(ref, StateChunk::Global,
              TGlobalRecord()
                  .Put<std::int64_t>(0, static_cast<std::int64_t>(std::uint64_t(Map->NextID)))
                  .Put(8, unitCounter)
                  .Put(12, globalFlags));
  WriteEditor(ref);
  {
    const std::scoped_lock lock(linkLock_);
    ForEachPlugin([&](TModularPlugin& module) { WriteModule(ref, module); });
    // Links are written in ascending order. ReadChunk depends on this for index 0, which it can't
    // tell from a missing index: link 0 comes first, when its count is still 0.
    for (std::int32_t i = 0; i <= links_.HighestUsed(); ++i) {
      const TParamLink link = links_.Get(i);
      if (link.Port) WriteRecord(ref, StateChunk::ParamLink, TLinkRecord().Put(0, link.Port->ID).Put(8, i));
    }
  }
  // By type, as they come back.
  for (const PortType type : {PortType::Audio, PortType::Event}) WriteHostPorts(ref, Map->FromNode->AllOutputs, type);
  for (const PortType type : {PortType::Audio, PortType::Event}) WriteHostPorts(ref, Map->ToNode->AllInputs, type);
  for (const TModularConnectionInfo& connection : Map->GetConnections()) WriteConnection(ref, connection);
  WriteView(ref);
  // ReadChunks takes a current state without this chunk for damaged, so it has to be the last one
  // written.
  WriteChunk(ref, StateChunk::End);
}

void TTestPlug::WriteEditor(const TChunkStreamRef& ref) {
  const TEditorState editor = Editor->GetState();
  const TScenePoint from = Editor->GetPosition(*Map->FromNode);
  const TScenePoint to = Editor->GetPosition(*Map->ToNode);
  // ApplyEditorRecord reads the same byte offsets: the page in one byte at 0, the flags at 17, and
  // the two node positions as pairs of floats at 21 and 29. The clamp makes the page fit its byte,
  // so 300 is stored as 255.
  WriteRecord(ref, StateChunk::Editor,
              TEditorRecord()
                  .Put(0, static_cast<std::uint8_t>(std::clamp(editor.Page, 0, 255)))
                  .Put(17, editor.Flags)
                  .Put(21, from.X)
                  .Put(25, from.Y)
                  .Put(29, to.X)
                  .Put(33, to.Y));
  if (editor.Flags & EditorFlag::RememberTabSizes) {
    // Sizes are stored independently of the display scale. A width of 900 at scale 1.5 is saved as
    // 600 and becomes 1200 when it is loaded at scale 2.
    const float unscaled = 1 / Editor->DisplayScale();
    const auto length = [unscaled](std::int32_t value) {
      // Rounds to the nearest integer, because a reciprocal such as 1 / 1.5 is inexact and the
      // product may fall just below the whole number.
      return static_cast<std::int32_t>(std::nearbyint(static_cast<float>(value) * unscaled));
    };
    for (std::size_t i = 0; i < editor.TabSizes.size(); ++i) {
      WriteRecord(ref, StateChunk::TabSize,
                  TTabRecord()
                      .Put(0, static_cast<std::int32_t>(i))
                      .Put(4, length(editor.TabSizes[i].Width))
                      .Put(8, length(editor.TabSizes[i].Height)));
    }
  }
  WriteChunk(ref, StateChunk::Scene, Editor->GetSceneRecord());
}

void TTestPlug::WriteView(const TChunkStreamRef& ref) {
  const auto [width, height] = Editor->GetViewSize();
  WriteRecord(ref, StateChunk::View, TViewRecord().Put(0, 1.0f).Put(12, width).Put(16, height));
  for (const auto& module : Map->Modules) {
    const TScenePoint place = Editor->GetPosition(*module);
    const std::int64_t block = BeginChunkBlock(ref, 0);
    // The position is stored with the module's identifier, so that loading can find the module
    // again whatever the order of the chunks.
    WriteRecord(ref, StateChunk::Position, TPositionRecord().Put(0, module->ID).Put(8, place.X).Put(12, place.Y));
    EndChunkBlock(ref, block);
  }
}

void TTestPlug::LoadState(TStream& stream, std::int32_t version) {
  TLoadedState state;
  state.Version = version;
  loading_ = true;
  Editor->BeginUpdate();
  // Undoes BeginUpdate and the loading_ flag. It runs on success and on failure alike, since
  // otherwise an exception would leave the editor in its update and the instance marked as
  // loading.
  const auto finish = [this] {
    Editor->EndUpdate();
    Editor->UpdateActivity();
    loading_ = false;
    Editor->FinishLoad();
  };
  try {
    Reset(false);
    Editor->ClearScene();
    // Versions 0 to 3 hold their text as Ansi, version 4 as UTF-16. The stream reference needs to
    // know this before the first string is read.
    ReadChunks(MakeChunkStreamRef(stream, version >= FirstUtf16Version ? ChunkText::Utf16 : ChunkText::Ansi), state);
    Request(HostRequest::PluginChanged);
    Editor->SetPendingEditors(state.PendingEditors);
    ApplyEditorRecord(state);
  } catch (...) {
    finish();
    throw;
  }
  finish();
  // These calls come after finish(), so they run with loading_ already false and the editor's
  // update closed.
  ReportNoteInput();
  ReportThreadingAllowed();
  SyncSideRegistrations();
  Editor->OpenPendingEditors();
}

void TTestPlug::ApplyEditorRecord(const TLoadedState& state) {
  // Without an editor record, the editor's state, the node positions and layoutPending_ stay as
  // they are.
  if (!state.HasEditor) return;
  TEditorState editor;
  editor.Page = CurrentTab(state.Editor.Get<std::uint8_t>(0), state.Version);
  editor.Flags = state.Editor.Get<std::uint32_t>(17);
  if (editor.Flags & EditorFlag::RememberTabSizes) editor.TabSizes = state.TabSizes;
  Editor->SetState(editor);
  const auto place = [&](THostModule& node, std::size_t offset) {
    // Stored coordinates are rounded to whole numbers, with 0 as the fallback. The vertical one is
    // the float four bytes after the horizontal one.
    Editor->SetPosition(node, {std::nearbyint(state.Editor.GetFinite(offset, 0)),
                               std::nearbyint(state.Editor.GetFinite(offset + 4, 0))});
  };
  place(*Map->FromNode, 21);
  place(*Map->ToNode, 29);
  layoutPending_ = false;
}

void TTestPlug::ReadChunks(const TChunkStreamRef& ref, TLoadedState& state) {
  // New modules and ports draw their identifiers after all saved ones.
  const std::int64_t start = ref.Stream.Position();
  // The first pass stops at the global record or at the end chunk and creates nothing. The stream
  // is then set back, and the second pass reads from the same start.
  while (ref.More()) {
    const TChunkInfo chunk = ReadChunkHeader(ref);
    if (chunk.ID == StateChunk::Global) ReadGlobalRecord(ref, chunk, state);
    if (chunk.ID == StateChunk::Global || chunk.ID == StateChunk::End) break;
    SkipChunk(ref, chunk);
  }
  ref.Stream.SetPosition(start);

  // The default module is added after the first pass, so its identifiers are drawn from the
  // restored counter and don't collide with saved ones below it.
  if (state.Version < FirstVersionWithoutDefaultModule) AddDefaultModule();
  bool complete = state.Version < CurrentVersion;  // old states may lack the end
  while (ref.More()) {
    const TChunkInfo chunk = ReadChunkHeader(ref);
    if (chunk.ID == StateChunk::End) {
      complete = true;
      break;
    }
    ReadChunk(ref, chunk, state);
    // Moves on to the next chunk however much ReadChunk has consumed, including chunks that it
    // doesn't know.
    SkipChunk(ref, chunk);
  }
  if (!complete) ReportPluginMessage(TranslateText(u"The saved state is damaged. What could be read was restored."));

  // This must come before the links and connections. It gives ports their old identifiers, by
  // which the lines below look them up, and it clears the link table.
  ConvertControllers(state.Controllers);
  for (const auto& [index, port] : state.Links) {
    links_.Set(index, MakeParamLink(FindLinkedPort(port)));
    RefreshedLink(index);
  }
  for (const TModularConnectionInfo& connection : state.Connections) Map->RestoreConnection(connection);
  for (const auto& [id, position] : state.Positions) {
    if (TModularModule* module = Map->FindModuleByID(id)) Editor->SetPosition(*module, position);
  }
  // Modules and ports created while loading may have moved the counter on. If 50 was saved and it
  // now stands at 54, it stays 54. Taking the saved value would hand out 50 to 53 twice.
  Map->NextID = std::max<std::uint64_t>(Map->NextID, state.NextID);
  linkVelocity_ = !(state.GlobalFlags & GlobalFlag::LinkVelocityOff);
  Map->SetThreadingEnabled(!(state.GlobalFlags & GlobalFlag::ThreadingOff));
}

// Turns controller records into the state of the first control module, then exposes its controls
// under the port identifiers they had.
void TTestPlug::ConvertControllers(const TControllerRecords& controllers) {
  if (controllers.Records().empty() || controlModules_.empty()) return;
  TModularPlugin& module = *controlModules_.front();
  TMemoryStream pluginState;
  controllers.WritePluginState(pluginState);
  // Writing left the position at the end, so the stream is rewound before the module reads it.
  pluginState.SetPosition(0);
  module.SaveRestorePluginState(pluginState, false);

  int control = 0;
  const auto expose = [&](const TControllerRecords::Slot& slot) {
    // The number advances for hidden slots too, because it is the control's index in the module.
    // If the second of three slots is hidden, the exposed ones are 0 and 2.
    const int index = control++;
    if (!slot.Exposed || index >= TModularPlugin::MaxControlPorts) return;
    module.ExposeControlPort(index, {});
    // What was wired to the control finds the port by its old identifier.
    const auto number = static_cast<std::uint32_t>(index);
    TModularIO* port = module.FindParamPort(false, ParamPort::MakeID(ParamPort::OutputController, number));
    if (!port) port = module.FindParamPort(true, number);
    // A stored identifier of 0 means there is none to restore, so the port keeps its new one.
    if (port && slot.PortID != 0) port->SetID(slot.PortID);
  };
  for (const TControllerRecords::Record& record : controllers.Records()) {
    expose(record.Slots[0]);
    if (record.HasSecondSlot()) expose(record.Slots[1]);
  }
  links_.ClearAll();  // new ports link themselves, but the state says where
}

/// The host moves a control that sends its value, not the output that it sends it to.
TModularIO* TTestPlug::FindLinkedPort(std::uint64_t id) const {
  // An input port, or null, is returned as it is. For an output, the low bits of its index select
  // the parameter input of the same plug-in. The result is null if the output belongs to another
  // kind of module.
  TModularIO* const port = Map->FindPortByID(id);
  if (!port || port->IsInput) return port;
  const auto* plugin = dynamic_cast<const TModularPlugin*>(port->Module);
  return plugin ? plugin->FindParamPort(true, port->PortIndex & ParamPort::IndexMask) : nullptr;
}

void TTestPlug::ReadGlobalRecord(const TChunkStreamRef& ref, const TChunkInfo& chunk, TLoadedState& state) {
  const TGlobalRecord record(ref, chunk);
  state.NextID = static_cast<std::uint64_t>(std::max<std::int64_t>(1, record.Get<std::int64_t>(0)));
  state.GlobalFlags = record.Get<std::uint32_t>(12);
  // Set during the first pass, before the second one creates anything. Stored values below 1 count
  // as 1.
  Map->NextID = state.NextID;
  unitCounter = std::max(1, record.Get<std::int32_t>(8));
}

// Modules and host ports are created at once. Links, connections, positions, controllers and the
// editor record are just collected in `state`, and ReadChunks or LoadState applies them later.
void TTestPlug::ReadChunk(const TChunkStreamRef& ref, const TChunkInfo& chunk, TLoadedState& state) {
  switch (chunk.ID) {
    case StateChunk::Editor:
      state.Editor = TEditorRecord(ref, chunk);
      state.HasEditor = true;
      break;
    case StateChunk::TabSize: {
      const TTabRecord record(ref, chunk);
      const int tab = CurrentTab(record.Get<std::int32_t>(0), state.Version);
      if (tab < 0 || tab >= MostTabs) break;
      // Tabs may come in any order or with gaps. Tab 5 in an empty list makes six entries, and
      // those before it keep default sizes until their own chunks arrive.
      if (state.TabSizes.size() <= std::size_t(tab)) state.TabSizes.resize(std::size_t(tab) + 1);
      const float scale = Editor->DisplayScale();
      state.TabSizes[std::size_t(tab)] = {FloorToInt(static_cast<float>(record.Get<std::int32_t>(4)) * scale),
                                          FloorToInt(static_cast<float>(record.Get<std::int32_t>(8)) * scale)};
      break;
    }
    case StateChunk::Scene:
      Editor->SetSceneRecord(ReadChunkData(ref, chunk, 4096));
      break;
    case StateChunk::ParamLink: {
      const TLinkRecord record(ref, chunk);
      // Old states number their links by their order alone.
      const std::int32_t stored = record.Get<std::int32_t>(8);
      // Three old links that all store 0 get the indexes 0, 1 and 2. A stored index other than 0
      // is used directly.
      const std::int32_t index = stored == 0 ? state.LinkCount : stored;
      ++state.LinkCount;
      if (index >= 0 && index < TParamLinkTable::Size) state.Links.emplace_back(index, record.Get<std::uint64_t>(0));
      break;
    }
    case StateChunk::Connection: {
      const TConnectionRecord record(ref, chunk);
      const std::uint32_t flags = record.Get<std::uint32_t>(20);
      state.Connections.push_back({.InputID = record.Get<std::uint64_t>(0),
                                   .OutputID = record.Get<std::uint64_t>(8),
                                   .Gain = record.GetFinite(16, 1),
                                   .Muted = (flags & ConnectionFlag::Muted) != 0,
                                   .HasType = (flags & ConnectionFlag::HasType) != 0,
                                   .Type = ToPortType(record.Get<std::uint8_t>(24))});
      break;
    }
    case StateChunk::Controller:
      state.Controllers.ReadController(ref, chunk);
      break;
    case StateChunk::ControllerExtra:
      state.Controllers.ReadExtra(ref, chunk);
      break;
    case StateChunk::Module:
      ReadModule(ref, chunk, state);
      break;
    case StateChunk::HostPort:
      ReadHostPort(ref, chunk);
      break;
    case StateChunk::Position: {
      const TPositionRecord record(ref, chunk);
      state.Positions.push_back({record.Get<std::uint64_t>(0), {record.GetFinite(8, 0), record.GetFinite(12, 0)}});
      break;
    }
    default:
      break;
  }
}

void TTestPlug::ReadHostPort(const TChunkStreamRef& ref, const TChunkInfo& chunk) {
  // The limit counts the ports of both nodes together. Further host ports are dropped, and the
  // rest of the state is still read.
  if (Map->FromNode->AllOutputs.size() + Map->ToNode->AllInputs.size() >= MostHostPorts) return;
  const THostPortRecord record(ref, chunk);
  String name;
  // Returning true ends the search at the name. If the block has none, the name stays empty and a
  // default is chosen below.
  ForEachSibling(ref, chunk, StateChunk::HostPortEnd, [&](const TChunkStreamRef& block, const TChunkInfo& sibling) {
    if (sibling.ID != StateChunk::HostPortName) return false;
    name = ReadStringChunk(block, sibling);
    return true;
  });
  const std::uint32_t flags = record.Get<std::uint32_t>(12);
  const bool isInput = !(flags & HostPortFlag::FromNode);
  const auto id = record.Get<std::uint64_t>(0);
  const auto hostIndex = record.Get<std::int32_t>(17);
  THostModule* const node = isInput ? Map->ToNode.get() : Map->FromNode.get();
  std::unique_ptr<TModularIO> port;
  // The type is compared as a raw number, so an unknown one ends in the default case and creates
  // no port.
  switch (record.Get<std::uint32_t>(8)) {
    case 0:
      if (name.empty()) name = MainPortName(isInput);
      port = MakeHostAudioPort(node, isInput, name, record.Get<std::uint8_t>(16), hostIndex, id);
      break;
    case 1:
      if (!isInput && name == u"Notes") return;  // a port of old versions
      if (name.empty()) name = FormatText(TranslateText(u"MIDI Port %d"), {IntToText(hostIndex)});
      port = MakeHostEventPort(node, isInput, name, hostIndex, id);
      break;
    default:
      return;
  }
  port->SetEnabled((flags & HostPortFlag::Enabled) != 0);
  if (port->IOType == PortType::Audio) {
    AddAudioPort(std::move(port), false);
  } else {
    Map->AddHostPort(std::move(port));
  }
}

}  // namespace meshlo
