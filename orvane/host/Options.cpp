/*
 * Turns the words of the command line into an Options record, or throws an Exception with a
 * message for the user. ParseOptions finds the command, then looks up option words in Table, whose
 * setters check a value and store it. What depends on several words waits until the loop has
 * ended: the project's paths, the absolute paths, the MIDI messages of notes and the order of
 * events. These last steps build on one another, so their sequence matters.
 */
#include "host/Options.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <string_view>
#include <tuple>
#include <utility>

#include "hosting/Midi.h"
#include "runtime/Exceptions.h"

namespace meshlo::host {
namespace {

// 536,870,912 frames, which make 4 GB at 8 bytes per frame. The limit applies to a note's start
// and length separately, so their sum can reach twice this value, which still fits in 64 bits.
constexpr std::int64_t MaxFrames = std::int64_t(1) << 29;  // a WAV file of 4 GB
constexpr int MaxBlockFrames = 1 << 20;
constexpr char QuotesHint[] = " If a file name contains spaces, put it in quotes.";

[[noreturn]] void Fail(const std::string& why) { throw Exception(why); }

std::string Text(double number) { return ToUtf8(FloatToText(number)); }

// The type of the limits selects the type of the number. A key is therefore parsed as an int, and
// 300 is rejected here instead of becoming 44 in the later cast to 8 bits. All of the text must be
// used up, so "64x" and " 64" fail. The range test is a negated "inside" test because a NaN fails
// every comparison and is rejected this way, too.
template <class Number>
Number Parse(std::string_view option, std::string_view text, Number min, Number max) {
  Number number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size() || !(number >= min && number <= max)) {
    const std::string kind = std::is_integral_v<Number> ? " takes a whole number from " : " takes a number from ";
    Fail(std::string(option) + kind + Text(min) + " to " + Text(max) + ", not \"" + std::string(text) + "\".");
  }
  return number;
}

/// Splits a value at its separators. All of them must be there.
std::vector<std::string_view> Pieces(std::string_view option, std::string_view text, std::string_view separators,
                                     std::string_view form) {
  std::vector<std::string_view> pieces;
  std::string_view rest = text;
  // Looks for the separators in their given order, each one behind the previous one: with "=@",
  // "3=0.5@100" gives "3", "0.5" and "100". Surplus separators stay in the last piece, where Parse
  // rejects them, as in "60,100,0,10,5" with its last piece "10,5". The pieces are views into the
  // text and must not outlive it.
  for (const char separator : separators) {
    const std::size_t end = rest.find(separator);
    if (end == std::string_view::npos) break;
    pieces.push_back(rest.substr(0, end));
    rest.remove_prefix(end + 1);
  }
  pieces.push_back(rest);
  if (pieces.size() != separators.size() + 1) {
    Fail(std::string(option) + " takes " + std::string(form) + ", not \"" + std::string(text) + "\".");
  }
  return pieces;
}

// The member is a template argument, not a function argument, so that each instance has the plain
// signature that Option::Set needs. A non-empty member means that the option was given before;
// ParseOptions lets no empty value through.
template <std::string Options::*File>
void SetFile(Options& options, std::string_view path) {
  std::string& file = options.*File;
  if (!file.empty()) {
    Fail("\"" + file + "\" and \"" + std::string(path) + "\" are given for the same option, which takes one file.");
  }
  file = path;
}

// "60,100,500,1000" becomes key 60 with velocity 100 from frame 500 to 1500. Velocity starts at 1
// because MIDI treats a note-on with velocity 0 as a note-off. The messages are not made here: the
// end of a note may still change when a later word plays the same key.
void AddNote(Options& options, std::string_view text) {
  const auto parts = Pieces("--note", text, ",,,", "KEY,VELOCITY,START,LENGTH");
  const auto key = static_cast<std::uint8_t>(Parse("--note KEY", parts[0], 0, 127));
  const auto velocity = static_cast<std::uint8_t>(Parse("--note VELOCITY", parts[1], 1, 127));
  const auto start = Parse<std::int64_t>("--note START", parts[2], 0, MaxFrames);
  const auto length = Parse<std::int64_t>("--note LENGTH", parts[3], 0, MaxFrames);
  options.Notes.push_back({start, start + length, key, velocity});
}

/// Sorts the notes and adds their MIDI messages. If a key is played again, its earlier note ends there; otherwise its
/// note-off would end the new note.
void SendNotes(Options& options) {
  std::ranges::stable_sort(options.Notes, {}, &Note::Start);
  std::int64_t strikes[128];  // start of the next note of each key
  std::ranges::fill(strikes, INT64_MAX);
  // Goes backwards, so that the entry of a key holds the start of its following note; INT64_MAX
  // means that there is none. Take key 60 at 0 and at 500, both with length 1000. The second note
  // keeps its end at 1500 and stores 500, then the first one ends at min(1000, 500) = 500.
  for (auto note = options.Notes.rbegin(); note != options.Notes.rend(); ++note) {
    note->End = std::min(note->End, std::exchange(strikes[note->Key], note->Start));
  }
  for (const Note& note : options.Notes) {
    options.Midi.push_back({note.Start, {MidiStatus::NoteOn, note.Key, note.Velocity, 0}});
    // The third value, the start of the note, replaces the default of NoteStart, which is the
    // frame of the event itself. The sort in ParseOptions relies on it.
    options.Midi.push_back({note.End, {MidiStatus::NoteOff, note.Key, 64, 0}, note.Start});
  }
}

void AddMidi(Options& options, std::string_view text) {
  constexpr std::string_view form = "FRAME:HEXBYTES with four bytes (status, data 1, data 2, port)";
  const auto parts = Pieces("--midi", text, ":", form);
  std::uint32_t bytes = 0;
  const auto [end, error] = std::from_chars(parts[1].data(), parts[1].data() + parts[1].size(), bytes, 16);
  // Exactly eight digits are required because from_chars also accepts fewer: "9040" would put its
  // bytes into the places of data 2 and port. Eight digits always fit into 32 bits. "90406400"
  // gives status 0x90, data 0x40 and 0x64, and port 0.
  if (parts[1].size() != 8 || error != std::errc() || end != parts[1].data() + 8) {
    Fail("--midi takes " + std::string(form) + ", not \"" + std::string(text) + "\".");
  }
  options.Midi.push_back(
      {Parse<std::int64_t>("--midi FRAME", parts[0], 0, MaxFrames),
       {std::uint8_t(bytes >> 24), std::uint8_t(bytes >> 16), std::uint8_t(bytes >> 8), std::uint8_t(bytes)}});
}

// The limits 0.0 and 1.0 make Parse read VALUE as a double, while INDEX is read as a whole number.
// "3=0.5@44100" sets parameter 3 to 0.5 at frame 44100.
void AddParam(Options& options, std::string_view text) {
  const auto parts = Pieces("--param", text, "=@", "INDEX=VALUE@FRAME");
  options.Params.push_back({Parse<std::int64_t>("--param FRAME", parts[2], 0, MaxFrames),
                            Parse("--param INDEX", parts[0], 0, 4095), Parse("--param VALUE", parts[1], 0.0, 1.0)});
}

void SetSize(Options& options, std::string_view text) {
  const auto parts = Pieces("--size", text, "x", "WIDTHxHEIGHT");
  // Unlike the file options, a repeated --size is no error: the last one counts.
  options.Width = Parse("--size", parts[0], 1, 16384);
  options.Height = Parse("--size", parts[1], 1, 16384);
}

/// Sets both files to the project, which is opened and saved in one place.
void OpenProject(Options& options) {
  if (!options.State.empty() || !options.Save.empty()) {
    Fail("\"" + options.Project + "\" is both read and saved, so it cannot be combined with --state or --save.");
  }
  // Must run before MakePathsAbsolute, which converts State and Save but leaves Project as it was
  // typed.
  options.State = options.Save = options.Project;
}

/// Makes all paths absolute, because a plug-in may change the current folder.
void MakePathsAbsolute(Options& options) {
  const auto makeAbsolute = [](std::string& path) {
    // An empty path means that the option was not given, and has to stay empty.
    if (!path.empty()) path = std::filesystem::absolute(path);
  };
  for (std::string* const path :
       {&options.In, &options.Out, &options.State, &options.Save, &options.Log, &options.Picture}) {
    makeAbsolute(*path);
  }
  for (std::string& plugin : options.Add) {
    // Making a name absolute would add slashes to it and turn it into a path.
    if (plugin.find('/') != std::string::npos) makeAbsolute(plugin);  // without a slash, it is a name
  }
  // The name of the project's folder becomes part of other file names, so it must not be "." or "..". Other
  // folders are not resolved: unsaved work of projects that were opened through a link is named after the link.
  for (std::string* const project : {&options.State, &options.Save}) {
    const std::filesystem::path path = *project, folder = path.parent_path();
    // In the folder /a/b, "./song" has become "/a/b/./song" and is changed to "/a/b/song";
    // "../song" becomes "/a/song" if b is not a link. A plain "song" has the folder "b" and is
    // left alone, as is an empty path.
    if (folder.filename() != "." && folder.filename() != "..") continue;
    std::error_code error;
    const std::filesystem::path canonical = std::filesystem::weakly_canonical(folder, error);
    if (!error) *project = canonical / path.filename();
  }
}

/// Rejects file names with the extension of another format. Other programs could not open such files.
void CheckExtension(std::string_view option, const std::string& path, std::string_view extension) {
  constexpr std::string_view others[] = {".wav",  ".flac", ".mp3", ".ogg",  ".opus", ".m4a",  ".aif",
                                         ".aiff", ".au",   ".wv",  ".png",  ".jpg",  ".jpeg", ".gif",
                                         ".webp", ".bmp",  ".tif", ".tiff", ".svg",  ".pdf"};
  const String name = ToUtf16(path);
  const auto isOf = [&name](std::string_view other) { return EndsWithText(name, ToUtf16(other)); };
  // Unknown extensions pass, and so do names without one: for --out, "take" and "take.raw" are
  // accepted, but "take.mp3" is not. An option that was not given has an empty path, which passes
  // as well.
  if (isOf(extension) || std::ranges::none_of(others, isOf)) return;
  Fail(std::string(option) + " needs a file name that ends with \"" + std::string(extension) + "\", not \"" + path +
       "\".");
}

// The commands are separate bits, so that a row of Table can allow an option for several of them.
constexpr unsigned Render = 1;
constexpr unsigned Edit = 2;
constexpr unsigned Plugins = 4;

struct Command {
  std::string_view Name;
  unsigned Bit;
};
constexpr Command CommandTable[] = {{"render", Render}, {"edit", Edit}, {"plugins", Plugins}};

// Commands is a mask of the bits above. TakesValue decides whether ParseOptions consumes the next
// word; if not, Set receives an empty value.
struct Option {
  std::string_view Name;
  unsigned Commands;
  bool TakesValue;
  void (*Set)(Options& options, std::string_view value);
};

// A new row also needs its name in UsageText, or the static_assert below stops the build. Lambdas
// used here must not capture anything, since Set is a plain function pointer.
constexpr Option Table[] = {
    {"--in", Render, true, SetFile<&Options::In>},
    {"--out", Render, true, SetFile<&Options::Out>},
    {"--state", Render | Edit, true, SetFile<&Options::State>},
    {"--save", Render | Edit, true, SetFile<&Options::Save>},
    {"--log", Render, true, SetFile<&Options::Log>},
    {"--add", Render | Edit, true, [](Options& o, std::string_view v) { o.Add.emplace_back(v); }},
    {"--frames", Render, true,
     [](Options& o, std::string_view v) { o.Frames = Parse<std::int64_t>("--frames", v, 0, MaxFrames); }},
    {"--rate", Render, true, [](Options& o, std::string_view v) { o.Rate = Parse("--rate", v, 1000, 768000); }},
    {"--block", Render, true, [](Options& o, std::string_view v) { o.Block = Parse("--block", v, 1, MaxBlockFrames); }},
    {"--note", Render, true, AddNote},
    {"--midi", Render, true, AddMidi},
    {"--param", Render, true, AddParam},
    {"--size", Edit, true, SetSize},
    {"--picture", Edit, true, SetFile<&Options::Picture>},
    {"--scan", Plugins, false, [](Options& o, std::string_view) { o.Scan = true; }},
    {"--retry", Plugins, false, [](Options& o, std::string_view) { o.Scan = o.Retry = true; }},
};

template <class Row, std::size_t Count>
const Row* Find(const Row (&rows)[Count], std::string_view name) {
  const Row* found = std::ranges::find(rows, name, &Row::Name);
  return found == rows + Count ? nullptr : found;
}

}  // namespace

