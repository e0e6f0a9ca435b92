/*
 * Reads and writes event-stream files that hold presets of plug-ins. ReadStateFile checks the
 * headers and hands the bytes behind them to Parser, which turns one event after another into
 * fields of TStateFileContents. Events build on earlier ones: the version decides how later texts
 * and records are read, and the plug-in's names and info record prepare what the state event
 * stores. ReadPluginPresetInfo runs this reader and returns the first plug-in.
 * WriteSinglePluginStateFile writes the events of one plug-in in the order that Parser relies on.
 */
#include "hosting/StateFile.h"

#include <algorithm>

#include "hosting/EventStream.h"
#include "hosting/OldPluginAdapter.h"
#include "hosting/PluginKinds.h"
#include "platform/Files.h"
#include "platform/TextFormats.h"
#include "vantic/MakerPlugins.h"

namespace meshlo {

namespace {

constexpr std::array<char, 4> HeaderMagic{'O', 'V', 'h', 'd'};
constexpr std::array<char, 4> DataMagic{'O', 'V', 'd', 't'};
// The size of the three 16-bit values that WriteSinglePluginStateFile puts after this length.
constexpr std::int32_t HeaderLength = 6;
constexpr std::size_t ChunkHeaderSize = 8;
// Two chunk headers and the header values: 8 + 6 + 8 = 22 bytes.
constexpr std::size_t SmallestFile = 22;
constexpr int ProjectFormat = 32;  // interchangeable with StateFileFormat
// WrittenVersion is exactly this version, so the reader expects wide text in files written here.
constexpr std::int32_t FirstWideTextVersion = 11005005;
constexpr std::int32_t FirstKindVersion = 2005002;          // older versions store the kind as a flag
constexpr std::int32_t FirstStretchModeVersion = 11005013;  // older versions number the stretch modes differently
constexpr char16_t WrittenVersion[] = u"11.5.5";

enum Event : std::uint8_t {
  ChannelFlag = 14,
  ChannelValue = 21,
  NewChannel = 64,
  SampleTone = 69,
  SampleFlags = 70,
  SampleCutoff = 71,
  SamplePreamp = 74,
  SampleDecay = 75,
  SampleAttack = 76,
  SampleResonance = 83,
  SampleStereoDelay = 85,
  SampleTimeWarp = 86,
  SampleRing = 131,
  SampleReverb = 139,
  ChannelName = 192,
  Text194 = 194,
  Text195 = 195,
  SampleFile = 196,
  Data198 = 198,
  VersionText = 199,
  Text200 = 200,
  PluginName = 201,
  DisplayName = 203,
  Text206 = 206,
  Text207 = 207,
  PluginInfo = 212,
  PluginState = 213,
  SampleSettings = 215,
  Data237 = 237,
};

/// The data of event 212.
#pragma pack(push, 1)
struct TStoredPluginInfo {
  std::uint8_t Reserved1[8] = {};
  std::int32_t Kind = 0;
  std::int32_t Reserved2 = 0;
  std::uint32_t Flags = 0;
  std::uint8_t Reserved3[32] = {};
};
/// The data of event 215, as far as it is read.
struct TStoredSampleSettings {
  std::uint8_t Reserved1[9];
  std::uint8_t CenterDC;
  std::uint8_t Reserved2[70];
  std::uint8_t Normalize;
  std::uint8_t FlipY;
  std::uint8_t Reserved3[2];
  std::int32_t SmoothLoop;
  std::int32_t Trim;
  std::uint8_t Reserved4[4];
  std::int32_t StretchTime;
  std::int32_t PitchShift;
  std::int32_t TimeMul;
  std::int32_t StretchMode;
  std::uint8_t Reserved5[16];
  double Start;
  double Length;
  std::uint8_t Reserved6[24];
};
#pragma pack(pop)
// The records are copied as raw bytes, so these offsets belong to the file format. The Reserved
// fields keep the others in place; resizing one moves everything behind it.
static_assert(sizeof(TStoredPluginInfo) == 52 && offsetof(TStoredPluginInfo, Flags) == 16);
static_assert(sizeof(TStoredSampleSettings) == 168 && offsetof(TStoredSampleSettings, SmoothLoop) == 84);
static_assert(offsetof(TStoredSampleSettings, StretchTime) == 96 && offsetof(TStoredSampleSettings, Start) == 128);

constexpr std::uint32_t GeneratorFlag = 0x10;
constexpr std::uint32_t OldDirectXFlag = 0x10000;
// Stands in for flags that a short record lacks. It does not contain GeneratorFlag, so such a
// plug-in counts as an effect.
constexpr std::uint32_t MissingFlags = 1;

// Copies as many bytes as both sides have. A longer event loses its end, and a shorter one leaves
// the rest of the record as it was, so a caller that needs zeros there must clear the record
// first.
template <class T>
void CopyStart(T& record, std::span<const std::byte> data) {
  std::memcpy(&record, data.data(), std::min(data.size(), sizeof record));
}

// Translates the packed record of event 215 into the current parameters. Fields that a short event
// does not reach become 0.
void ConvertOldSampleParams(std::span<const std::byte> data, std::int32_t version, TSave_ChannelSampleParams& params) {
  TStoredSampleSettings stored{};
  CopyStart(stored, data);
  const auto toByte = [](std::uint8_t flag) -> std::uint8_t { return flag ? 255 : 0; };
  params.Start = stored.Start;
  params.Length = stored.Length;
  params.SmoothLoop = stored.SmoothLoop;
  params.Trim = stored.Trim;
  params.CenterDC = toByte(stored.CenterDC);
  params.Normalize = toByte(stored.Normalize);
  params.FlipY = toByte(stored.FlipY);
  params.StretchTime = stored.StretchTime;
  params.PitchShift = stored.PitchShift;
  params.TimeMul = stored.TimeMul;
  params.StretchMode = stored.StretchMode;
  params.TimeMulFactor = 1;
  if (version < FirstStretchModeVersion) {
    // Indexed by the old mode: 3 becomes 7, and 8 becomes 4. The clamp keeps damaged values inside
    // the table, so 12 is treated as 9 and becomes 5.
    constexpr std::array<std::int32_t, 10> modes{0, 6, 6, 7, 7, 8, 9, 3, 4, 5};
    params.StretchMode = modes[static_cast<std::size_t>(std::clamp(stored.StretchMode, 0, 9))];
  }
}

// Goes through the events once, from front to back. pluginName_, displayName_ and info_ carry the
// current plug-in from one event to the next, until its state arrives.
class Parser {
 public:
  Parser(std::span<const std::byte> events, std::uint32_t wanted, TStateFileContents& contents)
      : events_(events), wanted_(wanted), contents_(contents) {}

