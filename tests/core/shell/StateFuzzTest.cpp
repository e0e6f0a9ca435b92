/*
 * Saves an instance that holds three added modules and a plug-in file, damages copies of that
 * state by seed, and loads, renders and saves after each one. The undamaged state is loaded again
 * at intervals and at the end, and must then give the same bytes or the same sound.
 */
#include "core/shell/ModulesFixture.h"
#include "support/ChunkTree.h"
#include "support/Fuzz.h"
#include "support/Wrapper.h"

// Damaged states of an instance with hosted plug-ins.

using namespace meshlo;
using state::ReadChunks;
using state::WriteChunks;

namespace {

/// Damages what the chunks hold and how they follow each other, and leaves their sizes true.
void Damage(std::vector<state::ChunkTree>& chunks, unsigned seed) {
  std::minstd_rand random(seed);
  const std::size_t at = random() % chunks.size();
  state::ChunkTree& chunk = chunks[at];
  // Three times out of four the damage moves down into the parts, so nested chunks are reached
  // too.
  if (!chunk.Parts.empty() && random() % 4) return Damage(chunk.Parts, static_cast<unsigned>(random()));
  // This is a copy because inserting can move the elements of the vector.
  const state::ChunkTree other = chunks[random() % chunks.size()];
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
  // The first four bytes are the number that the loop below writes itself.
  const std::vector<state::ChunkTree> chunks = ReadChunks(std::as_bytes(std::span(saved)).subspan(4));
  Host.Log.Sink = nullptr;
  Host.Message = nullptr;

  FuzzFor([&](unsigned seed) {
    std::vector<state::ChunkTree> damaged = chunks;
    for (unsigned i = 0; i <= seed % 3; ++i) Damage(damaged, seed + i);
    TMemoryStream state;
    // Multiples of 8 write 0 to 4 in turn, so seed 8 writes 1 and seed 40 writes 0; other seeds
    // write 4.
    state.Put(std::int32_t(seed % 8 ? 4 : seed / 8 % 5));
    WriteChunks(state, damaged);
    Bytes bytes = state.Take();
    // Damage after writing can also make the chunk sizes wrong.
    if (seed % 4 == 0) bytes = Mutator(seed)(std::move(bytes));
    EXPECT_NO_THROW(Load({reinterpret_cast<const char*>(bytes.data()), bytes.size()})) << seed;
    Render(64);
    Save();
    if (seed % 16) return;
    Load(saved);
    ASSERT_TRUE(Save() == saved) << seed;
  });
  Load(saved);
  EXPECT_EQ(Render(64).second, sound);
}
