#include "host/Render.h"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <set>

#include "host/Session.h"
#include "host/WavFile.h"
#include "runtime/Exceptions.h"

namespace meshlo::host {
namespace {

constexpr std::int64_t DefaultFrames = 44100;
constexpr int DefaultRate = 44100;
constexpr double TicksPerSecond = 120.0 / 60.0 * 96.0;  // at 120 beats per minute

/// Takes the events before `end` from the front of a sorted list.
template <class Event, class Use>
void Pass(std::span<const Event>& events, std::int64_t end, Use use) {
  while (!events.empty() && events.front().Frame < end) {
    use(events.front());
    events = events.subspan(1);
  }
}

std::int64_t TicksBefore(std::int64_t frame, int rate) {
  return static_cast<std::int64_t>(std::ceil(static_cast<double>(frame) * TicksPerSecond / rate));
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

void RenderBlocks(const Options& options, Session& session, const Sound& in, Sound& out) {
  TVanticPlug& plug = session.Plug();
  std::span<const MidiEvent> midi = options.Midi;
  std::span<const ParamChange> params = options.Params;
  std::vector<float> source(2 * static_cast<std::size_t>(options.Block));
  const auto total = static_cast<std::int64_t>(out.Frames());
  for (std::int64_t start = 0; start < total; start += options.Block) {
    const std::int64_t frames = std::min<std::int64_t>(options.Block, total - start);
    const std::int64_t end = start + frames;
    session.Host.Position = start;
    Pass(params, end, [&](const ParamChange& change) {
      const double value = change.Value * ParamAccess::FullScaleValue;
      plug.AccessParam(change.Index, static_cast<std::int32_t>(std::lrint(value)),
                       ParamAccess::Set | ParamAccess::FullScale);
    });
    Pass(midi, end, [&](const MidiEvent& event) { plug.ReceiveMIDI(&event.Message); });
    if (plug.Info && plug.Info->Flags & PlugFlag::WantsTicks) {
      for (auto tick = TicksBefore(start, out.Rate); tick < TicksBefore(end, out.Rate); ++tick) plug.OnTick();
    }

    const auto first = std::min<std::size_t>(2 * static_cast<std::size_t>(start), in.Samples.size());
    const auto count = std::min<std::size_t>(2 * static_cast<std::size_t>(frames), in.Samples.size() - first);
    std::copy_n(in.Samples.begin() + static_cast<std::ptrdiff_t>(first), count, source.begin());
    std::fill(source.begin() + static_cast<std::ptrdiff_t>(count), source.end(), 0.0f);
    plug.RenderEffect(source.data(), out.Samples.data() + 2 * start, static_cast<std::int32_t>(frames));
    plug.IdleTick();
  }
}

}  // namespace

void Render(const Options& options) {
  Sound in;
  Sound out;
  out.Rate = options.Rate > 0 ? options.Rate : DefaultRate;
  std::int64_t frames = options.Frames;
  if (!options.In.empty()) {
    CheckCanRead(options.In);
    in = ReadWav(options.In);
    if (options.Rate > 0 && options.Rate != in.Rate) {
      throw Exception("\"" + options.In + "\" has a rate of " + std::to_string(in.Rate) + " Hz, not " +
                      std::to_string(options.Rate) + ".");
    }
    out.Rate = in.Rate;
    if (frames < 0) frames = static_cast<std::int64_t>(in.Frames());
  }
  if (frames < 0) frames = DefaultFrames;
  CheckWavLength(options.Out, static_cast<std::uint64_t>(frames));  // before there is work to lose
  out.Samples.resize(2 * static_cast<std::size_t>(frames));

  Session session(options);
  session.Start(out.Rate, options.Block, true);
  session.LoadState(options);
  for (const std::string& plugin : options.Add) session.AddPlugin(plugin);
  ReportUnlinked(session.Plug(), options.Params);
  session.Plug().HandleMessage(PlugMessage::Playing, 0, 1);
  RenderBlocks(options, session, in, out);
  session.Plug().HandleMessage(PlugMessage::Playing, 0, 0);
  WriteWav(options.Out, out);
  session.SaveState();
}

}  // namespace meshlo::host
