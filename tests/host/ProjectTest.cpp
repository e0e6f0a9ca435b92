#include "host/Project.h"

#include <gtest/gtest.h>

#include <tuple>

#include "platform/Files.h"
#include "support/Paths.h"
#include "support/ToolkitFixture.h"
#include "window/Application.h"

using namespace meshlo;

namespace {

/// Whether it was changed, what the user answers if asked, whether it is then saved, and whether the program goes on.
using Closing = std::tuple<bool, int, bool, bool>;

class ProjectTest : public meshlo::testing::ToolkitTest, public ::testing::WithParamInterface<Closing> {};

}  // namespace

TEST_P(ProjectTest, AsksWhatBecomesOfItWhenItWasChanged) {
  const auto& [isChanged, answer, isSaved, goesOn] = GetParam();
  const TemporaryFolder folder;
  const String file = folder.File(u"song.state");
  host::Options options;
  options.Save = ToUtf8(file);
  host::Keeper keeper;
  host::Session session(options, Application->Handle());
  host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
  session.SetUnchanged();
  host::Project project(session, window, keeper);
  if (isChanged) session.AddPlugin(TestPluginFile("Gain"));
  Cocoa.QNPrepareAlert(answer);
  window.OnClose();
  EXPECT_EQ(FileExistsNotDir(file), isSaved);
  project.End();  // as when the program is told to
  EXPECT_EQ(FileExistsNotDir(file), isSaved || goesOn);
}

INSTANTIATE_TEST_SUITE_P(Answers, ProjectTest,
                         ::testing::Values(Closing{false, AlertAnswer::Yes, false, false},
                                           Closing{true, AlertAnswer::Yes, true, false},
                                           Closing{true, AlertAnswer::No, false, false},
                                           Closing{true, AlertAnswer::Cancel, false, true}));
