/*
 * Builds saved states byte by byte, loads them into an instance, and judges the result by the
 * rendered sound, the bytes of a new save and the calls that the host has recorded. A state is a
 * version of four bytes followed by chunks, each with an ID, a size and data. Rejected or
 * interrupted states must leave the previous graph playing, while damaged ones must neither take
 * long nor affect the next load. Most tests start from the same head with the two main audio ports
 * and append connections to it.
 */
#include <ctime>

#include "hosting/PluginKinds.h"
#include "plugin/PlugFixture.h"
#include "plugin/SavedState.h"
#include "runtime/Streams.h"
#include "support/Paths.h"
#include "support/StateBuilder.h"

using namespace meshlo;
using namespace meshlo::StateChunk;
using testing::ElementsAre;
using Bytes = std::string;

namespace {

// The main ports have the IDs 1000, where the host's sound comes in, and 1001, where it leaves.
// Connections name the destination first, so (1001, 1000) leads the input straight to the output.
const Bytes Head = state::Version() + state::Global() + state::MainPorts();

// The results are compared exactly, so a gain that is ramped over some samples would not match.
std::vector<float> Times(std::vector<float> samples, float gain) {
  for (float& sample : samples) sample *= gain;
  return samples;
}

struct ChunkSize {
  std::uint32_t ID;
  std::int64_t Size;

  bool operator==(const ChunkSize&) const = default;
};

// Lists the outermost chunks only, as it skips the data of each one together with any chunks in
// it. The state must begin at a chunk, so callers remove the version first.
std::vector<ChunkSize> ChunksOf(std::string_view state) {
  std::vector<ChunkSize> chunks;
  ByteReader reader(std::as_bytes(std::span(state)));
  while (!reader.AtEnd()) {
    const auto id = reader.Get<std::uint32_t>();
    const auto size = reader.Get<std::int64_t>();
    chunks.push_back({id, size});
    reader.Skip(static_cast<std::uint64_t>(size));
  }
  EXPECT_FALSE(reader.Failed());
  return chunks;
}

}  // namespace

class StateTest : public PlugTest {
 protected:
  std::vector<std::string> messages_;
};

TEST_F(StateTest, RendersThroughARestoredConnection) {
  const Bytes bytes = Head + state::Connection(1001, 1000, 0.5f) + state::End();
  // Fixes the size of the state that the helpers build, so that a change of the layout shows here
  // and not as a puzzling failure later.
  ASSERT_EQ(bytes.size(), 358u);
  Load(bytes);
  // Drops the calls made while loading, so that the list below holds those of one rendering.
  Host.Forget();
  const auto [source, destination] = Render(100);
  EXPECT_EQ(destination, Times(source, 0.5f));
  EXPECT_THAT(Host.Calls(),
              ElementsAre("GetInputBufferInfo 7 0 ptr", "GetOutputBufferInfo 7 0 ptr", "GetOutputBufferInfo 7 0 ptr"));

  // The gain of 0.5 is still in the state, but the connection must be silent.
  Load(Head + state::Connection(1001, 1000, 0.5f, true) + state::End());
  EXPECT_EQ(Render(100).second, Times(source, 0)) << "muted";

  Load(Head + state::Connection(1001, 1000, 0.25f) + state::End());
  EXPECT_EQ(Render(100).second, Times(source, 0.25f)) << "a project starts without a fade, even after another one";
}

