/*
 * Draws an audio sample as a waveform or spectrogram with its regions and loop on top. DrawWave
 * chooses between a spectrogram, an interpolated line for few frames per pixel and columns of
 * peaks for many. Without a cache, each paint draws directly. With one, painting only copies the
 * upper half of the cache, so changes stay invisible until UpdateScope renders them. The lower
 * half holds the background from which UpdateScope starts. An OnPaint handler replaces the
 * built-in drawing in both cases.
 */
#include "controls/WAVScope.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "audio/Resampler.h"
#include "audio/WAVSample.h"
#include "raster/WaveSpan.h"
#include "runtime/Scope.h"
#include "window/MouseHelp.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(THQWAVScope)

namespace {

/// The index is the TRegionKind.
constexpr std::array<TPixel, 8> RegionColors = {0xFFFF0000, 0xFF71B8FF, 0xFFFFB871, 0xFFB8FF71,
                                                0xFFED71FF, 0xFF71FFF1, 0xFFF1FF71, 0xFFC0C0C0};

/// The middle of the waveform, and the distance from there to full scale.
struct TWaveAxis {
  // A height of 101 gives 50 rows on each side of the center. A height of 100 gives 49, which
  // leaves the last row unused.
  int Half, Center;
  explicit TWaveAxis(const TRect& rect) : Half((rect.Height() - 1) / 2), Center(rect.Top + Half) {}
};

/// Returns the first column to calculate, two pixels before the visible ones. Each column extends to meet the previous
/// one, whose extent in turn depends on the column before.
int FirstToJoin(const TDIB& image, const TRect& rect) { return std::max(image.ClipRect().Left - 2, rect.Left); }

void DrawSpan(TDIB& image, int x, TPixel color, int gamma, int alpha, const TWaveSpan& span) {
  image.DrawWaveSpanAA(x, color, gamma, alpha, span.PrevLow, span.Low, span.PrevHigh, span.High);
}

/// Draws a triangular flag with its upright side at x. If the size is negative, the flag is to the left of x.
void DrawMarkerFlag(TDIB& image, int x, int y, int size, TPixel color) {
  const int length = std::abs(size);
  // The rows shrink from the full length to nothing. The faint pixel beyond each row but the first
  // smooths the slope, and in the last row it is all that is drawn.
  for (int row = 0; row <= length; ++row) {
    const int width = length - row;
    const int left = size > 0 ? x : x + 1 - width;
    image.FillRectAlpha({left, y + row, left + width, y + row + 1}, color);
    const int edge = size > 0 ? left + width : left - 1;
    if (row > 0 && image.ClipRect().Contains({edge, y + row})) image.BlendPixel(edge, y + row, color, 256 / 3);
  }
}

/// Returns the peaks of all channels, under the wait cursor if a whole file has to be read for them.
const TWAVMipMap& PeaksOf(TWAVSample& sample, int blockFrames) {
  const bool readsFile = !sample.IsResident() && !sample.HasMipMap(blockFrames, -1);
  if (readsFile) BeginWaitCursor();
  const AtExit read([=] {
    if (readsFile) EndWaitCursor();
  });
  return sample.GetMipMap(blockFrames, -1);
}

}  // namespace

void THQWAVScope::Create(TComponent* owner) {
  Super::Create(owner);
  SetTransparent(false);
}

void THQWAVScope::Resize() {
  SetCacheSize(Width(), Height());
  Super::Resize();
}

void THQWAVScope::SetCacheSize(int width, int height) {
  if (!Cache || (Cache->GetWidth() == width && Cache->GetHeight() == 2 * height)) return;
  Cache->SetSize(width, 2 * height, Cache->BitDepth());
  // Clears both halves, so after a change of size the background is black until something is drawn
  // there again.
  Cache->FillRectAlpha(Cache->BoundsRect(), 0xFF000000);
}

void THQWAVScope::ClearSample(bool redraw) {
  Sample = nullptr;
  if (redraw) UpdateScope();
}

void THQWAVScope::UpdateScope(bool invalidate) {
  // An OnPaint handler may destroy the control, after which no member may be touched.
  const TControlWatch self(this);
  if (Cache) {
    SetCacheSize(Width(), Height());
    if (OnPaint) {
      OnPaint(this);
    } else {
      // Erases the previous picture with the background. A handler of OnPaint has to do this
      // itself.
      Cache->DrawDIB(*Cache, 0, 0, {0, Height(), Width(), 2 * Height()});
      DrawContent(*Cache);
    }
  }
  if (self && invalidate) Invalidate();
}