constexpr char UsageText[] =
    R"(meshlo-host render --out OUT.wav [--in IN.wav] [--frames N] [--rate HZ] [--block N]
                   [--state FILE] [--save FILE] [--add PLUGIN]... [--log FILE]
                   [--note KEY,VELOCITY,START,LENGTH]... [--midi FRAME:HEXBYTES]...
                   [--param INDEX=VALUE@FRAME]...
meshlo-host edit   [PROJECT] [--state FILE] [--save FILE] [--add PLUGIN]...
                   [--size WxH] [--picture FILE.png]
meshlo-host plugins [--scan | --retry]

PROJECT is the file to open and save. If it does not exist, the editor starts a new project.
With --state FILE and --save FILE, you can open one file and save to another: "render" saves at
the end, and "edit" when you press Ctrl+S. PLUGIN is a path, or a name from the list that
"plugins" prints.

--in       WAV file to process.
--out      WAV file to write.
--add      adds a plug-in. Several plug-ins form a chain.
--rate     sample rate, in frames per second. Default: the rate of IN.wav, or 44100.
--frames   length of OUT.wav. Default: the length of IN.wav, or 44100 frames after the last event.
--block    frames that plug-ins process at a time. Default: 64. Larger blocks make some
           effects faster, but are possible only without events.
