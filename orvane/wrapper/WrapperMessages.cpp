/*
 * Receives the host's messages and events on behalf of the hosted plug-in. HandleMessage first
 * deals with messages that make sense without a plug-in, such as creating one or changing a
 * setting, and hands the rest to the base class if none is loaded. Settings are stored in the
 * wrapper as well as passed on, so that they outlast the plug-in. Changes that rendering must not
 * see halfway are made under the render lock, while IdleTick does the regular work for the editor
 * and latency.
 */
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <optional>

#include "bindings/BridgeObjects.h"
#include "hosting/Midi.h"
#include "hosting/PluginKinds.h"
#include "hosting/WrapperState.h"
#include "platform/DecimalPoint.h"
#include "platform/FileNames.h"
#include "runtime/MainQueue.h"
#include "wrapper/Wrapper.h"

// Handles the host's numbered messages.

namespace meshlo {

/// Returns the size of the pieces in which a block is rendered. Some plug-ins overrun their own buffers if a block has
/// more than 4096 frames. Others always compute the full block size, so pieces are equal if possible. They are also
/// multiples of 8 frames, because some plug-ins accept nothing else.
static std::int32_t GetPieceSize(std::int32_t block) {
  constexpr std::int32_t longest = 4096, unit = 8;
  // The fewest pieces that respect the limit: 1 for up to 4096 frames, 2 for 4097 to 8192. The
  // block must have at least 1 frame.
  const std::int32_t fewest = (block - 1) / longest + 1;
  for (std::int32_t pieces = fewest; pieces <= 8 * fewest; ++pieces) {
    // A block of 6000 frames gives 2 pieces of 3000. With 10000 frames, 3 and 4 pieces fail
    // because 24 and 32 do not divide the block, but 5 pieces of 2000 work.
    if (block % (pieces * unit) == 0) return block / pieces;
  }
  // No equal split was found, so the size is rounded up to a multiple of 8 and the last piece is
  // shorter. 441 frames give 448, and 5001 frames give 2504, of which two pieces cover the block.
  return ((block - 1) / fewest / unit + 1) * unit;
}

std::int64_t TVanticWrapper::HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) {
  const auto number = static_cast<std::int32_t>(value);
  switch (id) {
    case PlugMessage::CreateModule: {
      const auto& request = *reinterpret_cast<const TWrapRequest*>(value);
      TPluginRecord record = MakePluginRecord(request.Kind, ToUtf16(request.Name), ToUtf16(request.FileName));
      if (request.Identity) {
        // Overwrites the end of the record, from the offset on, with the identity in the request.
        // The request must therefore supply that many bytes in the same layout.
        std::memcpy(reinterpret_cast<std::byte*>(&record) + PluginIdentityOffset, request.Identity,
                    sizeof record - PluginIdentityOffset);
      }
      if (!Create(record)) return -1;
      ProbeLatency();
      return 0;
    }
    case PlugMessage::SampleRate:
    case PlugMessage::BlockSize:
    case PlugMessage::TimeSignature:
    case PlugMessage::Playing:
    case PlugMessage::SongPosition:
    case PlugMessage::Active:
    case PlugMessage::ProcessMode:
    case PlugMessage::HostLatencies: {
      const bool newTime = id == PlugMessage::Playing || id == PlugMessage::SongPosition;
      // The host is asked before the lock is taken, so that rendering is held up only while the
      // new time is stored.
      const double time = newTime ? GetHostSongTime() : 0;
      const RenderLock lock(Host);
      if (newTime) SetSongTime(time);
      // Must be compared before ApplySetting, which stores the new rate and would make both sides
      // equal.
      const bool newRate = id == PlugMessage::SampleRate && number != settings_.SampleRate;
      ApplySetting(id, index, value);
      if (newRate) ProbeLatency();
      return 0;
    }
    case PlugMessage::SkippedFrames:
      AdvancePosition(number);
      return 0;
    case PlugMessage::ParamInfo:
      return ParamInfoFlag::Float;
    default:
      break;
  }
  // From here on, the cases use hosted_ without testing it.
  if (!hosted_) return TNativeVanticPlug::HandleMessage(id, index, value);
  switch (id) {
    case PlugMessage::Reset: {
      const ProcessingPause pause(*hosted_);  // some plug-ins reallocate everything
      hosted_->Reset();
      return 0;
    }
    case PlugMessage::IOChanged:
      PrepareBuffers();
      return TNativeVanticPlug::HandleMessage(id, index, value);
    case PlugMessage::SelectProgram: {
      const ProcessingPause pause(*hosted_);  // some plug-ins access the state of the previous program
      const DecimalPoint decimalPoint;
      // An ordinary error becomes a message to the host and the result is still 0. A crash leaves
      // this function as an exception.
      ReportProblems([&] { hosted_->SetCurrentProgram(static_cast<int>(index)); });
      return 0;
    }
    case PlugMessage::FileDropped:
    case PlugMessage::SavePresetFile: {
      if (!value) return 0;
      const String path = ToUtf16(reinterpret_cast<const char*>(value));
      try {
        const DecimalPoint decimalPoint;
        if (id == PlugMessage::FileDropped) return LoadFile(path);
        SaveFile(path);
      } catch (const Exception& problem) {  // includes crashes of the plug-in, after most of which it can continue
        hostIf_.MessageBox(ExtractFileName(path) + u": " + problem.Message(), static_cast<int>(MessageStyle::Warning));
        // The user sees the message first. If the plug-in cannot continue, the next block then
        // throws, which tells the host as well.
        if (hosted_->HasFailed()) FailNextBlock(problem.Message());
      }
      return 0;
    }
    case PlugMessage::PresetFormats:
      return hosted_->PresetFormats();
    case PlugMessage::IsInstrument:
      return hosted_->IsGenerator;
    case PlugMessage::SendsNotes:
      return hosted_->SendsNotes;
    case PlugMessage::FollowsMidi:
      return (hosted_->GetParamFlags(static_cast<int>(index)) & ParamFlag::FollowsMidi) != 0;
    case PlugMessage::ComparePlugin: {
      // A copy, because LocatePlugin may change the record to describe an installed plug-in. For
      // that reason the format is also compared again after that call, not remembered.
      TWrapperContents state = *reinterpret_cast<const TWrapperContents*>(value);
      const auto isOtherFormat = [&] { return FamilyOf(state.Plugin.Kind) != FamilyOf(record_.Kind); };
      bool isInstalled = false;
      if (isOtherFormat()) ReportProblems([&] { isInstalled = LocatePlugin(state.Plugin, state.UniqueId); });
      if (isOtherFormat() && !MayBeSameVendor(state.Vendor, hosted_->Vendor)) return PluginDifference::OtherPlugin;
      // The vendors may match at this point. The difference in format is reported only if the
      // plug-in was located.
      if (isOtherFormat()) return isInstalled ? PluginDifference::OtherFormat : PluginDifference::None;
      TWrapperContents own;
      own.Plugin = record_;
      // Without an identifier, the paths are compared. Such a plug-in accepts all presets.
      std::ranges::copy(state.Plugin.Path, own.Plugin.Path);
      own.UniqueId = hosted_->GetUniqueID();
      return AreSamePlugin(state, own) ? PluginDifference::None : PluginDifference::OtherPlugin;
    }
    case PlugMessage::ShowEditor:
      ShowEditor(static_cast<TViewHandle>(value));
      return 0;
    case PlugMessage::EditorSize:
      // Both arguments are pointers here, and index carries the first one.
      GetEditorSize(*reinterpret_cast<TEditorSizeLimits*>(index), *reinterpret_cast<TEditorSizeStep*>(value));
      return 0;
    case PlugMessage::HostValue20:
      hosted_->SetHostValue20(std::bit_cast<float>(number));
      return 0;
    case PlugMessage::TickRate:
      hosted_->SetTickRate(number);
      return 0;
    case PlugMessage::EditorFlag:
      hosted_->SetEditorFlag(value != 0);
      return 0;
    case PlugMessage::SettingsVisible:
      hosted_->SetSettingsVisible(value != 0);
      return 0;
    case PlugMessage::EditorKeyDown:
    case PlugMessage::EditorKeyUp: {
      // The low 16 bits of index are the key and the next 16 bits the character. 0x00610041 gives
      // key 0x41 and the character 'a'.
      const TPluginKeyEvent key{static_cast<std::uint16_t>(index), static_cast<std::uint32_t>(value),
                                static_cast<char16_t>(index >> 16)};
      return id == PlugMessage::EditorKeyDown ? hosted_->KeyDown(key) : hosted_->KeyUp(key);
    }
    case PlugMessage::EditorWheel:
      return hosted_->MouseWheel(static_cast<int>(index));
    default:
      return TNativeVanticPlug::HandleMessage(id, index, value);
  }
}

