/*
 * Starts the meshlo-host executable as a separate process, through shell command text, and judges
 * it from outside by its exit code, its messages and the files it leaves behind. A typical test
 * writes input files with the fixture, puts their paths into the command and reads the results
 * back as bytes or samples. In several tests the state file saved by one run is the input of the
 * next, so the order of the runs matters. Misbehaviour comes from the Faulty test plug-in, which
 * the environment variable MESHLO_TEST_FAULT controls. Several tests of the editor repeat a run
 * with longer waits and stop at the first attempt that succeeds.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "runtime/Streams.h"
#include "support/HomeFolder.h"
#include "support/Paths.h"
#include "support/RunProgram.h"
#include "support/Sanitizer.h"
#include "support/StateBuilder.h"
#include "support/WavSamples.h"

using namespace meshlo;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using namespace std::string_literals;

namespace {

// The arguments are pasted into the command as shell text, so a caller must quote whatever the
// shell would split or expand. Standard error is merged into standard output, which lets tests
// look for messages in Output.
ProgramOutcome RunHost(const std::string& arguments) {
  return RunProgram(Quoted(BinDir() + "/meshlo-host") + " " + arguments + " 2>&1");
}

/// Returns a WAV file that contains the given stereo frames.
std::string Wav(const std::string& samples) {
  // The RIFF size counts everything after its own field: 4 bytes for "WAVE", 24 for the format
  // chunk, 8 for the data chunk's header, which makes 36, plus the samples. The format is 32-bit
  // float (3) in stereo at 48000 Hz, so a frame has 8 bytes and a second 48000 * 8 = 384000. The
  // integer types matter, because they set the width of each field.
  return "RIFF" + state::Number(std::uint32_t(36 + samples.size())) + "WAVEfmt " +
         state::Numbers(16u, std::uint16_t(3), std::uint16_t(2), 48000u, 384000u, std::uint16_t(8), std::uint16_t(32)) +
         "data" + state::Number(std::uint32_t(samples.size())) + samples;
}

// Gives each test its own folder object and turns short names into the forms the tests need: UTF-8
// paths for command lines, raw bytes for state files and samples for audio.
class HostProgramTest : public testing::Test {
 public:
  std::string File(StringView name) const { return ToUtf8(folder_.File(name)); }
  void Write(StringView name, std::string_view bytes) const {
    ReplaceFile(folder_.File(name), std::as_bytes(std::span(bytes)));
  }
  std::string Read(StringView name) const {
    const auto bytes = ReadFile(folder_.File(name));
    // The explicit length keeps zero bytes, which binary files such as states and WAV files
    // contain.
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }
  // The samples are interleaved: frame n has its left sample at index 2 * n and its right one at 2
  // * n + 1.
  std::vector<float> ReadAudio(StringView name) const { return ReadSamples(folder_.File(name)); }

 private:
  TemporaryFolder folder_;
};

}  // namespace

TEST_F(HostProgramTest, RendersAStateAndSavesIt) {
  // This project has no plug-in. It connects the main input straight to the main output with a
  // gain of 0.5, so the expected samples can be worked out by hand.
  Write(u"a.state",
        state::Version() + state::Global() + state::MainPorts() + state::Connection(1001, 1000, 0.5f) + state::End());
  Write(u"in.wav", Wav(state::Numbers(1.0f, -1.0f, 0.5f, 0.25f)));
  // These names differ from the output names only in case. The host must treat them as other
  // files, so their content has to survive the run.
  for (const StringView other : {u"Out.wav", u"B.state"}) Write(other, "another file");
  const ProgramOutcome outcome =
      RunHost("render --frames 3 --block 1 --in " + File(u"in.wav") + " --out " + File(u"out.wav") + " --state " +
              File(u"a.state") + " --save " + File(u"b.state") + " --log " + File(u"log"));
  EXPECT_EQ(outcome.Code, 0) << outcome.Output;
  // The input has two frames but three are rendered: 1, -1, 0.5 and 0.25 are halved to 0.5, -0.5,
  // 0.25 and 0.125, and the third frame is silent. Comparing only the end of the file leaves the
  // length of the header open.
  EXPECT_TRUE(Read(u"out.wav").ends_with(state::Numbers(0.5f, -0.5f, 0.25f, 0.125f, 0.0f, 0.0f)));
  EXPECT_THAT(Read(u"b.state"), HasSubstr(state::Connection(1001, 1000, 0.5f)));
  for (const StringView other : {u"Out.wav", u"B.state"}) EXPECT_EQ(Read(other), "another file");
  EXPECT_THAT(Read(u"log"), HasSubstr("\nGetInputBufferInfo 1 0 ptr\nGetOutputBufferInfo 1 0 ptr\n"));
}

TEST_F(HostProgramTest, RestoresAChainOfPlugins) {
  const auto plugin = [](const std::string& name) { return " --add " + Quoted(TestPluginFile(name)); };
  // A note is given as key, velocity, start frame and length, so this one sounds from frame 500 to
  // 9500. The text also contains --save, so the second run below both loads a.state and writes it
  // again.
  const std::string notes = "render --frames 20000 --note 69,100,500,9000 --save " + File(u"a.state");
  const ProgramOutcome first = RunHost(notes + plugin("Tone") + plugin("Gain") + " --out " + File(u"a.wav"));
  EXPECT_EQ(first.Code, 0) << first.Output;
  // Must be read before the second run, which replaces the file. The comparison at the end then
  // shows that loading and saving a chain gives back the same bytes.
  const std::string saved = Read(u"a.state");
  const ProgramOutcome second = RunHost(notes + " --state " + File(u"a.state") + " --out " + File(u"b.wav"));
  EXPECT_EQ(second.Code, 0) << second.Output;
  EXPECT_EQ(second.Output, "");
  // The search starts at byte 100 so that the nonzero bytes at the start of the header do not pass
  // for sound.
  EXPECT_NE(Read(u"a.wav").find_first_not_of('\0', 100), std::string::npos) << "silence";
  EXPECT_TRUE(Read(u"a.wav") == Read(u"b.wav"));
  EXPECT_TRUE(Read(u"a.state") == saved);
}

TEST_F(HostProgramTest, RendersUntilAllEventsHaveEnded) {
  const std::string chain = " --add " + Quoted(TestPluginFile("Tone"));
  EXPECT_EQ(RunHost("render --note 69,100,700,20000 --out " + File(u"a.wav") + chain).Code, 0);
  const std::vector<float> audio = ReadAudio(u"a.wav");
  // Without --frames, the length follows from the events: the note ends at 700 + 20000 = 20700,
  // another 44100 frames follow for the sound to fade, and each frame has two samples.
  EXPECT_EQ(audio.size(), 2u * (20700 + 44100));
  const auto first = std::ranges::find_if(audio, [](float sample) { return sample != 0; });
  // Halving the sample index gives the frame. The sound may start up to 32 frames away from the
  // note's start at 700.
  EXPECT_NEAR(static_cast<double>(first - audio.begin()) / 2, 700, 32);
  // The first note runs from 0 to 990 and is merely cut off at frame 900. The second starts at
  // 990, after the end, so it is the one event of two that the message counts. The exit code stays
  // 0.
  const ProgramOutcome cut =
      RunHost("render --frames 900 --note 69,9,0,990 --note 69,9,990,9 --out " + File(u"a.wav") + chain);
  EXPECT_EQ(cut.Code, 0);
  EXPECT_THAT(cut.Output, HasSubstr("before 1 of 2 events"));
}

TEST_F(HostProgramTest, RendersWholeBlocksOfOneSize) {
  // One frame with a click and 8191 silent ones, at 8 bytes each, make 8192 frames in which the
  // effect can ring out.
  Write(u"in.wav", Wav(state::Numbers(1.0f, -1.0f) + state::Zeros(8 * 8191)));
  const std::string render =
      "render --add /usr/lib/vst/ZamVerb-vst.so --in " + File(u"in.wav") + " --out " + File(u"out.wav");
  ASSERT_EQ(RunHost(render).Code, 0);
  std::vector<float> whole = ReadAudio(u"out.wav");
  whole.resize(2 * 8000);
  // The second run stops at 8000 frames and has a parameter change at frame 1234. Neither may
  // alter the audio, so it must equal the first 8000 frames of the full run exactly. An exact
  // match would fail if the plug-in got its audio divided into other blocks and reacted to that.
  ASSERT_EQ(RunHost(render + " --frames 8000 --param 4000=0@1234").Code, 0);
  EXPECT_TRUE(ReadAudio(u"out.wav") == whole);
}

TEST_F(HostProgramTest, PlaysTheExampleWithItsSidechain) {
  if (IsSanitized) GTEST_SKIP() << "its plug-ins lose memory";
  // Each call overwrites a.wav, so the samples are returned before the next call starts. The fixed
  // 44100 frames give the three results the same length, which the loop below needs because it
  // indexes them together.
  const auto play = [this](const std::string& events) {
    const ProgramOutcome outcome = RunHost("render --state " + Quoted(SourceDir() + "/examples/band.state") +
                                           " --frames 44100 --out " + File(u"a.wav") + events);
    EXPECT_EQ(outcome.Code, 0) << outcome.Output;
    return ReadAudio(u"a.wav");
  };
  const std::string note = " --note 57,100,0,40000", beat = " --midi 0:90247f01";
  const std::vector<float> bass = play(note), drums = play(beat), both = play(note + beat);
  float ducked = 0;
  // If the parts did not influence each other, bass plus drums would equal both, and the
  // difference would stay near 0. A compressor that lowers the bass while the drums play breaks
  // this sum: 0.5 + 0.4 against a joint 0.75, for example, leaves 0.15.
  for (std::size_t i = 0; i < both.size(); ++i) ducked = std::max(ducked, std::abs(bass[i] + drums[i] - both[i]));
  EXPECT_GT(ducked, 0.1f) << "the compressor does not react to the drums";
}

TEST_F(HostProgramTest, WaitsForPluginsThatLoadInTheBackground) {
  const std::string chain = " --add " + Quoted(TestPluginFile("Loader"));
  EXPECT_EQ(RunHost("render --frames 10 --note 60,100,0,10 --out " + File(u"a.wav") + chain).Code, 0);
  // Ten stereo frames make 20 samples, and each must be 1, from the first one on. The note starts
  // at frame 0, so there is no room for a plug-in that becomes ready late.
  EXPECT_EQ(ReadAudio(u"a.wav"), std::vector<float>(20, 1)) << "one note";
}

TEST_F(HostProgramTest, ReportsAMissingPluginByItsExitCode) {
  // The test needs a plug-in file that it can delete. The first run saves a state that refers to
  // this copy, and the second run then has to load that state without it.
  std::filesystem::copy(TestPluginFile("Gain"), File(u"Gone_x64.dylib"));
  const std::string render = "render --frames 64 --out " + File(u"a.wav");
  EXPECT_EQ(RunHost(render + " --save " + File(u"a.state") + " --add " + File(u"Gone_x64.dylib")).Code, 0);
  std::filesystem::remove(File(u"Gone_x64.dylib"));
  const ProgramOutcome outcome = RunHost(render + " --state " + File(u"a.state"));
  EXPECT_EQ(outcome.Code, 2);
  EXPECT_THAT(outcome.Output, HasSubstr("went wrong loading"));
}

TEST_F(HostProgramTest, ShowsTheEditorOfAChain) {
  const auto sizeOf = [this](StringView picture) {
    const std::string bytes = Read(picture);  // a PNG file has the size of its image in the header
    // Width and height are two big-endian 32-bit numbers at offset 16, after the 8-byte signature
    // and the 8 bytes that open the first chunk. The length check matters because substr throws if
    // it starts past the end.
    return bytes.size() < 24 ? std::string() : bytes.substr(16, 8);
  };
  const std::string plugins = " --add " + Quoted(TestPluginFile("Tone")) + " --add " + Quoted(TestPluginFile("Gain"));
  const ProgramOutcome first =
      RunHost("edit --size 720x480" + plugins + " --save " + File(u"a.state") + " --picture " + File(u"a.png"));
  EXPECT_EQ(first.Code, 0) << first.Output;
  // 0x02D0 is 720 and 0x01E0 is 480. The length 8 is given because the literal begins with a zero
  // byte, at which the string would otherwise end.
  EXPECT_EQ(sizeOf(u"a.png"), std::string("\0\0\x02\xD0\0\0\x01\xE0", 8));
  // This run gets neither --size nor --add, so an identical picture can only come from what the
  // state file holds.
  const ProgramOutcome again = RunHost("edit --state " + File(u"a.state") + " --picture " + File(u"b.png"));
  EXPECT_EQ(again.Code, 0) << again.Output;
  EXPECT_TRUE(Read(u"a.png") == Read(u"b.png")) << "the project keeps size and view";

  const std::string note = "render --frames 20000 --note 69,100,500,9000 --out ";
  EXPECT_EQ(RunHost(note + File(u"a.wav") + " --state " + File(u"a.state")).Code, 0);
  EXPECT_EQ(RunHost(note + File(u"b.wav") + plugins).Code, 0);
  EXPECT_TRUE(Read(u"a.wav") == Read(u"b.wav")) << "the chain is the one that renders";
}

TEST_F(HostProgramTest, KeepsUnsavedWorkHoweverTheEditorExits) {
  const std::string saved = state::Version() + state::Global() + state::MainPorts() + state::End();
  const std::string crash = "The editor closed unexpectedly (", kept = " Your unsaved work is in ";
  // Each case names a fault for the plug-in, a shell command that ends the editor, the exit code
  // to expect and a part of the message. In the commands, $first is the process that was started
  // and $editor is its child. A process killed by a signal is reported by the shell as 128 plus
  // the signal's number, hence 128 + SIGKILL.
  const struct {
    std::string Fault;
    std::string End;
    int Code;
    std::string Message;
  } cases[] = {
      {"save:signal", "kill -TERM $first", 0, kept},  // the plug-in sends a second SIGTERM during saving
      {"save:deaf", "kill -TERM $first", 0, kept},
      {"save:child", "kill -TERM $first", 0, kept},
      {"", "kill -INT $first", 0, kept},
      {"", "kill -TERM $editor", 0, kept},
      {"", "kill -KILL $editor", 1, crash + "Killed)." + kept},
      {"", "kill -KILL $first", 128 + SIGKILL, ""},
      {"", "kill -QUIT $first $editor", 1, crash + "Quit)." + kept},  // Ctrl+\ in a terminal
      {"", "pkill -KILL -x -P $$,$first meshlo-host", 1, crash + "Killed)." + kept},
      {"idle:hang", "kill -TERM $editor", 1, "The editor did not respond." + kept},
      {"render:hang", "kill -TERM $first", 1, "A plug-in kept the editor from closing." + kept},
      {"render:thread", "", 1, crash},
      {"render:free", "", 1, crash},
      {"render:end", "", 1, "The editor closed unexpectedly: a plug-in ended it"},
  };
  const auto check = [&](const auto& one) {
    // The fault and the command together form the file name. They differ from case to case, so
    // checks that run at the same time do not share files. This also means that a command must not
    // contain a slash.
    const std::string name = one.Fault + one.End, project = File(ToUtf16(name)), unsaved = project + "_unsaved";
    Write(ToUtf16(name), saved);
    ProgramOutcome outcome;
    // On a busy machine, the editor takes long to start and to open its window.
    for (const char* seconds : {"2", "10", "50"}) {
      // A shell without job control starts background commands with SIGQUIT ignored, so env
      // restores the default. The fault is set inside the command because parallel checks share
      // one process environment. The loop polls every 0.1 seconds, for about 10 seconds at most,
      // until the first process has a child, whose ID becomes $editor. After a pause for the
      // window to open, the case's command runs, and wait passes on the exit code of the first
      // process.
      outcome = RunProgram("exec 2>&1; MESHLO_TEST_FAULT=" + one.Fault + " DISPLAY=:0 env --default-signal=QUIT " +
                           Quoted(BinDir() + "/meshlo-host") + " edit " + Quoted(project) + " --add " +
                           Quoted(TestPluginFile("Faulty")) + " & first=$!\n" +
                           "until [ $editor ] || [ $((n=n+1)) = 99 ]; do sleep 0.1; " +
                           "editor=$(cat /proc/$first/task/$first/children); done; sleep " + seconds + "\n" + one.End +
                           "\nwait $first");
      // An attempt counts only if both the code and the file with unsaved work are there.
      // Otherwise the file is removed, because the next editor would find it at startup and offer
      // it.
      if (outcome.Code == one.Code && std::filesystem::exists(unsaved)) break;
      std::filesystem::remove(unsaved);
    }
    EXPECT_EQ(outcome.Code, one.Code) << name;
    EXPECT_THAT(outcome.Output, HasSubstr(one.Message)) << name;
    EXPECT_EQ(Read(ToUtf16(name)), saved) << name;
    // Finding the plug-in's name shows that the unsaved change is in the file, and the end marker
    // shows that the file was written completely.
    EXPECT_THAT(Read(ToUtf16(name + "_unsaved")), AllOf(HasSubstr(state::Utf16(u"Faulty")), EndsWith(state::End())))
        << name;
  };
  // A jthread joins when it is destroyed. The vector is declared after the cases and the check
  // that the threads use by reference, so it goes first and waits for them.
  std::vector<std::jthread> checks;  // in parallel, because the program waits for plug-ins that hang
  for (const auto& one : cases) {
    if (IsSanitized && one.Fault == "render:free") continue;  // the sanitizer ends the program first
    checks.emplace_back([&] { check(one); });
  }
}

TEST_F(HostProgramTest, OffersUnsavedWork) {
  // The extra character makes the two files differ, so the comparisons below notice if one
  // replaces the other. For a name with an extension, the suffix "_unsaved" goes in front of the
  // dot.
  const std::string saved = state::Version() + state::Global() + state::MainPorts() + state::End(),
                    unsaved = saved + "!";
  Write(u"a.state", saved);
  Write(u"a_unsaved.state", unsaved);
  std::string output;
  for (const char* seconds : {"2", "10", "50"}) {  // a busy machine takes long to start the editor
    output = RunProgram("DISPLAY=:0 timeout "s + seconds + " " + Quoted(BinDir() + "/meshlo-host") + " edit " +
                        File(u"a.state"))
                 .Output;
    if (!output.empty()) break;
  }
  EXPECT_THAT(output, HasSubstr("There is unsaved work from "));
  EXPECT_EQ(Read(u"a.state"), saved);
  EXPECT_EQ(Read(u"a_unsaved.state"), unsaved) << "without a display, the decision is put off";
}

TEST_F(HostProgramTest, DoesNotSaveAnUnchangedProject) {
  const std::string project = state::Version() + state::Global() + state::MainPorts() + state::End();
  Write(u"a.state", project);
  const std::string picture = " --picture " + File(u"a.png");
  // A project named without an option is both loaded and saved to, whereas --state only loads.
  // Since nothing was changed here, the file must keep its exact bytes.
  EXPECT_EQ(RunHost("edit " + File(u"a.state") + picture).Code, 0);
  // timeout ends the editor after two seconds. Its exit code says nothing about the project, so
  // only the file is checked.
  RunProgram("DISPLAY=:0 timeout 2 " + Quoted(BinDir() + "/meshlo-host") + " edit " + File(u"a.state"));
  EXPECT_EQ(Read(u"a.state"), project);
  EXPECT_EQ(RunHost("edit --state " + File(u"a.state") + " --save " + File(u"b.state") + picture).Code, 0);
  EXPECT_THAT(Read(u"b.state"), testing::EndsWith(state::End())) << "saving was requested";

  const std::string faulty = " --add " + Quoted(TestPluginFile("Faulty"));
  EXPECT_EQ(RunHost("render --frames 1 --out " + File(u"c.wav") + " --save " + File(u"c.state") + faulty).Code, 0);
  // The project is saved above without a fault. Here the plug-in changes its own settings while it
  // processes, which must not count as work of the user that needs to be kept.
  RunProgram("DISPLAY=:0 MESHLO_TEST_FAULT=render:settings timeout 2 " + Quoted(BinDir() + "/meshlo-host") + " edit " +
             File(u"c.state"));
  EXPECT_FALSE(std::filesystem::exists(File(u"c_unsaved.state"))) << "only the plug-in has changed something";
}

TEST_F(HostProgramTest, OpensAProjectWhosePluginHangsWhileRendering) {
  const std::string faulty = " --add " + Quoted(TestPluginFile("Faulty"));
  EXPECT_EQ(RunHost("render --frames 1 --out " + File(u"a.wav") + " --save " + File(u"a.state") + faulty).Code, 0);
  std::string output;
  for (const char* seconds : {"5", "20", "50"}) {  // a busy machine takes long to start the editor
    // timeout sends SIGTERM while the plug-in still hangs in processing. The message shows that
    // the editor had started, noticed the request and given up on the plug-in instead of waiting
    // for it.
    output = RunProgram("DISPLAY=:0 MESHLO_TEST_FAULT=render:hang timeout "s + seconds + " " +
                        Quoted(BinDir() + "/meshlo-host") + " edit " + File(u"a.state") + " 2>&1")
                 .Output;
    if (output.find("kept the editor from closing") != std::string::npos) return;
  }
  FAIL() << output;
}

TEST_F(HostProgramTest, EditsWhenCtrlSHasStoppedItsTerminal) {
  const std::string project = state::Version() + state::Global() + state::MainPorts() + state::End();
  // Without its last byte the project counts as damaged. This makes the editor write a message,
  // which is what could block on a stopped terminal.
  Write(u"cut.state", project.substr(0, project.size() - 1));
  const int terminal = ::posix_openpt(O_RDWR | O_NOCTTY);
  ASSERT_EQ(::grantpt(terminal) | ::unlockpt(terminal), 0);
  const std::string name = ::ptsname(terminal);
  // Holding the terminal side open keeps the terminal and its stopped state alive between
  // attempts. O_NOCTTY prevents it from becoming the controlling terminal of the test.
  const int output = ::open(name.c_str(), O_RDWR | O_NOCTTY);
  int code = -1;
  for (const char* seconds : {"5", "20", "50"}) {  // a busy machine takes long to start the editor
    // 0x13 is the character that Ctrl+S sends. Written to the controlling side, it makes the
    // terminal hold back output, so a plain blocking write to it would not return.
    ASSERT_EQ(::write(terminal, "\x13", 1), 1);
    // The editor reports that the project is damaged.
    code = RunProgram("DISPLAY=:0 timeout --preserve-status -k 20 "s + seconds + " " +
                      Quoted(BinDir() + "/meshlo-host") + " edit --state " + File(u"cut.state") + " >" + name + " 2>&1")
               .Code;
    if (code == 0) break;
  }
  EXPECT_EQ(code, 0);
  ::close(output);
  ::close(terminal);
}

TEST_F(HostProgramTest, KeepsUnsavedWorkWhenItsDisplayCloses) {
  const std::string number = File(u"number"), project = File(u"project");
  RunHost("plugins --scan");  // otherwise the editor scans first, which can take longer than the time limits below
  // The editor writes its messages to a pipe whose other end is closed, as a terminal may be by then.
  for (const char* seconds : {"2", "10", "50"}) {
    // Xvfb picks a free display and writes its number to the named pipe. The read blocks until
    // then, so the editor starts only when the server is there. Killing the server takes the
    // display away from the running editor, and the final wait gives the editor time to save. If a
    // later attempt finds the pipe already there, mkfifo fails and the script goes on.
    RunProgram("mkfifo " + number + "; Xvfb -nolisten tcp -displayfd 3 3>" + number + " & server=$!; " +
               "read display <" + number + "; QT_QPA_PLATFORM=xcb DISPLAY=:$display timeout -s KILL 60 " +
               Quoted(BinDir() + "/meshlo-host") + " edit --save " + project + " --add " +
               Quoted(TestPluginFile("Gain")) + " 2>&1 | true & sleep " + seconds + "; kill $server; wait");
    if (std::filesystem::exists(project + "_unsaved")) break;
  }
  EXPECT_THAT(Read(u"project_unsaved"), testing::EndsWith(state::End()));
  // Although --save names this file, losing the display is not a decision to save. The work goes
  // to the unsaved file alone.
  EXPECT_FALSE(std::filesystem::exists(project));
}

TEST_F(HostProgramTest, KeepsParallelBranchesAlignedFromTheFirstFrame) {
  const std::string click = state::Numbers(0.25f, 0.25f);
  // The clicks are in the first and the last of 1 + 2046 + 1 = 2048 frames. The first shows
  // whether the branches line up from the start, the last whether the end gets lost to latency.
  Write(u"in.wav", Wav(click + state::Zeros(8 * 2046) + click));
  const std::string files = "render --in " + File(u"in.wav") + " --out " + File(u"out.wav");
  // This plug-in knows its latency only after processing.
  ASSERT_EQ(RunHost(files + " --add /usr/lib/vst/ZaMaximX2-vst.so --save " + File(u"a.state")).Code, 0);
  std::string saved = Read(u"a.state");
  // Adds a direct connection from input to output beside the path through the plug-in. It has to
  // go in front of the end marker, which must remain the last part of the file.
  saved.insert(saved.size() - state::End().size(), state::Connection(1001, 1000, 1));
  Write(u"a.state", saved);
  ASSERT_EQ(RunHost(files + " --state " + File(u"a.state") + " --log " + File(u"log")).Code, 0);
  EXPECT_THAT(Read(u"log"), HasSubstr("\nHandleMessage 1 30 0 480\n")) << "the host is notified";
  const std::vector<float> audio = ReadAudio(u"out.wav");
  ASSERT_EQ(audio.size(), 2u * 2048);
  std::vector<std::size_t> spikes;
  // Looks at left samples only. A branch that came late would add spikes at further frames, so
  // exactly 0 and 2047 may be found.
  for (std::size_t i = 0; i < audio.size(); i += 2) {
    if (std::abs(audio[i]) > 0.05f) spikes.push_back(i / 2);
  }
  EXPECT_THAT(spikes, testing::ElementsAre(0, 2047)) << "latency is compensated, and the end is complete";
  // Both branches bring the click at 0.25, so together they give 0.5 if they meet in the same
  // frame.
  EXPECT_NEAR(audio[0], 0.5f, 1e-3f);
}

TEST_F(HostProgramTest, SurvivesPluginsThatCrash) {
  // The part before the colon says when the plug-in fails and the part after it how. The codes
  // grade the damage: 1 if the render could not be completed, 2 if it ended with a part disabled
  // or not saved, and 0 if the fault comes only when the plug-in is destroyed or the program
  // exits.
  const struct {
    std::string Fault;
    int Code;
    std::string Message;
  } cases[] = {
      {"create:write", 1, "could not be added"},
      {"render:write", 2, "\"Faulty\" crashed while processing. Disabled."},
      {"render:end", 1, "A plug-in ended the program"},
      {"save:write", 2, "The state of \"Faulty\" could not be saved"},
      {"save:end", 2, "A plug-in ended the program"},
      {"destroy:write", 0, ""},
      {"exit:write", 0, ""},
      {"exit:hang", 0, ""},
  };
  for (const auto& one : cases) {
    ::setenv("MESHLO_TEST_FAULT", one.Fault.c_str(), 1);
    const ProgramOutcome outcome =
        RunHost("render --out " + File(u"out.wav") + " --save /dev/null --add " + Quoted(TestPluginFile("Faulty")));
    EXPECT_EQ(outcome.Code, one.Code) << one.Fault << outcome.Output;
    EXPECT_THAT(outcome.Output, HasSubstr(one.Message));
  }
  ::unsetenv("MESHLO_TEST_FAULT");
}

TEST_F(HostProgramTest, ExitsIfAPluginLeavesTheHeapLocked) {
  if (IsSanitized) GTEST_SKIP() << "the sanitizer ends the program first";
  const std::string project = state::Version() + state::Global() + state::MainPorts() + state::End();
  Write(u"a.state", project);
  ::setenv("MESHLO_TEST_FAULT", "render:free", 1);
  // The same file is loaded and saved, so a host that went on with damaged memory could ruin the
  // project. That this call returns at all shows that the host does not wait forever for the heap.
  const ProgramOutcome outcome = RunHost("render --out " + File(u"out.wav") + " --state " + File(u"a.state") +
                                         " --save " + File(u"a.state") + " --add " + Quoted(TestPluginFile("Faulty")));
  ::unsetenv("MESHLO_TEST_FAULT");
  EXPECT_NE(outcome.Code, 0);
  EXPECT_THAT(outcome.Output, HasSubstr("The program's memory is damaged"));
  EXPECT_EQ(Read(u"a.state"), project);
}

TEST_F(HostProgramTest, ListsPluginsAndFindsThemByName) {
  const HomeFolder home;
  const auto place = home.Path() / ".vst", settings = home.Path() / "Library/Preferences/Corvalis/OV Plugin Scanner";
  std::filesystem::create_directories(place);
  std::filesystem::create_directories(settings);
  std::ofstream(settings / "searchpaths.ini")
      << "[List]\nCount=2\n[List_0]\npath=/usr/lib/vst\nplugclass=0\nselected=0\n"
         "[List_1]\npath=/usr/lib/lxvst\nplugclass=0\nselected=0\n";
  // One library is copied under five names and behaves differently under each, so it goes by its
  // own file name.
  for (const char* name : {"Crash", "Exit", "Synth", "Delay", "Shell"}) {
    std::filesystem::copy(TestPluginsDir() + "/Vst2Named.so", place / (std::string(name) + ".so"));
  }
  const std::string program = Quoted(BinDir() + "/meshlo-host");
  const std::string synth = "VST (gen)\tThe Synth\t" + (place / "Synth.so").string() + "\n",
                    delay = "VST (fx)\tThe Delay\t" + (place / "Delay.so").string() + "\n";
  // Before a scan, only the built-in plug-in is listed, although the others are already in their
  // folder.
  const ProgramOutcome before = RunProgram(program + " plugins 2>/dev/null");
  EXPECT_THAT(before.Output, testing::AllOf(HasSubstr("OV (fx)\tMeshlo\t"), testing::Not(HasSubstr("Synth"))));
  const ProgramOutcome scanned = RunProgram(program + " plugins --scan 2>/dev/null");
  EXPECT_EQ(scanned.Code, 0);
  EXPECT_THAT(scanned.Output, testing::AllOf(HasSubstr(synth), HasSubstr(delay), HasSubstr("\tZamComp\t")));
  EXPECT_THAT(scanned.Output, testing::Not(testing::AnyOf(HasSubstr("Crash"), HasSubstr("Exit"), HasSubstr("..."))));
  // Listing without --scan must repeat the scanned list exactly, so the result of a scan outlives
  // the process.
  EXPECT_EQ(RunProgram(program + " plugins 2>/dev/null").Output, scanned.Output);
  // Each write to /dev/full fails for lack of space, so a list that could not be printed must not
  // count as success.
  EXPECT_EQ(RunProgram(program + " plugins 2>/dev/null >/dev/full").Code, 1);
  // The order of the redirections matters: standard error first takes over the captured output,
  // then standard output is discarded. What remains are the messages about plug-ins that failed in
  // the scan.
  EXPECT_THAT(RunProgram(program + " plugins 2>&1 >/dev/null").Output,
              testing::AllOf(HasSubstr("/Crash.so"), HasSubstr("/Exit.so"), testing::Not(HasSubstr("/Synth.so"))));

  const std::string render = "render --frames 100 --out " + File(u"a.wav") + " --add ";
  // The names are matched regardless of case. The single quotes keep the name with a space
  // together in the shell.
  EXPECT_EQ(RunHost(render + "'the synth' --add zamcomp --save " + File(u"a.state")).Code, 0);
  EXPECT_THAT(Read(u"a.state"), testing::AllOf(HasSubstr("/Synth.so"), HasSubstr("/ZamComp.vst3")));
  for (const auto& [name, sample] : {std::pair("One", 1.0f), std::pair("Two", 2.0f)}) {  // both are in one library
    EXPECT_EQ(RunHost(render + name).Code, 0);
    // The last frame has the plug-in's constant on the left and 0 on the right. The s suffix is
    // needed because a plain literal of zero bytes would append nothing.
    EXPECT_THAT(Read(u"a.wav"),
                testing::EndsWith(std::string(reinterpret_cast<const char*>(&sample), 4) + "\0\0\0\0"s));
  }
  EXPECT_THAT(RunHost(render + "Crash").Output, HasSubstr("There is no plug-in \"Crash\""));
  // The list from the last scan still contains this plug-in, so the host has to notice that the
  // file is gone and suggest a new scan.
  std::filesystem::remove(place / "Delay.so");
  EXPECT_THAT(RunHost(render + "'The Delay'").Output, HasSubstr("\"" + BinDir() + "/meshlo-host plugins --scan\""));
}

TEST_F(HostProgramTest, ReportsOptionsWithoutEffect) {
  const ProgramOutcome outcome = RunHost("render --frames 64 --param 7=0.5@0 --out " + File(u"out.wav"));
  EXPECT_EQ(outcome.Code, 0);
  EXPECT_THAT(outcome.Output, HasSubstr("--param 7 has no effect"));
  EXPECT_THAT(outcome.Output, HasSubstr("No plug-in is connected"));
}

TEST_F(HostProgramTest, ReportsSilenceAndClipping) {
  Write(u"a.state",
        state::Version() + state::Global() + state::MainPorts() + state::Connection(1001, 1000, 0.5f) + state::End());
  for (const auto& [sample, message] : {std::pair(0.0f, "only silence"), {2.00001f, ""}, {3.0f, "its peak is 1.5,"}}) {
    // The sample is negated so that the peak must be taken from absolute values. With the gain of
    // 0.5, an input of -3 gives -1.5, which is reported as 1.5.
    Write(u"in.wav", Wav(state::Numbers(0.0f, -sample)));
    const ProgramOutcome outcome =
        RunHost("render --in " + File(u"in.wav") + " --out " + File(u"out.wav") + " --state " + File(u"a.state"));
    EXPECT_EQ(outcome.Code, 0);
    EXPECT_THAT(outcome.Output, HasSubstr(message));
    // A case without a message demands that the host prints nothing, which HasSubstr alone cannot
    // check, as an empty text is found everywhere.
    EXPECT_EQ(outcome.Output.empty(), !*message) << outcome.Output;
  }
}

TEST_F(HostProgramTest, KeepsMessagesOutOfItsFilesWithoutStandardError) {
  const std::string log = File(u"log"), out = File(u"out.wav");
  // With descriptor 2 closed, the next file that the program opens would get this number, and
  // messages for standard error would end up in it. The log must therefore have its own entries
  // but not the warning about --param 7.
  RunProgram(Quoted(BinDir() + "/meshlo-host") + " render --param 7=0.5@0 --log " + log + " --out " + out + " 2>&-");
  EXPECT_THAT(Read(u"log"), testing::AllOf(HasSubstr("HandleMessage"), testing::Not(HasSubstr("no effect"))));
}

TEST_F(HostProgramTest, ReportsUnreadableStates) {
  const std::string good = state::Version() + state::Global() + state::MainPorts() + state::End();
  Write(u"cut.state", good.substr(0, good.size() - 1));
  // The version takes up the first 4 bytes, so this is a whole project apart from its unknown
  // version.
  Write(u"later.state", state::Version(5) + good.substr(4));
  Write(u"out.wav", "kept");
  // The order matters: the unknown version must come first, because it leaves out.wav alone, while
  // the damaged project is rendered as far as it loaded and replaces the file.
  for (const auto& [name, message, code] :
       {std::tuple("later.state", "is not a project", 1), std::tuple("cut.state", "damaged", 2)}) {
    const ProgramOutcome outcome =
        RunHost("render --frames 64 --out " + File(u"out.wav") + " --state " + File(ToUtf16(name)));
    EXPECT_EQ(outcome.Code, code);
    EXPECT_THAT(outcome.Output, HasSubstr(message));
    EXPECT_EQ(Read(u"out.wav") == "kept", code == 1);
  }
}

TEST_F(HostProgramTest, NeverOverwritesAProjectThatDidNotLoadCompletely) {
  const std::string good = state::Version() + state::Global() + state::MainPorts() + state::End();
  const std::pair<StringView, std::string> files[] = {{u"cut.state", good.substr(0, good.size() - 12)},
                                                      {u"later.state", state::Version(5)},
                                                      {u"notes.txt", "Notes"},
                                                      {u"old.state", state::Version(3)},
                                                      {u"zeros.state", state::Zeros(500)}};
  for (const auto& [name, bytes] : files) {
    Write(name, bytes);
    // The path to save to has an extra "/." in it, so the host cannot recognise the project by
    // comparing the two texts.
    const std::string project = " --state " + File(name) + " --save " + File(u".") + "/" + ToUtf8(name);
    for (const std::string& command : {"render --out " + File(u"out.wav"), "edit --picture " + File(u"a.png")}) {
      const ProgramOutcome outcome = RunHost(command + project);
      EXPECT_EQ(outcome.Code, 1);
      EXPECT_THAT(outcome.Output, HasSubstr("The file is unchanged"));
      EXPECT_EQ(Read(name), bytes);
    }
  }
  Write(u"project", good);
  // The link's target is relative to the link's own folder. Below, the project is reached through
  // this link, through "./" and directly, and the host must see each time that an output or a
  // plug-in is the same file as the project.
  std::filesystem::create_symlink("project", File(u"link"));
  for (const std::string& command :
       {"render --out " + File(u"link") + " --state ", "edit --picture " + File(u"./project") + " --state ",
        "render --out " + File(u"link") + " --save ", "edit --picture " + File(u"./project") + " --save ",
        "render --out /dev/null --log " + File(u"project") + " --save ",
        "render --out /dev/null --add " + File(u"project") + " --save "}) {
    EXPECT_THAT(RunHost(command + File(u"project")).Output, HasSubstr("would be overwritten")) << command;
    EXPECT_EQ(Read(u"project"), good);
  }

  // A state that does not exist yet is accepted if --save names the same file, which starts a new
  // project. With --state alone, a missing file is an error, as ReportsErrors checks.
  const std::string fresh = " --state " + File(u"new.state") + " --save " + File(u"new.state");
  EXPECT_EQ(RunHost("render --frames 64 --out " + File(u"out.wav") + fresh).Code, 0);
  EXPECT_THAT(Read(u"new.state"), testing::EndsWith(state::End()));
}

TEST_F(HostProgramTest, NeverOverwritesOtherFiles) {
  const std::string project = state::Version() + state::Global() + state::MainPorts() + state::End();
  for (const StringView name : {u"a.state", u"b.state", u"kept.state", u"kept.wav"}) Write(name, project);
  for (const StringView name : {u"kept.state", u"kept.wav"}) ::chmod(File(name).c_str(), 0444);
  const std::string toOpen = "To open it, use \"", toOpenAnyway = "To open it anyway, use \"",
                    isProtected = "It is write-protected.", isProject = "is a project";
  Write(u"in.wav", Wav(state::Zeros(8)));
  Write(u"out.wav", "kept");
  // The messages must name the option that fits the command: --state for render, the plain file
  // for edit, and --state for edit if the project is write-protected and can only be opened. The
  // last case has to fail before it writes, so out.wav and new.state are checked below.
  const std::pair<std::string, std::string> cases[] = {
      {"render --out /dev/null --save " + File(u"a.state"), toOpen + "--state " + File(u"a.state") + "\""},
      {"render --out /dev/null --state " + File(u"b.state") + " --save " + File(u"a.state"), toOpen},
      {"edit --picture /dev/null --save " + File(u"a.state"), toOpen + "edit " + File(u"a.state") + "\""},
      {"edit --picture /dev/null " + File(u"kept.state"), toOpenAnyway + "edit --state " + File(u"kept.state")},
      {"render --out " + File(u"kept.wav"), isProtected},
      {"render --out /dev/null --log " + File(u"kept.wav"), isProtected},
      {"render --out " + File(u"a.state"), isProject},
      {"render --out /dev/null --log " + File(u"a.state"), isProject},
      {"edit --picture " + File(u"a.state"), isProject},
      {"render --in " + File(u"in.wav") + " --out " + File(u"out.wav") + " --save " + File(u"new.state"),
       "No plug-in is connected"},
  };
  for (const auto& [command, message] : cases) {
    const ProgramOutcome outcome = RunHost(command);
    EXPECT_EQ(outcome.Code, 1) << command;
    EXPECT_THAT(outcome.Output, HasSubstr(message));
  }
  for (const StringView name : {u"a.state", u"kept.state", u"kept.wav"}) EXPECT_EQ(Read(name), project);
  EXPECT_EQ(Read(u"out.wav"), "kept");
  EXPECT_FALSE(std::filesystem::exists(File(u"new.state")));
}

TEST_F(HostProgramTest, WritesToItsStartFolderAfterAPluginHasLeftIt) {
  ::setenv("MESHLO_TEST_FAULT", "create:folder", 1);
  // The plug-in changes the current folder when it is created. The output names are relative on
  // purpose, so they lead to the right place only if the host holds on to the folder it started
  // in.
  const ProgramOutcome outcome =
      RunProgram("cd " + File(u".") + " && " + Quoted(BinDir() + "/meshlo-host") +
                 " render --frames 64 --out a.wav --save a.state --add " + Quoted(TestPluginFile("Faulty")) + " 2>&1");
  ::unsetenv("MESHLO_TEST_FAULT");
  EXPECT_EQ(outcome.Code, 0) << outcome.Output;
  for (const StringView name : {u"a.wav", u"a.state"}) EXPECT_TRUE(std::filesystem::exists(File(name)));
}

TEST_F(HostProgramTest, SavesADamagedProjectOnlyAsANewFile) {
  const std::string render = "render --frames 0 --out " + File(u"out.wav");
  const std::string add = " --add " + Quoted(TestPluginFile("Gain")) + " --save ";
  ASSERT_EQ(RunHost(render + add + File(u"whole.state")).Code, 0);
  const std::string whole = Read(u"whole.state");
  // Tries the lengths 0 to 5 one by one, then 102, 199 and so on in steps of 97, which cuts the
  // file at many places without a run for each byte.
  for (std::size_t size = 0; size < whole.size(); size = size < 5 ? size + 1 : size + 97) {
    Write(u"cut.state", whole.substr(0, size));
    const std::string cut = render + " --state " + File(u"cut.state") + " --save ";
    // The target is an intact project other than the damaged one, so it must be refused and keep
    // its bytes.
    EXPECT_EQ(RunHost(cut + File(u"whole.state")).Code, 1) << size;
    EXPECT_TRUE(Read(u"whole.state") == whole) << size;
    const std::string fresh = File(ToUtf16(std::to_string(size)));
    const ProgramOutcome outcome = RunHost(cut + fresh);
    EXPECT_THAT(outcome.Output, HasSubstr("\"" + File(u"cut.state") + "\" is"));
    // Two outcomes are allowed: too little could be read and no file appears (1), or the rest was
    // saved under the new name (2). A saved file must still mention the plug-in.
    EXPECT_EQ(outcome.Code, std::filesystem::exists(fresh) ? 2 : 1) << size;
    if (outcome.Code != 2) continue;
    EXPECT_THAT(Read(ToUtf16(std::to_string(size))), HasSubstr(state::Utf16(u"Gain_x64"))) << size;
  }
}

TEST_F(HostProgramTest, ReportsErrors) {
  const std::string out = " --out " + File(u"out.wav");
  Write(u"text.wav", "no sound");
  // Opening a pipe that has no writer would block, so the host has to recognise it and report it
  // instead of reading.
  ASSERT_EQ(::mkfifo(File(u"pipe").c_str(), 0600), 0);
  std::filesystem::create_directory(File(u"pack.vst"));
  std::filesystem::copy(TestPluginsDir() + "/Vst2Probe.so", File(u"pack.vst"));
  const struct {
    std::string Arguments;
    std::string Message;
  } cases[] = {
      {"", "command"},
      {"sing", "sing"},
      {"render", "--out"},
      {"render --loud" + out, "--loud"},
      {"render --frames" + out, "--frames"},
      {"render --state ''" + out, "--state"},
      {"render --frames many" + out, "many"},
      {"render --note 60,0,0,0" + out, "VELOCITY"},
      {"render --midi 0:90" + out, "HEXBYTES"},
      {"render a.wav" + out, "\"a.wav\" does not belong to an option"},
      {"render song.state" + out, "A project needs --state"},
      {"render --out a.flac", "ends with \".wav\""},
      {"edit --picture a.JPG", "ends with \".png\""},
      {"render --in -" + out, "--in needs a file name"},
      {"render --in a.wav --in b.wav" + out, "takes one file"},
      {"render --param 1=0.5" + out, "INDEX=VALUE@FRAME"},
      {"render --in " + File(u"missing.wav") + out, "missing.wav"},
      {"render --in " + File(u"text.wav") + out, "text.wav"},
      {"render --state " + File(u"missing.state") + out, "missing.state"},
      {"render --in " + File(u"Text.wav") + out, "No such file"},
      {"render --add " + File(u"missing.so") + out, "missing.so"},
      {"render --add " + Quoted(SharedDir() + "/libtessel_x64.dylib") + out, "is not a plug-in"},
      {"render --add " + File(u"pack.vst") + out, "Is a directory"},
      {"render --add /no.so --out " + File(u"no/folder.wav"), "folder.wav"},  // reported before any work starts
      {"render --log " + File(u"no/log") + out, "no/log\". No such file"},
      {"render --in " + File(u"pipe") + out, "is a pipe"},
      {"render --state " + File(u"pipe") + out, "is a pipe"},
      {"render --out " + File(u".") + "/\xE4.wav", "not in UTF-8"},
      {"edit " + File(u".") + "/\xE4/song.state", "not in UTF-8"},
      {"edit --picture /dev/full", "/dev/full\". No space left"},
      {"edit --picture /dev/full --save " + File(u"no/project"), "no/project"},  // reported before any work starts
      {"edit --picture /dev/full --save " + File(u"."), "Is a directory"},
  };
  for (const auto& one : cases) {
    // A case passes only if the message points to the actual cause. The byte \xE4 followed by a
    // plain character is not valid UTF-8, and Text.wav is missing although text.wav exists.
    const ProgramOutcome outcome = RunHost(one.Arguments);
    EXPECT_EQ(outcome.Code, 1) << one.Arguments;
    EXPECT_THAT(outcome.Output, HasSubstr(one.Message));
  }
  const ProgramOutcome unseen =
      RunProgram("DISPLAY=:65000 QT_QPA_PLATFORM= timeout 30 " + Quoted(BinDir() + "/meshlo-host") + " edit 2>&1");
  EXPECT_EQ(unseen.Code, 1);
  EXPECT_THAT(unseen.Output, HasSubstr("needs a display"));
}
