/*
 * Composes saved states for tests as plain strings that are joined with +. Values are copied from
 * memory in the machine's byte order and wrapped in chunks, each made of a 32-bit id, a 64-bit
 * size and the data. A block is a chunk with id 0 whose data is a row of further chunks, and ports
 * and connections are such blocks.
 */
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "runtime/Text.h"

// Builds saved states byte by byte.

namespace state {

// The width comes from the argument's type, so a plain literal such as 5 takes four bytes. Callers
// cast wherever the format needs another width.
template <class T>
std::string Number(T value) {
  return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}
// Joins the values in argument order without padding. At least one value is required, because a
// fold over + has no empty form.
template <class... T>
std::string Numbers(T... values) {
  return (Number(values) + ...);
}
inline std::string Zeros(std::size_t count) { return std::string(count, '\0'); }
inline std::string Utf16(meshlo::StringView text) {
  return std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
}

// The size counts the data only, not the 12 bytes of id and size before it. A chunk without data
// is therefore 12 bytes long.
inline std::string Chunk(std::uint32_t id, std::string_view data = {}) {
  return Number(id) + Number(static_cast<std::int64_t>(data.size())) + std::string(data);
}
/// Returns a chunk whose header contains a wrong size.
inline std::string DamagedChunk(std::uint32_t id, std::int64_t size, std::string_view data = {}) {
  return Number(id) + Number(size) + std::string(data);
}
inline std::string Block(std::initializer_list<std::string> chunks) {
  std::string data;
  for (const std::string& chunk : chunks) data += chunk;
  return Chunk(0, data);
}

/// flags: 1 a port of the "From" node, 2 the main audio port, 4 enabled.
inline std::string HostPort(std::uint64_t id, std::uint32_t type, std::uint32_t flags, std::uint8_t channels,
                            std::int32_t hostIndex, meshlo::StringView name) {
  // The numbers take 8 + 4 + 4 + 1 + 4 = 21 bytes, and the zeros fill them up to 28.
  return Block(
      {Chunk(1400, Numbers(id, type, flags, channels, hostIndex) + Zeros(7)), Chunk(1402, Utf16(name)), Chunk(1401)});
}
inline std::string Connection(std::uint64_t input, std::uint64_t output, float gain, bool muted = false,
                              std::uint8_t type = 0) {
  // The flags are 2 normally and 3 when muted, so bit 0 alone tells the two apart. The data is 25
  // bytes plus 7 zeros, 32 in all.
  return Block({Chunk(1300, Numbers(input, output, gain, std::uint32_t(muted ? 3 : 2), type) + Zeros(7)), Chunk(1301)});
}

// These are four bare bytes, without the id and size of a chunk.
inline std::string Version(std::int32_t version = 4) { return Number(version); }
inline std::string Global(std::int64_t nextID = 5000) {
  return Chunk(1000, Numbers(nextID, std::uint32_t(1), std::uint32_t(0)) + Zeros(48));
}
/// The host's main input and output, with identifiers 1000 and 1001.
inline std::string MainPorts() {
  // Flags 7 are 1 + 2 + 4, which makes the input a port of the "From" node; 6 leaves out the 1 for
  // the output.
  return HostPort(1000, 0, 7, 2, 0, u"Audio input") + HostPort(1001, 0, 6, 2, 0, u"Audio output");
}
inline std::string End() { return Chunk(1001); }

}  // namespace state