TEST_F(StateTest, RejectsGraphsThatAreNestedTooDeeply) {
  Host.Message = [this](const std::string& text) { messages_.push_back(text); };
  const std::string path = PluginsDir() + "/Effects/Meshlo/Meshlo_x64.dylib";
  TWrapRequest request{PluginKind::NativeEffect, "Meshlo", path.c_str(), nullptr};
  ASSERT_EQ(Plug.HandleMessage(PlugMessage::CreateModule, 0, AddressOf(&request)), 0);
  Bytes nested = Save();
  // Each round puts the whole previous state into the module of a new one as the state of its
  // plug-in. The 39 rounds on top of the first save give 40 levels.
  for (int level = 1; level < 40; ++level) {
    TMemoryStream bytes(std::as_bytes(std::span(nested))), outer;
    TSavedState state = *ReadSavedState(bytes);
    state.Modules.at(0).PluginStates = {ShareBytes({bytes.Bytes().begin(), bytes.Bytes().end()})};
    WriteSavedState(outer, state);
    nested = Bytes(reinterpret_cast<const char*>(outer.Bytes().data()), outer.Bytes().size());
  }
  Load(nested);
  // Exactly two messages must come for the whole load, not one for each level.
  EXPECT_THAT(messages_, ElementsAre(testing::HasSubstr("nested too deeply"), testing::HasSubstr("keeps them")));
  EXPECT_EQ(Save().size(), nested.size()) << "the rejected state is kept";
}

TEST_F(StateTest, KeepsTheGraphIfTheVersionIsUnknown) {
  Load(Head + state::Connection(1001, 1000, 0.5f) + state::End());
  Host.Forget();
  // Two versions that are not known, then three bytes, which are too short for a version, and no
  // bytes at all.
  for (const Bytes& bytes : {state::Version(5) + state::End(), state::Version(-1), Bytes("abc"), Bytes()}) Load(bytes);
  // Not a single call may reach the host, so these states must be refused before anything is
  // changed.
  EXPECT_THAT(Host.Calls(), ElementsAre());
  const auto [source, destination] = Render(10);
  EXPECT_EQ(destination, Times(source, 0.5f));
}

TEST_F(StateTest, KeepsTheGraphIfTheHostsStreamFails) {
  struct BrokenStream final : TMemoryStream {
    using TMemoryStream::TMemoryStream;
    std::int64_t Read(void* buffer, std::int64_t count) override {
      // Fails a read that would go past byte 250. The state has 358 bytes, so the version and the
      // first chunks arrive before the error.
      if (Position() + count > 250) throw EReadError("The disk has gone.");
      return TMemoryStream::Read(buffer, count);
    }
  };
  const Bytes state = Head + state::Connection(1001, 1000, 0.5f) + state::End();
  Load(state);
  BrokenStream bytes(std::as_bytes(std::span(state)));
  TStreamAdapter stream(bytes);
  // The error must reach the caller. The graph still plays afterwards, so loading may not replace
  // it before the stream has been read to its end.
  EXPECT_THROW(Plug.SaveOrLoadState(&stream, 0), Exception);
  const auto [source, destination] = Render(10);
  EXPECT_EQ(destination, Times(source, 0.5f));
}

TEST_F(StateTest, SavesChunksInFixedOrder) {
  const Bytes bytes = Save();
  EXPECT_THAT(ChunksOf(std::string_view(bytes).substr(4)),
              ElementsAre(ChunkSize{1000, 64}, ChunkSize{1002, 44}, ChunkSize{1004, 324}, ChunkSize{0, 86},
                          ChunkSize{0, 88}, ChunkSize{1500, 40}, ChunkSize{1001, 0}));
  // Offset 16 is the start of the first chunk's data: 4 bytes of version, 4 of ID and 8 of size
  // come before it.
  EXPECT_EQ(bytes.substr(16, 8), state::Number(std::int64_t(1003)))
      << "two ports and the default module have taken IDs";
}

TEST_F(StateTest, SavesWhatItLoaded) {
  const Bytes midi = state::HostPort(1200, 1, 5, 0, 3, u"MIDI port 3");
  const Bytes back = state::HostPort(1201, 1, 4, 0, 2, u"Out");
  Load(Head + midi + back + state::Connection(1001, 1000, 0.25f, true) + state::Connection(1201, 1200, 1, false, 1) +
       state::End());
  const Bytes saved = Save();
  // The first 98 bytes of the main ports are the first port: 12 bytes of ID and size, and 86 of
  // data.
  for (const Bytes& part : {midi, back, state::Connection(1001, 1000, 0.25f, true),
                            state::Connection(1201, 1200, 1, false, 1), state::MainPorts().substr(0, 98)}) {
    EXPECT_NE(saved.find(part), Bytes::npos);
  }
  // The parts above may stand anywhere in the state; this second round compares all of its bytes.
  Load(saved);
  EXPECT_EQ(Save(), saved);
}