/// Applies a setting between two blocks. Without a hosted plug-in, the setting is kept for the next one.
void TVanticWrapper::ApplySetting(std::int64_t id, std::int64_t index, std::int64_t value) {
  // The caller holds the render lock. Values that cannot be used return early and leave the
  // previous setting in force.
  const auto number = static_cast<std::int32_t>(value);
  switch (id) {
    case PlugMessage::SampleRate:
      if (number < 2) return;
      // Keeps the same moment in the song, so it needs the old rate and must precede the next
      // line. 44100 samples at 44100 Hz become 48000 samples at 48000 Hz.
      position_.Samples = std::llrint(static_cast<double>(position_.Samples) * number / settings_.SampleRate);
      settings_.SampleRate = number;
      if (hosted_) hosted_->SetSampleRate(number);
      return;
    case PlugMessage::BlockSize:
      if (number < 1) return;
      // The size of a piece is stored, not the host's block size. The hosted plug-in is told 3000
      // if the host announces 6000.
      settings_.BlockSize = GetPieceSize(number);
      if (hosted_) hosted_->SetBlockSize(settings_.BlockSize);
      // Follows the call to the plug-in, so that its buses are activated with the new size already
      // set.
      PrepareBuffers();
      return;
    case PlugMessage::TimeSignature: {
      const auto& signature = *reinterpret_cast<const TTimeSignature*>(value);
      if (!signature.IsUsable()) return;
      settings_.StepsPerBar = signature.StepsPerBar;
      settings_.StepsPerBeat = signature.StepsPerBeat;
      settings_.PPQ = signature.TicksPerQuarter;
      if (hosted_) hosted_->SetTimeSignature(signature.StepsPerBar, signature.StepsPerBeat, signature.TicksPerQuarter);
      return;
    }
    case PlugMessage::Playing:
      playing_ = value != 0;
      if (hosted_) hosted_->SetPlaying(playing_);
      return;
    case PlugMessage::SongPosition:
      // The value is not used, because HandleMessage has already moved position_ to the host's
      // song time.
      if (hosted_) hosted_->SetSongPosition(position_.Samples, true);
      return;
    case PlugMessage::Active:
      active_ = value != 0;
      if (hosted_) hosted_->SetActive(active_);
      return;
    case PlugMessage::ProcessMode:
      processMode_ = number;
      if (hosted_) hosted_->SetProcessMode(number);
      return;
    case PlugMessage::HostLatencies:
      // The input latency arrives in index and the output latency in value.
      inputLatency_ = static_cast<std::int32_t>(index);
      outputLatency_ = number;
      if (hosted_) hosted_->SetIOLatency(inputLatency_, outputLatency_);
      return;
    default:
      return;
  }
}