void THQWAVScope::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  if (Cache) return Cache->DrawDIB(image, 0, 0, {0, 0, Width(), Height()});
  if (OnPaint) return OnPaint(this);
  DrawContent(image);
}

void THQWAVScope::DrawContent(TDIB& image) {
  if (!Sample) return;
  const TRect rect = GetLocalRect(this), clip = image.ClipRect();
  // Restores the clip rectangle on early returns, too. Narrowing it to the control's bounds keeps
  // the drawing out of the lower half of a cache.
  const AtExit drawn([&] { image.SetClipRect(clip); });
  if (!image.IntersectClipRect(rect)) return;
  DrawWave(image, rect, SwapRedBlueOpaque(LineColor));
  DrawRegions(image, rect);
}

void THQWAVScope::DrawWave(TDIB& image, const TRect& rect, TPixel color) {
  // Keeps the width from being a divisor of 0 below.
  if (Sample->IsEmpty() || rect.Empty()) return;
  const double framesPerPixel = static_cast<double>(Sample->Length()) / rect.Width();
  if (Spectrogram) return Spectrogram->Draw(image, rect, *Sample, color, Gain);
  if (framesPerPixel < static_cast<double>(ResampleThreshold)) {
    return DrawResampledLine(image, rect, color, framesPerPixel);
  }
  DrawPeakColumns(image, rect, color, framesPerPixel);
}

/// If there are two columns per pixel, the second one is half a pixel further to the right.
void THQWAVScope::DrawPeakColumns(TDIB& image, const TRect& rect, TPixel color, double framesPerPixel) {
  const int columnsPerPixel = Oversample ? 2 : 1, gamma = Oversample ? 0 : GammaRow;
  const TWaveAxis axis(rect);
  const float scale = Gain * static_cast<float>(axis.Half) / 16383;
  const double step = framesPerPixel / columnsPerPixel;
  const int blockFrames = std::abs(PeakBlockSize);
  // The peaks of blocks serve only columns that are clearly longer than a block: with 256 frames
  // per block, from 320 frames on. The sign of PeakBlockSize is a separate switch, which allows
  // wholeBlocks from 768 frames on.
  const bool usesBlocks = blockFrames > 0 && step >= blockFrames * 1.25;
  const TWAVMipMap* map = usesBlocks ? &PeaksOf(*Sample, blockFrames) : nullptr;
  const bool wholeBlocks = PeakBlockSize < 0 && step >= blockFrames * 3.0;
  const std::int64_t length = Sample->Length();

  TWaveSpan span;
  const auto add = [&](std::int64_t first, std::int64_t count, int flags) {
    TWAVPeak peak;
    Sample->GetRangePeak(first, count, -1, peak, map, wholeBlocks);
    const auto at = [&](std::int16_t value) { return static_cast<float>(axis.Center) - value * scale; };
    UpdateWaveSpan(span, 1, flags, at(peak.Max), at(peak.Min));
  };
  // Calculates each start from the column's number, so that rounding errors don't add up. As a
  // column ends where the next one starts, no frame between them is lost: with a step of 2.5,
  // columns 1, 2 and 3 start at frames 2, 4 and 7.
  const auto startOf = [step](int column) {
    return static_cast<std::int64_t>(std::max(std::nearbyint(column * step - 0.5), 0.0));
  };
  int column = (FirstToJoin(image, rect) - rect.Left) * columnsPerPixel;
  const int end = (std::min(image.ClipRect().Right, rect.Right) - rect.Left) * columnsPerPixel;
  // Gives the first column a predecessor to join, made from a single frame.
  add(std::min(startOf(column), length - 1), 1, WaveSpanFirst);
  for (; column < end; ++column) {
    const std::int64_t first = std::min(startOf(column), length - 1);
    add(first, std::max<std::int64_t>(std::min(startOf(column + 1), length) - first, 1), 0);
    const int x = rect.Left + column / columnsPerPixel;
    // An odd column of an oversampled wave lies between two pixels and is split evenly among them.
    // Otherwise this is 0, and the pixel at x gets the full SpanAlpha.
    const int between = column % columnsPerPixel * SpanAlpha / columnsPerPixel;
    if (between > 0) DrawSpan(image, x + 1, color, gamma, between, span);
    DrawSpan(image, x, color, gamma, SpanAlpha - between, span);
  }
}

