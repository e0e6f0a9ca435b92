/*
 * Drives a plug-in instance through the entry points that a host calls, and checks the rendered
 * audio, the ports of the graph and the calls that the recording host has logged. Many tests build
 * their graph by joining chunks of a saved state, from the version to the end chunk, and loading
 * the result. Audio then passes through the render call, and MIDI is handed over before it. Tests
 * that need special buffers or callbacks derive their own host and create a second instance, which
 * they end with DestroySelf while that host still exists.
 */
#include "plugin/MeshloPlug.h"

#include <bit>
#include <map>
#include <random>

#include "hosting/Midi.h"
#include "plugin/PlugFixture.h"
#include "support/AllocationCounter.h"
#include "support/AudioThread.h"
#include "support/GraphModules.h"
#include "support/StateBuilder.h"

using namespace meshlo;
using testing::Each;
using testing::ElementsAre;

class MeshloPlugTest : public PlugTest {
 public:
  // The message carries the address of the parameter, so the plug-in may use this record only
  // until the call returns.
  void SetSignature(TTimeSignature signature) {
    Plug.HandleMessage(PlugMessage::TimeSignature, 0, AddressOf(&signature));
  }
};

TEST_F(MeshloPlugTest, RendersMoreFramesThanTheBlockSize) {
  // Connection names the receiving port first, then the sending port and the gain. Port 1000
  // brings in the host's audio and 1001 returns it, so this graph must give back its input
  // unchanged.
  Load(state::Version() + state::MainPorts() + state::Connection(1001, 1000, 1) + state::End());
  const auto [source, destination] = Render(2500);
  EXPECT_EQ(destination, source);
}

TEST_F(MeshloPlugTest, LimitsTheFramesOfModulesToTheBlockSize) {
  auto owned = std::make_unique<TestModule>(Plug.Map.get(), u"Module");
  std::atomic<int> tooMany = 0;
  // Compares with the limit at the moment of the call, so a block whose length was chosen under an
  // older, larger limit would be counted. The counter is atomic because the audio thread writes
  // it.
  owned->Work = [&](TestModule&, std::uint32_t frames) { tooMany += frames > Plug.Map->LongestBlock(); };
  Plug.Map->AddModule(std::move(owned));
  Host.Log.Sink = nullptr;
  std::vector<float> buffer(2 * 1024);
  // The call keeps asking for 1024 frames while the limit alternates between 40 and 1024, so the
  // same request must be divided differently after a change.
  AudioThread audio([&] { Plug.RenderEffect(buffer.data(), buffer.data(), 1024); });
  for (int i = 0; i < 200; ++i) {
    Plug.HandleMessage(PlugMessage::BlockSize, 0, i % 2 ? 1024 : 40);
    audio.Await(1);
  }
  EXPECT_EQ(tooMany, 0);
}

TEST_F(MeshloPlugTest, ReadsAndFillsTheBuffersOfSideBuses) {
  struct BusHost final : RecordingHost {
    std::vector<float> In = std::vector<float>(2 * 2000, 3), Out = std::vector<float>(2 * 2000, 1);
    int Filled = 0;

    void GetInputBufferInfo(std::int64_t, std::int32_t, TBufferInfo* record) override { record->Buffer = In.data(); }
    void GetOutputBufferInfo(std::int64_t, std::int32_t index, TBufferInfo* record) override {
      record->Buffer = Out.data();
      Filled += index == 2 && record->Flags == 1;
    }
  } host;
  host.Inputs = host.Outputs = 3;
  auto* const plug = new TMeshloPlug(host, 8);
  // Ports 2 and 3 both write to bus 2 of the host, with gains 1 and 2, and both take their audio
  // from side input 1.
  LoadInto(*plug, state::Version() + state::MainPorts() + state::HostPort(1, 0, 5, 2, 1, u"Side") +
                      state::HostPort(2, 0, 4, 2, 2, u"Bus") + state::HostPort(3, 0, 4, 2, 2, u"Bus") +
                      state::Connection(1001, 1000, 1) + state::Connection(2, 1, 1) + state::Connection(3, 1, 2) +
                      state::End());
  std::vector<float> buffer(2 * 2000, 5);
  plug->RenderEffect(buffer.data(), buffer.data(), 1500);
  EXPECT_THAT(buffer, Each(5)) << "the main bus uses the buffers of the call";
  // The buffer holds 1, port 2 adds 3 * 1 and port 3 adds 3 * 2, which makes 10. The call has 1500
  // frames, so the last 500 frames must keep their 1.
  EXPECT_THAT(std::span(host.Out).first(2 * 1500), Each(1 + 3 + 2 * 3)) << "added to the host's buffer";
  EXPECT_THAT(std::span(host.Out).subspan(2 * 1500), Each(1));
  EXPECT_EQ(host.Filled, 2 * 2) << "once per block and port";
  plug->DestroySelf();
}

