/*
 * Checks an instance with hosted plug-ins against random input, where a seed fixes the random
 * choices of a case. One test loads damaged states and expects that whatever remains can be saved
 * and loaded again without a difference. The other two edit the graph through the same random
 * editor: one compares saved bytes and rendered sound before and after a reload, the other sends
 * notes between the edits and expects that neither a voice nor a note at the host is left over.
 * The instance lives on from seed to seed, so a case starts from what the previous one left.
 */
#include <map>

#include "plugin/ModulesFixture.h"
#include "runtime/MainQueue.h"
#include "support/ChunkTree.h"
#include "support/Fuzz.h"
#include "support/Wrapper.h"

// Damaged states of an instance with hosted plug-ins, and graphs that were edited at random.

using namespace meshlo;
using state::ReadChunks;
using state::WriteChunks;

namespace {

/// Damages the content and the order of chunks, but keeps their sizes correct.
void Damage(std::vector<state::ChunkTree>& chunks, unsigned seed) {
  std::minstd_rand random(seed);
  // The list must not be empty, or this divides by zero. The recursion below enters Parts only if
  // there are some.
  const std::size_t at = random() % chunks.size();
  state::ChunkTree& chunk = chunks[at];
  // Three times out of four the damage goes one level deeper, so that it also reaches chunks
  // inside other chunks.
  if (!chunk.Parts.empty() && random() % 4) return Damage(chunk.Parts, static_cast<unsigned>(random()));
  // A copy, since inserting and erasing move the elements. It may be the same chunk, and then case
  // 2 changes nothing.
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
    // Takes 3, 4 and 5, so half of the damages change data.
    default:
      chunk.Data = Mutator(seed)(std::move(chunk.Data));
  }
}

}  // namespace

class StateFuzz : public ModulesTest {};

TEST_F(StateFuzz, SurvivesDamagedChunks) {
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
  // The first four bytes are the version, which is not a chunk.
  const std::vector<state::ChunkTree> chunks = ReadChunks(std::as_bytes(std::span(saved)).subspan(4));
  Host.Log.Sink = nullptr;
  Host.Message = nullptr;

  FuzzFor([&](unsigned seed) {
    std::vector<state::ChunkTree> damaged = chunks;
    // One to three damages: seed 5 gives 5 % 3 = 2, so Damage runs with the seeds 5, 6 and 7.
    for (unsigned i = 0; i <= seed % 3; ++i) Damage(damaged, seed + i);
    TMemoryStream state;
    // Seven of eight seeds write version 4. The others go through 0 to 4: seed 8 writes 1, seed 16
    // writes 2, seed 40 writes 0 again.
    state.Put(std::int32_t(seed % 8 ? 4 : seed / 8 % 5));
    WriteChunks(state, damaged);
    Bytes bytes = state.Take();
    // This can break the sizes of chunks too, because it changes the bytes after they were
    // written.
    if (seed % 4 == 0) bytes = Mutator(seed)(std::move(bytes));
    EXPECT_NO_THROW(Load({reinterpret_cast<const char*>(bytes.data()), bytes.size()})) << seed;
    Render(64);
    const std::string rescued = Save();
    // Whatever the instance has kept of the damaged state, its own saved form must load without
    // loss.
    Load(rescued);
    ASSERT_TRUE(Save() == rescued) << seed;
    // Fifteen of sixteen seeds stop here, so the next damaged state is loaded over the remains of
    // this one. A failure can therefore depend on earlier seeds.
    if (seed % 16) return;
    Load(saved);
    ASSERT_TRUE(Save() == saved) << seed;
  });
  Load(saved);
  EXPECT_EQ(Render(64).second, sound);
}

/// Edits a graph at random, in all the ways that a user can.
class RandomEdits {
 public:
  RandomEdits(ModulesTest& test, unsigned seed) : test_(test), map_(*test.Plug.Map), random_(seed) {}

