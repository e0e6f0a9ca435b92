/*
 * Stores and restores what the wrapper hosts, as a 32-bit version number followed by data. From
 * version 5 on, the data is a series of chunks with IDs; both readers walk through them, handle
 * the IDs they know and skip the rest. Older versions have a fixed layout that only
 * LoadWrapperStateData accepts. The writer leaves out optional chunks that are empty or zero, and
 * the readers' defaults then stand for them. The plug-in's own data comes last, so
 * AppendWrapperData can add it to a state that was written without it.
 */
#include "hosting/WrapperState.h"

#include <cstring>

#include "hosting/PluginKinds.h"
#include "hosting/Vst2State.h"
#include "runtime/ChunkStream.h"

namespace meshlo {
namespace {

// Because this is below FirstUtf8Version, the readers decode the text as ANSI, which is how the
// writer encodes it. A value of 9 or more would also require ChunkText::Utf8 in the writing
// functions.
constexpr std::int32_t WrittenVersion = 8;
constexpr std::int32_t FirstChunkedVersion = 5;
constexpr std::int32_t FirstUtf8Version = 9;
constexpr std::int32_t LastVersion = 10;

enum : std::uint32_t {
  OptionsChunk = 2,
  KindChunk = 50,
  IdChunk = 51,
  ClassIdChunk = 52,
  DataChunk = 53,  // always the last chunk
  NameChunk = 54,
  PathChunk = 55,
  VendorChunk = 56,
  ValuesChunk = 57,
  UniqueIdChunk = 58,
  NamesHashChunk = 59,
};

enum : std::uint32_t {
  DefaultOptions = 0x407908,
  Only64BitOption = 0x400,
  OneBitSizeOption = 0x100000,
};

/// Returns the parameter values of a VST 2 plug-in that does not save its state as a chunk.
std::vector<float> ReadParams(std::vector<std::byte> data) {
  TMemoryStream stream(std::move(data));
  try {
    return ReadVst2State(stream, false).Values;
  } catch (const EReadError&) {
    // Damaged parameter data does not fail the whole load: the name and kind are still returned.
    return {};
  }
}

void ReadChunks(TStream& stream, std::int32_t version, bool withParams, TWrapperStateData& state) {
  const auto ref = MakeChunkStreamRef(stream, version < FirstUtf8Version ? ChunkText::Ansi : ChunkText::Utf8);
  while (ref.More()) {
    const TChunkInfo chunk = ReadChunkHeader(ref);
    switch (chunk.ID) {
      case KindChunk:
        state.PluginID.Kind = ByteReader(ReadChunkData(ref, chunk, 4)).Get<std::int32_t>();
        break;
      case NameChunk:
        state.PluginID.Name = ReadStringChunk(ref, chunk);
        break;
      case DataChunk:
        if (withParams) state.Params = ReadParams(ReadChunkData(ref, chunk));
        break;
    }
    // Moves past whatever the switch left unread, such as unknown chunks or the rest of a kind
    // chunk, which is written with 16 bytes although only the first 4 matter here.
    SkipChunk(ref, chunk);
  }
}

/// Reads versions below 5, and moves the stream to the end of their data.
void ReadOldLayout(TStream& stream, std::int32_t version, TWrapperStateData& state) {
  const std::int64_t start = stream.Position();
  const std::vector<std::byte> bytes = stream.ReadRest();
  ByteReader reader(bytes);
  // Version 3 has four more bytes in front, so its header takes 16 bytes and that of the others
  // 12.
  if (version == 3) reader.Skip(4);
  reader.Skip(4);
  const auto present = reader.Get<std::int32_t>();
  const auto kind = reader.Get<std::int32_t>();
  if (present != 0 && IsVst2Kind(kind)) {
    reader.Skip(4);
    const auto name = reader.Take(reader.Get<std::uint8_t>());
    state.PluginID = {ToUtf16({reinterpret_cast<const char*>(name.data()), name.size()}), kind};
    // Each skipped block starts with its own 32-bit size. The second one exists from version 2 on.
    reader.Skip(reader.Get<std::uint32_t>());
    if (version >= 2) reader.Skip(reader.Get<std::uint32_t>());
  }
  // ReadRest has consumed the stream, so the position is set back to just behind the bytes that
  // were parsed.
  stream.SetPosition(start + static_cast<std::int64_t>(reader.Position()));
}

}  // namespace

std::unique_ptr<TWrapperStateData> LoadWrapperStateData(TStream& stream, bool withParams) {
  if (stream.Remaining() < 4) return nullptr;
  auto state = std::make_unique<TWrapperStateData>();
  const auto version = stream.Get<std::int32_t>();
  // -1 has to be rejected here, as it is below 5 and would otherwise be parsed as an old layout.
  if (version == -1 || version > LastVersion) return nullptr;
  if (version >= FirstChunkedVersion) {
    ReadChunks(stream, version, withParams, *state);
  } else {
    ReadOldLayout(stream, version, *state);
  }
  if (state->PluginID.Name.empty() && state->Params.empty()) return nullptr;
  return state;
}

void WriteWrapperStateData(TStream& stream, const TPluginRecord& plugin, bool only64Bit, bool oneBitSize,
                           StringView vendor, std::span<const std::byte> data, std::span<const float> values,
                           std::int32_t uniqueId, std::uint32_t namesHash) {
  stream.Put(WrittenVersion);
  const auto ref = MakeChunkStreamRef(stream, ChunkText::Ansi);

  // The first four fields take 1 + 4 + 4 + 4 = 13 bytes. The last one belongs at offset 17, and
  // the chunk has a fixed size of 25 bytes.
  TMemoryStream options;
  options.Put(std::uint8_t{0});
  options.Put(std::int32_t{-1});
  options.Put(std::int32_t{-1});
  // With both options set, 0x407908 becomes 0x507D08.
  options.Put(DefaultOptions | (only64Bit ? Only64BitOption : 0u) | (oneBitSize ? OneBitSizeOption : 0u));
  options.SetPosition(17);
  options.Put(std::uint8_t{1});
  options.SetSize(25);
  WriteChunk(ref, OptionsChunk, options.Bytes());

  const std::int32_t kind[4] = {plugin.Kind, 0, 0, 0};
  WriteChunk(ref, KindChunk, std::as_bytes(std::span(kind)));
  // A VST 3 plug-in gets only the class ID and a VST 2 plug-in only the numeric ID; other kinds
  // get both.
  if (!IsVst3Kind(plugin.Kind)) WriteChunk(ref, IdChunk, std::as_bytes(std::span(&plugin.SubPluginId, 1)));
  if (!IsVst2Kind(plugin.Kind)) WriteChunk(ref, ClassIdChunk, std::as_bytes(std::span(plugin.ClassId)));

  const String name = GetRecordText(plugin.Name), path = GetRecordText(plugin.Path);
  if (!name.empty()) WriteStringChunk(ref, NameChunk, name);
  if (!path.empty()) WriteStringChunk(ref, PathChunk, path);
  if (!vendor.empty()) WriteStringChunk(ref, VendorChunk, vendor);
  if (!values.empty()) WriteChunk(ref, ValuesChunk, std::as_bytes(values));
  if (uniqueId) WriteChunk(ref, UniqueIdChunk, std::as_bytes(std::span(&uniqueId, 1)));
  if (namesHash) WriteChunk(ref, NamesHashChunk, std::as_bytes(std::span(&namesHash, 1)));
  if (!data.empty()) WriteChunk(ref, DataChunk, data);
}

bool AppendWrapperData(TStream& stream, FunctionRef<bool(TStream&)> write) {
  const TChunkStreamRef ref = MakeChunkStreamRef(stream, ChunkText::Ansi);
  const std::int64_t header = BeginChunkBlock(ref, DataChunk);
  const bool done = write(stream);
  // The chunk is closed even if `write` returned false, so the caller has to decide what happens
  // to a partly written state.
  EndChunkBlock(ref, header);
  return done;
}

bool ReadWrapperContents(TStream& stream, TWrapperContents& contents) {
  contents = {};
  std::int32_t version = 0;
  if (stream.Read(&version, sizeof version) != sizeof version) return false;
  if (version < FirstChunkedVersion || version > LastVersion) return false;
  const auto ref = MakeChunkStreamRef(stream, version < FirstUtf8Version ? ChunkText::Ansi : ChunkText::Utf8);
  TPluginRecord& plugin = contents.Plugin;
  // Stays None unless a kind chunk is found, which makes the final check fail.
  plugin.Kind = PluginKind::None;
  while (ref.More()) {
    const TChunkInfo chunk = ReadChunkHeader(ref);
    const auto number = [&] { return ByteReader(ReadChunkData(ref, chunk, 4)).Get<std::int32_t>(); };
    switch (chunk.ID) {
      case KindChunk:
        plugin.Kind = number();
        break;
      case IdChunk:
        plugin.SubPluginId = number();
        break;
      case ClassIdChunk:
        if (const auto id = ReadChunkData(ref, chunk, sizeof(TGuid)); id.size() == sizeof(TGuid)) {
          std::memcpy(plugin.ClassId.data(), id.data(), id.size());
        }
        break;
      case NameChunk:
        SetRecordText(plugin.Name, ReadStringChunk(ref, chunk));
        break;
      case PathChunk:
        SetRecordText(plugin.Path, ReadStringChunk(ref, chunk));
        break;
      case VendorChunk:
        contents.Vendor = ReadStringChunk(ref, chunk);
        break;
      case ValuesChunk: {
        const std::vector<std::byte> bytes = ReadChunkData(ref, chunk);
        // Bytes that do not fill a whole float are dropped: 10 bytes give 2 values, and 8 bytes
        // are copied.
        contents.Values.resize(bytes.size() / sizeof(float));
        if (!contents.Values.empty()) std::memcpy(contents.Values.data(), bytes.data(), bytes.size() / 4 * 4);
        break;
      }
      case UniqueIdChunk:
        contents.UniqueId = number();
        break;
      case NamesHashChunk:
        contents.NamesHash = static_cast<std::uint32_t>(number());
        break;
      case DataChunk:
        // Only the location is recorded. The caller reads the data from the same stream later, so
        // large states are not copied here.
        contents.DataStart = chunk.DataPos;
        contents.DataSize = chunk.DataEnd - chunk.DataPos;
        break;
    }
    SkipChunk(ref, chunk);
  }
  // The flag has no chunk of its own and is derived from the ID instead.
  if (plugin.SubPluginId != 0) plugin.Flags |= PluginRecordFlag::SubPlugin;
  return plugin.Kind != PluginKind::None && (plugin.Path[0] || plugin.Name[0]);
}

bool AreSamePlugin(const TWrapperContents& a, const TWrapperContents& b) {
  if (FamilyOf(a.Plugin.Kind) != FamilyOf(b.Plugin.Kind)) return false;
  // The strongest identification that both sides have decides alone: class IDs, then numeric IDs,
  // then paths. A moved file therefore still matches if its IDs do.
  if (!IsEmptyGuid(a.Plugin.ClassId) && !IsEmptyGuid(b.Plugin.ClassId)) return a.Plugin.ClassId == b.Plugin.ClassId;
  const auto idOf = [](const TWrapperContents& contents) {
    // A state without a reported ID is compared by its sub-plug-in ID, so UniqueId 7 on one side
    // matches SubPluginId 7 on the other.
    return contents.UniqueId ? contents.UniqueId : contents.Plugin.SubPluginId;
  };
  if (idOf(a) && idOf(b)) return idOf(a) == idOf(b);
  return SameText(GetRecordText(a.Plugin.Path), GetRecordText(b.Plugin.Path));
}

// "Abc" and "Abc VST3" match, but "Abc VST3" and "Abc VST2" do not, as neither begins with the
// other.
bool MayBeSameVendor(StringView a, StringView b) { return StartsWithText(a, b) || StartsWithText(b, a); }

}  // namespace meshlo
