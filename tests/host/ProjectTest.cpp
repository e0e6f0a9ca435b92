/*
 * Checks what becomes of a user's project when its window closes, when it is saved or copied, or
 * when the program dies. Tests with a host::Project build the session first, then the window, then
 * the project that refers to both. Answers to questions and file panels are queued before the call
 * that asks, such as OnClose or OnSave. Crashes and logouts happen in forked processes, and the
 * test then looks at the files they left.
 */
#include "host/Project.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <functional>
#include <future>
#include <optional>
#include <span>
#include <thread>
#include <tuple>
#include <utility>

#include "bindings/DynamicLibrary.h"
#include "hosting/PluginKinds.h"
#include "platform/Files.h"
#include "plugin/SavedState.h"
#include "plugins/Vst3Probe/Vst3Probe.h"
#include "runtime/SpanStream.h"
#include "runtime/Streams.h"
#include "support/HomeFolder.h"
#include "support/MenuFixture.h"
#include "support/Paths.h"
#include "support/StateBuilder.h"
#include "window/Application.h"

using namespace meshlo;
using namespace std::chrono_literals;

namespace {

/// Parameters: whether the project was changed, the user's answer if there is a question, whether the project is then
/// saved, and whether the program continues.
using Closing = std::tuple<bool, int, bool, bool>;

class ProjectTest : public meshlo::testing::ToolkitTest, public ::testing::WithParamInterface<Closing> {};

Vst3Probe& AddVst3Probe(host::Session& session) {
  const std::string plugin = TestPluginsDir() + "/Vst3Probe.so";
  // The library is loaded here as well, because a library that is loaded twice is shared: GetProbe
  // then answers for the copy that the session uses.
  const LibraryHandle library = LoadLibrary(ToUtf16(plugin));
  const TWrapRequest request{PluginKind::Vst3Effect, "Probe", plugin.c_str(), nullptr};
  EXPECT_EQ(session.Plug().HandleMessage(PlugMessage::CreateModule, 0, AddressOf(&request)), 0);
  return *Entry<GetVst3Probe>(library, "GetProbe")();
}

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
  if (isChanged) {
    session.AddPlugin(TestPluginFile("Gain"));
    Cocoa.QNPrepareAlert(answer);
  }
  window.OnClose();
  EXPECT_EQ(FileExistsNotDir(file), isSaved);
  // After a Cancel, the program continues with unsaved changes, so End must write them to
  // song_unsaved.state and leave the project's own file alone. After Yes or No, nothing remains to
  // be rescued.
  project.End();  // as for a signal
  EXPECT_EQ(FileExistsNotDir(file), isSaved);
  EXPECT_EQ(FileExistsNotDir(folder.File(u"song_unsaved.state")), continues);
}

using UnopenedEditorTest = meshlo::testing::ToolkitTest;

TEST_F(UnopenedEditorTest, SavesModulesBesideEachOther) {
  host::Session session(host::Options(), Application->Handle());
  for (int i = 0; i < 3; ++i) session.AddPlugin(TestPluginFile("Gain"));
  // The main thread is blocked in get() meanwhile, so placing the modules must need neither a
  // window nor that thread. Saving again must give the same bytes.
  const std::vector<std::byte> state = std::async(std::launch::async, [&] { return session.State(); }).get();
  EXPECT_EQ(session.State(), state);
  TSpanStream stream(state);
  const TSavedState saved = *ReadSavedState(stream);
  // Goes from FromNode through the modules to ToNode. Each must be more than 40 to the right of
  // the one before, which makes four gaps for three modules.
  float x = saved.Editor->FromNode.X;
  for (const auto& [id, position] : saved.Positions) {
    EXPECT_GT(position.X, x + 40);
    x = position.X;
  }
  EXPECT_GT(saved.Editor->ToNode.X, x + 40);
}

