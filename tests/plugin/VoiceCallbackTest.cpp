/*
 * Lets two output voices share one voice of the host, and checks that the host's voice is deleted
 * once, when the last of them lets go. The host double answers queries with fixed values and
 * records the calls, which shows whether a value was asked for or remembered.
 */
#include "plugin/VoiceCallback.h"

#include <gmock/gmock.h>

#include <bit>

#include "plugin/HostOutputVoice.h"
#include "support/RecordingHost.h"

using namespace meshlo;
using testing::ElementsAre;

namespace {

struct VoiceHost final : RecordingHost {
  std::int64_t HostVoiceEvent(std::int64_t voice, std::int64_t event, std::int64_t value, std::int64_t flags) override {
    RecordingHost::HostVoiceEvent(voice, event, value, flags);
    // This query passes an address in value, and the answer is written there.
    if (event == VoiceQuery::Info) *reinterpret_cast<TVoiceInfo*>(value) = {480, 3, 0.5f, 0, {}};
    // A velocity travels as the bits of a float; other events, such as the one for the length, get
    // 240.
    return event == VoiceQuery::Velocity ? std::bit_cast<std::uint32_t>(0.75f) : 240;
  }
};

}  // namespace

TEST(VoiceCallback, ReleasesTheHostsVoiceAfterItsLastListener) {
  VoiceHost host;
  TVoiceCallback voice(host);
  int released = 0;
  voice.OnReleased = [&released] { ++released; };
  const TVoiceParams params{};
  voice.Attach(7, params);
  EXPECT_EQ(voice.GetParams(false), &params);
  EXPECT_EQ(voice.GetLength(), 240);
  EXPECT_EQ(voice.GetVelocity(), 0.75f);

  THostOutputVoice first, second;
  first.Attach(&voice);
  second.Attach(&voice);
  first.Attach(nullptr);
  EXPECT_EQ(released, 0);
  second.Attach(nullptr);
  voice.ReleaseIfUnused();
  EXPECT_EQ(released, 1);
  EXPECT_THAT(host.Calls("DeleteVoice"), ElementsAre("DeleteVoice 7 0"));

  // With the record emptied, the final check proves that nothing below asks the host again: the
  // length is now the 480 from TVoiceInfo, not the live 240.
  host.Forget();
  EXPECT_EQ(voice.GetLength(), 480) << "as last reported by the host";
  EXPECT_EQ(voice.GetColor(), 3);
  EXPECT_NE(voice.GetParams(false), &params);
  EXPECT_TRUE(host.Calls().empty());
}
