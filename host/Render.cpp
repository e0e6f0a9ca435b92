#include "host/Render.h"

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <optional>
#include <set>

#include "host/EndSignals.h"
#include "host/Files.h"
#include "host/PluginThreads.h"
#include "host/Progress.h"
#include "host/Session.h"
#include "host/WavFile.h"
#include "runtime/Exceptions.h"

namespace meshlo::host {
namespace {

constexpr std::int64_t DefaultFrames = 44100;
constexpr int DefaultRate = 44100;
constexpr double TicksPerSecond = 120.0 / 60.0 * 96.0;  // at 120 beats per minute

/// Those of a list that is sorted by frames.
template <class Event>
class Events {
 public:
  Events(const std::vector<Event>& all, std::int64_t end)
      : events_(all.begin(), std::ranges::lower_bound(all, end, {}, &Event::Frame)) {}

  auto At(std::int64_t frame) const { return std::ranges::equal_range(events_, frame, {}, &Event::Frame); }
  /// `end` when none comes before.
  std::int64_t Next(std::int64_t frame, std::int64_t end) const {
    const auto next = std::ranges::upper_bound(events_, frame, {}, &Event::Frame);
    return next == events_.end() ? end : std::min(next->Frame, end);
  }

 private:
  std::span<const Event> events_;
};

std::int64_t TicksBefore(std::int64_t frame, int rate) {
  return static_cast<std::int64_t>(std::ceil(static_cast<double>(frame) * TicksPerSecond / rate));
}

/// Silence may be what is asked for, as for a new project, but not in the place of the sound.
void ReportEmptyGraph(const Options& options) {
  const std::string problem = "There is nothing to render through. --add names a plug-in, --state a project.";
  std::error_code error;
  if (!options.In.empty() && std::filesystem::equivalent(options.In, options.Out, error)) {
    throw Exception(problem + " \"" + options.In + "\" stays as it is.");
  }
  std::cerr << problem << " The file will hold silence." << std::endl;
}

/// A host's parameter moves nothing until the project links it to a parameter of a module.
void ReportUnlinked(TVanticPlug& plug, std::span<const ParamChange> params) {
  std::set<std::int32_t> indexes;
  for (const ParamChange& change : params) indexes.insert(change.Index);
  for (const std::int32_t index : indexes) {
    char name[256] = "";
    plug.GetItemName(ItemName::Param, index, 0, name);
    if (*name) continue;
    std::cerr << "--param " << index << " has no effect: no parameter of a module is linked to it." << std::endl;
  }
}

/// Some plug-ins look for their files when they process, load them in threads of their own, and take them with a later
/// block. They get time for that, and silence. False when there was nothing to load: then no plug-in notices.
bool LetPluginsLoad(Session& session, PluginThreads& threads, int block) {
  constexpr int steps = 4;  // samplers take three: for the file, what is made of it, and what that replaces
  if (!threads.HaveLoaded()) return false;
  const std::vector<float> silence(2 * static_cast<std::size_t>(block));
  std::vector<float> unheard(silence.size());
  for (int i = 0; i < steps; ++i) {
    session.Plug().RenderEffect(silence.data(), unheard.data(), block);
    session.Plug().IdleTick();
    threads.HaveLoaded();
  }
  session.Plug().HandleMessage(PlugMessage::Reset, 0, 0);
  return true;
}

/// While it lives, a plug-in that ends the process does not make the render look like a good one.
class UnfinishedWork {
 public:
  UnfinishedWork() {
    Exists = true;
    std::atexit([] {
      if (!Exists) return;
      std::cerr << "meshlo-host: A plug-in ended the program before all was done." << std::endl;
      std::_Exit(1);
    });
  }
  ~UnfinishedWork() { Exists = false; }
  UnfinishedWork(const UnfinishedWork&) = delete;
  UnfinishedWork& operator=(const UnfinishedWork&) = delete;

 private:
  static inline bool Exists = false;
};

/// While it lives, a signal that asks the program to end waits until the unfinished file is gone. A second one does
/// not.
class Interruption {
 public:
  Interruption() {
    OnEndSignals([](int signal) {
      std::signal(signal, SIG_DFL);
      Arrived = signal;
    });
  }
  ~Interruption() {
    OnEndSignals(SIG_DFL);
    if (Arrived) std::raise(Arrived);
  }
  Interruption(const Interruption&) = delete;
  Interruption& operator=(const Interruption&) = delete;

