#include "host/PluginPicker.h"

#include "host/WindowServices.h"
#include "plugin/SavedState.h"
#include "runtime/MainQueue.h"
#include "runtime/Streams.h"
#include "support/HomeFolder.h"
#include "support/ToolkitFixture.h"

using namespace meshlo;

using PluginPickerTest = meshlo::testing::ToolkitTest;

/// While a plug-in is loading, the user may already type the names of the next ones. These keys then arrive without a
/// pause in which queued work could run.
TEST_F(PluginPickerTest, ReceivesKeysThatWereTypedAhead) {
  const HomeFolder home;  // The only plug-in is Meshlo itself.
  host::Session session(host::Options(), Application->Handle());
  host::WindowServices services(session, {600, 400}, false);
  const auto modules = [&] {
    TMemoryStream state(session.State());
    return ReadSavedState(state)->Modules.size();
  };
  const std::size_t before = modules();
  const auto open = [&] { session.Host.WindowRequest(HostRequest::ShowPluginPicker, 0, 1); };
  const auto choose = [&] {
    ASSERT_TRUE(IsQuickMenuActive());
    for (const int key : {static_cast<int>('M'), static_cast<int>(VK_RETURN)}) {
      TWMKey message{WM_KEYDOWN, 0, static_cast<std::uint64_t>(key), 0, 0};
      ActiveQuickMenu->HandleKey(message);
    }
  };
  MainQueue::Queue([&] {
    choose();
    EXPECT_EQ(modules(), before + 1) << "the next key may save the project";
    MainQueue::Queue(choose);
    open();
  });
  open();
  EXPECT_EQ(modules(), before + 2);
}