void TVanticWrapper::ShowEditor(TViewHandle parent) {
  editorParent_ = parent;
  // Stays null if the plug-in has no editor or the editor did not open. FollowEditorWindow relies
  // on that to do nothing.
  EditorHandle = nullptr;
  TBaseAudioPluginEditor* const editor = hosted_->Editor.get();
  if (!editor) return;
  if (parent) {
    editor->Open(parent, 0, 0);
  } else {
    editor->Close();
  }
  EditorHandle = editor->IsOpen ? reinterpret_cast<void*>(editor->GetViewHandle()) : nullptr;
}

/// Resizes the editor to fit its window, which the host has resized, as far as the editor's limits allow.
void TVanticWrapper::FollowEditorWindow() {
  TBaseAudioPluginEditor* editor = EditorHandle ? hosted_->Editor.get() : nullptr;
  if (!editor) return;
  const TPoint size = GetVstWindowSize(EditorHandle);
  // IdleTick calls this again and again, so an unchanged size must end here without a request to
  // the host.
  if (size.X == editor->Width && size.Y == editor->Height) return;
  TEditorSizeLimits limits;
  TEditorSizeStep step;
  editor->GetSizeLimits(limits, step);
  // The inner maximum keeps the upper limit from falling below the lower one, for which std::clamp
  // is undefined. Limits of 300 and 0 give a width of 300.
  int width = std::clamp(size.X, limits.MinWidth, std::max(limits.MinWidth, limits.MaxWidth));
  int height = std::clamp(size.Y, limits.MinHeight, std::max(limits.MinHeight, limits.MaxHeight));
  editor->SetBounds(editor->Left, editor->Top, width, height);
  Request(HostRequest::EditorResized);
}

void TVanticWrapper::GetEditorSize(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  // Without an editor, the caller's values stay as they are.
  if (hosted_->Editor) hosted_->Editor->GetSizeLimits(limits, step);
}

