/*
 * Tests the base class of hosted plug-ins and the small lists and callbacks around it. TestPlugin
 * stubs the audio and state methods and records the MIDI messages that the base class derives from
 * notes and pitch bends, so these can be compared as packed numbers. The remaining tests check how
 * the lists and the voice callback treat duplicates, bad indices and removal.
 */
#include "hosting/BaseAudioPlugin.h"

#include <gmock/gmock.h>

#include "hosting/PluginKinds.h"

namespace meshlo {
namespace {

class TestPlugin : public TBaseAudioPlugin {
 public:
  std::vector<std::uint32_t> Midi;

  explicit TestPlugin(TAudioPluginHostIf* host = nullptr)
      : TBaseAudioPlugin(host, MakePluginRecord(PluginKind::NativeEffect, u"Test", u"/test"), THostSettings()) {}
  void SendMidiMessage(int, std::uint32_t message, int) override { Midi.push_back(message); }
  void Process(float* const*, float* const*, int) override {}
  void SetParamValue(int, float, bool, bool) override {}
  bool SaveRestoreState(TStream&, bool) override { return true; }
};

TEST(BaseAudioPlugin, WorksWithoutAHost) {
  TestPlugin plugin;
  EXPECT_EQ(plugin.Name, u"Test");
  EXPECT_FALSE(plugin.Host().IsBusConnected(0, true));
  EXPECT_EQ(plugin.Host().ConvertTime(true, 960), 0);
}

TEST(BaseAudioPlugin, ComputesTicksAndIgnoresZeroSteps) {
  TestPlugin plugin;
  plugin.SetTimeSignature(16, 4, 96);
  EXPECT_EQ(plugin.TicksPerStep, 24);
  // A step has 96 / 4 = 24 ticks. At 120 beats per minute it lasts 15 / 120 seconds, or 5512.5
  // samples, and a 24th of that is one tick.
  EXPECT_EQ(plugin.SamplesPerTick, 44100 * 15.0 / (120 * 24));  // 229.6875
  plugin.SetTimeSignature(4, 0, 96);
  EXPECT_EQ(plugin.TicksPerStep, 24);
  plugin.SetSampleRate(88200);
  EXPECT_EQ(plugin.SamplesPerTick, 459.375);
}

TEST(BaseAudioPlugin, SendsNotesAsMidiWithClampedKeys) {
  TestPlugin plugin;
  plugin.NoteOn({.Pitch = 130.4f, .Velocity = 100, .Channel = 2});
  plugin.NoteOn({.Pitch = -3, .Velocity = 1});
  plugin.NoteOff({.Key = 60.5f, .ReleaseVelocity = 64});
  // The lowest byte is the status with the channel, then come key and velocity. Pitch 130.4 is
  // clamped to 0x7F, -3 to 0, and 60.5 becomes 0x3C.
  EXPECT_THAT(plugin.Midi, testing::ElementsAre(0x647F92u, 0x010090u, 0x403C80u));
}

TEST(BaseAudioPlugin, ClampsPitchBendToTheRangeOfTheWheel) {
  TestPlugin plugin;
  for (const int cents : {0, 100, -200, 700}) plugin.SetPitchBend(cents);
  // The two upper bytes hold 7 bits each, the low ones first, around a centre of 8192. The wheel
  // spans 200 cents: 100 cents give 8192 + 4095 = 12287, or 0x5F and 0x7F, and 700 stop at 16383.
  EXPECT_THAT(plugin.Midi, testing::ElementsAre(0x4000E0u, 0x5F7FE0u, 0x0001E0u, 0x7F7FE0u));
}

TEST(ShellPluginInfoList, KeepsOneEntryForEachName) {
  TShellPluginInfoList list;
  list.AddOrUpdate(u"Reverb", 0, 1, {}, 2, 2);
  list.AddOrUpdate(u"chorus", 0, 2, {}, 2, 2);
  // Names are compared without case. The update replaces the ID but keeps the first spelling and
  // the place in the sorted list.
  list.AddOrUpdate(u"REVERB", 0, 3, {}, 1, 2);
  ASSERT_EQ(list.Count(), 2);
  EXPECT_EQ(list.IndexOf(u"reverb"), 1);
  EXPECT_EQ(list.GetItem(1)->Name, u"Reverb");
  EXPECT_EQ(list.GetItem(1)->UniqueId, 3u);
  EXPECT_EQ(list.GetItem(-1), nullptr);
  EXPECT_EQ(list.GetItem(2), nullptr);
  TShellPluginInfoList copy;
  copy.Assign(&list);
  // The copy must own its entries, or clearing the source would empty it too.
  list.Clear();
  EXPECT_EQ(copy.GetItem(0)->Name, u"chorus");
}

TEST(MenuItemList, NotifiesDerivedClassesBeforeRemovingAnItem) {
  class List : public TMenuItemList {
   public:
    std::vector<int> Counts;
    // The base destructor can no longer call overrides of this class, so the items have to go
    // while it still exists.
    ~List() override { Clear(); }
    void ItemAdded(int, TParamMenuInfo&) override { Counts.push_back(Count()); }
    // The count is stored negated: -1 shows that the item was still in the list when the call
    // came.
    void ItemRemoved(int, TParamMenuInfo&) override { Counts.push_back(-Count()); }
  } list;
  EXPECT_EQ(list.AddItem(1, 2, u"Reset", ParamMenuFlag::Enabled), 0);
  list.Delete(5);
  list.Clear();
  EXPECT_THAT(list.Counts, testing::ElementsAre(1, -1));
}

TEST(VoiceCallback, NotifiesListenersWhenItIsDeleted) {
  struct Listener : TVoiceCallbackListenerIf {
    std::vector<int> Codes;
    void Notify(int code) override { Codes.push_back(code); }
  } first, second;
  {
    TVoiceCallbackIf voice;
    EXPECT_EQ(voice.AddListener(&first), 1);
    EXPECT_EQ(voice.AddListener(&first), 1);
    EXPECT_EQ(voice.AddListener(&second), 2);
    // Passing false removes the listener without notifying it, so its list of codes stays empty.
    EXPECT_EQ(voice.RemoveListener(&second, false), 1);
  }
  EXPECT_THAT(first.Codes, testing::ElementsAre(0));
  EXPECT_TRUE(second.Codes.empty());
}

}  // namespace
}  // namespace meshlo
