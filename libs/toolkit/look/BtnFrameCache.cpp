/*
 * Stores painted frames as runs of pixels, so that drawing one again only copies and blends.
 * FindCachedFrame looks a frame up by everything that affects its appearance and has it painted
 * into a CachedFrame on the second request. The constructor takes one copy of the buffer per
 * layer, flattens the pixels whose final color is known and passes the layers to AddRuns from the
 * bottom up. Draw replays the runs in that order, which blending depends on.
 */
#include "toolkit/look/BtnFrameCache.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <tuple>
#include <unordered_map>

#include "platform/PremultipliedPixel.h"
#include "raster/DIB.h"

namespace meshlo {
namespace {

/// The whole cache is cleared when it reaches one of these limits. Visible frames are soon cached again.
constexpr std::size_t MaxFrames = 1024, MaxPixels = 1 << 20;
constexpr float MaxSide = 1024;

/// Everything that affects what a frame looks like.
struct FrameKey {
  TBtnFrameInfo Info;
  TDispMetrics Metrics;

  // The metrics are copied because the key can outlive the object that `info` points to. Parts()
  // compares the copy and ignores the pointer.
  explicit FrameKey(const TBtnFrameInfo& info) : Info(info), Metrics(*info.Metrics) {}
  auto Parts() const {
    const TBtnFrameInfo& i = Info;
    const TDispMetrics& m = Metrics;
    return std::tuple(i.Rect.Left, i.Rect.Top, i.Rect.Right, i.Rect.Bottom, i.Color, i.BackColor, i.Color2,
                      i.DownAmount, i.Glow, i.Brightness, i.Style, i.BorderEx, i.Corners, m.Scale, m.TextPPI,
                      m.LineWidthF, m.LineWidth, m.ScaleInt);
  }
  bool operator==(const FrameKey& other) const { return Parts() == other.Parts(); }
};

struct FrameHash {
  // Uses only some of the compared values, and == tells the rest apart. A value that is hashed
  // here must also be in Parts(), or equal keys could get different hashes.
  std::size_t operator()(const FrameKey& key) const {
    const TBtnFrameInfo& info = key.Info;
    std::size_t hash = info.Color;
    for (const float part : {info.Rect.Right, info.Rect.Bottom, info.DownAmount, info.Glow, info.Brightness}) {
      hash = (hash ^ std::hash<float>()(part)) * 0x9E3779B97F4A7C15u;
      hash ^= hash >> 32;
    }
    return hash;
  }
};

}  // namespace

CachedFrame::CachedFrame(TBtnFrameInfo info, Painter paint) {
  const int margin = 8 * info.Metrics->LineWidth;  // border rings extend beyond the frame
  const TRect area{
      static_cast<int>(std::floor(info.Rect.Left)) - margin, static_cast<int>(std::floor(info.Rect.Top)) - margin,
      static_cast<int>(std::ceil(info.Rect.Right)) + margin, static_cast<int>(std::ceil(info.Rect.Bottom)) + margin};
  std::vector<TPixel> pixels(static_cast<std::size_t>(area.Width()) * static_cast<std::size_t>(area.Height()));
  const Owned<TDIB> image =
      TDIB::CreateOnBits(pixels.data(), area.Width(), area.Height(), area.Width() * std::int64_t{sizeof(TPixel)});
  // Lets the painter use the frame's own coordinates: the point (area.Left, area.Top) becomes the
  // first pixel of the buffer.
  image->OffsetOrigin(-area.Left, -area.Top);
  std::vector<std::vector<TPixel>> layers;
  // Each finished layer is saved and the buffer is cleared, so the next layer is painted on
  // transparent pixels. What is painted after the last call isn't kept.
  paint(info, *image, [&] {
    layers.push_back(pixels);
    std::ranges::fill(pixels, 0);
  });
  // Where a layer is opaque, the pixels below no longer matter. The final color is known and moves to the bottom
  // layer.
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    std::optional<TPixel> known;
    for (const std::vector<TPixel>& layer : layers) {
      const TPixel pixel = layer[i];
      if (pixel >> 24 == 255) {
        known = pixel;
      } else if (known) {
        known = PixelOver(*known, pixel);
      }
    }
    // Without an opaque layer the result depends on the background, so the layers stay separate.
    // With half-transparent black above opaque red, the mixed dark red goes to the bottom layer,
    // and the zeros above it produce no runs.
    if (!known) continue;
    for (std::vector<TPixel>& layer : layers) layer[i] = 0;
    layers.front()[i] = *known;
  }
  for (const std::vector<TPixel>& layer : layers) AddRuns(layer, area);
}

void CachedFrame::AddRuns(const std::vector<TPixel>& layer, const TRect& area) {
  std::size_t i = 0;
  for (int y = area.Top; y < area.Bottom; ++y) {
    Run* run = nullptr;  // the run that the next pixel can extend
    for (int x = area.Left; x < area.Right; ++x, ++i) {
      const TPixel pixel = layer[i];
      const bool opaque = pixel >> 24 == 255;
      if (pixel == 0) {
        run = nullptr;
        continue;
      }
      // A run ends at a transparent pixel, at the end of the row or where opacity changes. Two
      // opaque pixels followed by a translucent one give runs of length 2 and 1.
      if (!run || run->Opaque != opaque) run = &runs_.emplace_back(Run{x, y, 0, opaque, pixels_.size()});
      ++run->Length;
      pixels_.push_back(pixel);
    }
  }
}

void CachedFrame::Draw(TDIB& image, TPoint at) const {
  const TRect clip = image.ClipRect();
  for (const Run& run : runs_) {
    const int y = at.Y + run.Y, left = at.X + run.X;
    if (y < clip.Top || y >= clip.Bottom) continue;
    const int from = std::max(clip.Left, left), to = std::min(clip.Right, left + run.Length);
    if (from >= to) continue;
    // Skips the clipped start of the run. A run of 20 pixels at 10, clipped to 15 to 25, starts at
    // its sixth pixel and draws 10.
    const TPixel* source = &pixels_[run.First + static_cast<std::size_t>(from - left)];
    TPixel* dest = PixelsAt(image.PixelAddress(from, y));
    if (run.Opaque) {
      std::copy_n(source, to - from, dest);
    } else {
      for (int i = 0; i < to - from; ++i) dest[i] = PixelOver(dest[i], source[i]);
    }
  }
}

const CachedFrame* FindCachedFrame(const TBtnFrameInfo& info, CachedFrame::Painter paint) {
  static auto& frames = *new std::unordered_map<FrameKey, std::unique_ptr<CachedFrame>, FrameHash>;
  static std::size_t pixels = 0;
  if (info.Rect.Right - info.Rect.Left > MaxSide || info.Rect.Bottom - info.Rect.Top > MaxSide) return nullptr;
  // Clearing destroys all frames, so a returned pointer must not be used after the next call.
  // Entries that are still empty count towards the limit on frames too.
  if (frames.size() >= MaxFrames || pixels >= MaxPixels) {
    frames.clear();
    pixels = 0;
  }
  const auto [place, isNew] = frames.try_emplace(FrameKey(info));
  // The first request leaves an empty entry behind. The second one finds it and paints the frame.
  if (isNew) return nullptr;
  std::unique_ptr<CachedFrame>& frame = place->second;
  if (!frame) {
    frame = std::make_unique<CachedFrame>(info, paint);
    pixels += frame->Size();
  }
  return frame.get();
}

}  // namespace meshlo