TEST_F(UnopenedEditorTest, GivesPluginsIdleTime) {
  std::optional<host::Session> session(std::in_place, host::Options(), Application->Handle());
  Vst3Probe& probe = AddVst3Probe(*session);
  std::string hints;
  session->Host.Hint = [&](const std::string& text) { hints += text; };
  const auto reportsLatency = [&](std::uint32_t latency) {
    probe.Latency = latency;
    probe.Handler->restartComponent(vst3::kLatencyChanged);
    return RunUntil([&] { return session->Host.Latency == latency; });
  };
  EXPECT_TRUE(reportsLatency(50));
  EXPECT_EQ(hints, "");
  { const host::EditorWindow window(Application->Handle(), session->Plug(), {600, 400}, false); }
  EXPECT_TRUE(reportsLatency(70)) << "the window was closed again";
  std::thread([&] { session.reset(); }).join();
  RunFor(50ms);  // crashes if the timer still calls the deleted instance
}

/// A plug-in may make the thread that saves it wait for the main thread.
TEST_F(UnopenedEditorTest, OpensWhileAnotherThreadSaves) {
  host::Session session(host::Options(), Application->Handle());
  std::promise<void> saving, shown;
  std::future_status opened{};
  // Runs on the saving thread, inside the plug-in. It may run only once, because set_value throws
  // on a second call.
  AddVst3Probe(session).Meanwhile = [&] {
    saving.set_value();
    // If the window's constructor waited for the save, shown would not be set within 5 s and
    // opened would become timeout.
    opened = shown.get_future().wait_for(5s);
  };
  const auto save = std::async(std::launch::async, [&] { session.State(); });
  saving.get_future().wait();
  const host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
  shown.set_value();
  save.wait();
  EXPECT_EQ(opened, std::future_status::ready);
}

using SaveElsewhereTest = meshlo::testing::ToolkitTest;

/// The user chooses another file, which cannot be written, and gives up. The next save must not replace that file.
TEST_F(SaveElsewhereTest, KeepsTheProjectsFileAfterAFailure) {
  const HomeFolder folder;  // for the trash, too
  const String file = folder.File(u"missing/song.state"), other = folder.File(u"other.state");
  ReplaceFile(other, std::vector<std::byte>(5));
  ::chmod(ToUtf8(other).c_str(), 0444);
  host::Keeper keeper;
  host::Session session(host::Options(), Application->Handle());
  host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
  host::Project project(session, window, keeper);
  session.File = host::ProjectFile(ToUtf8(file));
  // The order matters: Ignore answers the failure of the first file, the panel then returns the
  // read-only one, and Cancel answers the second failure.
  Cocoa.QNPrepareAlert(AlertAnswer::Ignore);
  const TBridgeList chosen(NewBridgeArray(1, true));
  chosen->Items()[0] = NewBridgeString(other);
  Cocoa.QNPreparePanel(chosen.get(), 0);
  Cocoa.QNPrepareAlert(AlertAnswer::Cancel);
  window.OnSave();
  EXPECT_EQ(session.File.Path, ToUtf8(file));
}

/// On a Mac, letters and their accents can be separate characters in the names of files and folders.
TEST_F(SaveElsewhereTest, ReplacesTheChosenFileInAFolderFromAMac) {
  const HomeFolder home;  // for the trash
  // The accent is a character of its own after the e. The same name with a single accented letter
  // would be another file on Linux, so the path must stay as chosen.
  const String folder = home.File(u"Cafe\u0301"), file = folder + u"/Cafe\u0301.state";
  ASSERT_TRUE(ForceDirectories(folder));
  ReplaceFile(file, std::vector<std::byte>(5));
  host::Keeper keeper;
  host::Session session(host::Options(), Application->Handle());
  host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
  host::Project project(session, window, keeper);
  const TBridgeList chosen(NewBridgeArray(1, true));
  chosen->Items()[0] = NewBridgeString(file);
  Cocoa.QNPreparePanel(chosen.get(), 0);
  window.OnSave();
  EXPECT_EQ(session.File.Path, ToUtf8(file));
  EXPECT_GT(FileSizeByName(file), 5);
}

using SaveAfterMenuTest = meshlo::testing::MenuTest;

/// A busy editor may receive Ctrl+S together with the click that chooses an item.
TEST_F(SaveAfterMenuTest, SavesAChoiceThatWasJustMade) {
  struct Log {
    std::string Text;
    void Choose(TObject*) { Text += "choice "; }
  } log;
  AddItem(u"Delete", nullptr, On<&Log::Choose>(&log));
  host::Session session(host::Options(), Application->Handle());
  host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
  window.OnSave = [&] { log.Text += "save "; };
  Open([&] {
    // The key arrives right after the click, before Open returns. The item's handler must still
    // run before the save, or the saved file would lack the choice.
    Menu->MenuMouseUp(mbLeft, PointOf(Top(), 0));
    window.PressKey('S', ssCtrl);
  });
  window.PressKey('S', ssCtrl);
  EXPECT_EQ(log.Text, "choice save save ");
}

