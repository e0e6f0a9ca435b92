/*
 * Answers the calls that a plug-in makes to its host. Numbered requests enter at HandleMessage,
 * which offers them to WindowRequest and then falls back on the switch in Answer; the other calls
 * have methods of their own, many of which just log the call and return a neutral value. Texts for
 * the user end in PrintMessage or PassHint, which hold them back while the main thread is quiet.
 * Song times are derived from Position, and one recursive mutex serves both pairs of lock calls.
 */
#include "host/HostObject.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "runtime/MainQueue.h"
#include "runtime/Text.h"

namespace meshlo::host {
namespace {

constexpr std::size_t NameBufferSize = 256;
// The result of Tell when no box can be opened and the style is neither Question nor Replace.
constexpr std::int64_t OkButton = 1;

/// Adds frames with gains that change gradually to their targets. `Channels`: 1 for a mono source, 2 for a stereo
/// source.
template <int Channels>
void AddRamped(const float* source, float* destination, int frames, float targetLeft, float targetRight,
               float* currentLeft, float* currentRight) {
  // Avoids a division by zero below. The current gains stay as they are, so the next block with
  // frames still makes the whole ramp.
  if (frames < 1) return;
  float left = *currentLeft;
  float right = *currentRight;
  // From 0 to 1 in 4 frames the step is 0.25 and the frames get 0, 0.25, 0.5 and 0.75. The target
  // is stored after the loop instead of the sum, so that rounding errors do not add up over many
  // blocks.
  const float stepLeft = (targetLeft - left) / static_cast<float>(frames);
  const float stepRight = (targetRight - right) / static_cast<float>(frames);
  for (int i = 0; i < frames; ++i) {
    destination[2 * i] += source[Channels * i] * left;
    // With one channel this reads sample i again, with two it reads 2 * i + 1. The destination is
    // interleaved stereo in both cases and is added to, not overwritten.
    destination[2 * i + 1] += source[Channels * i + Channels - 1] * right;
    left += stepLeft;
    right += stepRight;
  }
  *currentLeft = targetLeft;
  *currentRight = targetRight;
}

/// Removes the names of the plug-ins that pass on a message. The message itself starts with the name of the hosted
/// plug-in.
std::string RemoveSenders(std::string_view text) {
  const std::string senders[] = {std::string("Meshlo") + SenderEnd, std::string("Vantic Wrapper") + SenderEnd};
  // Repeats because a message may have passed through several senders, in either order. Each pass
  // shortens the text, so the loop ends.
  while (true) {
    const auto sender = std::ranges::find_if(senders, [text](std::string_view s) { return text.starts_with(s); });
    if (sender == std::end(senders)) return std::string(text);
    text.remove_prefix(sender->size());
  }
}

/// Converts the marks at the start of a hint to text. "^" and a letter is an icon and is removed, "^." and a letter
/// from "a" to "u" is a progress, and text between "^^" and "^" is a keyboard shortcut.
std::string PlainHint(std::string_view text) {
  std::string addition;
  // Several marks may follow each other; the last progress or shortcut wins, as it replaces the
  // addition. A single "^" without a second character stays in the text.
  while (text.size() >= 2 && text[0] == '^') {
    const char mark = text[1];
    text.remove_prefix(2);
    if (mark == '.' && !text.empty()) {
      // "^.k" is 10 steps after "a" and gives " (50%)". Characters outside "a" to "u" are clamped
      // to 0% or 100%.
      addition = " (" + std::to_string(5 * std::clamp(text[0] - 'a', 0, 20)) + "%)";
      text.remove_prefix(1);
    } else if (const std::size_t end = text.find('^'); mark == '^' && end != std::string_view::npos) {
      // "^^Ctrl+S^Save" becomes "Save (Ctrl+S)". Without the closing "^", just the two marks are
      // dropped and the rest remains as text.
      addition = " (" + std::string(text.substr(0, end)) + ")";
      text.remove_prefix(end + 1);
    }
  }
  return std::string(text) + addition;
}

/// Replaces control characters, which a terminal would execute. Names come from projects and plug-ins.
std::string RemoveControlCharacters(const std::string& text) {
  // Works on UTF-16, because in UTF-8 the bytes 0x80 to 0x9F are also parts of ordinary letters,
  // which a test of single bytes would destroy.
  String plain = ToUtf16(text);
  std::ranges::replace_if(
      plain, [](char16_t c) { return (c < u' ' && c != u'\n') || (c >= 0x7F && c < 0xA0); }, u'?');
  return ToUtf8(plain);
}

/// Returns whether a message reports a problem. Texts of hosted plug-ins, which begin with the plug-in's name, do not.
bool IsProblem(std::string_view text) { return text.find(SenderEnd) == std::string_view::npos; }

/// Converts the format of message boxes to plain text: "title|message", with bars around names, and Windows line ends.
std::string PlainMessage(const char* text) {
  std::string plain = text ? text : "";
  std::erase(plain, '\r');
  // The first bar must be handled before the others become quotes: "Error|Cannot load |Reverb|"
  // turns into: Error: Cannot load "Reverb".
  if (const std::size_t title = plain.find('|'); title != std::string::npos) plain.replace(title, 1, ": ");
  std::ranges::replace(plain, '|', '"');
  return plain;
}

}  // namespace

std::int64_t HostObject::HandleMessage(std::int64_t tag, std::int64_t request, std::int64_t index, std::int64_t value) {
  Log.Request(tag, request, index, value);
  // An answer of 0 still counts as an answer; just an empty optional passes the request on to
  // Answer.
  if (WindowRequest) {
    if (const auto answer = WindowRequest(request, index, value)) return *answer;
  }
  return Answer(request, index, value);
}

std::int64_t HostObject::Tell(const char* message, std::int64_t style) {
  const std::string text = PlainMessage(message);
  if (style == MessageStyle::Error || style == MessageStyle::Warning) HasProblem = true;
  // Without a box, because of the thread, quiet mode or a missing Ask, the message is printed and
  // a default button is returned.
  const bool canAsk = Ask && MainQueue::OnMainThread() && !IsQuiet;
  // A question that appears in a box is not printed as well. Other messages are printed even if a
  // box follows.
  if (!canAsk || !MessageStyle::IsQuestion(style)) PrintMessage(text);
  if (canAsk) return Ask(text, style);
  return style == MessageStyle::Question || style == MessageStyle::Replace ? MessageStyle::NoButton : OkButton;
}

void HostObject::PrintMessage(const std::string& text) {
  // The thread is tested first, so other threads touch neither IsQuiet nor the set, which have no
  // lock, and their messages are not held back. A problem is remembered only when it is reported
  // in quiet mode; insert fails for a repeated text and hides it.
  if (MainQueue::OnMainThread() && IsQuiet && (!IsProblem(text) || !reportedProblems_.insert(text).second)) return;
  if (Message && !text.empty()) Message(RemoveControlCharacters(text));
}

void HostObject::PassHint(const char* text) const {
  if (MainQueue::OnMainThread() && IsQuiet) return;
  // A null text becomes an empty hint, which is passed on, whereas PrintMessage drops empty texts.
  if (Hint) Hint(PlainHint(text ? text : ""));
}

// Returns a reference to a member, not a copy, because Answer gives the plug-in the address of its
// characters. That address is valid until the string is changed or destroyed.
const std::string& HostObject::FolderOf(std::int64_t index, std::int64_t value) const {
  const std::string* folder = &MainFolder;
  if (index == HostFolder::Data) folder = &DataFolder;
  if (index == HostFolder::PluginDatabase) folder = &DatabaseFolder;
  if (index == HostFolder::User) folder = value ? &GeneratorsFolder : &EffectsFolder;
  // An index that matches none of the cases also ends up with MainFolder.
  return folder->empty() ? MainFolder : *folder;
}

// Depending on the request, index and value are plain numbers or addresses, so each case must cast
// the right one: MessageBox has its text in index, ShowHint in value.
std::int64_t HostObject::Answer(std::int64_t request, std::int64_t index, std::int64_t value) {
  switch (request) {
    case HostRequest::AbsoluteFileName:
    case HostRequest::StoredFileName:
      return value;  // full paths are stored
    case HostRequest::MessageBox:
      return Tell(reinterpret_cast<const char*>(index), value);
    case HostRequest::GetFolder:
      return AddressOf(FolderOf(index, value).c_str());
    case HostRequest::HostTime: {
      // With selector 1, the time is in milliseconds, otherwise in samples.
      const double samples = static_cast<double>(Position.load());
      // At position 22050 and a rate of 44100, selector 1 gives 500 and any other selector 22050.
      const double time = index == 1 ? samples * 1000.0 / Rate : samples;
      if (value) std::memcpy(reinterpret_cast<void*>(value), &time, sizeof time);
      return 0;
    }
    case HostRequest::PluginMenuLayout:
      return static_cast<std::int64_t>(PluginMenuLayout::SubMenus);
    case HostRequest::PluginMessage: {
      // The senders must be removed before the search for a space: "Vantic Wrapper" contains one,
      // and would let names of calls through.
      const std::string text = RemoveSenders(reinterpret_cast<const char*>(value));
      // Names of calls, such as "SetCurrentPreset(2)", are only useful in a log.
      if (text.find(' ') == std::string::npos) return 0;
      // A text that still contains SenderEnd comes from a hosted plug-in. It is printed, but does
      // not mark the project as having a problem.
      if (IsProblem(text)) HasProblem = true;
      PrintMessage(text);
      return 0;
    }
    case HostRequest::ShowHint:
      PassHint(reinterpret_cast<const char*>(value));
      return 0;
    case HostRequest::ReportException:
      HasProblem = true;
      PrintMessage(reinterpret_cast<const char*>(index));
      return 0;
    case HostRequest::LatencyChanged:
      Latency = value;
      return 0;
    case HostRequest::CountIO:
      return index == 0 ? Inputs : Outputs;
    case HostRequest::InputName:
    case HostRequest::OutputName: {
      const int count = request == HostRequest::InputName ? Inputs : Outputs;
      // For a bus that does not exist, the buffer is left untouched.
      if (index < 0 || index >= count) return 0;
      // Three inputs are called "Main", "Bus 1" and "Bus 2".
      const std::string name = index == 0 ? "Main" : "Bus " + std::to_string(index);
      CopyUtf8(reinterpret_cast<char*>(value), NameBufferSize, std::string_view(name));
      return 1;
    }
    case HostRequest::PathManager:
      return AddressOf(PathManager);
    case HostRequest::GetText92:
      CopyUtf8(reinterpret_cast<char*>(value), 1, std::string_view());
      return 0;
    default:
      return 0;
  }
}

void HostObject::NotifyParamChanged(std::int64_t tag, std::int32_t index, std::int32_t value) {
  Log.Call("NotifyParamChanged", tag, index, value);
}

void HostObject::ShowHint(std::int64_t tag, const char* text) {
  Log.Call("ShowHint", tag, text);
  PassHint(text);
}

void HostObject::PanVolumeToLevelsInt(std::int32_t pan, float volume, float* left, float* right) {
  Log.Call("PanVolumeToLevelsInt", pan, volume, left, right);
  // Maps -64 to 64 onto a quarter circle, which keeps the sum of the squared levels constant. Pan
  // 0 gives both sides about 0.707 of the volume, -64 gives the left side all of it.
  const float angle = (static_cast<float>(pan) / 64.0f + 1.0f) * (std::numbers::pi_v<float> / 4.0f);
  *left = volume * std::cos(angle);
  *right = volume * std::sin(angle);
}

void HostObject::PanVolumeToLevels(float pan, float volume, float* left, float* right) {
  Log.Call("PanVolumeToLevels", pan, volume, left, right);
  // The same curve for a pan from -1 to 1: 0.5 gives about 0.383 left and 0.924 right, as 32 does
  // in PanVolumeToLevelsInt.
  const float angle = (pan + 1.0f) * (std::numbers::pi_v<float> / 4.0f);
  *left = volume * std::cos(angle);
  *right = volume * std::sin(angle);
}

void HostObject::ReleaseVoice(std::int64_t voice) { Log.Call("ReleaseVoice", voice); }

void HostObject::DeleteVoice(std::int64_t voice, std::int64_t flags) { Log.Call("DeleteVoice", voice, flags); }

std::int64_t HostObject::HostVoiceEvent(std::int64_t voice, std::int64_t event, std::int64_t value,
                                        std::int64_t flags) {
  Log.Call("HostVoiceEvent", voice, event, value, flags);
  return 0;
}

void HostObject::LockProcessing() {
  Log.Call("LockProcessing");
  // The mutex is recursive, so a thread may lock again while it holds the lock, but each lock
  // needs its own unlock on the same thread.
  processLock_.lock();
}

void HostObject::UnlockProcessing() {
  Log.Call("UnlockProcessing");
  processLock_.unlock();
}

void HostObject::SendMIDIOut(std::int64_t tag, std::uint32_t message) { Log.Call("SendMIDIOut", tag, message); }

void HostObject::HostCall23(std::int64_t tag, std::uint32_t message) { Log.Call("HostCall23", tag, message); }

void HostObject::AddMonoToStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                                       float targetRight, float* currentLeft, float* currentRight) {
  Log.Call("AddMonoToStereoRamped", source, destination, frames, targetLeft, targetRight, currentLeft, currentRight);
  AddRamped<1>(source, destination, frames, targetLeft, targetRight, currentLeft, currentRight);
}