--log      file for a log of Meshlo's calls to its host, for developers.
--size     size of the editor's window, in pixels.
--picture  writes a picture of the editor's window to a PNG file, and exits.

--note, --midi and --param are events:
START      when the note starts, in frames. LENGTH and FRAME are in frames, too.
KEY        0 to 127. Middle C is 60.
VELOCITY   1 to 127.
HEXBYTES   a MIDI message in hexadecimal: status, data 1, data 2 and port, for example 90406400.
INDEX      number of a parameter, from 0. To give a parameter a number, open the plug-in's menu in
           the editor, and tick the parameter under Inputs, Parameters.
VALUE      0 to 1.

--scan     finds and loads new or changed plug-ins before listing them.
--retry    loads all plug-ins again, including those that failed before.

Exit code: 0 if everything worked; 2 if OUT.wav was written, but a plug-in was missing or crashed,
or part of the project or of IN.wav was lost; 1 if nothing was done.
)";

static_assert(std::ranges::all_of(Table, [](const Option& option) {
  return std::string_view(UsageText).find(option.Name) != std::string_view::npos;  // otherwise it is undocumented
}));

Options ParseOptions(std::span<const char* const> words) {
  Options options;
  if (words.empty()) Fail("A command is missing: \"render\", \"edit\" or \"plugins\".");
  options.Command = words[0];
  const Command* command = Find(CommandTable, options.Command);
  if (!command) Fail("There is no command \"" + options.Command + "\".");
  for (std::size_t i = 1; i < words.size(); ++i) {
    const std::string_view word = words[i];
    // Only "edit" takes a word without a dash. A second one is often the rest of a file name with
    // spaces, hence the hint. An empty word is left to the next check, which rejects it.
    if (command->Bit == Edit && !word.empty() && word[0] != '-') {
      if (!options.Project.empty()) Fail(std::string("\"edit\" opens only one project.") + QuotesHint);
      options.Project = word;
      continue;
    }
    if (!word.starts_with('-')) {
      Fail("\"" + std::string(word) + "\" does not belong to an option." +
           (command->Bit == Render ? " A project needs --state, and a WAV file needs --in." : "") + QuotesHint);
    }
    const Option* option = Find(Table, word);
    if (!option || !(option->Commands & command->Bit)) {
      Fail("\"" + options.Command + "\" has no option \"" + std::string(word) + "\".");
    }
    // Moves on to the value, and checks for the end before reading it. A value may start with a
    // dash: "--frames -5" gets the message about the range from Parse.
    if (option->TakesValue && (++i == words.size() || !*words[i])) Fail(std::string(word) + " needs a value.");
    if (words[i] == std::string_view("-")) Fail(std::string(word) + " needs a file name, not \"-\".");
    option->Set(options, option->TakesValue ? words[i] : std::string_view());
  }
  // Checked after the loop because the options can come in any order.
  if (command->Bit == Render && options.Out.empty()) Fail("\"render\" needs --out FILE.wav.");
  CheckExtension("--out", options.Out, ".wav");
  CheckExtension("--picture", options.Picture, ".png");
  if (!options.Project.empty()) OpenProject(options);
  MakePathsAbsolute(options);
  SendNotes(options);
  // With the notes at 0 and 500 from the example in SendNotes, frame 500 has a note-off with
  // NoteStart 0 and a note-on with NoteStart 500, so the old note ends first. A note of length 0
  // has equal keys for both messages; there the stable sort keeps the note-on in front.
  std::ranges::stable_sort(options.Midi, {}, [](const MidiEvent& e) { return std::tie(e.Frame, e.NoteStart); });
  // Changes at the same frame keep their order from the command line.
  std::ranges::stable_sort(options.Params, {}, &ParamChange::Frame);
  return options;
}

}  // namespace meshlo::host