TEST_F(SaveAfterMenuTest, ClosesAnOpenMenuBeforeTheWindow) {
  AddItem(u"Two", AddItem(u"One"));
  host::Session session(host::Options(), Application->Handle());
  host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
  // Starts as true so that the test also fails if OnClose is never called.
  bool isMenuOpen = true;
  window.OnClose = [&] { isMenuOpen = IsQuickMenuActive(); };
  Open([&] {
    Menu->ItemAction(Top(), 0);
    window.PressCloseButton();
  });
  EXPECT_FALSE(isMenuOpen);
}

using ProjectCopyTest = meshlo::testing::ToolkitTest;

TEST_F(ProjectCopyTest, IsUpdatedSoonAfterASlowCopy) {
  host::Keeper keeper;
  host::Session session(host::Options(), Application->Handle());
  host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
  Vst3Probe& probe = AddVst3Probe(session);
  const host::Project project(session, window, keeper);
  int copies = 0;
  const std::function<void()> copy = [&] {
    ++copies;
    std::this_thread::sleep_for(500ms);
    probe.Meanwhile = copy;
  };
  probe.Meanwhile = copy;
  EXPECT_TRUE(RunUntil([&] { return copies == 2; }));
  // The hook refers to copies and copy, which are destroyed before the session. A later save would
  // use them after their end.
  probe.Meanwhile = nullptr;
}

// Without a change there is no question, so the Yes in the first row has no effect. Cancel is the
// only answer after which the program continues.
INSTANTIATE_TEST_SUITE_P(Answers, ProjectTest,
                         ::testing::Values(Closing{false, AlertAnswer::Yes, false, false},
                                           Closing{true, AlertAnswer::Yes, true, false},
                                           Closing{true, AlertAnswer::No, false, false},
                                           Closing{true, AlertAnswer::Cancel, false, true}));

namespace {

// Write makes unsaved work directly, while Edit and LogOut fork an editor that can die without
// ending the test. Open then plays the next start of the program.
class UnsavedWorkTest : public meshlo::testing::ToolkitTest {
 public:
  /// Leaves unsaved work as after a crash. Returns its file.
  std::string Write(const std::string& project, const std::string& work, std::time_t changed = 0) {
    // The returned path is where the work ended up, which need not be next to the project.
    return host::MoveNextToProject(project, host::WriteUnsavedWork(project, std::as_bytes(std::span(work)), changed));
  }
  std::string Read(const std::string& path) {
    const std::vector<std::byte> bytes = ReadFile(ToUtf16(path));
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }
  /// Opens a project. Returns the file that the editor loads.
  std::string Open(const std::string& project, const std::vector<int>& answers, bool isSaved = true) {
    for (const int answer : answers) Cocoa.QNPrepareAlert(answer);
    host::Options options;
    options.State = project;
    if (isSaved) options.Save = project;
    options.Add = {"plug-in"};
    const bool isUnsavedWork = OfferUnsavedWork(options);
    EXPECT_EQ(options.Add.empty(), isUnsavedWork) << "the unsaved work already contains the plug-in";
    return options.State;
  }

  /// Runs an editor with a new project, to which a plug-in was added.
  void Edit(void (*use)(host::EditorWindow& window)) {
    const pid_t program = ::fork();
    if (program == 0) {
      {
        host::Keeper keeper;
        keeper.Start([](const std::string&) {});
        host::Session session(host::Options(), Application->Handle());
        host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
        host::Project project(session, window, keeper);
        session.AddPlugin(TestPluginFile("Gain"));
        use(window);
      }
      // The editor's destructors have run at the end of the inner block. _Exit then skips the
      // cleanup that belongs to the test's process.
      std::_Exit(0);
    }
    ::waitpid(program, nullptr, 0);
  }

