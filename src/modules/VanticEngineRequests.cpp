/*
 * Answers the numbered requests that a native plug-in sends through HandleMessage. Serve supplies
 * the owner, and the request then falls through three switches: Answer takes what changes the
 * plug-in or the graph, AnswerModule takes what the module decides, and AnswerRealHost forwards a
 * fixed list of the rest and answers 0 to other numbers. Work handed to ServeOnMainThread carries
 * copies of its arguments, and the plug-in gets 0 whatever comes of it. Texts go back as addresses
 * in the Answers record of the calling thread, so a later request on that thread may overwrite
 * them.
 */
#include <algorithm>

#include "bindings/ContentLibrary.h"
#include "modules/VanticEngine.h"
#include "modules/VanticPlugin.h"
#include "modules/VanticPluginEditor.h"
#include "toolkit/look/AnimationTimer.h"

// The numbered requests of native plug-ins.

namespace meshlo {

namespace {

// The limit for the text that GetText92 writes into the plug-in's own buffer; it is half of what
// the real host may deliver.
constexpr std::size_t TextBufferSize = 256;
// Used by StopNote when the plug-in gives a release velocity outside 0 to 127.
constexpr std::uint8_t DefaultReleaseVelocity = 64;

/// The channel and key that a plug-in packs into one word, (channel + 16) * 65536 + key.
struct NoteWord {
  std::uint8_t Channel;
  float Key;