void HostObject::AddStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                                 float targetRight, float* currentLeft, float* currentRight) {
  Log.Call("AddStereoRamped", source, destination, frames, targetLeft, targetRight, currentLeft, currentRight);
  AddRamped<2>(source, destination, frames, targetLeft, targetRight, currentLeft, currentRight);
}

std::int64_t HostObject::PromptText(std::int64_t tag, char* text, std::int64_t value, std::int64_t flags) {
  Log.Call("PromptText", tag, text, value, flags);
  return 0;
}

std::int64_t HostObject::HostCall27(std::int64_t index, std::int64_t value) {
  Log.Call("HostCall27", index, value);
  return 0;
}

std::int64_t HostObject::HostCall28(std::int64_t index, std::int64_t value) {
  Log.Call("HostCall28", index, value);
  return 0;
}

std::int64_t HostObject::GetSongTimeInt() {
  Log.Call("HostCall29");
  // The position in frames, without conversion to another unit. The log lists this call as
  // HostCall29.
  return Position;
}

double HostObject::GetSongTime(std::int64_t value) {
  Log.Call("HostCall30", value);
  return static_cast<double>(Position.load());
}

std::int64_t HostObject::HostCall31(std::int64_t value) {
  Log.Call("HostCall31", value);
  return 0;
}