std::int32_t TVanticWrapper::HandleHostEvent(std::int32_t event, std::int32_t value, std::int32_t) {
  const RenderLock lock(Host);
  if (event == HostEvent::Tempo) {
    const auto tempo = std::bit_cast<float>(value);
    // Written this way to reject NaN too, for which every comparison is false.
    if (!(tempo > 0)) return 0;
    // The tempo is kept for the next plug-in. Polyphony and pitch are not stored, so without a
    // plug-in they are dropped.
    settings_.Tempo = tempo;
    if (hosted_) hosted_->SetTempo(tempo);
  } else if (event == HostEvent::Polyphony && hosted_) {
    hosted_->SetPolyphony(value);
  } else if (event == HostEvent::Pitch && hosted_) {
    hosted_->SetPitchBend(value);
  }
  return 0;
}

void TVanticWrapper::RunMenuItem(TMenuItemList& items, int index) {
  if (!hosted_) return;
  try {
    // The item may delete the hosted plug-in, so nothing after this call may use it.
    hosted_->ExecuteParamMenuItem(items, index);
  } catch (const EForeignCode& error) {
    FailNextBlock(error.Message());
  }
}

void TVanticWrapper::IdleTick() {
  MainQueue::RunQueued();
  // Tested after the queued work, which could have created or deleted the plug-in.
  if (!hosted_) return;
  hosted_->Idle();
  hosted_->UpdateLatency(true);
  FollowEditorWindow();
}

std::int64_t TVanticWrapper::GetItemName(std::int32_t section, std::int32_t index, std::int32_t value, char* buffer) {
  constexpr std::size_t capacity = 256;
  String text;
  if (hosted_) {
    switch (section) {
      case ItemName::Param:
        text = hosted_->GetParamName(index);
        break;
      case ItemName::ParamValue:
        text = GetParamText(index, std::bit_cast<float>(value));
        break;
      case ItemName::Note:
        text = hosted_->GetNoteName(index);
        break;
      case ItemName::Program:
        text = hosted_->GetProgramName(index);
        break;
      default:
        break;
    }
  }
  // Runs in every case, so that the host gets an empty text when there is no plug-in or the
  // section is unknown. The host's buffer must hold 256 bytes.
  CopyUtf8(buffer, capacity, text);
  return 0;
}

/// Returns the text for any value of a parameter. Some plug-ins only have a text for the current value. The value that
/// was set last then also counts as the current one, because the plug-in may have rounded it.
String TVanticWrapper::GetParamText(std::int32_t index, float value) {
  String text = hosted_->GetParamDisplayFor(index, value);
  if (text.empty()) {
    // The tolerance absorbs rounding in float arithmetic.
    const auto isAt = [value](float other) { return std::abs(value - other) < 1e-6f; };
    const bool isCurrent = isAt(hosted_->GetParamValue(index)) || (lastParam_ == index && isAt(lastValue_));
    // The plug-in cannot describe this value, so a percentage stands in: 0.256 gives 26%.
    if (!isCurrent) return IntToText(std::lrint(value * 100)) + u"%";
    text = hosted_->GetParamDisplay(index);
  }
  // Trimming removes the space that is left over if the parameter has no label.
  return Trim(text + u" " + hosted_->GetParamLabel(index));
}

/// Values are passed as the bits of a float from 0 to 1, or as integers with ParamAccess::FullScale.
std::int32_t TVanticWrapper::AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) {
  std::optional<RenderLock> lock;
  if (!MainQueue::OnMainThread()) lock.emplace(Host);  // the main thread may be about to replace the plug-in
  // Tested under the lock, so that on other threads the plug-in cannot be replaced between the
  // test and its use.
  if (!hosted_ || index < 0 || index >= hosted_->ParamCount) return 0;
  if (flags & ParamAccess::Set) {
    const float number = flags & ParamAccess::FullScale
                             ? static_cast<float>(static_cast<double>(value) / ParamAccess::FullScaleValue)
                             : std::bit_cast<float>(value);
    hosted_->SetParamValue(index, number, flags & ParamAccess::UpdateEditor, false);
    // Remembered for GetParamText, which accepts this value as current even if the plug-in has
    // rounded it.
    lastParam_ = index;
    lastValue_ = number;
  }
  // Follows the setting, so with both flags the host learns which value the plug-in has actually
  // taken. With Set alone, it gets its own value back unchanged.
  if (flags & ParamAccess::Get) return std::bit_cast<std::int32_t>(hosted_->GetParamValue(index));
  return value;
}

void TVanticWrapper::OnTick() {
  if (hosted_) hosted_->Tick();
}

void TVanticWrapper::ReceiveMIDI(const TMidiMessage* message) {
  if (!hosted_) return;
  // The status and both data bytes travel as one number, with the port passed separately.
  hosted_->SendMidiMessage(message->Port, PackMidi(message->Status, message->Data1, message->Data2), 0);
}

}  // namespace meshlo
