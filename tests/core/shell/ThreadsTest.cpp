/*
 * Covers two meetings of threads: parameter changes from a worker thread reach the host only with
 * the idle calls, and one instance keeps rendering while others are created, loaded and destroyed.
 */
#include <future>
#include <vector>

#include "core/shell/ModulesFixture.h"
#include "support/AudioThread.h"

// What the host's threads do to an instance at the same time.

using namespace meshlo;
using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(ModulesTest, TellsTheHostOfChangesFromOtherThreadsWhenIdle) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  Expose(*module, 1);  // 0 to 4096
  Expose(*module, 0);
  const auto change = [module](float value) {
    for (const int param : {0, 1}) module->Callback.ParamValueChanged(*module, param, value);
  };
  // Waiting for the worker keeps the check below from racing with it.
  std::async(std::launch::async, [&] { change(0.25f), change(0.5f); }).wait();
  EXPECT_THAT(Host.Calls("NotifyParamChanged"), IsEmpty());
  Plug.IdleTick();
  Plug.IdleTick();
  const std::string half = std::to_string(std::bit_cast<std::int32_t>(0.5f));
  // Only the later value 0.5 is told, and once, in spite of two idle calls. It is 2048 in the
  // range up to 4096, while the other parameter sends the bits of its float.
  EXPECT_THAT(Host.Calls("NotifyParamChanged"),
              ElementsAre("NotifyParamChanged 7 0 2048", "NotifyParamChanged 7 1 " + half));
  change(0);
  EXPECT_EQ(Host.Calls("NotifyParamChanged").size(), 4u) << "the main thread tells at once";
}

TEST_F(ModulesTest, PlaysWhileOtherInstancesComeAndGo) {
  ASSERT_TRUE(Add("Gain"));
  const std::string saved = Save();
  Host.Log.Sink = nullptr;
  const auto render = [](TTestPlug& plug) {
    return [&plug, buffer = std::vector<float>(2 * 100)]() mutable {
      plug.RenderEffect(buffer.data(), buffer.data(), 100);
    };
  };
  const AudioThread audio(render(Plug));
  for (std::size_t first = 0; first < 3; ++first) {
    RecordingHost hosts[3];
    std::vector<TTestPlug*> plugs;
    for (RecordingHost& host : hosts) {
      plugs.push_back(new TTestPlug(host, 8));
      LoadInto(*plugs.back(), saved);
    }
    {
      // The inner scope ends this thread before the instance it plays is destroyed. With first =
      // 2, instances 0 and 1 go while it runs.
      const AudioThread other(render(*plugs[first]));
      plugs[(first + 1) % 3]->DestroySelf();
      plugs[(first + 2) % 3]->DestroySelf();
    }
    plugs[first]->DestroySelf();
  }
}