  /// Runs an editor with unsaved work while the user logs out. Calls `then` once the work is in `file`, and returns the
  /// result.
  bool LogOut(const std::string& project, const std::string& file, const std::function<bool(host::Keeper&)>& then) {
    const pid_t program = ::fork();
    if (program == 0) {
      bool result = false;
      {
        host::Keeper keeper;
        // Start makes the keeper's process the parent of this one, so the signal below reaches the
        // keeper and not the test.
        keeper.Start([](const std::string&) {});
        keeper.HandleExitRequests(-1);
        keeper.Keep(project, std::as_bytes(std::span(Work)));
        ::kill(::getppid(), SIGTERM);
        // Waits 1000 times 10 ms at most, so about 10 s. The callback runs even if the file has
        // not appeared by then.
        for (int i = 0; i < 1000 && !std::filesystem::exists(file); ++i) std::this_thread::sleep_for(10ms);
        result = then(keeper);
      }
      std::_Exit(result ? 0 : 1);
    }
    int status = 0;
    ::waitpid(program, &status, 0);
    return status == 0;
  }

  const std::string Work = state::Version() + state::Global(1) + state::MainPorts() + state::End();
  const HomeFolder Home;
  // Home must stay above, because members are initialized in the order of their declaration.
  const std::string Trash = (Home.Path() / ".local/share/Trash/files").string() + "/";
};

}  // namespace

TEST_F(UnsavedWorkTest, IsOfferedUntilTheUserHasDecided) {
  // Only the last ending is taken off: a.song.state leads to a.song_unsaved.state. A project
  // without a name uses Unsaved.state.
  for (const auto& [project, name] :
       {std::pair<std::string, std::string>("", "Unsaved"), {ToUtf8(Home.File(u"a.song.state")), "a.song_unsaved"}}) {
    const auto path = [&, &name = name](const std::string& end) {
      return ToUtf8(Home.File(ToUtf16(name + end + ".state")));
    };
    // The first file to be written gets the plain name and the next one _2, whatever their times
    // of change.
    EXPECT_EQ(Write(project, "latest", 2), path(""));
    EXPECT_EQ(Write(project, "older", 1), path("_2"));
    // Each file has its own question, the latest first, so two files need two answers. Cancel
    // keeps both.
    EXPECT_EQ(Open(project, {AlertAnswer::Cancel, AlertAnswer::Cancel}), project) << "decided later";
    EXPECT_EQ(Open(project, {AlertAnswer::Yes}), path(""));
    // The file taken above is still open in this process, so only the one with _2 is asked about.
    // No moves it to the trash.
    EXPECT_EQ(Open(project, {AlertAnswer::No}), project) << "the other file is open";
    EXPECT_EQ(Read(Trash + name + "_2.state"), "older");
    EXPECT_EQ(host::FindUnsavedWork(project), (host::UnsavedFiles{{2, path("")}}));
  }
}

