#include "host/Project.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <chrono>
#include <filesystem>
#include <span>
#include <tuple>
#include <utility>

#include "platform/Files.h"
#include "runtime/Streams.h"
#include "support/HomeFolder.h"
#include "support/Paths.h"
#include "support/ToolkitFixture.h"
#include "window/Application.h"

using namespace meshlo;

namespace {

/// Parameters: whether the project was changed, the user's answer if there is a question, whether the project is then
/// saved, and whether the program continues.
using Closing = std::tuple<bool, int, bool, bool>;

class ProjectTest : public meshlo::testing::ToolkitTest, public ::testing::WithParamInterface<Closing> {};

}  // namespace

TEST_P(ProjectTest, AsksWhetherToSaveChanges) {
  const auto& [isChanged, answer, isSaved, continues] = GetParam();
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
  project.End();  // as for a signal
  EXPECT_EQ(FileExistsNotDir(file), isSaved);
  EXPECT_EQ(FileExistsNotDir(folder.File(u"song_unsaved.state")), continues);
}

using SaveElsewhereTest = meshlo::testing::ToolkitTest;

/// The user chooses another file, which cannot be written, and gives up. The next save must not replace that file.
TEST_F(SaveElsewhereTest, KeepsTheProjectsFileAfterAFailure) {
  const TemporaryFolder folder;
  const String file = folder.File(u"missing/song.state"), other = folder.File(u"other.state");
  ReplaceFile(other, std::vector<std::byte>(5));
  ::chmod(ToUtf8(other).c_str(), 0444);
  host::Keeper keeper;
  host::Session session(host::Options(), Application->Handle());
  host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
  host::Project project(session, window, keeper);
  session.File = host::ProjectFile(ToUtf8(file));
  Cocoa.QNPrepareAlert(AlertAnswer::Ignore);
  const TBridgeList chosen(NewBridgeArray(1, true));
  chosen->Items()[0] = NewBridgeString(other);
  Cocoa.QNPreparePanel(chosen.get(), 0);
  Cocoa.QNPrepareAlert(AlertAnswer::Cancel);
  window.OnSave();
  EXPECT_EQ(session.File.Path, ToUtf8(file));
}

INSTANTIATE_TEST_SUITE_P(Answers, ProjectTest,
                         ::testing::Values(Closing{false, AlertAnswer::Yes, false, false},
                                           Closing{true, AlertAnswer::Yes, true, false},
                                           Closing{true, AlertAnswer::No, false, false},
                                           Closing{true, AlertAnswer::Cancel, false, true}));

namespace {

class UnsavedWorkTest : public meshlo::testing::ToolkitTest {
 public:
  void Write(host::ProjectFile& file, const std::string& work) { file.KeepUnsaved(std::as_bytes(std::span(work))); }
  std::string Read(const std::string& path) {
    const std::vector<std::byte> bytes = ReadFile(ToUtf16(path));
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }
  /// Opens a project. Returns the unsaved work that the user opens with it.
  host::ProjectFile Open(const std::string& path, const std::vector<int>& answers) {
    for (const int answer : answers) Cocoa.QNPrepareAlert(answer);
    host::ProjectFile file(path);
    OfferUnsavedWork(file);
    return file;
  }

  const HomeFolder Home;
  const std::string Trash = (Home.Path() / ".local/share/Trash/files").string() + "/";
};

}  // namespace

TEST_F(UnsavedWorkTest, IsOfferedUntilTheUserHasDecided) {
  for (const auto& [project, name] :
       {std::pair<std::string, std::string>("", "Unsaved"), {ToUtf8(Home.File(u"a.song.state")), "a.song_unsaved"}}) {
    const auto path = [&](const std::string& end) { return ToUtf8(Home.File(ToUtf16(name + end + ".state"))); };
    host::ProjectFile first(project), second(project);
    Write(first, "first");
    Write(second, "second");
    EXPECT_EQ(first.Unsaved, path(""));
    EXPECT_EQ(second.Unsaved, path("_2"));

    EXPECT_EQ(Open(project, {AlertAnswer::Cancel, AlertAnswer::Cancel}).Unsaved, "") << "decided later";
    host::ProjectFile opened = Open(project, {AlertAnswer::Yes});
    EXPECT_EQ(opened.Unsaved, path("_2"));
    EXPECT_EQ(Open(project, {AlertAnswer::No}).Unsaved, "") << "the other file is open";
    EXPECT_EQ(Read(Trash + name + ".state"), "first");

    Write(opened, "after a second crash");
    EXPECT_EQ(Read(path("_2")), "after a second crash");
    EXPECT_EQ(host::ProjectFile(project).FindUnsaved(), std::vector{path("_2")});
    opened.DiscardUnsaved();
    EXPECT_EQ(Read(Trash + name + "_2.state"), "after a second crash");
  }
}

TEST_F(UnsavedWorkTest, IsOfferedLatestFirst) {
  host::ProjectFile latest, older;
  Write(latest, "latest");
  Write(older, "older");
  std::filesystem::last_write_time(older.Unsaved,
                                   std::filesystem::last_write_time(latest.Unsaved) - std::chrono::hours(1));
  EXPECT_EQ(host::ProjectFile().FindUnsaved(), (std::vector{latest.Unsaved, older.Unsaved}));
}

TEST_F(UnsavedWorkTest, GoesToTheHomeFolderIfTheFolderIsMissing) {
  host::ProjectFile file("/missing/song.state");
  Write(file, "work");
  EXPECT_EQ(Read(ToUtf8(Home.File(u"Unsaved.state"))), "work");
}
