#include "core/shell/ModulesFixture.h"
#include "support/Fuzz.h"
#include "support/Wrapper.h"

// Damaged states of an instance with hosted plug-ins.

using namespace meshlo;

namespace {

/// A chunk, or a block of chunks.
struct Chunk {
  std::uint32_t ID = 0;
  Bytes Data;
  std::vector<Chunk> Parts;
};

std::vector<Chunk> ReadChunks(std::span<const std::byte> bytes) {
  std::vector<Chunk> chunks;
  for (ByteReader reader(bytes); !reader.AtEnd();) {
    Chunk& chunk = chunks.emplace_back();
    chunk.ID = reader.Get<std::uint32_t>();
    const auto data = reader.Take(reader.Get<std::uint64_t>());
    if (chunk.ID == 0) {
      chunk.Parts = ReadChunks(data);
    } else {
      chunk.Data.assign(data.begin(), data.end());
    }
  }
  return chunks;
}

void WriteChunks(TMemoryStream& stream, const std::vector<Chunk>& chunks) {
  for (const Chunk& chunk : chunks) {
    TMemoryStream data;
    data.Put(chunk.Data);
    WriteChunks(data, chunk.Parts);
    stream.Put(chunk.ID);
    stream.Put(data.Size());
    stream.Put(data.Bytes());
  }
}

/// Damages what the chunks hold and how they follow each other, and leaves their sizes true.
void Damage(std::vector<Chunk>& chunks, unsigned seed) {
  std::minstd_rand random(seed);
  const std::size_t at = random() % chunks.size();
  Chunk& chunk = chunks[at];
  if (!chunk.Parts.empty() && random() % 4) return Damage(chunk.Parts, static_cast<unsigned>(random()));
  const Chunk other = chunks[random() % chunks.size()];
  switch (random() % 6) {
    case 0:
      chunks.insert(chunks.begin() + static_cast<std::ptrdiff_t>(random() % chunks.size()), other);
      break;
    case 1:
      chunks.erase(chunks.begin() + static_cast<std::ptrdiff_t>(at));
      break;
    case 2:
      chunk.ID = other.ID;
      break;
    default:
      chunk.Data = Mutator(seed)(std::move(chunk.Data));
  }
}

}  // namespace

class StateFuzz : public ModulesTest {};

TEST_F(StateFuzz, NeverEndsTheInstance) {
  UseBuiltWrapper();
  for (const std::string name : {"Tone", "Gain", "Controls"}) {
    TModularPlugin* const module = Add(name, name == "Tone" ? 3 : 2);
    ASSERT_TRUE(module);
    Expose(*module, 0);
  }
  ASSERT_TRUE(AddFile("Probe", TestPluginsDir() + "/Vst2Probe.so", 0));
  Plug.EnableHostEventPort(false, 3);
  const std::string saved = Save();
  const std::vector<float> sound = Render(64).second;
  const std::vector<Chunk> chunks = ReadChunks(std::as_bytes(std::span(saved)).subspan(4));
  Host.Log.Sink = nullptr;
  Host.Message = nullptr;

  FuzzFor([&](unsigned seed) {
    std::vector<Chunk> damaged = chunks;
    for (unsigned i = 0; i <= seed % 3; ++i) Damage(damaged, seed + i);
    TMemoryStream state;
    state.Put(std::int32_t(seed % 8 ? 4 : seed / 8 % 5));
    WriteChunks(state, damaged);
    Bytes bytes = state.Take();
    if (seed % 4 == 0) bytes = Mutator(seed)(std::move(bytes));
    EXPECT_NO_THROW(Load({reinterpret_cast<const char*>(bytes.data()), bytes.size()})) << seed;
    Render(64);
    Save();
    if (seed % 16) return;
    Load(saved);
    ASSERT_EQ(Save(), saved) << seed;
  });
  Load(saved);
  EXPECT_EQ(Render(64).second, sound);
}
