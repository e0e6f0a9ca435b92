/*
 * Runs CheckPlugin on the installed VST plug-ins at three levels and prints which of them fail.
 * The program has two roles: started normally it is the survey, which starts itself again with
 * `--check` for each case, so that a crashing plug-in ends only that child. Worker threads take
 * cases from a shared counter and store the child's answer, which follows a '\1' in its output.
 * The main thread shows the progress, and counts the results once the workers have been joined.
 */
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <iostream>
#include <thread>
#include <vector>

#include "host/Progress.h"
#include "plugindb/PluginFormat.h"
#include "support/RunProgram.h"
#include "survey/PluginCheck.h"

using namespace meshlo;
using namespace meshlo::survey;

namespace {

constexpr char Help[] =
    "survey-plugins [PART]...\n"
    "\n"
    "Tests all installed VST plug-ins, or those with a PART in their path: loads each of them in its own process,\n"
    "renders audio, saves and restores its state, and lists the plug-ins that fail. There are three levels:\n"
    "  format   the plug-in alone, with only its own state\n"
    "  wrapper  inside \"Vantic Wrapper\", as in a graph\n"
    "  program  in a graph that meshlo-host renders and saves\n"
    "The exit code is 0 if at least 95% of the plug-ins pass at each level.\n";

// Indexed by the value of Level, so the order must be that of the enumeration.
constexpr const char* LevelNames[] = {"format", "wrapper", "program"};

/// Plug-ins that do not restore their sound in any host.
constexpr struct {
  const char* Path;
  // Searched for the level's name as a substring. A match only adds "(known)" to the printed line;
  // the case still counts as failed.
  const char* Levels;
} KnownToFail[] = {
    // Saves the position of its filter, which depends on what it has played.
    {"/Wolpertinger", "program"},
    // Silent at first, but plays as soon as any state is restored.
    {"/libAllRADecoder", "format wrapper program"},
    // Saves changes only after it has processed more audio.
    {"/js80p.so", "format wrapper"},
    // Reads memory that it has not initialized.
    {"/Roth-Air.so", "wrapper"},
};

struct Case {
  Level HostedAs;
  std::string Path;
  // Written by the one worker that took the case. Empty if the plug-in passed.
  std::string Problem;
};

std::vector<std::string> InstalledPlugins(const std::vector<std::string>& parts) {
  std::vector<TPluginFileInfo> files;
  for (const auto& [id, format] : PluginFormats()) {
    if (!format->Has(FormatFlag::NeedsLoading)) continue;
    for (const TPluginSearchFolder& place : format->GetDefaultSearchPaths()) {
      format->ListPlugins(place.Path, place.Kind, files);
    }
  }
  std::vector<std::string> paths;
  for (const TPluginFileInfo& file : files) {
    const std::string path = ToUtf8(file.FileName);
    const auto isIn = [&](const std::string& part) { return path.find(part) != std::string::npos; };
    if (parts.empty() || std::ranges::any_of(parts, isIn)) paths.push_back(path);
  }
  return paths;
}

bool IsKnownToFail(const Case& test) {
  const char* const level = LevelNames[static_cast<int>(test.HostedAs)];
  return std::ranges::any_of(KnownToFail, [&](const auto& known) {
    return test.Path.find(known.Path) != std::string::npos && std::strstr(known.Levels, level);
  });
}

// Tries without a display first, and repeats the case with the inherited one only after exit code
// 1. The second result then replaces the first. A child stopped by `timeout` is not repeated, as
// that command exits with 124.
void Run(Case& test, const std::string& program) {
  // Without a display, some plug-ins exit the process. With one, others exit it if their editor is requested too early.
  for (const std::string display : {"DISPLAY=none ", ""}) {
    const ProgramOutcome outcome =
        RunProgram(display + "QT_QPA_PLATFORM=offscreen timeout 60 " + Quoted(program) + " --check " +
                   std::to_string(static_cast<int>(test.HostedAs)) + " " + Quoted(test.Path) + " 2>/dev/null");
    const std::size_t mark = outcome.Output.rfind('\1');  // plug-ins may print text before the result
    // Without a mark, the child ended before it could print a result, so its exit code is all
    // there is to report.
    test.Problem =
        mark == std::string::npos ? "exits with " + std::to_string(outcome.Code) : outcome.Output.substr(mark + 1);
    if (outcome.Code != 1) return;
  }
}

}  // namespace

int main(int count, char** arguments) {
  if (count > 1 && std::strcmp(arguments[1], "--check") == 0) {
    if (count != 4) return 2;  // must not start a survey, which would start this program again and again
    const std::string problem = CheckPlugin(static_cast<Level>(std::stoi(arguments[2])), arguments[3]);
    // Flushed at once, so that the result has left the process even if the plug-in crashes it
    // during exit.
    std::cout << '\1' << problem << std::flush;
    return 0;
  }
  if (count > 1 && (std::strcmp(arguments[1], "--help") == 0 || std::strcmp(arguments[1], "-h") == 0)) {
    std::cout << Help;
    return 0;
  }
  std::vector<Case> cases;
  for (const std::string& path : InstalledPlugins({arguments + 1, arguments + count})) {
    for (const Level level : {Level::Format, Level::Wrapper, Level::Program}) cases.push_back({level, path, {}});
  }
  if (cases.empty()) {
    std::cerr << (count > 1 ? "No installed VST plug-in has one of the arguments in its path.\n"
                            : "No VST plug-in is installed.\n");
    return 1;
  }
  std::atomic<std::size_t> next{0}, done{0};
  {
    std::vector<std::jthread> workers;
    // Uses half of the hardware threads, for example 8 of 16. The count may be reported as 0,
    // hence the minimum of one worker.
    for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency() / 2); ++i) {
      workers.emplace_back([&] {
        // The atomic increment gives each index to one worker only. `done` increases after Run has
        // returned, so it reaches the number of cases only when the last result is stored.
        for (std::size_t n; (n = next++) < cases.size(); ++done) Run(cases[n], arguments[0]);
      });
    }
    for (host::Progress progress("Checked"); done < cases.size();) {
      progress.Show(std::int64_t(done), std::ssize(cases));
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
  }
  int checked[3] = {}, failed[3] = {};
  for (const Case& test : cases) {
    // Shared libraries without a plug-in count neither as checked nor as failed. The text must
    // arrive from the child unchanged to be recognized.
    if (test.Problem == NoPlugin) continue;
    const auto level = static_cast<std::size_t>(test.HostedAs);
    ++checked[level];
    if (test.Problem.empty()) continue;
    ++failed[level];
    std::cout << test.Path << " (" << LevelNames[level] << ") " << test.Problem
              << (IsKnownToFail(test) ? " (known)\n" : "\n");
  }
  bool good = true;
  for (std::size_t level = 0; level < 3; ++level) {
    std::cout << LevelNames[level] << ": " << checked[level] - failed[level] << " of " << checked[level] << " good\n";
    // In whole numbers, 40 checked plug-ins allow 2 failures, since 2 * 20 is 40, while fewer than
    // 20 allow none. A level at which nothing was checked fails the survey.
    good = good && checked[level] > 0 && failed[level] * 20 <= checked[level];  // 95 of 100
  }
  return good ? 0 : 1;
}