  void Run() {
    // A single byte at the end cannot be an event.
    while (events_.Remaining() > 1) {
      events_.ReadEvent(PluginState);
      Handle();
    }
  }

 private:
  void Handle();
  bool HandleSampleParam();
  void HandleText();
  void ReadPluginName();
  void ReadDisplayName();
  void ReadPluginInfo();
  void ReadPluginState();
  void Unwrap(TStream& state);
  void StoreState(std::span<const std::byte> state);
  void AddPluginName(String name);

  // Channel and Preset return the entry added last, to which the following events apply, or
  // nullptr before the first one. Adding an entry can move the others, so the pointers must not be
  // kept across it.
  TStateFileChannel* Channel() { return contents_.Channels.empty() ? nullptr : &contents_.Channels.back(); }
  TPluginPresetInfo* Preset() { return contents_.Presets.empty() ? nullptr : &contents_.Presets.back(); }
  bool Wants(std::uint32_t part) const { return wanted_ & part; }

  TEventReader events_;
  const std::uint32_t wanted_;
  TStateFileContents& contents_;
  TOldPluginAdapter adapter_;
  String pluginName_;
  String displayName_;
  TStoredPluginInfo info_;
};

// Dispatches by event id. Ids not listed here go to HandleSampleParam and, if that returns false,
// to HandleText, which ignores those it does not know.
void Parser::Handle() {
  switch (events_.Id) {
    case NewChannel:
      contents_.Channels.emplace_back();
      contents_.Parts |= StateFilePart::Channels;
      break;
    case ChannelFlag:
      if (Channel()) Channel()->Flag = events_.Number == 1;
      break;
    case ChannelValue:
      if (Channel()) Channel()->Value = events_.Number;
      break;
    case Data198:
      if (!Wants(StateFilePart::Data198) || events_.Data.empty()) break;
      contents_.Data198.assign(events_.Data.begin(), events_.Data.end());
      contents_.Parts |= StateFilePart::Data198;
      break;
    case PluginInfo:
      ReadPluginInfo();
      break;
    case PluginState:
      ReadPluginState();
      break;
    case SampleSettings:
      ConvertOldSampleParams(events_.Data, contents_.Version, contents_.SampleParams);
      break;
    case Data237:
      // Cleared first, so that a short event leaves zeros at the end and not bytes of an earlier
      // event.
      contents_.Data237 = {};
      CopyStart(contents_.Data237, events_.Data);
      break;
    default:
      if (!HandleSampleParam()) HandleText();
  }
}

// Returns whether the id was a sample parameter. Most values use only the low 16 bits of the
// number; ring and reverb pack two values into it, so 0x00030005 gives amount 5 and frequency 3.
bool Parser::HandleSampleParam() {
  TSave_ChannelSampleParams& params = contents_.SampleParams;
  const auto word = static_cast<std::uint16_t>(events_.Number);
  const auto highWord = static_cast<std::uint16_t>(static_cast<std::uint32_t>(events_.Number) >> 16);
  constexpr std::uint16_t minimumCutoff = 16, maximumCutoff = 1024, maximumResonance = 640;
  switch (events_.Id) {
    case SampleTone:
      params.Tone = word;
      return true;
    case SampleFlags:
      params.Flags = word;
      return true;
    case SampleCutoff:
      // Limits the value to 16 through 1024: 5 becomes 16, and 2000 becomes 1024. The resonance
      // below needs only an upper limit, because the word is unsigned.
      params.Cutoff = std::clamp(word, minimumCutoff, maximumCutoff);
      return true;
    case SamplePreamp:
      params.Preamp = word;
      return true;
    case SampleDecay:
      params.Decay = word;
      return true;
    case SampleAttack:
      params.Attack = word;
      return true;
    case SampleResonance:
      params.Resonance = std::min(word, maximumResonance);
      return true;
    case SampleStereoDelay:
      params.StereoDelay = word;
      return true;
    case SampleTimeWarp:
      params.TimeWarp = word;
      return true;
    case SampleRing:
      params.RingAmount = word;
      params.RingFrequency = highWord;
      return true;
    case SampleReverb:
      params.ReverbTime = word;
      params.ReverbType = highWord;
      return true;
    default:
      return false;
  }
}

void Parser::HandleText() {
  switch (events_.Id) {
    case ChannelName:
      if (Channel()) Channel()->Name = events_.ReadText();
      break;
    case Text194:
      if (!Wants(StateFilePart::Text194)) break;
      contents_.Text194 = events_.ReadText();
      contents_.Parts |= StateFilePart::Text194;
      break;
    case Text195:
      if (!Wants(StateFilePart::Text195)) break;
      contents_.Text195 = events_.ReadText();
      contents_.Parts |= StateFilePart::Text195;
      break;
    case SampleFile:
      contents_.SampleFileName = events_.ReadText();
      break;
    case VersionText:
      contents_.VersionText = events_.ReadText();
      contents_.Version = static_cast<std::int32_t>(ParseVersionTriple(contents_.VersionText, MapStateVersionPart));
      // Switches the encoding for all texts that follow, so the version event must precede them.
      // The version text itself is still read with the previous setting.
      events_.WideText = contents_.Version >= FirstWideTextVersion;
      break;
    case Text200:
      contents_.Text200 = events_.ReadText();
      break;
    case Text206:
      contents_.Text206 = events_.ReadText();
      break;
    case Text207:
      contents_.Text207 = events_.ReadText();
      break;
    case PluginName:
      ReadPluginName();
      break;
    case DisplayName:
      ReadDisplayName();
      break;
    default:
      break;
  }
}

void Parser::AddPluginName(String name) {
  contents_.PluginNames.push_back(std::move(name));
  contents_.Parts |= StateFilePart::PluginNames;
}

// Starts a plug-in. Its name also serves as the display name if none is known yet, and as the name
// of a channel that has none.
void Parser::ReadPluginName() {
  pluginName_ = events_.ReadText();
  if (displayName_.empty()) displayName_ = pluginName_;
  // With Unwrap requested, the wrapper is left out here, and Unwrap adds the hosted plug-in once
  // the state event arrives.
  if (!Wants(StateFilePart::Unwrap) || !SameText(pluginName_, WrapperPluginName)) AddPluginName(pluginName_);
  if (Channel() && Channel()->Name.empty()) Channel()->Name = pluginName_;
}

// Renames the preset that ReadPluginInfo has already added, because the display name can follow
// the info record. The name stays if the wrapper was replaced by an adapted plug-in.
void Parser::ReadDisplayName() {
  displayName_ = events_.ReadText();
  if (Preset() && !SameText(contents_.AdaptedFromName, WrapperPluginName)) Preset()->Name = displayName_;
  if (!Wants(StateFilePart::Text194) || pluginName_.empty() || SameText(pluginName_, displayName_)) return;
  // Turns the entry "Foo" into "Foo (Lead)" for the display name "Lead". The comparison ensures
  // that the last entry belongs to this plug-in: a skipped wrapper has none, and Unwrap adds the
  // display name itself.
  if (!contents_.PluginNames.empty() && contents_.PluginNames.back() == pluginName_) {
    contents_.PluginNames.back() += u" (" + displayName_ + u")";
  }
}

// Reads the kind and flags, lets the adapter replace an old plug-in, and adds a preset if presets
// are requested. The name must have been read before, as both the adapter and the preset use it.
void Parser::ReadPluginInfo() {
  CopyStart(info_, events_.Data);
  // Flags ends at byte 20, so a shorter record does not contain all of it.
  if (events_.Data.size() < offsetof(TStoredPluginInfo, Reserved3)) info_.Flags = MissingFlags;
  // The kind comes from the flags here, so this must follow the correction of short records. Flags
  // of 0x10010 give kind 1 and, through GeneratorFlag, a generator.
  if (contents_.Version < FirstKindVersion) info_.Kind = info_.Flags & OldDirectXFlag ? 1 : 0;

  // Saved before the adapter runs, since it takes the name and the kind as variables that it can
  // replace.
  const String oldName = pluginName_;
  const std::int32_t oldKind = info_.Kind;
  std::int32_t kind = info_.Kind;
  if (adapter_.FindAdapted(pluginName_, kind)) {
    info_.Kind = kind;
    contents_.AdaptedFromName = oldName;
    contents_.AdaptedFromKind = oldKind;
  }
  if (!Wants(StateFilePart::Presets)) return;
  TPluginPresetInfo& preset = contents_.Presets.emplace_back();
  preset.Name = displayName_;
  preset.PluginName = pluginName_;
  preset.IsEffect = !(info_.Flags & GeneratorFlag);
  // Native plug-ins can be stored with the effect kind even if they are generators; the flag then
  // decides.
  preset.Kind = info_.Kind == PluginKind::NativeEffect && !preset.IsEffect ? PluginKind::NativeGenerator : info_.Kind;
}

// Completes the plug-in: names the hosted plug-in of a wrapper if requested, then stores the state
// in the last preset.
void Parser::ReadPluginState() {
  if (pluginName_.empty()) pluginName_ = displayName_;
  if (Wants(StateFilePart::Unwrap) && SameText(pluginName_, WrapperPluginName)) {
    TMemoryStream state(events_.Data);
    Unwrap(state);
  }
  // Stores the data of the whole event, so a wrapper's preset keeps the wrapper's state and not
  // only the part of the hosted plug-in.
  if (Wants(StateFilePart::Presets) && Preset()) StoreState(events_.Data);
}

// Replaces the wrapper's name by that of the plug-in inside it and lists that name. If the wrapper
// state cannot be loaded, nothing is listed for this plug-in.
void Parser::Unwrap(TStream& state) {
  const auto wrapped = LoadWrapperStateData(state, false);
  if (!wrapped) return;
  const String wrapperName = pluginName_;
  pluginName_ = wrapped->PluginID.Name;
  // Reads the kind as a signed byte, so that 255 becomes -1.
  const std::int32_t wrappedKind = static_cast<std::int8_t>(wrapped->PluginID.Kind);
  std::int32_t kind = wrappedKind;
  if (adapter_.FindAdapted(pluginName_, kind)) {
    contents_.AdaptedFromName = wrapperName;
    contents_.AdaptedFromKind = wrappedKind;
    // Only an adapted plug-in changes the preset; otherwise it keeps the wrapper as its plug-in
    // name. A display name that differs from the wrapper's name is kept as well.
    if (Preset()) {
      Preset()->PluginName = pluginName_;
      if (Preset()->Name == wrapperName) Preset()->Name = pluginName_;
    }
  }
  const bool decorate = Wants(StateFilePart::Text194) && displayName_ != pluginName_;
  AddPluginName(decorate ? pluginName_ + u" (" + displayName_ + u")" : pluginName_);
}

// Requires a preset. The layout depends on info_.Kind, which ReadPluginInfo has set; for kinds not
// listed, State remains unchanged.
void Parser::StoreState(std::span<const std::byte> state) {
  TPluginPresetInfo& preset = *Preset();
  switch (info_.Kind) {
    case PluginKind::Vst2Effect:
    case PluginKind::Vst2Generator: {
      // Puts the number of whole 32-bit values in front of the data. A state of 10 bytes gives
      // count 2 and 8 copied bytes, and the size is then set to 14, the full length plus the
      // count.
      const auto count = static_cast<std::uint32_t>(state.size() / sizeof(std::uint32_t));
      TMemoryStream list;
      list.Put(count);
      list.Put(state.first(count * sizeof(std::uint32_t)));
      list.SetSize(static_cast<std::int64_t>(state.size() + sizeof count));
      preset.State = list.Take();
      preset.IsParamList = true;
      break;
    }
    case PluginKind::DirectXEffect:
    case PluginKind::NativeEffect:
    case PluginKind::NativeGenerator:
    case PluginKind::DirectXGenerator:
      preset.State.assign(state.begin(), state.end());
      break;
    default:
      break;
  }
}

// Advances the reader past the four bytes. An empty result counts as a mismatch and is not
// compared.
bool TakeMagic(ByteReader& reader, const std::array<char, 4>& magic) {
  const auto bytes = reader.Take(magic.size());
  return !bytes.empty() && std::memcmp(bytes.data(), magic.data(), magic.size()) == 0;
}

// Formats 32 and 48 are accepted in place of each other; any other format must match exactly.
bool AcceptsFormat(int format, int wanted) {
  const auto isInterchangeable = [](int value) { return value == ProjectFormat || value == StateFileFormat; };
  return format == wanted || (isInterchangeable(format) && isInterchangeable(wanted));
}

}  // namespace

StateFileResult ReadStateFile(StringView fileName, int wantedFormat, TStateFileContents& contents) {
  // Parts carries the request in and the result out, so the request must be saved before contents
  // is reset.
  const std::uint32_t wanted = contents.Parts;
  contents = {};
  if (!FileExistsNotDir(fileName)) return StateFileResult::Done;

  const std::vector<std::byte> file = ReadFile(fileName);
  ByteReader reader(file);
  if (file.size() < SmallestFile || !TakeMagic(reader, HeaderMagic)) return StateFileResult::NotAStateFile;
  // The length and the format follow the magic directly, at bytes 4 and 8.
  const auto headerLength = reader.Get<std::int32_t>();
  const int format = reader.Get<std::uint16_t>();
  if (!AcceptsFormat(format, wantedFormat)) return StateFileResult::OtherFormat;
  // A negative length would become a huge offset in the conversion to size_t below.
  if (headerLength < 0) return StateFileResult::NotAStateFile;

  ByteReader data(file);
  // Uses the stored header length, so a longer header is skipped as well. With length 6, the data
  // chunk starts at byte 14.
  data.Skip(ChunkHeaderSize + static_cast<std::size_t>(headerLength));
  if (!TakeMagic(data, DataMagic)) return StateFileResult::NotAStateFile;
  // Skips the stored data length: the events are read to the end of the file.
  data.Skip(sizeof(std::int32_t));
  Parser(data.Take(data.Remaining()), wanted, contents).Run();
  return StateFileResult::Done;
}

// Passes on the exceptions of ReadStateFile. State, IsEffect and IsParamList are reset before
// reading, so they are cleared in that case too.
bool ReadPluginPresetInfo(StringView fileName, TPluginPresetInfo& info) {
  info.IsEffect = false;
  info.IsParamList = false;
  info.State.clear();
  TStateFileContents contents;
  contents.Parts = StateFilePart::PluginNames | StateFilePart::Unwrap | StateFilePart::Presets;
  const StateFileResult result = ReadStateFile(fileName, ProjectFormat, contents);
  if (result != StateFileResult::Done || contents.Presets.empty()) return false;

  info = std::move(contents.Presets.front());
  if (info.Kind == PluginKind::NativeEffect && !info.IsEffect) info.Kind = PluginKind::NativeGenerator;
  // If only one of the two names is known, it serves for both.
  if (info.Name.empty()) {
    info.Name = info.PluginName;
  } else if (info.PluginName.empty()) {
    info.PluginName = info.Name;
  }
  // These values belong to the file as a whole and not to one preset. They must be copied after
  // the assignment above, which replaces the complete info.
  info.AdaptedFromName = std::move(contents.AdaptedFromName);
  info.AdaptedFromKind = contents.AdaptedFromKind;
  info.SampleFileName = std::move(contents.SampleFileName);
  info.SampleParams = contents.SampleParams;
  return true;
}

// Writes at the current position and needs a stream that can seek back. Formats other than
// StateFileFormat receive only the version event.
void WriteSinglePluginStateFile(TStream& stream, int format, const TOVPluginInfo& info) {
  stream.Put(std::as_bytes(std::span(HeaderMagic)));
  stream.Put(HeaderLength);
  stream.Put(static_cast<std::uint16_t>(format));
  stream.Put<std::uint16_t>(2);
  stream.Put<std::uint16_t>(48);
  const std::int64_t dataHeader = stream.Position();
  // Reserves the 8 bytes of the data chunk's header, whose length is known only after the events
  // have been written.
  stream.Put<std::uint64_t>(0);

  TEventWriter events(stream);
  events.WriteText(VersionText, WrittenVersion);
  // Set after the version text, because Parser switches to wide text only once it has read the
  // version.
  events.WideText = true;
  if (format == StateFileFormat) {
    // Checked before FamilyOf is called; a kind outside the range is stored as 0.
    const bool isKnown = info.Kind >= 0 && info.Kind <= PluginKind::Vst3Generator;
    TStoredPluginInfo stored;
    stored.Kind = isKnown ? FamilyOf(info.Kind) : 0;
    stored.Flags = info.IsGenerator ? GeneratorFlag : 0;
    events.WriteText(PluginName, info.PluginName);
    events.WriteData(PluginInfo, std::as_bytes(std::span(&stored, 1)));
    // Can be omitted if the names are equal, because ReadPluginName uses the plug-in name as the
    // display name.
    if (info.DisplayName != info.PluginName) events.WriteText(DisplayName, info.DisplayName);
    // Tests the pointer and not the size: an empty state with a valid pointer still produces an
    // event, a null one does not.
    if (IsNativeKind(info.Kind) && info.State.data()) events.WriteData(PluginState, info.State);
  }
  const std::int64_t end = stream.Position();
  stream.SetPosition(dataHeader);
  stream.Put(std::as_bytes(std::span(DataMagic)));
  // Counts the events without the chunk header: with the header at 14 and the end at 114, the
  // length is 92. The stream is left just behind this header, not at the end of the events.
  stream.Put(static_cast<std::int32_t>(end - dataHeader - static_cast<std::int64_t>(ChunkHeaderSize)));
}

}  // namespace meshlo