void THQWAVScope::DrawResampledLine(TDIB& image, const TRect& rect, TPixel color, double framesPerPixel) {
  constexpr int taps = 256;
  const TWaveAxis axis(rect);
  const int first = FirstToJoin(image, rect), end = std::min(rect.Right, image.ClipRect().Right);
  // A negative difference would turn into a huge size for the vector.
  if (first >= end) return;
  std::vector<float> frames(static_cast<std::size_t>(end - first) * 2);
  TResampler resampler;
  resampler.SetQuality(taps);
  resampler.SetSource(*Sample);
  resampler.SetSpeed(framesPerPixel);
  // Skips the columns to the left, so that the first output belongs to the first column
  // calculated.
  resampler.Advance(first - rect.Left);
  const int count = resampler.Process(frames.data(), end - first, true);

  TWaveSpan span;
  for (int i = 0; i < count; ++i) {
    // The output has two interleaved channels, which are drawn as their average.
    const float value = (frames[static_cast<std::size_t>(2 * i)] + frames[static_cast<std::size_t>(2 * i + 1)]) / 2;
    const float y = std::clamp(static_cast<float>(axis.Center) - value * static_cast<float>(axis.Half) * Gain, 0.f,
                               static_cast<float>(image.GetHeight() - 1));
    UpdateWaveSpan(span, 1, i == 0 ? WaveSpanFirst : 0, y, y);
    DrawSpan(image, first + i, color, GammaRow, SpanAlpha, span);
  }
}

void THQWAVScope::DrawRegions(TDIB& image, const TRect& rect) {
  if (Sample->IsEmpty() || rect.Empty()) return;
  const TDispMetrics& metrics = DispMetrics();
  const int flagSize = std::clamp(rect.Height() / 16, metrics.ScaleFloor(3), metrics.ScaleFloor(5));
  for (const TWAVRegion& region : Sample->Regions) DrawRegion(image, rect, region, flagSize);
  // Works on a copy, so that the loop is drawn as one whatever kind is stored in the sample, which
  // stays unchanged.
  TWAVRegion loop = Sample->Loop;
  loop.Kind = rkLoop;
  DrawRegion(image, rect, loop, flagSize);
}

/// Draws a region. A loop is tinted between two lines, and other regions have a flag at each end.
void THQWAVScope::DrawRegion(TDIB& image, const TRect& rect, const TWAVRegion& region, int flagSize) {
  if (region.Start < 0) return;
  // Multiplies before dividing, in 64 bits. The caller has ruled out a length of 0, and frames
  // past the end map to the right edge.
  const auto at = [&, length = Sample->Length()](std::int64_t frame) {
    return rect.Left + static_cast<int>(std::min(frame, length) * rect.Width() / length);
  };
  // End is inclusive. With 1000 frames on 100 pixels, a region from 200 to 399 covers columns 20
  // to 39, and one that starts at 400 begins at column 40.
  const int left = at(region.Start), right = region.IsMarker() ? left : at(region.End + 1) - 1;
  const TPixel color = RegionColors[std::min<std::size_t>(region.Kind, RegionColors.size() - 1)];
  if (region.Kind != rkLoop) {
    // The darker end flag comes first, so that the start flag stays on top where both overlap in a
    // short region.
    if (!region.IsMarker()) DrawMarkerFlag(image, right, rect.Top, -flagSize, ColorAddBrightness(color, -40));
    return DrawMarkerFlag(image, left, rect.Top, flagSize, color);
  }
  constexpr int lineAlpha = 220, tint = 20;
  image.FillRectAlpha({left, rect.Top, left + 1, rect.Bottom}, color, lineAlpha);
  if (region.IsMarker()) return;
  image.FillRectAlpha({right, rect.Top, right + 1, rect.Bottom}, color, lineAlpha);
  if (left == rect.Left && right == rect.Right - 1) return;  // no tint if the loop is the whole sample
  const TRect inside{left + 1, rect.Top, right, rect.Bottom};
  if (ControlState & csPaintCopy) return image.FillRectAlpha(inside, color, tint);
  image.SetDrawMode(TDIBPixelMode::pmAdd);
  image.FillRectAlpha(inside, ColorScaleRGB(color, tint));
  // The mode belongs to the image, so later drawing would be added, too, if it weren't reset.
  image.SetDrawMode(TDIBPixelMode::pmNormal);
}

}  // namespace meshlo