/// Numbers change when presets are added or sorted in another way.
TEST_F(StateTest, IdentifiesPresetsByNameInComparisons) {
  const auto compared = [](std::int32_t preset, StringView name) {
    TSavedState state;
    state.Modules.push_back({.Kind = PluginKind::NativeEffect, .ID = 7, .Preset = preset, .PresetName = String(name)});
    TMemoryStream stream;
    WriteSavedState(stream, state);
    return StateWithoutViews(stream.Bytes());
  };
  // With a name, the number does not count, and a different name makes a difference even if the
  // number is the same.
  EXPECT_EQ(compared(1, u"Hall 10"), compared(2, u"Hall 10"));
  EXPECT_NE(compared(1, u"Hall 10"), compared(1, u"Hall 2"));
  // Without a name, the number is all that tells presets apart, including 0 from -1.
  EXPECT_NE(compared(1, u""), compared(2, u""));
  EXPECT_NE(compared(0, u""), compared(-1, u""));
}

TEST_F(StateTest, ReplacesDuplicatePortIDs) {
  // The head already has a port 1000. The second one must come back with a new ID and everything
  // else unchanged.
  Load(Head + state::HostPort(1000, 0, 5, 2, 1, u"Second input") + state::Connection(1001, 1000, 1) + state::End());
  const Bytes saved = Save();
  EXPECT_NE(saved.find(state::HostPort(5000, 0, 5, 2, 1, u"Second input")), Bytes::npos);

  constexpr std::int64_t highest = INT64_MAX;
  // Both ports and the counter for new IDs are at the highest value, so counting up cannot give a
  // free ID. The test asks only that the two differ.
  Load(state::Version() + state::Global(highest) + state::HostPort(highest, 0, 6, 2, 0, u"Audio output") +
       state::HostPort(highest, 0, 4, 2, 1, u"Second output") + state::End());
  const auto& ports = Plug.Map->ToNode->AllInputs;
  ASSERT_EQ(ports.size(), 2u);
  EXPECT_NE(ports[0]->ID, ports[1]->ID);
}

TEST_F(StateTest, HidesTheSelectedPortAmongThoseWithTheSameID) {
  // The event port has the same ID as the main audio output. Finding the port to hide by its ID
  // alone could remove the audio port and its connection.
  Load(state::Version() + state::MainPorts() + state::HostPort(1001, 1, 4, 0, 0, u"MIDI port 0") +
       state::Connection(1001, 1000, 1) + state::End());
  EXPECT_EQ(Plug.Map->NewID(), 1003u) << "new IDs follow those of the state";
  THostModule& node = *Plug.GetMap().ToNode;
  node.RefreshPotentialIOs();
  for (TModularPotentialIO& potential : node.PotentialInputs) {
    if (potential.IOType == PortType::Event && potential.Enabled) node.EnablePotentialIO(potential, true, false);
  }
  ASSERT_EQ(node.AllInputs.size(), 1u);
  EXPECT_EQ(node.AllInputs[0]->IOType, PortType::Audio);
  const auto [source, destination] = Render(10);
  EXPECT_EQ(destination, source);
}

TEST_F(StateTest, LetsTheUserEnableAPortThatWasSavedDisabled) {
  // Other tests write 6 for this port. Without the 4 it is loaded but not active.
  constexpr std::uint32_t mainAudio = 2;
  Load(state::Version() + state::HostPort(1001, 0, mainAudio, 2, 0, u"Audio output") + state::End());
  THostModule& node = *Plug.GetMap().ToNode;
  EXPECT_TRUE(node.ActiveInputs.empty());
  node.RefreshPotentialIOs();
  node.EnablePotentialIO(node.PotentialInputs[0], true, true);
  ASSERT_EQ(node.ActiveInputs.size(), 1u);
  // The port must return with its saved ID, not a new one, since connections refer to ports by ID.
  EXPECT_EQ(node.ActiveInputs[0]->ID, 1001u);
}