TEST_F(UnsavedWorkTest, IsOnlyWrittenToNewFiles) {
  const auto state = [](std::int64_t nextID) {
    return state::Version() + state::Global(nextID) + state::MainPorts() + state::End();
  };
  const std::string first = ToUtf8(Home.File(u"song_unsaved.state")),
                    second = ToUtf8(Home.File(u"song_unsaved_2.state"));
  std::string project = ToUtf8(Home.File(u"song.state"));
  const std::time_t start = std::time(nullptr);
  /// Runs an editor that keeps copies of its work, and crashes. It begins with the unsaved work of an earlier one.
  const auto edit = [&](const std::string& opened, const std::vector<std::string>& copies) {
    const pid_t program = ::fork();
    if (program == 0) {
      host::Keeper keeper;
      keeper.Start([](const std::string&) {});
      for (const std::string& copy : copies) {
        if (copy.empty()) keeper.Write();  // discarded
        keeper.Keep(project, std::as_bytes(std::span(copy)));
        // The first copy is the work as loaded, with which later copies are compared. This
        // compares addresses, not texts, so an equal later copy does not report the file again.
        if (!opened.empty() && &copy == &copies.front()) keeper.ReportOpened(opened);
        keeper.ReportAlive(1h, 0s);
      }
      ::kill(::getpid(), SIGKILL);
    }
    ::waitpid(program, nullptr, 0);
  };
  edit("", {state(1)});
  // Both copies differ from state(1) only by bytes behind its end. These do not count as a change,
  // so nothing new is written.
  edit(first, {state(1) + "as loaded", state(1) + "not changed"});
  EXPECT_EQ(Read(first), state(1));
  EXPECT_GE(FileDateTime(ToUtf16(first)), start);
  // The changed state(2) goes to a new file with _2, and the opened file with state(1) goes to the
  // trash.
  edit(first, {state(1), state(2), state(2) + "not changed"});
  EXPECT_EQ(Read(second), state(2));
  // ReportAlive(1h, 0s) makes the work an hour old, which is 3600 s. The limit of 3000 s leaves
  // 600 s for the test itself.
  EXPECT_LT(FileDateTime(ToUtf16(second)), start - 3000) << "the work is older than the file";
  EXPECT_EQ(Read(Trash + "song_unsaved.state"), state(1));
  // The plain name is free again, so state(3) is written there. When discarded, it becomes
  // song_unsaved.2.state in the trash, where state(1) already has the plain name.
  edit(second, {state(2), state(3), ""});
  EXPECT_EQ(Read(Trash + "song_unsaved_2.state"), state(2));
  EXPECT_EQ(Read(Trash + "song_unsaved.2.state"), state(3));
  EXPECT_TRUE(host::FindUnsavedWork(project).empty());
  edit("", {state(4)});
  project = first;  // The user saves the project in the file with the unsaved work.
  // The project and its unsaved work are now one file, so discarding changes must not move it to
  // the trash.
  edit(first, {state(4), ""});
  EXPECT_EQ(Read(first), state(4));
}

TEST_F(UnsavedWorkTest, IsOfferedForAProjectThatIsOnlyRead) {
  const std::string project = ToUtf8(Home.File(u"song.state")), file = Write(project, "work");
  EXPECT_EQ(Open(project, {AlertAnswer::Yes}, false), file);
}

/// After a logout, the editor may still ask whether to save, and the user may choose this file.
TEST_F(UnsavedWorkTest, StaysIfTheUserSavesTheProjectInItsFile) {
  const std::string project = ToUtf8(Home.File(u"song.state")), file = ToUtf8(Home.File(u"song_unsaved.state"));
  EXPECT_TRUE(LogOut(project, file, [&](host::Keeper& keeper) {
    // This is a save into the very file that holds the unsaved work: the keeper learns the new
    // path, the file is written, and empty work reports that nothing is unsaved. The keeper must
    // not remove the file as its own.
    keeper.Keep(file, std::as_bytes(std::span(Work)));
    ReplaceFile(ToUtf16(file), std::as_bytes(std::span(Work)));
    return keeper.Keep(file, {});
  }));
  EXPECT_EQ(Read(file), Work);
}

TEST_F(UnsavedWorkTest, GoesElsewhereIfItsFolderCannotBeWritten) {
  // The process ID keeps tests that run at the same time apart, as /dev/shm is shared by the whole
  // system.
  const std::string name = "song" + std::to_string(::getpid()), project = "/missing/" + name + ".state";
  // The folder's name becomes part of the file's name, so a project of the same name in /other
  // does not find this work.
  const std::string file = "missing_" + name + "_unsaved.state";
  EXPECT_EQ(Write(project, "work"), ToUtf8(Home.File(ToUtf16(file))));
  EXPECT_TRUE(host::FindUnsavedWork("/other/" + name + ".state").empty());
  // 249 letters and .state make 255, the usual limit for a name on Linux. Adding _unsaved would
  // make 263, so the work goes to Unsaved.state instead.
  const std::string longName = ToUtf8(Home.File(String(249, u'x') + u".state"));
  EXPECT_EQ(Write(longName, "work"), ToUtf8(Home.File(u"Unsaved.state")));
  EXPECT_EQ(host::FindUnsavedWork(longName).size(), 1u);
  ::setenv("HOME", "/missing", 1);
  EXPECT_EQ(Write(project, "work"), "/dev/shm/" + file);
  EXPECT_EQ(host::FindUnsavedWork(project).begin()->second, "/dev/shm/" + file);
  std::filesystem::remove("/dev/shm/" + file);
}

