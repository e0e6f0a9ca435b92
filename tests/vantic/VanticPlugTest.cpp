/*
 * Checks that the virtual methods of plug-ins and hosts sit at the expected places in their
 * function tables. TableObject imitates a foreign object whose table holds one Record function per
 * slot, and each call appends its slot number to called. Calling the methods in order has to give
 * 0, 1, 2 and so on, so a method that was added, removed or moved shows up in the list. The host
 * is checked both directly and through its adapter.
 */
#include "vantic/VanticPlug.h"

#include <gtest/gtest.h>

#include <array>
#include <numeric>
#include <vector>

#include "vantic/GatePlug.h"

using namespace meshlo;

namespace {

std::vector<int> called;

// Each slot gets its own instance, so a call reveals its place. The result 0x100 has a zero low
// byte and would turn into 0 if a caller kept only 8 bits of it.
template <int Slot>
std::int64_t Record(void*) {
  called.push_back(Slot);
  return 0x100;
}

/// An object in table layout, as in libraries that were built with other tools: word 0 points to a table of functions.
template <int Count>
struct TableObject {
  // The members up to EditorHandle have to lie where TVanticPlug expects them, since the object is
  // cast to that type.
  void* const* Table = Functions.data();
  std::int64_t HostTag = 7;
  const TPlugInfo* Info = nullptr;
  void* EditorHandle = nullptr;
  std::uint8_t Rest[200] = {};

 private:
  template <int... Slots>
  static std::array<void*, Count> Make(std::integer_sequence<int, Slots...>) {
    // Expands to Record<0>, Record<1> and so on up to Count - 1.
    return {reinterpret_cast<void*>(&Record<Slots>)...};
  }
  inline static const std::array<void*, Count> Functions = Make(std::make_integer_sequence<int, Count>());
};

std::vector<int> UpTo(int count) {
  std::vector<int> slots(static_cast<std::size_t>(count));
  std::iota(slots.begin(), slots.end(), 0);
  return slots;
}

// The order of the lines is the order of the slots, so a new host method belongs at the place of
// its slot, and the 45 in the test grows with it.
void CallAll(TVanticPlugHost& host) {
  host.HandleMessage(0, 0, 0, 0);
  host.NotifyParamChanged(0, 0, 0);
  host.ShowHint(0, "");
  host.PanVolumeToLevelsInt(0, 0, nullptr, nullptr);
  host.ReleaseVoice(0);
  host.DeleteVoice(0, 0);
  host.HostVoiceEvent(0, 0, 0, 0);
  host.LockProcessing();
  host.UnlockProcessing();
  host.SendMIDIOut(0, 0);
  host.HostCall23(0, 0);
  host.AddMonoToStereoRamped(nullptr, nullptr, 0, 0, 0, nullptr, nullptr);
  host.AddStereoRamped(nullptr, nullptr, 0, 0, 0, nullptr, nullptr);
  host.PromptText(0, nullptr, 0, 0);
  host.HostCall27(0, 0);
  host.HostCall28(0, 0);
  host.GetSongTimeInt();
  host.GetSongTime(0);
  host.HostCall31(0);
  host.SendParamValueOut(0, 0, 0);
  host.HostCall33(0);
  host.HostCall34();
  host.HostCall35();
  host.HostCall36(0, nullptr);
  host.RenderFromWaveTable(0, 0, nullptr, 0, 0, 0, 0);
  host.GetOutputBufferPtr(0);
  host.GetOutputBufferPtrEx(0, 0);
  host.ShowRenameDialog(0, 0, "", nullptr, nullptr);
  host.HostCall41();
  host.HostCall42();
  host.HostCall43(0, 0, nullptr);
  host.PanVolumeToLevels(0, 0, nullptr, nullptr);
  host.LockVoices(0);
  host.UnlockVoices(0);
  host.LockStatic(0);
  host.UnlockStatic(0);
  host.GetInputBufferInfo(0, 0, nullptr);
  host.GetOutputBufferInfo(0, 0, nullptr);
  host.CreateOutputVoice(nullptr, 0, 0);
  host.SendOutputNoteOff(0);
  host.ReleaseOutputVoice(0);
  host.HostCall54();
  host.HostCall55(0, 0, "", nullptr, 0, 0, 0, 0, 0);
  host.SuspendProcessing();
  host.ResumeProcessing();
}

}  // namespace

TEST(VanticPlug, CallsATableLayoutPluginInSlotOrder) {
  TableObject<20> object;
  auto* wrapper = new TGateWrapperPlug_NativeToAbi(reinterpret_cast<TVanticPlug&>(object), nullptr);
  TVanticPlug& plug = *wrapper;
  EXPECT_EQ(plug.HostTag, 7);

  called.clear();
  // The 0 stands in for that slot, so the 19 calls below complete the list 0 to 19.
  called.push_back(0);  // DestroySelf is called last, because it deletes the wrapper
  // Set after the wrapper was built, so the wrapper has to take it over again after the message.
  object.EditorHandle = &object;
  EXPECT_EQ(plug.HandleMessage(0, 0, 0), 0x100);
  EXPECT_EQ(plug.EditorHandle, &object) << "a message may change the editor's view";
  plug.IdleTick();
  plug.SaveOrLoadState(nullptr, 0);
  plug.GetItemName(0, 0, 0, nullptr);
  plug.HandleHostEvent(0, 0, 0);
  plug.AccessParam(0, 0, 0);
  plug.RenderEffect(nullptr, nullptr, 0);
  std::int32_t frames = 0;
  plug.RenderGenerator(nullptr, frames);
  plug.StartVoice(nullptr, 0);
  plug.ReleaseVoice(0);
  plug.KillVoice(0);
  plug.VoiceSlot25(0, 0, 0, 0);
  plug.PlugSlot26(0, 0, 0);
  plug.OnTick();
  plug.PlugSlot28();
  plug.ReceiveMIDI(nullptr);
  plug.PlugSlot30(0);
  plug.OutputVoiceEvent(0, 0, 0, 0);
  plug.KillOutputVoice(0);
  EXPECT_EQ(called, UpTo(20));

  called.clear();
  plug.DestroySelf();
  EXPECT_EQ(called, UpTo(1));
}

TEST(VanticPlug, CallsATableLayoutHostInSlotOrder) {
  TableObject<45> object;
  auto& host = reinterpret_cast<TVanticPlugHost&>(object);
  called.clear();
  CallAll(host);
  EXPECT_EQ(called, UpTo(45));

  // The adapter passes the same calls on, and turns the result of the rename dialog into 0 or 1.
  TGateWrapperHost_AbiToNative adapter(host);
  called.clear();
  CallAll(adapter);
  EXPECT_EQ(called, UpTo(45));
  EXPECT_EQ(adapter.HandleMessage(0, 0, 0, 0), 0x100);
  // The raw 0x100 becomes 1 here, while HandleMessage passes it on unchanged.
  EXPECT_EQ(adapter.ShowRenameDialog(0, 0, "", nullptr, nullptr), 1);
}