TEST_F(StateTest, KeepsPortsThatTheHostLacksSilent) {
  const Bytes side = state::HostPort(1200, 0, 5, 2, 4, u"Side"), bus = state::HostPort(1201, 0, 4, 2, 5, u"Bus 5");
  const Bytes bytes = Head + side + bus + state::Connection(1001, 1000, 0.5f) + state::Connection(1201, 1000, 1) +
                      state::Connection(1001, 1200, 1) + state::End();
  Load(bytes);
  // Only the connection between the main ports is heard. The one from the missing side input must
  // add nothing to the output, although its gain is 1.
  const auto [source, destination] = Render(64);
  EXPECT_EQ(destination, Times(source, 0.5f));
  const Bytes saved = Save();
  for (const Bytes& part : {side, bus}) EXPECT_NE(saved.find(part), Bytes::npos);

  // The same state must make use of the ports once the host has enough channels.
  Host.Inputs = Host.Outputs = 6;
  Load(saved);
  EXPECT_EQ(Host.Calls("HandleMessage 7 72 "), std::vector<Bytes>{"HandleMessage 7 72 4 1"});
}

TEST_F(StateTest, SurvivesDamagedStates) {
  // Follows each damage below, so that the reader has to get past the damaged part or give up in
  // good order.
  const Bytes good = state::MainPorts() + state::Connection(1001, 1000, 0.5f) + state::End();
  Bytes manyPorts;
  // Far more ports than the 4096 that may remain after loading.
  for (std::int32_t i = 0; i < 20000; ++i) manyPorts += state::HostPort(5000 + std::uint64_t(i), 0, 5, 2, i, u"In");
  const Bytes damages[] = {
      state::DamagedChunk(Editor, -12),
      state::Chunk(HostPortName, "abcde"),
      state::Block(
          {state::Chunk(HostPort, state::Zeros(28)), state::Chunk(HostPortName, "abcde"), state::Chunk(HostPortEnd)}),
      state::Chunk(TabSize, state::Numbers(0x7FFFFFFF, 1, 1)),
      state::Chunk(ParamLink, state::Numbers(std::uint64_t(1000), -5) + state::Zeros(20)),
      state::Chunk(ParamLink, state::Numbers(std::uint64_t(1000), 4096) + state::Zeros(20)),
      state::DamagedChunk(Scene, INT64_MAX),
      state::DamagedChunk(0, INT64_MAX, state::DamagedChunk(HostPort, INT64_MIN)),
      state::Block(
          {state::Chunk(Module, state::Numbers(2, std::uint64_t(9), 0, 0x7FFFFFFF, 0x7FFFFFFF) + state::Zeros(12)),
           state::Chunk(ModuleEnd)}),
      manyPorts,
  };
  for (const Bytes& damage : damages) {
    const std::clock_t start = std::clock();  // processor time, because the machine may be busy
    Load(state::Version() + damage + good);
    EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
    EXPECT_LE(Plug.Map->FromNode->AllOutputs.size(), 4096u);
    Render(64);
    // An undamaged state must play as usual after each damage, which shows that nothing of it
    // stays behind.
    Load(state::Version() + good);
    const auto [source, destination] = Render(64);
    EXPECT_EQ(destination, Times(source, 0.5f));
  }
  Load(Head + state::Connection(1001, 1000, NAN) + state::End());
  const auto [source, destination] = Render(64);
  // A gain that is not a number must act as 1, so the sound passes unchanged.
  EXPECT_EQ(destination, source);
  // Cut the state off at every position.
  const Bytes whole = Head + state::Connection(1001, 1000, 0.5f) + state::End();
  std::size_t reports = 0;
  Host.Message = [&reports](const std::string&) { ++reports; };
  // Starts at 4, after the version. The state has 358 bytes, so there are 354 cuts, from 4 to 357
  // bytes, and as many messages are expected.
  for (std::size_t size = 4; size < whole.size(); ++size) {
    Load(whole.substr(0, size));
    Render(8);
  }
  EXPECT_EQ(reports, whole.size() - 4);
}