  void Edit() {
    const std::size_t count = map_.Modules().size();
    // Below two modules this always adds one, so the index below is never drawn from an empty
    // list. From eight modules on it adds none.
    if (count < 2 || (count < 8 && Below(6) == 0)) {
      Add();
      return;
    }
    const std::size_t index = Below(count);
    auto& module = dynamic_cast<TModularPlugin&>(*map_.Modules()[index]);
    // The numbers 10 to 13 fall through to the default, so connecting is as frequent as the four
    // cases that toggle ports together.
    switch (Below(14)) {
      case 0:
        test_.Plug.DeleteModule(index, true, true);
        break;
      case 1:
        module.SetParamValue(0, 0, Part());
        break;
      case 2:
        if (!module.Plugin()->IsWrapper()) module.SetParamValue(1, 0, Part() / 16);  // a latency
        module.SetParamValue(2, 0, static_cast<float>(Below(2)));                    // 1: repeats its notes
        break;
      case 3:
        module.OutputGain = Part();
        module.SetThreaded(Below(2));
        break;
      case 4:
      case 5:
        Toggle(module);
        break;
      case 6:
        Toggle(*map_.FromNode);
        break;
      case 7:
        Toggle(*map_.ToNode);
        break;
      case 8:
        if (!map_.Connections().empty()) {
          const TModularConnection& connection = *map_.Connections()[Below(map_.Connections().size())];
          connection.Input->Disconnect(connection.Output);
        }
        break;
      case 9:
        module.SetKeyRange(static_cast<std::int32_t>(Below(70)), 127, 48);
        module.SetCaption(Below(2) ? u"Name" : u"");
        break;
      default:
        Connect();
    }
    // Work that the edit has queued for the main thread must run before the next edit or a
    // comparison.
    MainQueue::RunQueued();
  }

 private:
  // The limit must not be 0, so callers check for empty lists first.
  std::size_t Below(std::size_t limit) { return random_() % limit; }
  float Part() { return static_cast<float>(Below(1000)) / 1000; }

  void Add() {
    constexpr std::pair<const char*, std::int32_t> plugins[] = {
        {"Gain", 2}, {"Controls", 2}, {"Tone", 3}, {"Vst2Probe", 0}, {"Vst3Probe", 7}};
    const auto& [name, kind] = plugins[Below(std::size(plugins))];
    const bool isNative = kind == 2 || kind == 3;
    // The kinds 2 and 3 are added by name alone; the others are loaded from a file in the folder
    // of test plug-ins.
    ASSERT_TRUE(isNative ? test_.Add(name, kind) : test_.AddFile(name, TestPluginsDir() + "/" + name + ".so", kind));
  }

  /// Shows or hides one of the ports that the module offers.
  void Toggle(TModularModule& module) {
    module.RefreshPotentialIOs();
    const bool isInput = Below(2);
    auto& offered = isInput ? module.PotentialInputs : module.PotentialOutputs;
    if (offered.empty()) return;
    // Chooses among the first eight ports at most, so that a module that offers many is likely to
    // have the same port toggled twice.
    TModularPotentialIO& port = offered[Below(std::min<std::size_t>(offered.size(), 8))];
    module.EnablePotentialIO(port, isInput, !port.Enabled);
  }

  void Connect() {
    std::vector<TModularIO*> inputs(map_.ToNode->ActiveInputs.begin(), map_.ToNode->ActiveInputs.end());
    std::vector<TModularIO*> outputs(map_.FromNode->ActiveOutputs.begin(), map_.FromNode->ActiveOutputs.end());
    for (const auto& module : map_.Modules()) {
      inputs.insert(inputs.end(), module->ActiveInputs.begin(), module->ActiveInputs.end());
      outputs.insert(outputs.end(), module->ActiveOutputs.begin(), module->ActiveOutputs.end());
    }
    if (inputs.empty() || outputs.empty()) return;
    // The pair is arbitrary and can belong to one module, so a null result is normal here.
    TModularConnection* const connection = outputs[Below(outputs.size())]->ConnectTo(inputs[Below(inputs.size())]);
    if (!connection) return;
    connection->Gain = Part();
    connection->Muted = Below(8) == 0;
  }