  static void Check() {
    if (Arrived) throw Exception("The program was told to end.");
  }

 private:
  static inline volatile std::sig_atomic_t Arrived = 0;
};

/// Events take effect at its first frame.
void RenderBlock(Session& session, const Events<ParamChange>& params, const Events<MidiEvent>& midi, std::int64_t start,
                 std::span<const float> source, std::span<float> destination) {
  TVanticPlug& plug = session.Plug();
  const std::int64_t frames = std::ssize(source) / 2;
  session.Host.Position = start;
  for (const ParamChange& change : params.At(start)) {
    const double value = change.Value * ParamAccess::FullScaleValue;
    plug.AccessParam(change.Index, static_cast<std::int32_t>(std::lrint(value)),
                     ParamAccess::Set | ParamAccess::FullScale);
  }
  for (const MidiEvent& event : midi.At(start)) plug.ReceiveMIDI(&event.Message);
  if (plug.Info && plug.Info->Flags & PlugFlag::WantsTicks) {
    const int rate = session.Host.Rate;
    for (auto tick = TicksBefore(start, rate); tick < TicksBefore(start + frames, rate); ++tick) plug.OnTick();
  }
  plug.RenderEffect(source.data(), destination.data(), static_cast<std::int32_t>(frames));
  plug.IdleTick();
}

/// What follows `frames` is rendered only as far as the latency delays the end. As much is left out at the start.
/// After an event the blocks end where they would without it: plug-ins that need whole ones soon have them again.
void RenderBlocks(const Options& options, Session& session, PluginThreads& threads, WavReader* in, std::int64_t frames,
                  TFileStream& out) {
  std::vector<float> input(2 * static_cast<std::size_t>(options.Block)), output(input.size());
  const Events params(options.Params, frames);
  const Events midi(options.Midi, frames);
  Progress progress("Rendered");
  std::int64_t latency = 0;
  for (std::int64_t start = 0; start < frames + latency;) {
    Interruption::Check();
    progress.Show(start, frames + latency);
    std::int64_t end = std::min((start / options.Block + 1) * options.Block, frames + latency);
    end = params.Next(start, midi.Next(start, end));
    const std::size_t samples = 2 * static_cast<std::size_t>(end - start);
    const std::span source = std::span(input).first(samples), destination = std::span(output).first(samples);
    if (in) in->Read(source);
    RenderBlock(session, params, midi, start, source, destination);
    if (start == 0) {
      if (LetPluginsLoad(session, threads, options.Block))
        RenderBlock(session, params, midi, start, source, destination);
      latency = session.Host.Latency;
    }
    const auto unheard = static_cast<std::size_t>(std::clamp<std::int64_t>(latency - start, 0, end - start));
    out.Put(std::as_bytes(destination.subspan(2 * unheard)));
    start = end;
  }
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
      throw Exception("\"" + options.In + "\" has a rate of " + std::to_string(in->Rate()) + " Hz, not " +
                      std::to_string(options.Rate) + ".");
    }
    rate = in->Rate();
    if (frames < 0) frames = in->Frames();
  }
  if (frames < 0) frames = DefaultFrames;
  CheckWavLength(options.Out, frames);  // before there is work to lose

  Session session(options);
  const UnfinishedWork work;
  session.Start(rate, options.Block, true);
  PluginThreads threads;
  session.LoadState(options);
  for (const std::string& plugin : options.Add) session.AddPlugin(plugin);
  LetPluginsLoad(session, threads, options.Block);
  if (session.IsEmpty()) ReportEmptyGraph(options);
  ReportUnlinked(session.Plug(), options.Params);
  session.Plug().HandleMessage(PlugMessage::Playing, 0, 1);
  {
    const Interruption interruption;
    WriteWav(options.Out, rate, frames,
             [&](TFileStream& out) { RenderBlocks(options, session, threads, in ? &*in : nullptr, frames, out); });
  }
  session.Plug().HandleMessage(PlugMessage::Playing, 0, 0);
  try {
    session.SaveState();
  } catch (const Exception& error) {  // the sound is there
    std::cerr << "meshlo-host: " << error.what() << std::endl;
    return false;
  }
  return !session.Host.HasComplained;
}

}  // namespace meshlo::host
