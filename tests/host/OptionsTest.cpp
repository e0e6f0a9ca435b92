/*
 * Checks how ParseOptions turns words of a command into the project's path and into MIDI events in
 * order of time.
 */
#include "host/Options.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "support/TemporaryFolder.h"

using namespace meshlo::host;

TEST(Options, RemovesDotsFromTheProjectsFolder) {
  const char* const words[] = {"edit", "../x/./song.state"};
  const std::filesystem::path parent = std::filesystem::current_path().parent_path();
  EXPECT_EQ(ParseOptions(words).Save, parent / "x/song.state");
}

/// Unsaved work that was kept under the link's name must be found again.
TEST(Options, KeepsLinksInTheProjectsPath) {
  const TemporaryFolder folder;
  // Following this link would shorten the path to /song.state.
  std::filesystem::create_directory_symlink("/", folder.Path() / "link");
  const std::string project = folder.Path() / "link/song.state";
  const char* const words[] = {"edit", project.c_str()};
  EXPECT_EQ(ParseOptions(words).Save, project);
}

TEST(Options, EndsANoteWhenItsKeyIsPlayedAgain) {
  const char* const words[] = {"render", "--out",       "a.wav",  "--note",     "60,100,500,10",
                               "--note", "60,90,0,500", "--note", "61,80,500,0"};
  std::vector<std::pair<int, int>> events;  // status and key
  for (const MidiEvent& event : ParseOptions(words).Midi) {
    events.emplace_back(event.Message.Status, event.Message.Data1);
  }
  using testing::Pair;
  // At frame 500, the end of the earlier note on 60 comes first, then both starts, then the end of
  // 61, which has no length. The last event is at 500 + 10 = 510.
  EXPECT_THAT(events, testing::ElementsAre(Pair(0x90, 60), Pair(0x80, 60), Pair(0x90, 60), Pair(0x90, 61),
                                           Pair(0x80, 61), Pair(0x80, 60)));
}