/// The project's folder may be on a network that does not respond, while the user restarts the machine.
TEST_F(UnsavedWorkTest, IsInTheHomeFolderBeforeTheProjectsFolderIsUsed) {
  const TemporaryFolder folder;
  const std::string project = ToUtf8(folder.File(u"song.state")), final = ToUtf8(folder.File(u"song_unsaved.state"));
  const std::string first = ToUtf8(Home.File(ToUtf16(folder.Path().filename().string() + "_song_unsaved.state")));
  // While the editor runs, the work must only be in the home folder. Once LogOut returns, it has
  // been moved next to the project.
  EXPECT_TRUE(LogOut(project, first, [&](host::Keeper&) { return !std::filesystem::exists(final); }));
  EXPECT_TRUE(std::filesystem::exists(final));
  EXPECT_FALSE(std::filesystem::exists(first));
}

TEST_F(UnsavedWorkTest, StaysWhereItIsIfAnotherEditorHasOpenedIt) {
  const TemporaryFolder folder;
  const std::string project = ToUtf8(folder.File(u"song.state"));
  const std::string file = host::WriteUnsavedWork(project, std::as_bytes(std::span("work")), 1);
  // This lock stands for the other editor. While it is held, MoveNextToProject returns the path
  // unchanged.
  const std::optional<int> lock = host::LockFile(file);
  EXPECT_EQ(host::MoveNextToProject(project, file), file);
  EXPECT_EQ(host::FindUnsavedWork(project), (host::UnsavedFiles{{1, file}}));
  ::close(*lock);
}

/// The user may close the window before the next regular copy.
TEST_F(UnsavedWorkTest, GoesToTheTrashIfTheUserDiscardsIt) {
  Edit([](host::EditorWindow& window) {
    Cocoa.QNPrepareAlert(AlertAnswer::No);
    window.OnClose();
  });
  EXPECT_TRUE(std::filesystem::exists(Trash + "Unsaved.state"));
}

/// The program ends before the user has found a place to which the project can be saved.
TEST_F(UnsavedWorkTest, KeepsTheProjectsNameUntilTheProjectIsSaved) {
  Edit([](host::EditorWindow& window) {
    const TBridgeList chosen(NewBridgeArray(1, true));
    chosen->Items()[0] = NewBridgeString(u"/missing/song.state");
    Cocoa.QNPreparePanel(chosen.get(), 0);
    Cocoa.QNPrepareAlert(AlertAnswer::Cancel);
    window.OnSave();
    ::kill(::getpid(), SIGKILL);
  });
  // The work is listed under the empty name, so the failed choice has not become the project's
  // name.
  EXPECT_EQ(host::FindUnsavedWork("").size(), 1u);
}

/// Without the keeper's process, the editor writes the work itself.
TEST_F(UnsavedWorkTest, ReplacesTheFileFromWhichItWasOpened) {
  const std::string opened = Write("", "older");
  host::Keeper keeper;
  host::Session session(host::Options(), Application->Handle());
  host::EditorWindow window(Application->Handle(), session.Plug(), {600, 400}, false);
  host::Project project(session, window, keeper);
  keeper.ReportOpened(opened);
  session.AddPlugin(TestPluginFile("Gain"));
  project.End();
  EXPECT_EQ(Read(Trash + "Unsaved.state"), "older");
  EXPECT_EQ(host::FindUnsavedWork("").size(), 1u);
}

TEST_F(UnsavedWorkTest, ReplacesASavedVersionOnlyOnceItIsInTheTrash) {
  const std::string project = ToUtf8(Home.File(u"song.state"));
  const auto save = [](host::ProjectFile& file, const std::string& work) { file.Save(std::as_bytes(std::span(work))); };
  host::ProjectFile file(project);
  for (const char* work : {"first", "saved"}) save(file, work);
  EXPECT_FALSE(std::filesystem::exists(Trash));
  // A second ProjectFile has not written what it finds, so its first save moves the saved version
  // to the trash. Its next save replaces only its own work, which leaves one file there.
  host::ProjectFile other(project);
  for (const char* work : {"unsaved", "last"}) save(other, work);
  EXPECT_EQ(Read(Trash + "song_2.state"), "saved");
  EXPECT_EQ(Read(project), "last");
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(Trash), {}), 1);
}