  ModulesTest& test_;
  TModularMap& map_;
  std::minstd_rand random_;
};

TEST_F(StateFuzz, RestoresRandomlyEditedGraphs) {
  UseBuiltWrapper();
  Host.Inputs = 4;
  Host.Log.Sink = nullptr;
  const auto sound = [this] {
    const std::vector<float> silence(2 * 512);
    std::vector<float> rest(silence.size());
    for (int i = 0; i < 64; ++i) Plug.RenderEffect(silence.data(), rest.data(), 512);  // flushes the delay lines
    const auto play = [this](std::uint8_t velocity) {
      const TMidiMessage note{0x90, 60, velocity, 0};
      Plug.ReceiveMIDI(&note);
    };
    play(100);
    const std::vector<float> heard = Render(2048).second;
    // A note-on with velocity 0 ends the note, so that the next call does not start with a held
    // key.
    play(0);
    return heard;
  };
  FuzzFor([&](unsigned seed) {
    // Edits of the previous seed may have hidden this port, through which the notes come in.
    Plug.EnableHostEventPort(false, 0);
    RandomEdits edits(*this, seed);
    for (int i = 0; i < 30; ++i) edits.Edit();
    const std::vector<float> edited = sound();
    const std::string saved = Save();
    Load(saved);
    MainQueue::RunQueued();
    ASSERT_TRUE(Save() == saved) << seed;
    // Compares samples exactly, which works because sound() first renders 64 * 512 = 32768 frames
    // of silence in both calls.
    ASSERT_TRUE(sound() == edited) << seed;
  });
}

TEST_F(StateFuzz, ReleasesAllNotesAfterRandomEdits) {
  UseBuiltWrapper();
  const auto send = [this](std::uint8_t status, std::size_t data1, std::uint8_t data2) {
    const TMidiMessage message{status, static_cast<std::uint8_t>(data1), data2, 0};
    Plug.ReceiveMIDI(&message);
  };
  // With just four keys, the same key is often pressed again while it is held.
  constexpr std::uint8_t firstKey = 60, keys = 4, noteOn = 0x90, noteOff = 0x80, controller = 0xB0, sustain = 64;
  FuzzFor([&](unsigned seed) {
    Host.Forget();
    for (const bool isInput : {true, false}) Plug.EnableHostEventPort(isInput, 0);
    RandomEdits edits(*this, seed);
    std::minstd_rand random(seed);
    std::vector<std::size_t> held;
    for (int i = 0; i < 60; ++i) {
      edits.Edit();
      // Keeps a key once per note-on, duplicates included, so that as many note-offs follow below.
      if (random() % 2) send(noteOn, held.emplace_back(firstKey + random() % keys), 100);
      if (random() % 4 == 0) send(controller, sustain, random() % 2 ? 127 : 0);
      Render(64);
    }
    for (const std::size_t key : held) send(noteOff, key, 64);
    // Notes that the pedal still holds can end only now, after their note-offs.
    send(controller, sustain, 0);
    for (int i = 0; i < 200; ++i) Render(512);

    for (const auto& module : Plug.Map->Modules()) EXPECT_EQ(module->VoiceCount, 0) << seed;
    std::map<std::uint32_t, std::uint32_t> atTheHost;  // last value for each key and controller
    for (const std::string& call : Host.Calls("SendMIDIOut ")) {
      const auto message = static_cast<std::uint32_t>(std::stoul(call.substr(call.rfind(' '))));
      // The status is in the lowest byte, then come the key and the value. Key 60 with velocity
      // 100 is 0x643C90 and gets the entry 0x13C00. Its note-off 0x403C80 gets the same entry,
      // with 0 in place of the release velocity 64. Bit 16 separates keys from controllers with
      // the same number.
      const std::uint32_t status = message & 0xF0, isNote = status < controller;
      atTheHost[isNote << 16 | (message & 0x7F0F)] = status == noteOff ? 0 : message >> 16 & 127;
    }
    for (const auto& [what, value] : atTheHost) EXPECT_EQ(value, 0u) << std::hex << what << ' ' << seed;
  });
}