TEST_F(MeshloPlugTest, KeepsBusesSilentUntilTheHostHasThem) {
  struct RenderingHost final : RecordingHost {
    TMeshloPlug* Plug = nullptr;
    std::vector<float> Buffer;

    std::int64_t HandleMessage(std::int64_t tag, std::int64_t request, std::int64_t index,
                               std::int64_t value) override {
      // Renders in the middle of loading, from within a request that the plug-in makes. The
      // pointer is set only around the load, so requests from the constructor or from later
      // changes do not render.
      if (Plug && request == HostRequest::ThreadingAllowed) {
        Buffer.assign(2 * 64, 5);
        Plug->RenderEffect(Buffer.data(), Buffer.data(), 64);
      }
      return RecordingHost::HandleMessage(tag, request, index, value);
    }
  } host;
  host.Inputs = host.Outputs = 1;
  auto* const plug = new TMeshloPlug(host, 8);
  host.Plug = plug;
  LoadInto(*plug, state::Version() + state::MainPorts() + state::HostPort(2, 0, 4, 2, 2, u"Bus") +
                      state::Connection(2, 1000, 1) + state::End());
  host.Plug = nullptr;
  // Each(0) also matches an empty vector, so this makes sure that the request came and a block was
  // rendered.
  ASSERT_FALSE(host.Buffer.empty());
  EXPECT_THAT(host.Buffer, Each(0));

  const auto setOutputs = [&](int count) {
    // The count changes before the message, so that the plug-in already finds the new layout when
    // it handles the notification.
    host.Outputs = count;
    plug->HandleMessage(PlugMessage::IOChanged, 0, IOChange::Layout | IOChange::Reregister);
  };
  setOutputs(2);
  setOutputs(3);
  host.Buffer.assign(2 * 64, 5);
  plug->RenderEffect(host.Buffer.data(), host.Buffer.data(), 64);
  EXPECT_THAT(host.Buffer, Each(5)) << "the user has added the buses one by one";
  // Two outputs are buses 0 and 1, so the port for bus 2 must go and only the main output remains.
  setOutputs(2);
  EXPECT_EQ(plug->Map->ToNode->AllInputs.size(), 1u);
  plug->DestroySelf();
}

TEST_F(MeshloPlugTest, ReplacesNanAndInfinityWithSilence) {
  Load(state::Version() + state::MainPorts() + state::Connection(1001, 1000, 1) + state::End());
  // Two stereo frames, each with one invalid sample. The valid sample next to it must survive, so
  // the replacement works on samples and not on whole frames.
  const float source[] = {std::nanf(""), 1, 2, HUGE_VALF};
  float destination[4];
  Plug.RenderEffect(source, destination, 2);
  EXPECT_THAT(destination, ElementsAre(0, 1, 2, 0));
}

TEST_F(MeshloPlugTest, ComputesSamplesPerTick) {
  // With 96 ticks per beat, 44100 frames per second and 120 beats per minute, a tick lasts 44100 *
  // 60 / 120 / 96 = 229.6875 frames.
  SetSignature({16, 4, 96});
  EXPECT_EQ(Plug.SamplesPerTick(), 229.6875f);
  // The integer argument carries the bits of a float. At 90 beats per minute a beat has 29400
  // frames, and 29400 / 96 = 306.25.
  Plug.HandleHostEvent(HostEvent::Tempo, std::bit_cast<std::int32_t>(90.0f), 0);
  EXPECT_EQ(Plug.SamplesPerTick(), 306.25f);
  SetSignature({16, 0, 96});
  EXPECT_EQ(Plug.SamplesPerTick(), 306.25f) << "a bar without beats is ignored";
}

TEST_F(MeshloPlugTest, RegistersEachSideInputOnce) {
  Host.Inputs = 4;
  // The host has four inputs, so asking for input 9 sends no request, and neither does clearing
  // that slot. Input 3 is requested at both assignments, but a single request with 0 gives it
  // back.
  Plug.SideInputs.SetIO(0, 9);
  Plug.SideInputs.SetIO(1, 3);
  Plug.SideInputs.SetIO(1, 3);
  Plug.SideInputs.SetIO(0, 0);
  Plug.SideInputs.SetIO(1, 0);
  EXPECT_THAT(Host.Calls("HandleMessage 7 72"),
              ElementsAre("HandleMessage 7 72 3 1", "HandleMessage 7 72 3 1", "HandleMessage 7 72 3 0"));
}