void HostObject::SendParamValueOut(std::int64_t tag, std::int32_t index, std::int32_t value) {
  Log.Call("SendParamValueOut", tag, index, value);
}

float* HostObject::HostCall33(std::int32_t index) {
  Log.Call("HostCall33", index);
  return nullptr;
}

void HostObject::HostCall34() { Log.Call("HostCall34"); }

void HostObject::HostCall35() { Log.Call("HostCall35"); }

std::int64_t HostObject::HostCall36(std::int64_t buffer, void* record) {
  Log.Call("HostCall36", buffer, record);
  return 0;
}

void HostObject::RenderFromWaveTable(std::int32_t group, std::int32_t curve, float* destination, std::int32_t count,
                                     float a, float b, float c) {
  Log.Call("RenderFromWaveTable", group, curve, destination, count, a, b, c);
}

float* HostObject::GetOutputBufferPtr(std::int32_t index) {
  Log.Call("GetOutputBufferPtr", index);
  return nullptr;
}

float* HostObject::GetOutputBufferPtrEx(std::int64_t tag, std::int32_t index) {
  Log.Call("GetOutputBufferPtrEx", tag, index);
  return nullptr;
}

std::int32_t HostObject::ShowRenameDialog(std::int32_t x, std::int32_t y, const char* caption, char* name,
                                          std::uint32_t* color) {
  Log.Call("ShowRenameDialog", x, y, caption, name, color);
  // The edit is made on a copy, so the caller's name is unchanged if the user cancels. Both name
  // and caption must be valid texts, since they are converted to strings.
  std::string edited = name;
  // Without an EditName handler the plug-in gets the same answer as after a cancel.
  if (!EditName || !EditName(x, y, caption, edited)) return 0;
  constexpr std::size_t renameBufferSize = 512;
  // The call does not pass a buffer size, so the caller's buffer is taken to have 512 bytes. The
  // color is left as it was.
  CopyUtf8(name, renameBufferSize, std::string_view(edited));
  return 1;
}