  // The mask also removes the added 16, because only the low four bits of the upper part remain.
  // For channel 2 and key 60 the word is 18 * 65536 + 60 = 1179708; shifting gives 18, 18 & 15
  // gives 2, and the low 16 bits give 60.
  explicit NoteWord(std::int64_t word)
      : Channel(static_cast<std::uint8_t>(word >> 16 & 15)), Key(static_cast<float>(word & 0xFFFF)) {}
};

// Pitch starts out equal to the key, since the word has no room for a detuned note.
void PlayNote(TVanticPlugin& owner, std::int64_t word, std::int64_t velocity) {
  const NoteWord note(word);
  owner.NoteOn(
      {.Key = note.Key, .Pitch = note.Key, .Velocity = static_cast<std::uint8_t>(velocity), .Channel = note.Channel});
}

void StopNote(TVanticPlugin& owner, std::int64_t word, std::int64_t releaseVelocity) {
  const NoteWord note(word);
  const bool valid = releaseVelocity >= 0 && releaseVelocity <= 127;
  owner.NoteOff({.Key = note.Key,
                 .ReleaseVelocity = valid ? static_cast<std::uint8_t>(releaseVelocity) : DefaultReleaseVelocity,
                 .Channel = note.Channel});
}

// Names a bus that the module does not know. Outputs after the sends are counted from 1 again, so
// index SendOutputs + 1 gets the number 1.
String DefaultBusName(bool input, std::int64_t index) {
  if (index == 0) return u"Main";
  if (input) return u"Input " + IntToText(index);
  return index <= SendOutputs ? u"Send " + IntToText(index) : u"Output" + IntToText(index - SendOutputs);
}

}  // namespace

// The tag is not needed, because each host object belongs to one owner. After Orphan, or if our
// side fails, Serve makes the answer 0.
std::int64_t TVanticEngine::HandleMessage(std::int64_t /*tag*/, std::int64_t request, std::int64_t index,
                                          std::int64_t value) {
  return Serve([&](TVanticPlugin& owner) { return Answer(owner, request, index, value); });
}

// The lock covers only the lookup. The reference stays valid after it is released, because a
// std::map does not move its elements when other threads insert theirs, and each thread writes
// only to its own record.
TVanticEngine::Answers& TVanticEngine::AnswersOfThread() {
  const std::scoped_lock lock(answersLock_);
  return answers_[std::this_thread::get_id()];
}

// All callers share one buffer per thread, so two texts answered in a row have the same address
// and the second replaces the first.
std::int64_t TVanticEngine::AnswerText(StringView text) {
  Answers& answers = AnswersOfThread();
  CopyUtf8(answers.Text, sizeof answers.Text, text);
  return AddressOf(answers.Text);
}

// Returns 1 if the record was filled. With 0, for an index out of range or a bus without a name,
// the record is left untouched.
std::int64_t TVanticEngine::AnswerBusName(TVanticPlugin& owner, bool input, std::int64_t index, TBusName& record) {
  if (index < 0 || index >= owner.Buses(input).Count()) return 0;
  String name;
  const bool known = owner.module_.GetPortName(input, static_cast<int>(index), name);
  // An empty name that the module reports as known stays empty and leads to the answer 0. The
  // default is only for buses that the module does not know.
  if (name.empty() && !known) name = DefaultBusName(input, index);
  if (name.empty()) return 0;
  CopyUtf8(record.Name, sizeof record.Name - 1, name);
  CopyUtf8(record.LongName, sizeof record.LongName - 1, name);
  record.Flags = 0;
  // The record counts from the bus after the main one: index 0 gives -1 and index 1 gives 0.
  record.Index = static_cast<std::int32_t>(index) - 1;
  return 1;
}

// MenuEntry already points to MenuText of the same record, so only the text and the flags have to
// be set. Returns 0 if the host has no such line.
std::int64_t TVanticEngine::AnswerParamMenuEntry(TVanticPlugin& owner, int param, int item) {
  TParamMenuLine line;
  if (!owner.Host().GetParamMenu(param, item, line)) return 0;
  Answers& answers = AnswersOfThread();
  CopyUtf8(answers.MenuText, sizeof answers.MenuText, line.Text);
  answers.MenuEntry.Flags = line.Flags;
  return AddressOf(&answers.MenuEntry);
}

/// Answers requests that change the plug-in or concern the graph.
std::int64_t TVanticEngine::Answer(TVanticPlugin& owner, std::int64_t request, std::int64_t index, std::int64_t value) {
  TAudioPluginHostIf& host = owner.Host();
  const auto number = static_cast<int>(index);
  switch (request) {
    case HostRequest::ParamMenuCommand:
      ServeOnMainThread(
          [=](TVanticPlugin& plugin) { plugin.Host().ParamMenuCommand(number, static_cast<int>(value)); });
      return 0;
    case HostRequest::EditorResized:
      ServeOnMainThread([](TVanticPlugin& plugin) {
        // LoadPlugin creates the editor after its first messages to the plug-in, so this request
        // can arrive before there is one.
        if (!plugin.Editor) return;
        plugin.Editor->RefreshBounds();
        plugin.Host().EditorResized();
      });
      return 0;
    case HostRequest::PluginChanged:
      // Takes the same path as ParamCountChanged, so that the parameters are read again before the
      // host hears of the change.
      if (value == PluginChange::ParamCount) return Answer(owner, HostRequest::ParamCountChanged, 0, 0);
      if (value == PluginChange::Display) host.PluginChanged(PluginChangeFlag::Display);
      if (value == PluginChange::OutputControllers) host.PluginChanged(PluginChangeFlag::Controllers);
      if (value == PluginChange::VoiceOutputs) host.PluginChanged(PluginChangeFlag::VoiceOutputs);
      return 0;
    case HostRequest::ParamCountChanged:
      owner.ReadParams(false);
      host.PluginChanged(PluginChangeFlag::ParamCount);
      return 0;
    case HostRequest::ParamsAreFloat:
      owner.MarkParamsAsFloat(number, static_cast<int>(value));
      return 0;
    case HostRequest::WantsNotes:
      owner.SetRawMidiInput(value != 0);
      return 0;
    case HostRequest::ProgramCount:
      // The value is clamped while it still has 64 bits. Narrowed first, 4294967297 would turn
      // into 1 instead of the upper limit.
      owner.ProgramCount = static_cast<std::int32_t>(std::clamp<std::int64_t>(value, 0, PluginLimit::Programs));
      host.PluginChanged(PluginChangeFlag::Display);
      return 0;
    case HostRequest::SetDisplayName:
      // The text is read during the request, because the function may run after the plug-in has
      // reused or freed its buffer.
      ServeOnMainThread([name = TextAt(value)](TVanticPlugin& plugin) { plugin.DisplayName = name; });
      return 0;
    case HostRequest::IdleMode:
      owner.idleMode_ = value;
      return 0;
    case HostRequest::ParamMenuEntry:
      return AnswerParamMenuEntry(owner, number, static_cast<int>(value));
    case HostRequest::MessageBox:
      return host.MessageBox(TextAt(index), static_cast<int>(value));
    case HostRequest::NoteOn:
      PlayNote(owner, index, value);
      return 0;
    case HostRequest::NoteOff:
      StopNote(owner, index, value);
      return 0;
    case HostRequest::NoteEvent:
      // The sign selects the action: 100 plays the note with velocity 100, -90 stops it with
      // release velocity 90, and 0 stops it with release velocity 0.
      if (value < 1) {
        StopNote(owner, index, -value);
      } else {
        PlayNote(owner, index, value);
      }
      return 0;
    case HostRequest::ShowHint:
      host.ShowHint(TextAt(value), 1);
      return 0;
    case HostRequest::OutputControllers:
      // While the plug-in is still loading, plug_ is null although requests already arrive.
      if (owner.plug_) owner.CountOutputControllers();
      host.ParamsAdded(number, static_cast<int>(value));
      return 0;
    case HostRequest::LatencyChanged:
      owner.Latency = static_cast<std::int32_t>(std::clamp<std::int64_t>(value, 0, INT32_MAX));
      host.LatencyChanged();
      return 0;
    case HostRequest::SetInfoText:
      ServeOnMainThread([text = TextAt(value)](TVanticPlugin& plugin) {
        plugin.module_.SetInfoText(text);
        plugin.Host().PluginChanged(PluginChangeFlag::InfoText);
      });
      return 0;
    case HostRequest::Sysex:
      host.OutputSysex(number, -1, reinterpret_cast<const void*>(value));
      return 0;
    case HostRequest::CountIO:
      // Index 0 asks for the inputs, any other index for the outputs.
      return owner.Buses(index == 0).Count();
    case HostRequest::InputName:
    case HostRequest::OutputName:
      return AnswerBusName(owner, request == HostRequest::InputName, index, *reinterpret_cast<TBusName*>(value));
    case HostRequest::TimerValue:
      return GetAnimationInterval();
    case HostRequest::GuardServices:
      return AddressOf(OwnGuardServices());
    case HostRequest::StateFailed:
      // Plug-ins send this from within SaveOrLoadState. The state methods of TVanticPlugin clear
      // the flag before that call and read it afterwards.
      owner.stateFailed_ = true;
      return 0;
    case HostRequest::OpenContentPage:
      // Without an address, the page is chosen by the info text that the module already has.
      OpenContentLibraryPage(value ? TextAt(value) : owner.module_.GetInfoText());
      return 0;
    case HostRequest::ShowParamMenu:
      ServeOnMainThread([number](TVanticPlugin& plugin) { plugin.ShowParamMenu(number); });
      return 0;
    default:
      return AnswerModule(owner, request, index, value);
  }
}

/// Answers requests that concern the module.
std::int64_t TVanticEngine::AnswerModule(TVanticPlugin& owner, std::int64_t request, std::int64_t index,
                                         std::int64_t value) {
  TOVPluginHostIf& module = owner.module_;
  switch (request) {
    case HostRequest::BrowsePlugins:
    case HostRequest::ShowPluginPicker:
      ServeOnMainThread([=](TVanticPlugin& plugin) { plugin.module_.RequestForModule(request, index, value); });
      return 0;
    case HostRequest::Request83:
      // Unlike the two requests above, this one needs the module's result, so it is answered on
      // the calling thread.
      return module.RequestForModule(request, index, value);
    case HostRequest::GetFolder:
      return AnswerText(module.GetHostPath(index, value));
    case HostRequest::GetDataFolder:
      return AnswerText(module.GetHostPath(HostFolder::Data, 0));
    case HostRequest::GetFolderWide: {
      const String path = module.GetHostPath(HostFolder::User, index);
      char16_t(&text)[261] = AnswersOfThread().WideText;
      // Leaves room for the final zero: a path of 300 characters is cut to 260. copy_n returns the
      // position after the last copied character, where the zero goes, also for an empty path.
      const std::size_t count = std::min(path.size(), std::size(text) - 1);
      *std::copy_n(path.data(), count, text) = 0;
      return AddressOf(text);
    }
    case HostRequest::ThreadingAllowed:
      ServeOnMainThread([value](TVanticPlugin& plugin) { plugin.module_.SetThreadingAllowed(value != 0); });
      return 0;
    case HostRequest::PluginMessage:
      module.LogMessage(TextAt(value));
      return 0;
    case HostRequest::ShowPluginEditor:
      ServeOnMainThread([value](TVanticPlugin& plugin) { plugin.module_.ShowPluginEditor(value); });
      return 0;
    case HostRequest::SettingsVisible:
      ServeOnMainThread([value](TVanticPlugin& plugin) { plugin.module_.SetSettingsVisible(value != 0); });
      return 0;
    case HostRequest::ForwardKey:
      // The index packs two numbers: 0x20041 is split into 2 and 0x41.
      return module.ForwardKey(static_cast<int>(index >> 16), static_cast<int>(index & 0xFFFF), value);
    case HostRequest::KeystrokePriority:
      module.SetKeystrokePriority(value != 0);
      return 0;
    case HostRequest::PathManager:
      return module.GetPathManager();
    default:
      return AnswerRealHost(module.RealHost(), request, index, value);
  }
}

/// Passes requests on to the real host unchanged. Strings are copied in our guarded code, where a bad address from the
/// plug-in does no harm.
std::int64_t TVanticEngine::AnswerRealHost(const TRealHost& host, std::int64_t request, std::int64_t index,
                                           std::int64_t value) {
  switch (request) {
    case HostRequest::Request16:
    case HostRequest::Request17:
    case HostRequest::HostTime:
    case HostRequest::HostTime2:
    case HostRequest::Request59:
    case HostRequest::Request60:
    case HostRequest::FileDraggedOut:
    case HostRequest::Request64:
    case HostRequest::Request66:
    case HostRequest::EditorWindow:
      // The result of the real host is dropped for this group, while the next group passes it
      // back.
      host.Request(request, index, value);
      return 0;
    case HostRequest::GetWindow:
    case HostRequest::ModulesChanged:
    case HostRequest::PluginMenuLayout:
    case HostRequest::Request84:
    case HostRequest::Translator:
      return host.Request(request, index, value);
    case HostRequest::Request32:  // a flag: only 1 stands for true
      host.Request(request, index == 1, HostText(TextAt(value)));
      return 0;
    case HostRequest::Request42:
    case HostRequest::Request43:
    case HostRequest::ShowInBrowser:
    case HostRequest::Request70:
      // The converted text is a temporary that lives until the end of the statement, so its
      // address is good only during the request.
      host.Request(request, index, HostText(TextAt(value)));
      return 0;
    case HostRequest::ReportException:
      host.Request(request, HostText(TextAt(index)), HostText(TextAt(value)));
      return 0;
    case HostRequest::Request7:
    case HostRequest::AbsoluteFileName:
    case HostRequest::StoredFileName:
      // The text is copied on the way in and again on the way out, so the plug-in gets an address
      // in our buffer, not one in the memory of the real host.
      return AnswerText(TextAt(host.Request(request, index, HostText(TextAt(value)))));
    case HostRequest::Request61:
      // The assignment returns the member, so the address belongs to the stored string and not to
      // a temporary. This answer has no fixed length limit, but its address can change with the
      // next such request.
      return AddressOf((AnswersOfThread().RequestText = ToUtf8(TextAt(host.Request(request, index)))).c_str());
    case HostRequest::HostRange: {
      std::int64_t range[2] = {};
      const bool answered = host.Request(request, index, AddressOf(range)) != 0;
      // A plug-in may pass 0 to learn only whether there is a range. If the real host writes
      // nothing, the plug-in receives two zeros.
      if (value) std::copy_n(range, 2, reinterpret_cast<std::int64_t*>(value));
      return answered;
    }
    case HostRequest::GetText92: {
      char text[512] = {};
      host.Request(request, 0, AddressOf(text));
      // Ends the text even if the real host filled the whole array.
      text[sizeof text - 1] = 0;
      CopyUtf8(reinterpret_cast<char*>(value), TextBufferSize, ToUtf16(text));
      return 0;
    }
    default:
      return 0;
  }
}

}  // namespace meshlo