TEST_F(MeshloPlugTest, PassesNotesBetweenMidiPorts) {
  Load(state::Version() + state::HostPort(1, 1, 5, 0, 2, u"In") + state::HostPort(2, 1, 4, 0, 5, u"Out") +
       state::Connection(2, 1, 1, false, 1) + state::End());
  EXPECT_THAT(Host.Calls("HandleMessage 7 5 "), ElementsAre("HandleMessage 7 5 0 1"));
  const TMidiMessage note{0x90, 60, 100, 2};
  // Arrives at MIDI port 3, while the graph listens to port 2, so key 61 must not appear in the
  // output.
  const TMidiMessage elsewhere{0x90, 61, 100, 3};
  Plug.ReceiveMIDI(&note);
  Plug.ReceiveMIDI(&elsewhere);
  Render(16);
  Render(16);
  const auto sent = [](std::uint8_t status, std::uint8_t velocity) {
    // The log shows a message as one integer made of its four bytes. The last byte is the port,
    // which changes from 2 at the input to 5 at the output.
    return "SendMIDIOut 7 " + std::to_string(std::bit_cast<std::uint32_t>(TMidiMessage{status, 60, velocity, 5}));
  };
  EXPECT_THAT(Host.Calls("SendMIDIOut"), ElementsAre(sent(0x90, 100)));
  // No block is rendered after this, so the note-off must be sent by the edit itself.
  Plug.GetMap().ClearConnections();
  EXPECT_THAT(Host.Calls("SendMIDIOut"), ElementsAre(sent(0x90, 100), sent(0x80, 0)))
      << "the note ends with its connection";
}

TEST_F(MeshloPlugTest, ReleasesOnlyNotesOfTheRemovedConnection) {
  Load(state::Version() + state::HostPort(1, 1, 5, 0, 1, u"A") + state::HostPort(2, 1, 5, 0, 2, u"B") +
       state::HostPort(3, 1, 4, 0, 5, u"Out") + state::Connection(3, 1, 1, false, 1) +
       state::Connection(3, 2, 1, false, 1) + state::End());
  const auto play = [&](std::uint8_t port, std::uint8_t key, std::uint8_t status = 0x90) {
    const TMidiMessage message{status, key, 100, port};
    Plug.ReceiveMIDI(&message);
    Render(16);
  };
  // Sends five messages: port 1 holds 60, 62 and the sustain pedal, port 2 holds 62 and 64.
  // Removing the first connection adds a note-off for 60 and a released pedal, which makes 7.
  // Removing the second one adds note-offs for 62 and 64, which makes 9.
  play(1, 60);
  play(1, 62);
  play(2, 62);
  play(2, 64);
  play(1, MidiController::Sustain, 0xB0);
  TModularMap& map = Plug.GetMap();
  map.FindPortByID(1)->DisconnectAll();
  const auto sent = [](std::uint8_t status, std::uint8_t key, std::uint8_t velocity) {
    return "SendMIDIOut 7 " + std::to_string(std::bit_cast<std::uint32_t>(TMidiMessage{status, key, velocity, 5}));
  };
  const std::vector<std::string> calls = Host.Calls("SendMIDIOut");
  ASSERT_EQ(calls.size(), 7u) << "the other connection still holds 62";
  EXPECT_EQ(calls[5], sent(0x80, 60, 0));
  EXPECT_EQ(calls[6], sent(0xB0, MidiController::Sustain, 0));
  map.FindPortByID(2)->DisconnectAll();
  EXPECT_EQ(Host.Calls("SendMIDIOut").size(), 9u);
}

TEST_F(MeshloPlugTest, ReleasesAllNotesWhileConnectionsChange) {
  Load(state::Version() + state::HostPort(1, 1, 5, 0, 1, u"A") + state::HostPort(2, 1, 5, 0, 2, u"B") +
       state::HostPort(3, 1, 4, 0, 5, u"Out") + state::End());
  Host.Forget();
  TModularMap& map = Plug.GetMap();
  {
    // Each thread has its own generator, because they are not made for shared use. The fixed seeds
    // repeat the same notes and edits, though not the same timing between the threads.
    std::mt19937 keys(1), edits(2);
    AudioThread audio([&] {
      for (std::uint8_t port : {1, 2}) {
        const TMidiMessage note{std::uint8_t(keys() % 2 ? 0x90 : 0x80), std::uint8_t(60 + keys() % 4), 100, port};
        Plug.ReceiveMIDI(&note);
      }
      Render(16);
    });
    for (int i = 0; i < 500; ++i) {
      // Waits now and then for the audio thread, so that the edits do not all finish before notes
      // have been played.
      if (i % 20 == 0) audio.Await(1);
      TModularIO* const source = map.FindPortByID(1 + edits() % 2);
      if (source->Connections.empty()) {
        source->ConnectTo(map.FindPortByID(3));
      } else if (edits() % 2) {
        source->DisconnectAll();
      } else {
        source->Connections[0]->Muted = !source->Connections[0]->Muted;
      }
    }
  }
  // The scope above has ended the audio thread, so no new note can follow these final note-offs.
  map.ClearConnections();
  std::map<int, bool> sounds;
  for (const std::string& call : Host.Calls("SendMIDIOut 7 ")) {
    // The number starts after the 14 characters of the prefix. Later calls overwrite earlier ones
    // in the map, so it ends up with the last message for each key.
    const auto message = std::bit_cast<TMidiMessage>(static_cast<std::uint32_t>(std::stoul(call.substr(14))));
    sounds[message.Data1] = message.Status == 0x90;
  }
  EXPECT_FALSE(sounds.empty());
  for (const auto& [key, on] : sounds) EXPECT_FALSE(on) << key;
}

