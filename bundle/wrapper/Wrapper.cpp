/*
 * Lets the host use a VST 2, VST 3 or other plug-in as one of its own modules. Create builds and
 * checks a plug-in aside and puts it into hosted_ under the render lock, together with buffers
 * that fit its buses. Render cuts the host's block into pieces, each of which goes through
 * ReadInputs, the plug-in and WriteOutputs while the song position moves along. Without a plug-in
 * the sound passes through, and a state that was loaded is kept as bytes for the next save.
 */
#include "bundle/wrapper/Wrapper.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "hosting/GenericPlugin.h"
#include "hosting/PluginKinds.h"
#include "hosting/WrapperState.h"
#include "platform/Files.h"
#include "platform/OleStream.h"
#include "plugindb/GenericFormat.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "vst/Vst3Plugin.h"
#include "vst/VstPlugin.h"

namespace meshlo {

namespace {

constexpr char LongName[] = "Vantic Wrapper";  // saved projects know modules of foreign formats by it
constexpr bool IsGenerator = WRAPPER_IS_GENERATOR;
constexpr int FirstExtraOutput = 5;  // behind the main output and four sends

std::unique_ptr<TBaseAudioPlugin> MakePlugin(TAudioPluginHostIf& host, const TPluginRecord& record,
                                             const THostSettings& settings, StringView hostFolder) {
  switch (FamilyOf(record.Kind)) {
    case PluginKind::Vst2Effect:
      return std::make_unique<TVSTPlugin>(&host, record, settings);
    case PluginKind::Vst3Effect:
      return std::make_unique<TVST3Plugin>(&host, record, settings);
    default: {
      const String library = FindFormatLibrary(hostFolder, record.Kind);
      // Without a library for the format the result is null, which Create reports as an unknown
      // format.
      return library.empty() ? nullptr : std::make_unique<TGenericPlugin>(&host, record, settings, library);
    }
  }
}

}  // namespace

TVanticWrapper::TVanticWrapper(TVanticPlugHost& host, std::int64_t tag) : TNativeVanticPlug(host, tag) {
  info_.Version = 1;
  info_.LongName = LongName;
  info_.ShortName = shortName_.c_str();
  info_.Flags = PlugFlag::ChannelLevels | PlugFlag::FloatVoiceLevels | PlugFlag::ThreadSafe |
                (IsGenerator ? PlugFlag::Generator : 0u);
  // The host reads info_ through this pointer, so later changes are made in place and the object
  // must not move.
  Info = &info_;
  Request(HostRequest::IdleMode, 0, IdleWhen::Always);
}

TVanticWrapper::~TVanticWrapper() {
  // The plug-in goes before the queue is run, so that whatever its end puts there is still done
  // here.
  Forget();
  MainQueue::RunQueued();  // what goes later goes now: this library may be the next to go
}

void TVanticWrapper::Forget() {
  // Declared outside the block, so that the plug-in is destroyed after the lock is released and
  // its destructor does not hold up rendering.
  std::unique_ptr<TBaseAudioPlugin> old;
  {
    const RenderLock lock(Host);
    old = std::move(hosted_);
  }
}

/// A file may hold another plug-in by now, which has no use for the settings of the one that was saved.
bool TVanticWrapper::IsSavedPlugin(TBaseAudioPlugin& plugin, std::int32_t savedId) {
  if (savedId == 0 || plugin.GetUniqueID() == savedId) return true;
  ReportPluginMessage(u"\"" + GetRecordText(plugin.Record.Name) + u"\" could not be loaded. Its file \"" +
                      GetRecordText(plugin.Record.Path) + u"\" holds another plug-in now, \"" + plugin.Name + u"\".");
  return false;
}

/// False when the plug-in cannot be loaded: then all stays as it was. savedId: its unique id, 0 when that is not known.
bool TVanticWrapper::Create(const TPluginRecord& record, std::int32_t savedId) {
  const During creating(creating_, true);
  // Up to the checks below, the new plug-in lives only in this local pointer. Each early return
  // therefore leaves the former one loaded, with its record, editor and buffers.
  auto plugin = MakePlugin(hostIf_, record, settings_, PluginFolder);
  if (!plugin || !plugin->IsValid() || plugin->HasFailed()) {
    const String reason = plugin ? plugin->ErrorText : u"Unknown format";
    ReportPluginMessage(u"\"" + GetRecordText(record.Name) + u"\" could not be loaded. " + reason);
    return false;
  }
  if (!IsSavedPlugin(*plugin, savedId)) return false;
  if (plugin->IsShell && !(record.Flags & PluginRecordFlag::SubPlugin)) return CreateFirstOf(*plugin);
  // Remembered before the editor of the old plug-in is closed, so that the new one can open its
  // own in the same window.
  const TViewHandle editorParent = editorParent_;
  if (hosted_) ShowEditor(0);
  Forget();
  record_ = plugin->Record;
  unusedState_.clear();
  plugin->SetActive(active_);  // not in the first block
  plugin->SetPlaying(playing_);
  plugin->SetIOLatency(inputLatency_, outputLatency_);
  if (processMode_ != plugin->ProcessMode) plugin->SetProcessMode(processMode_);
  {
    // The plug-in and its buffers change under one lock, since Render must not meet the new
    // channels with the old pointers. PrepareBuffers takes the lock again, so it has to allow
    // nesting in one thread. An error left by the former plug-in is dropped.
    const RenderLock lock(Host);
    hosted_ = std::move(plugin);
    failure_ = nullptr;
    PrepareBuffers();
  }
  TellAll();
  if (editorParent) {
    ShowEditor(editorParent);
    Request(HostRequest::EditorResized);
  }
  return true;
}

/// Nobody chose one of the plug-ins that the library offers.
bool TVanticWrapper::CreateFirstOf(const TBaseAudioPlugin& shell) {
  TPluginRecord record = shell.Record;
  // This flag ends the recursion: Create turns to this method only for a shell whose record lacks
  // it. When the list has no first entry, the shell's own record is loaded with the flag set.
  record.Flags |= PluginRecordFlag::SubPlugin;
  if (const TShellPluginInfo* first = shell.ShellPlugins.GetItem(0)) {
    record.Kind = first->Kind;
    record.ClassId = first->ClassId;
    record.SubPluginId = static_cast<std::int32_t>(first->UniqueId);
    SetRecordText(record.Name, first->Name);
  }
  return Create(record);
}

/// Some VST 2 plug-ins know their latency only once they have processed, and the graph has to align its branches before
/// the first block that is heard: a short silent one comes first.
void TVanticWrapper::LearnLatency() {
  if (!hosted_ || FamilyOf(record_.Kind) != PluginKind::Vst2Effect) return;
  // Active for the trial block whatever the host has asked for. The two calls after it switch the
  // plug-in off and then to active_, so that it goes through off and on again even when active_ is
  // true.
  hosted_->SetActive(true);
  try {
    hosted_->ProcessBuffersActive(inputs_.Pointers.data(), outputs_.Pointers.data(), 1);
  } catch (const EForeignCode& error) {
    return FailNextBlock(error.Message());
  }
  hosted_->SetActive(false);
  hosted_->SetActive(active_);
  TellLatency();
}

void TVanticWrapper::FailNextBlock(StringView message) {
  if (creating_ && MainQueue::OnMainThread()) return;  // Create finds out by itself
  const RenderLock lock(Host);
  // Kept until the next Render throws it from there. A second failure before that block replaces
  // the first.
  failure_ = std::make_exception_ptr(EForeignCode(String(message)));
}

void TVanticWrapper::TellAll() {
  if (!hosted_) return;
  shortName_ = ToUtf8(hosted_->DisplayName.empty() ? hosted_->Name : hosted_->DisplayName);
  // Assigning shortName_ may move its characters, so the pointer in info_ has to be taken anew.
  info_.ShortName = shortName_.c_str();
  {
    const RenderLock lock(Host);
    const bool wantsTicks = hosted_->Capabilities & PluginCapability::WantsTicks;
    // Replaces just the one bit; the flags that the constructor chose stay.
    info_.Flags = (info_.Flags & ~PlugFlag::WantsTicks) | (wantsTicks ? PlugFlag::WantsTicks : 0u);
  }
  Request(HostRequest::SetDisplayName, 0, HostText(ToUtf16(shortName_)));
  Request(HostRequest::SetInfoText, 0, HostText(ToUtf16(shortName_)));  // each plug-in has presets of its own
  Request(HostRequest::WantsNotes, 0, hosted_->TakesNotes);
  Request(HostRequest::ProgramCount, 0, hosted_->ProgramCount);
  TellChanges(PluginChangeFlag::ParamCount);
  TellLatency();
}

void TVanticWrapper::TellLatency() {
  if (hosted_) Request(HostRequest::LatencyChanged, 0, hosted_->Latency);
}

void TVanticWrapper::TellChanges(std::uint8_t flags) {
  if (!hosted_) return;
  if (flags & PluginChangeFlag::ParamCount) {
    // Written before the request, so that a host that looks at once finds the new count.
    info_.ParamCount = hosted_->ParamCount;
    Request(HostRequest::ParamCountChanged);
  }
  if (flags & PluginChangeFlag::Display) Request(HostRequest::PluginChanged, 0, PluginChange::Display);
}

void TVanticWrapper::Channels::Resize(int channels, int frames) {
  // All channels share one block, each behind the one before: with 2 channels of 512 frames, the
  // pointers lead to samples 0 and 512. Since assign may move the block, the pointers are computed
  // again after it.
  Samples.assign(static_cast<std::size_t>(channels) * static_cast<std::size_t>(frames), 0.f);
  Pointers.resize(static_cast<std::size_t>(channels));
  for (std::size_t i = 0; i < Pointers.size(); ++i) Pointers[i] = Samples.data() + i * static_cast<std::size_t>(frames);
}

/// A side chain is on once the module has an input for it, a further output likewise.
void TVanticWrapper::ActivateBuses() {
  for (const bool input : {true, false}) {
    const auto ports = Request(HostRequest::CountIO, input ? 0 : 1);
    const int firstPort = input ? 1 : FirstExtraOutput;
    const TBusTable& table = hosted_->Buses(input);
    for (int bus = 1; bus < table.Count(); ++bus) {
      // The first bus is left out, as it carries the main sound. Further input bus 1 needs port 1,
      // so the host must count at least 2 inputs; further output bus 1 needs port 5, so at least 6
      // outputs. A bus that is active by default is on without a port.
      const bool isOn = table.Buses[static_cast<std::size_t>(bus)].ActiveByDefault || firstPort + bus - 1 < ports;
      hosted_->SetBusActive(input, bus, isOn);
    }
  }
}

void TVanticWrapper::PrepareBuffers() {
  if (!hosted_) return;
  const RenderLock lock(Host);  // the plug-in may change its channels with its buses
  ActivateBuses();
  const int frames = std::max(1, settings_.BlockSize);
  // Decides the layout for ReadInputs, WriteOutputs and Render alike: either one interleaved
  // stereo buffer for each bus, hence twice the frames, or one buffer for each channel.
  const bool stereoBuses = !(hosted_->Capabilities & PluginCapability::Buffers);
  Channels inputs, outputs;
  if (stereoBuses) {
    inputs.Resize(hosted_->Inputs.Count(), 2 * frames);
    outputs.Resize(hosted_->Outputs.Count(), 2 * frames);
  } else {
    inputs.Resize(hosted_->ChannelCount(true), frames);
    outputs.Resize(hosted_->ChannelCount(false), frames);
  }
  // Members change only after all four sizes are allocated, so an allocation that throws leaves
  // the old set whole. Pointers leads into Samples, so the swap has to carry the storage along and
  // not copy it.
  stereoBuses_ = stereoBuses;
  std::swap(inputs_, inputs);
  std::swap(outputs_, outputs);
}

/// The first bus takes the sound itself, the others the module's further inputs.
void TVanticWrapper::ReadInputs(const float* source, std::int32_t offset, std::int32_t frames) {
  const int buses = hosted_->Inputs.Count();
  const auto hostInputs = buses > 1 ? Request(HostRequest::CountIO, 0) : 1;
  // Counts on across the buses, because the pointers form one flat list of channels.
  std::size_t channel = 0;
  for (int bus = 0; bus < buses; ++bus) {
    const float* stereo = source;
    if (bus > 0) {
      // Starts out empty, so an input that the host lacks or gives no buffer for leaves stereo
      // null, and the bus gets silence.
      TBufferInfo info{};
      if (bus < hostInputs) Host.GetInputBufferInfo(HostTag, bus, &info);
      stereo = info.Buffer;
    }
    // Two values make a frame: offset 64 begins at value 128. A generator's source is null and
    // must stay so.
    if (stereo) stereo += 2 * offset;
    if (stereoBuses_) {
      float* target = inputs_.Pointers[static_cast<std::size_t>(bus)];
      stereo ? std::copy_n(stereo, 2 * frames, target) : std::fill_n(target, 2 * frames, 0.f);
      continue;
    }
    const int count = hosted_->Inputs.Buses[static_cast<std::size_t>(bus)].Channels;
    for (int c = 0; c < count; ++c, ++channel) {
      float* target = inputs_.Pointers[channel];
      // The host delivers stereo, so a third channel and those after it have nothing to take and
      // are cleared of the previous block.
      if (!stereo || c > 1) {
        std::fill_n(target, frames, 0.f);
      } else if (count == 1) {
        // A mono bus takes the mean of both sides: 0.8 and 0.4 give 0.6.
        for (std::int32_t i = 0; i < frames; ++i) target[i] = 0.5f * (stereo[2 * i] + stereo[2 * i + 1]);
      } else {
        for (std::int32_t i = 0; i < frames; ++i) target[i] = stereo[2 * i + c];
      }
    }
  }
}

/// The first bus is the sound itself. The others are added to the module's further outputs, as far as it has them.
void TVanticWrapper::WriteOutputs(float* destination, std::int32_t offset, std::int32_t frames) {
  const int buses = hosted_->Outputs.Count();
  const auto hostOutputs = buses > 1 ? Request(HostRequest::CountIO, 1) : 1;
  // Distance between two frames of one side: 2 in an interleaved buffer, where right starts one
  // value after left, and 1 in separate buffers.
  const std::ptrdiff_t step = stereoBuses_ ? 2 : 1;
  bool isSilent = true;
  std::size_t channel = 0;
  for (int bus = 0; bus < buses; ++bus) {
    const int count = stereoBuses_ ? 1 : hosted_->Outputs.Buses[static_cast<std::size_t>(bus)].Channels;
    // A bus without channels has no pointer in the list, so reading one here would take that of
    // the next bus.
    if (count == 0) continue;
    const float* left = outputs_.Pointers[channel];
    // A mono bus goes to both sides, and channels after the second are skipped over but not heard.
    const float* right = stereoBuses_ ? left + 1 : count > 1 ? outputs_.Pointers[channel + 1] : left;
    channel += static_cast<std::size_t>(count);
    if (bus == 0) {
      float* target = destination + 2 * offset;
      for (std::int32_t i = 0; i < frames; ++i) {
        target[2 * i] = left[i * step];
        target[2 * i + 1] = right[i * step];
      }
      isSilent = false;
      continue;
    }
    const int output = FirstExtraOutput + bus - 1;
    if (output >= hostOutputs) continue;
    TBufferInfo info{};
    Host.GetOutputBufferInfo(HostTag, output, &info);
    if (!info.Buffer) continue;
    float* target = info.Buffer + 2 * offset;
    for (std::int32_t i = 0; i < frames; ++i) {
      target[2 * i] += left[i * step];
      target[2 * i + 1] += right[i * step];
    }
    info.Flags = 1;
    Host.GetOutputBufferInfo(HostTag, output, &info);
  }
  // Reached with isSilent set when there is no output bus or the first has no channels. Otherwise
  // the destination would keep what was in it, which for an effect may be its own input.
  if (isSilent) std::fill_n(destination + 2 * offset, 2 * frames, 0.f);
}

void TVanticWrapper::Render(const float* source, float* destination, std::int32_t frames) {
  if (!hosted_) {
    if (source && source != destination) std::copy_n(source, 2 * frames, destination);
    if (!source) std::fill_n(destination, 2 * frames, 0.f);
    return;
  }
  // The exchange empties failure_ before the throw, so one failure stops one block and the next is
  // rendered again.
  if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  // The buffers hold this many frames: with a block size of 512, a call for 1200 runs as 512, 512
  // and 176. When the setting grows, PrepareBuffers has to run before the next Render, or the
  // copies would leave the buffers.
  const std::int32_t most = std::max(1, settings_.BlockSize);
  for (std::int32_t offset = 0; offset < frames; offset += most) {
    const std::int32_t count = std::min(most, frames - offset);
    hosted_->SetSongPosition(static_cast<std::int32_t>(position_.Samples), false, false);
    // Source and destination may be the same memory. That works because a piece is copied out here
    // before WriteOutputs writes over those frames.
    ReadInputs(source, offset, count);
    if (stereoBuses_) {
      hosted_->Process(inputs_.Pointers.data(), outputs_.Pointers.data(), count);
    } else {
      hosted_->ProcessBuffersActive(inputs_.Pointers.data(), outputs_.Pointers.data(), count);
    }
    WriteOutputs(destination, offset, count);
    AdvancePosition(count);
  }
  hosted_->FlushVoices();
}

void TVanticWrapper::RenderEffect(const float* source, float* destination, std::int32_t frames) {
  Render(source, destination, frames);
}

void TVanticWrapper::RenderGenerator(float* destination, std::int32_t& frames) {
  Render(nullptr, destination, frames);
  EndVoices();
}

void TVanticWrapper::AdvancePosition(std::int32_t frames) {
  if (!playing_) return;
  position_.Samples += frames;
  // Frames divided by the rate are seconds, times tempo / 60 are quarters: 44100 frames at 44100
  // Hz and tempo 120 move on by 2.
  position_.Quarters += frames * settings_.Tempo / (60.0 * std::max(1, settings_.SampleRate));
}

/// Not under the render lock: the host may wait for its audio thread.
double TVanticWrapper::AskSongTime() {
  THostTime time{};
  // The answer comes back through the address, passed as a number, so the struct has to live until
  // the call returns.
  Request(HostRequest::HostTime, 1, reinterpret_cast<std::int64_t>(&time));
  return time.Time;
}

void TVanticWrapper::SetSongTime(double milliseconds) {
  if (!std::isfinite(milliseconds) || milliseconds < 0) return;
  // Both counts come from the same time, so they agree after a jump: 500 ms at 48000 Hz and tempo
  // 120 is sample 24000 and quarter 1.
  position_.Samples = std::llrint(milliseconds * settings_.SampleRate / 1000);
  position_.Quarters = milliseconds * settings_.Tempo / 60000;
}

void TVanticWrapper::SaveOrLoadState(IHostStream* stream, std::int32_t save) {
  ReportProblems([&] {
    TOleStream adapter(*stream);
    if (save) {
      SaveState(adapter);
    } else {
      LoadState(adapter);
    }
  });
}

void TVanticWrapper::SaveState(TStream& stream) {
  // Gives back the bytes that LoadState kept, so saving a project whose plug-in could not be
  // loaded does not lose its settings.
  if (!hosted_) return stream.Put(std::span<const std::byte>(unusedState_));
  TMemoryStream data;
  hosted_->SaveRestoreState(data, true, false);
  std::vector<float> values;
  // Stored beside the plug-in's own data; LoadState compares them with what the plug-in has after
  // taking that data back.
  for (int i = 0; i < hosted_->ParamCount; ++i) values.push_back(hosted_->GetParamValue(i));
  WriteWrapperStateData(stream, record_, false, false, hosted_->Vendor, data.Bytes(), values, hosted_->GetUniqueID());
}

void TVanticWrapper::LoadState(TStream& stream) {
  TMemoryStream state(stream.ReadRest());
  if (state.Size() == 0) return;
  if (!hosted_) {
    // Kept before anything is parsed or created, so the bytes outlast a state that cannot be read
    // and a plug-in that fails to load. Create clears them once it succeeds.
    unusedState_.assign(state.Bytes().begin(), state.Bytes().end());
    Request(HostRequest::WantsNotes, 0, 1);  // a wire that brings it notes is to stay
  }
  TWrapperContents contents;
  if (!ReadWrapperContents(state, contents)) throw EReadError("The state names no plug-in.");
  // The loaded plug-in is used again only if path, sub-plug-in and class all agree, as one file
  // may hold several plug-ins.
  const bool sameFile = hosted_ && SameText(GetRecordText(contents.Plugin.Path), GetRecordText(record_.Path)) &&
                        contents.Plugin.SubPluginId == record_.SubPluginId &&
                        contents.Plugin.ClassId == record_.ClassId;
  if (sameFile ? !IsSavedPlugin(*hosted_, contents.UniqueId) : !Create(contents.Plugin, contents.UniqueId)) return;
  TMemoryStream data(std::move(contents.Data));
  if (data.Size() > 0) hosted_->SaveRestoreState(data, false, false);
  // Some plug-ins leave a setting out of their own state. Another version of the plug-in may count its parameters
  // otherwise.
  constexpr float tolerance = 1e-6f;
  // Values are matched by index alone, so with another count they might reach the wrong
  // parameters, and none is set.
  const bool isSameVersion = std::ssize(contents.Values) == hosted_->ParamCount;
  for (std::size_t i = 0; isSameVersion && i < contents.Values.size(); ++i) {
    const int index = static_cast<int>(i);
    if (hosted_->GetParamFlags(index) & ParamFlag::ReadOnly) continue;
    if (std::abs(hosted_->GetParamValue(index) - contents.Values[i]) > tolerance) {
      hosted_->SetParamValue(index, contents.Values[i], false, false);
    }
  }
  // Create has told the host already, but the state just loaded may have changed the name, the
  // counts or the latency.
  TellAll();
  // Only a new instance needs the trial block, and it comes after the state, on which the latency
  // may depend.
  if (!sameFile) LearnLatency();
}

void TVanticWrapper::LoadFile(StringView path) {
  if (!hosted_ || !FileExistsNotDir(path)) return;
  // In lower case, so that ".FXP" is recognised, too. A file with another extension is opened but
  // changes nothing.
  const String extension = LowerCase(WideExtractFileExt(path));
  TFileStream file(path, FileMode::Read);
  // Lasts until the method returns, so the preset is loaded wholly within the suspension.
  const Suspension suspension(Host);
  if (extension == u".vstpreset") {
    if (!hosted_->LoadVstPreset(file)) return ShowHint(u"^eThis preset is not for this plugin");
    TellChanges(PluginChangeFlag::Display);
  } else if (extension == u".fxp" || extension == u".fxb") {
    hosted_->LoadCubasePreset(file);
  }
}

}  // namespace meshlo