void HostObject::HostCall41() { Log.Call("HostCall41"); }

void HostObject::HostCall42() { Log.Call("HostCall42"); }

std::int64_t HostObject::HostCall43(std::int64_t index, std::int64_t value, void* record) {
  Log.Call("HostCall43", index, value, record);
  return 0;
}

void HostObject::LockVoices(std::int64_t tag) {
  Log.Call("LockVoices", tag);
  // This is the mutex of LockProcessing, and the tag does not select another one. A thread that
  // holds one of the two locks can therefore take the other without blocking itself.
  processLock_.lock();
}

void HostObject::UnlockVoices(std::int64_t tag) {
  Log.Call("UnlockVoices", tag);
  processLock_.unlock();
}

std::int64_t HostObject::LockStatic(std::int64_t value) {
  Log.Call("HostCall47", value);
  return 0;
}

std::int64_t HostObject::UnlockStatic(std::int64_t value) {
  Log.Call("HostCall48", value);
  return 0;
}

// The render call provides all buffers, so the record stays unchanged.
void HostObject::GetInputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) {
  Log.Call("GetInputBufferInfo", tag, index, record);
}

void HostObject::GetOutputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) {
  Log.Call("GetOutputBufferInfo", tag, index, record);
}

std::int64_t HostObject::CreateOutputVoice(TVoiceParams* params, std::int32_t output, std::int64_t plugVoice) {
  Log.Call("CreateOutputVoice", params, output, plugVoice);
  // No voice is created and params is not read. The result is -1 here, not the 0 of the other
  // calls without a function.
  return -1;
}

// Look for PlayOutputVoice in the log to find this call.
void HostObject::SendOutputNoteOff(std::int64_t voice) { Log.Call("PlayOutputVoice", voice); }

void HostObject::ReleaseOutputVoice(std::int64_t voice) { Log.Call("ReleaseOutputVoice", voice); }

std::int64_t HostObject::HostCall54() {
  Log.Call("HostCall54");
  return 0;
}

std::int64_t HostObject::HostCall55(std::int64_t code, std::int64_t index, const char* text, char* buffer,
                                    std::int64_t a, std::int64_t b, std::int64_t c, std::int64_t d, std::int64_t e) {
  Log.Call("HostCall55", code, index, text, buffer, a, b, c, d, e);
  return 0;
}

// Unlike LockProcessing, this does not take processLock_, so it holds up no other thread.
void HostObject::SuspendProcessing() { Log.Call("SuspendProcessing"); }

void HostObject::ResumeProcessing() { Log.Call("ResumeProcessing"); }

}  // namespace meshlo::host