TEST_F(MeshloPlugTest, OffersTheHostsPortsAndShowsSelectedOnes) {
  Host.Outputs = 6;
  THostModule& node = *Plug.GetMap().ToNode;
  node.RefreshPotentialIOs();
  // The list starts with the 6 audio outputs, followed by 256 MIDI ports, so MIDI port 7 is at
  // index 6 + 7.
  ASSERT_EQ(node.PotentialInputs.size(), 6u + 256u);
  EXPECT_EQ(node.PotentialInputs[0].Name, u"Main (Audio output)");
  EXPECT_EQ(node.PotentialInputs[6 + 7].Name, u"MIDI port 7");
  const auto enable = [&](int index, bool on) {
    node.RefreshPotentialIOs();
    node.EnablePotentialIO(node.PotentialInputs[std::size_t(index)], true, on);
  };
  // Enabled out of order to show that the ports are sorted by bus and not by the time of their
  // creation.
  for (const int index : {1, 5, 3}) enable(index, true);
  std::vector<String> names;
  for (const auto& port : node.AllInputs) names.push_back(port->Name);
  EXPECT_THAT(names, ElementsAre(u"Audio output", u"Bus 1", u"Bus 3", u"Bus 5"));

  // The host now has only outputs 0 to 3.
  Host.Forget();
  Host.Outputs = 4;
  Plug.HandleMessage(PlugMessage::IOChanged, 0, IOChange::Layout | IOChange::Reregister);
  // Bus 5 has vanished with its output, which leaves the main output and buses 1 and 3.
  EXPECT_EQ(node.AllInputs.size(), 3u);
  enable(3, false);
  EXPECT_EQ(node.AllInputs.size(), 2u);
  const auto calls = Host.Calls("HandleMessage 7 73");
  EXPECT_EQ(std::ranges::count(calls, "HandleMessage 7 73 3 0"), 1);
}

TEST_F(MeshloPlugTest, ReadsLongNamesOfTheHostsPorts) {
  const std::string name(254, 'n');
  Host.WindowRequest = [&name](std::int64_t request, std::int64_t, std::int64_t value) -> std::optional<std::int64_t> {
    // The empty result means that this handler has no answer of its own. For the name request, the
    // value is the address of a record to fill.
    if (request != HostRequest::OutputName) return {};
    auto& record = *reinterpret_cast<TBusName*>(value);
    CopyUtf8(record.Name, sizeof record.Name, std::string_view(name));
    CopyUtf8(record.LongName, sizeof record.LongName, std::string_view(name));
    record.Flags = 0;
    record.Index = -1;
    return 1;
  };
  THostModule& node = *Plug.GetMap().ToNode;
  node.RefreshPotentialIOs();
  EXPECT_EQ(node.PotentialInputs[0].Name, ToUtf16(name));
}

TEST_F(MeshloPlugTest, RendersWithoutAllocating) {
  Load(state::Version() + state::MainPorts() + state::HostPort(1, 1, 5, 0, 0, u"In") +
       state::HostPort(2, 1, 4, 0, 0, u"Out") + state::Connection(1001, 1000, 1) +
       state::Connection(2, 1, 1, false, 1) + state::End());
  Host.Log.Sink = nullptr;
  std::vector<float> source(2 * 512), destination(source.size());
  const auto render = [&](int blocks) {
    for (int block = 0; block < blocks; ++block) {
      const TMidiMessage note{std::uint8_t(block % 2 ? 0x80 : 0x90), 60, 100, 0};
      Plug.ReceiveMIDI(&note);
      Plug.OnTick();
      Plug.RenderEffect(source.data(), destination.data(), 512);
    }
  };
  // Warms up first, so that allocations made once at the start are not counted. Notes go on in
  // even blocks and off in odd ones, which exercises both paths.
  render(10);
  EXPECT_EQ(CountAllocations([&] { render(100); }), 0u);
}
