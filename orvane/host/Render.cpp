#include "host/Render.h"

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <optional>
#include <set>
#include <span>

#include "host/Events.h"
#include "host/ExitSignals.h"
#include "host/FileChecks.h"
#include "host/PluginThreads.h"
#include "host/Progress.h"
#include "host/Session.h"
#include "host/WavFile.h"
#include "runtime/Exceptions.h"

namespace meshlo::host {
namespace {

constexpr std::int64_t FramesAfterEvents = 44100;
constexpr int MaxBlockWithEvents = 64;  // frames; some plug-ins do not work in shorter blocks
constexpr int DefaultRate = 44100;
constexpr double TicksPerSecond = 120.0 / 60.0 * 96.0;  // at 120 beats per minute

std::int64_t TicksBefore(std::int64_t frame, int rate) {
  return static_cast<std::int64_t>(std::ceil(static_cast<double>(frame) * TicksPerSecond / rate));
}

/// An empty graph is an error only if there is an input to process. For a new project, silence may be intended.
void ReportEmptyGraph(const Options& options) {
  const std::string problem = "No plug-in is connected. Add one with --add, or open a project with --state.";
  if (!options.In.empty()) throw Exception(problem);
  std::cerr << problem << std::endl;
}

void ReportLostEnd(const Options& options, const WavReader& in, HostObject& host) {
  const std::int64_t whole = in.WholeFrames(), lost = whole - in.Frames();
  if (lost == 0 || (options.Frames >= 0 && options.Frames <= in.Frames())) return;
  std::cerr << "\"" << options.In << "\" was cut off: " << lost << " of its " << whole << " frames are missing."
            << std::endl;
  host.HasProblem = true;
}

/// Reports events after the end of the file. A note may end later than the file.
void ReportLateEvents(const Options& options, std::int64_t frames) {
  const auto startsSomething = [](const MidiEvent& event) { return !EndsNote(event.Message); };
  const auto isLate = [frames](const auto& event) { return event.Frame >= frames; };
  const auto late =
      std::ranges::count_if(options.Params, isLate) +
      std::ranges::count_if(options.Midi, [&](const MidiEvent& e) { return startsSomething(e) && isLate(e); });
  if (late == 0) return;
  const auto all = std::ssize(options.Params) + std::ranges::count_if(options.Midi, startsSomething);
  std::cerr << "The sound ends before " << late << " of " << all << " events. To make it longer, use --frames."
            << std::endl;
}

/// Reports parameters without effect. A host parameter only has an effect if the project links it to a parameter of a
/// module.
void ReportUnlinked(TVanticPlug& plug, std::span<const ParamChange> params) {
  std::set<std::int32_t> indexes;
  for (const ParamChange& change : params) indexes.insert(change.Index);
  for (const std::int32_t index : indexes) {
    char name[256] = "";
    plug.GetItemName(ItemName::Param, index, 0, name);
    if (*name) continue;
    std::cerr << "--param " << index << " has no effect: no parameter in the project has this number." << std::endl;
  }
}

void ReportLevel(float peak) {
  constexpr float audible = 1.0f / 65536;  // half a step of a 16-bit sample
  if (peak < audible) std::cerr << "The file contains only silence." << std::endl;
  if (peak > 1 + audible) {
    std::cerr << "The file clips: its peak is " << peak << ", and players cut off everything above 1." << std::endl;
  }
}

/// Makes the exit code report a failure if a plug-in ends the process while this object exists.
class UnfinishedWork {
 public:
  UnfinishedWork() {
    Code = 1;
    std::atexit([] {
      if (Code == 0) return;
      std::cerr << "meshlo-host: A plug-in ended the program too early." << std::endl;
      std::_Exit(Code);
    });
  }
  ~UnfinishedWork() { Code = 0; }
  UnfinishedWork(const UnfinishedWork&) = delete;
  UnfinishedWork& operator=(const UnfinishedWork&) = delete;

  static void SoundIsComplete() { Code = 2; }

 private:
  static inline int Code = 0;
};

/// While this object exists, a signal that asks the program to exit waits until the unfinished file is deleted. A
/// second signal ends the program immediately.
class Interruption {
 public:
  Interruption() {
    OnExitSignals([](int signal) {
      std::signal(signal, SIG_DFL);
      Signal = signal;
    });
  }
  ~Interruption() {
    OnExitSignals(SIG_DFL);
    if (Signal) std::raise(Signal);
  }
  Interruption(const Interruption&) = delete;
  Interruption& operator=(const Interruption&) = delete;

  static void Check() {
    if (Signal) throw Exception("Rendering was canceled.");
  }

