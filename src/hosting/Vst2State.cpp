/*
 * Reads the saved state of a VST 2 plug-in in its successive layouts. The first number selects the
 * layout: zero or more is the count of parameter values that follow directly, and a negative
 * number is a version, which falls as the format gets newer. Depending on the version, flags, a
 * program number, a chunk or a list of values come next.
 */
#include "hosting/Vst2State.h"

#include <array>

namespace meshlo {

namespace {

constexpr std::int32_t EmptyState = 123456;  // in place of the version

/// Reads the size of a chunk, which some versions store in 32 bits and others in 64 bits.
std::int64_t ReadSize(TStream& stream) {
  const auto size = stream.Get<std::int32_t>();
  return size == TVst2State::LongSizeFollows ? stream.Get<std::int64_t>() : size;
}

std::size_t BoundedCount(TStream& stream, std::int32_t count, std::size_t itemSize) {
  // Checked before memory is allocated. Dividing the remaining bytes avoids an overflow: with 10
  // bytes left, 3 floats are refused because 10 / 4 is 2.
  if (count < 0 || count > stream.Remaining() / static_cast<std::int64_t>(itemSize)) {
    throw EReadError("The state is incomplete");
  }
  return static_cast<std::size_t>(count);
}

String ReadName(TStream& stream) {
  std::array<char, TVst2State::NameSize> name;
  stream.ReadBuffer(name.data(), name.size());
  // Ends a name that fills the whole field without a terminating zero.
  name.back() = 0;
  return ToUtf16(name.data());
}

void ReadValues(TStream& stream, std::int32_t count, TVst2State& state) {
  state.Values.resize(BoundedCount(stream, count, sizeof(float)));
  stream.ReadBuffer(state.Values.data(), static_cast<std::int64_t>(state.Values.size() * sizeof(float)));
  // The names are optional, so a state may end after the values.
  if (stream.Remaining() < 4) return;
  const std::size_t names = BoundedCount(stream, stream.Get<std::int32_t>(), TVst2State::NameSize);
  while (state.Names.size() < names) state.Names.push_back(ReadName(stream));
}

}  // namespace

TVst2State ReadVst2State(TStream& stream, bool hasChunks) {
  TVst2State state;
  const auto version = stream.Get<std::int32_t>();
  state.IsEmpty = version == EmptyState;
  // Must precede the test for positive numbers, which would take the marker for a count of values.
  if (state.IsEmpty) return state;
  if (version < TVst2State::Version) throw EReadError("The state is from a newer version");
  if (version >= 0) {
    ReadValues(stream, version, state);
    return state;
  }
  if (version <= -6) {
    const auto flags = stream.Get<std::uint8_t>();
    state.AllPrograms = (flags & TVst2State::AllProgramsFlag) != 0;
    state.CyclePositions = !(flags & TVst2State::NoCyclePositionsFlag);
    if (stream.Remaining() == 0) return state;  // the plug-in had failed to save its state
  }
  if (version == -4) state.Program = stream.Get<std::int32_t>();
  const std::int64_t size = ReadSize(stream);
  if (version == -7 && size == 0 && hasChunks) stream.Get<std::int32_t>();
  // Version -4 stores the program before the size, later versions after it; version -5 does so
  // only with a chunk.
  if (version <= -6 || (version == -5 && size > 0)) state.Program = stream.Get<std::int32_t>();
  if (size > 0) {
    state.Chunk = stream.ReadRest(size, TVst2State::ChunkRoom);
    if (std::ssize(state.Chunk) != size) throw EReadError("The chunk is incomplete");
    // AllPrograms has a value here, because the flags were read for version -6.
    state.IsProgramChunk = version == -6 && !*state.AllPrograms;
  }
  const bool valuesFollow = version == -2 || (version <= -5 && (size == 0 || size == -1));
  if (valuesFollow && stream.Remaining() > 0) {
    // A negative count means that no values are stored.
    if (const auto count = stream.Get<std::int32_t>(); count >= 0) ReadValues(stream, count, state);
    if (version == -5 && stream.Remaining() >= 4) state.Program = stream.Get<std::int32_t>();
  }
  return state;
}

}  // namespace meshlo
