/*
 * Looks up the successor of an old plug-in by kind and base name, and for some rows decides by the
 * saved state. The constructor fills the table once, and Find serves all lookups. FindAdapted
 * answers from the name alone. AdaptWrapperState first looks inside a wrapper state for the real
 * plug-in, then lets Convert apply the rule of the row, and leaves its by-products in Params and
 * Converted until its next call.
 */
#include "hosting/OldPluginAdapter.h"

#include "platform/FileNames.h"
#include "runtime/ChunkStream.h"

namespace meshlo {

namespace {

// Makes the key independent of folder, extension and case: kind 0 with the file name "Foo.dll"
// gives "0|foo". The constructor and Find must both use it.
String AdaptKey(std::int32_t kind, StringView name) {
  return IntToText(kind) + u'|' + LowerCase(ExtractFileNameNoExt(name));
}

/// Returns whether the first settings chunk of a native plug-in's state has the flag that only its successor supports.
bool StateNeedsSuccessor(TStream& state) {
  constexpr std::uint32_t settingsChunk = 1;
  constexpr std::int64_t settingsSize = 40;
  constexpr std::size_t flagsOffset = 8;
  constexpr std::uint32_t successorFlag = 64;
  // A positive first number rules out a successor before any chunk is read.
  if (state.Get<std::int32_t>() > 0) return false;
  const TChunkStreamRef ref = MakeChunkStreamRef(state, ChunkText::Ansi);
  while (ref.More()) {
    const TChunkInfo chunk = ReadChunkHeader(ref);
    if (chunk.ID == settingsChunk) {
      const std::vector<std::byte> data = ReadChunkData(ref, chunk, settingsSize);
      ByteReader reader(data);
      reader.Skip(flagsOffset);
      // The first settings chunk decides, and later ones are not read. The flags start at byte 8
      // of its data. The stream is left in the middle of the state, so the caller has to restore
      // the position.
      return reader.Get<std::uint32_t>() & successorFlag;
    }
    SkipChunk(ref, chunk);
  }
  return false;
}

}  // namespace

TOldPluginAdapter::TOldPluginAdapter() {
  // If two rows give the same key, emplace keeps the first.
  for (const TLegacyPlugin& row : MakerPlugins().Legacy) rows_.emplace(AdaptKey(row.OldKind, row.OldName), row);
}

const TLegacyPlugin* TOldPluginAdapter::Find(std::int32_t kind, StringView name) const {
  const auto row = rows_.find(AdaptKey(kind, name));
  return row == rows_.end() ? nullptr : &row->second;
}

bool TOldPluginAdapter::FindAdapted(String& name, std::int32_t& kind) const {
  const TLegacyPlugin* row = Find(kind, name);
  // A row with ByStateChunk needs the saved state for the decision, so the name alone is not
  // enough here. IsAdaptedName still returns true for it.
  if (!row || row->AdaptRule == TLegacyPlugin::Rule::ByStateChunk) return false;
  name = row->NewName;
  kind = row->NewKind;
  return true;
}

bool TOldPluginAdapter::IsAdaptedName(std::int32_t kind, StringView name) const { return Find(kind, name) != nullptr; }

bool TOldPluginAdapter::AdaptWrapperState(std::int32_t kind, StringView name, TStream& state, TPluginID& identity,
                                          bool identifyOnly) {
  identity = {};
  Params.clear();
  Converted = false;
  const std::int64_t start = state.Position();
  String plugin(name);
  // A wrapper's own name says nothing about the plug-in inside, so name and kind are taken from
  // the state. The stream then goes back to the start, because Convert reads the same state again.
  if (SameText(ExtractFileNameNoExt(name), WrapperPluginName)) {
    if (const auto wrapped = LoadWrapperStateData(state, false)) {
      plugin = wrapped->PluginID.Name;
      kind = wrapped->PluginID.Kind;
    }
    state.SetPosition(start);
  }
  const TLegacyPlugin* row = Find(kind, plugin);
  const bool adapted = row && Convert(*row, state, identity, identifyOnly);
  // After a full conversion by FormerVst, the stream stays behind the data that was read.
  // ByStateChunk has already put it back in Convert, so the whole state can still be read.
  if (!adapted || identifyOnly) state.SetPosition(start);
  return adapted;
}

bool TOldPluginAdapter::Convert(const TLegacyPlugin& row, TStream& state, TPluginID& identity, bool identifyOnly) {
  switch (row.AdaptRule) {
    case TLegacyPlugin::Rule::FormerVst: {
      auto wrapped = LoadWrapperStateData(state, !identifyOnly);
      if (!wrapped) return false;
      identity = wrapped->PluginID;
      // Replaces the wrapped plug-in's identity if the table has a successor for it. Otherwise the
      // identity from the state stays, and the result is true all the same.
      FindAdapted(identity.Name, identity.Kind);
      Params = std::move(wrapped->Params);
      return true;
    }
    case TLegacyPlugin::Rule::ByStateChunk: {
      const std::int64_t start = state.Position();
      Converted = StateNeedsSuccessor(state);
      state.SetPosition(start);
      if (Converted) identity = {row.NewName, row.NewKind};
      return Converted;
    }
    // Such rows need no state. FindAdapted handles them, and AdaptWrapperState returns false.
    case TLegacyPlugin::Rule::ByName:
      break;
  }
  return false;
}

}  // namespace meshlo