 private:
  static inline volatile std::sig_atomic_t Signal = 0;
};

template <class Event>
std::span<const Event> EventsAt(const std::vector<Event>& events, std::int64_t frame) {
  return {std::ranges::lower_bound(events, frame, {}, &Event::Frame),
          std::ranges::upper_bound(events, frame, {}, &Event::Frame)};
}

void SendEvents(TVanticPlug& plug, const Events& events, std::int64_t start) {
  for (const ParamChange& change : EventsAt(events.Params, start)) {
    const double value = change.Value * ParamAccess::FullScaleValue;
    plug.AccessParam(change.Index, static_cast<std::int32_t>(std::lrint(value)),
                     ParamAccess::Set | ParamAccess::FullScale);
  }
  for (const MidiEvent& event : EventsAt(events.Midi, start)) plug.ReceiveMIDI(&event.Message);
}

/// Gives plug-ins time to load their files. Some look for files only when they process a block, load them in threads of
/// their own, and use them in a later block. Until then they receive silence.
void LetPluginsLoad(Session& session, PluginThreads& threads, const Events& events, int block) {
  // Frames. The number does not depend on the block size, so that oscillators in effects always start in the same
  // phase.
  constexpr int silence = 512;
  // Samplers take three steps: load the file, prepare it, and replace the old one.
  constexpr int steps = 4;
  const std::vector<float> source(2 * static_cast<std::size_t>(block));
  std::vector<float> discarded(source.size());
  // Some plug-ins finish restoring their state in a thread of their own, which would replace earlier settings.
  bool haveLoaded = threads.WaitForLoading();
  SendEvents(session.Plug(), events, Events::BeforeSound);
  const auto renderSilence = [&](int times) {
    for (int i = 0; i < times; ++i) {
      for (int done = 0; done < silence; done += block) {
        session.Plug().RenderEffect(source.data(), discarded.data(), block);
        session.Plug().IdleTick();
      }
      haveLoaded |= threads.WaitForLoading();
    }
  };
  renderSilence(1);
  if (haveLoaded) renderSilence(steps);
  session.Plug().HandleMessage(PlugMessage::Reset, 0, 0);
  if (threads.WaitForLoading()) renderSilence(steps);  // Some reverbs load their impulse response again after a reset.
}

/// Renders `frames` frames and removes the latency: the start is cut off, and the end is rendered for longer by the
/// same amount. Returns the highest absolute sample value of the file.
float RenderBlocks(Session& session, const Events& events, int block, WavReader* in, std::int64_t frames,
                   TFileStream& out) {
  TVanticPlug& plug = session.Plug();
  const int rate = session.Host.Rate;
  std::vector<float> input(2 * static_cast<std::size_t>(block)), output(input.size());
  Progress progress("Rendered");
  std::int64_t latency = 0;
  float peak = 0;
  for (std::int64_t start = 0; start < frames + latency; start += block) {
    Interruption::Check();
    progress.Show(start, frames + latency);
    session.Host.Position = start;
    SendEvents(plug, events, start);
    if (plug.Info && plug.Info->Flags & PlugFlag::WantsTicks) {
      for (auto tick = TicksBefore(start, rate); tick < TicksBefore(start + block, rate); ++tick) plug.OnTick();
    }
    if (in) in->Read(input);
    plug.RenderEffect(input.data(), output.data(), block);
    plug.IdleTick();
    if (start == 0) latency = session.Host.Latency;
    const auto place = [&](std::int64_t frame) {
      return static_cast<std::size_t>(2 * std::clamp<std::int64_t>(frame - start, 0, block));
    };
    const auto written = std::span(output).first(place(frames + latency)).subspan(place(latency));
    for (const float sample : written) peak = std::max(peak, std::abs(sample));
    out.Put(std::as_bytes(written));
  }
  return peak;
}

}  // namespace

bool Render(const Options& options) {
  std::optional<WavReader> in;
  int rate = options.Rate > 0 ? options.Rate : DefaultRate;
  std::int64_t frames = options.Frames;
  if (!options.In.empty()) {
    CheckCanRead(options.In);
    in.emplace(options.In);
    if (options.Rate > 0 && options.Rate != in->Rate()) {
      throw Exception("\"" + options.In + "\" has a sample rate of " + std::to_string(in->Rate()) + " Hz, not " +
                      std::to_string(options.Rate) + ".");
    }
    rate = in->Rate();
    if (frames < 0) frames = in->Frames();
  }
  if (frames < 0) {
    const std::int64_t lastNote = options.Midi.empty() ? 0 : options.Midi.back().Frame;
    const std::int64_t lastChange = options.Params.empty() ? 0 : options.Params.back().Frame;
    frames = std::max(lastNote, lastChange) + FramesAfterEvents;
  }
  CheckWavLength(options.Out, frames);  // before there is work to lose

  const bool hasEvents = !options.Midi.empty() || !options.Params.empty();
  const int block = hasEvents ? std::min(options.Block, MaxBlockWithEvents) : options.Block;
  Session session(options);
  const UnfinishedWork work;
  session.Start(rate, block, true);
  PluginThreads threads;
  session.LoadState(options);
  for (const std::string& plugin : options.Add) session.AddPlugin(plugin);
  if (session.IsEmpty()) ReportEmptyGraph(options);
  if (in) ReportLostEnd(options, *in, session.Host);
  ReportUnlinked(session.Plug(), options.Params);
  ReportLateEvents(options, frames);
  const Events events = AlignToBlocks(options, block, frames);
  LetPluginsLoad(session, threads, events, block);
  session.Plug().HandleMessage(PlugMessage::Playing, 0, 1);
  {
    const Interruption interruption;
    float peak = 0;
    WriteWav(options.Out, rate, frames,
             [&](TFileStream& out) { peak = RenderBlocks(session, events, block, in ? &*in : nullptr, frames, out); });
    UnfinishedWork::SoundIsComplete();
    if (frames > 0) ReportLevel(peak);
  }
  session.Plug().HandleMessage(PlugMessage::Playing, 0, 0);
  try {
    if (!options.Save.empty()) session.SaveState(session.State());
  } catch (const Exception& error) {  // the sound file is complete
    std::cerr << "meshlo-host: " << error.what() << std::endl;
    return false;
  }
  return !session.Host.HasProblem;
}

}  // namespace meshlo::host
