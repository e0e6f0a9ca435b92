/*
 * Drives a host session without its window: starts it, adds plug-ins, asks it for folders, and
 * loads and saves project files. The saving tests depend on the order of calls, because the
 * session compares the file and its own state with what it last loaded or saved. Projects are
 * built as saved states and written to a temporary folder, from which the session reads them.
 */
#include "host/Session.h"

#include <gtest/gtest.h>

#include "bindings/DynamicLibrary.h"
#include "hosting/PluginKinds.h"
#include "platform/Files.h"
#include "plugin/SavedState.h"
#include "plugins/Vst2Probe/Vst2Probe.h"
#include "runtime/Streams.h"
#include "support/Paths.h"
#include "support/TemporaryFolder.h"
#include "vantic/HostText.h"

using namespace meshlo;

/// While a file is rendered, samplers wait until their samples have been read from the disk.
TEST(Session, TellsPluginsThatItRendersToAFile) {
  const std::string path = TestPluginsDir() + "/Vst2Probe.so";
  // The test reads the probe's fields through its own handle of the library. It relies on the
  // session loading the same path, so that both see the same probe object.
  const Vst2Probe& probe = *Entry<GetVst2Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  for (const bool offline : {true, false}) {
    host::Session session{host::Options()};
    session.Start(44100, 64, offline);
    session.AddPlugin(path);
    const auto level = probe.Host(probe.Effect, vst2::audioMasterGetCurrentProcessLevel, 0, 0, nullptr, 0);
    EXPECT_EQ(level, offline ? vst2::kVstProcessLevelOffline : vst2::kVstProcessLevelUnknown);
  }
}

/// The program's own folder is read-only if another user has installed it.
TEST(Session, CreatesDraggedFilesInTheFolderForTemporaryFiles) {
  host::Session session{host::Options()};
  EXPECT_EQ(TextAt(session.Host.HandleMessage(0, HostRequest::GetFolder, HostFolder::Data, 0)), GetTempFolder());
}

TEST(Session, SavesToANewFileIfAnotherProgramHasChangedTheProject) {
  const TemporaryFolder folder;
  const String file = folder.File(u"song.state"), other = folder.File(u"song_2.state");
  host::Options options;
  options.State = options.Save = ToUtf8(file);
  host::Session session(options);
  std::string message;
  session.Host.Message = [&](const std::string& text) { message += text; };
  // The new content equals the session's state, so it must not count as a foreign change: the two
  // saves below go to the same file without a message.
  ReplaceFile(file, session.State());  // another editor saves while this one asks about unsaved work
  session.LoadState(options);
  session.SaveState(session.State());
  session.AddPlugin(TestPluginFile("Gain"));
  session.SaveState(session.State());
  EXPECT_EQ(message, "");
  // Five zero bytes differ from what the session saved last. The next save must leave them alone
  // and move the session to song_2.state.
  const std::vector<std::byte> theirs(5);
  ReplaceFile(file, theirs);
  session.SaveState(session.State());
  EXPECT_EQ(ReadFile(file), theirs);
  EXPECT_GT(ReadFile(other).size(), theirs.size());
  EXPECT_EQ(session.File.Path, ToUtf8(other));
  EXPECT_NE(message.find("song_2.state"), std::string::npos);
}

/// Returns a project with an instance of Meshlo, in which a second instance has the given state.
std::vector<std::byte> Nested(TSavedState state) {
  // Each pass writes the current state and wraps the bytes in a new project. State S is written at
  // level 0, the inner project around S at level 1, and the outer one at level 2, which is
  // returned.
  for (int level = 0;; ++level) {
    TMemoryStream stream;
    WriteSavedState(stream, state);
    if (level == 2) return stream.Take();
    state = {};
    state.Modules.push_back({.Kind = PluginKind::NativeEffect,
                             .ID = 7,
                             .PluginName = u"Meshlo",
                             .PluginStates = {ShareBytes(stream.Take())}});
  }
}

TEST(Session, IgnoresChangesOfViews) {
  const TemporaryFolder folder;
  host::Options options;
  options.State = ToUtf8(folder.File(u"song.state"));
  host::Session session{host::Options()};
  const auto load = [&](const TSavedState& state) {
    ReplaceFile(ToUtf16(options.State), Nested(state));
    session.LoadState(options);
  };
  TSavedState state{.Editor = TSavedEditor()};
  load(state);
  // Makes the first project the baseline for the loads that follow.
  session.SetUnchanged();
  state.Editor->State = {
      .Page = 1, .Flags = EditorFlag::KeyboardShown | EditorFlag::RememberTabSizes, .TabSizes = {{640, 480}}};
  state.Scene.resize(20, std::byte(1));
  load(state);
  EXPECT_TRUE(session.UnsavedState().empty());
  // Unlike the page, tab sizes and scene above, this setting counts as a change. It also shows
  // that the comparison reaches the innermost state.
  state.LinkVelocity = false;
  load(state);
  EXPECT_FALSE(session.UnsavedState().empty());
}
