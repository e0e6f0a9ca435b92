#pragma once

#include <memory>

#include "controls/Spectrogram.h"
#include "toolkit/painting/QuickGraphicControl.h"

namespace meshlo {

class TWAVSample;
struct TWAVRegion;

/// Shows a sample as a whole: its waveform or its spectrogram, its loop and its regions.
class THQWAVScope : public TQuickGraphicControl {
  MESHLO_CLASS(THQWAVScope, TQuickGraphicControl)
 public:
  /// Draws the content instead of the scope, with DrawWave and DrawRegions if needed.
  TNotifyEvent OnPaint;
  TWAVSample* Sample = nullptr;  // borrowed

  TColor BackColor = 0;  // for OnPaint
  TColor LineColor = 0xFFFFFF;
  float Gain = 1;               // for the height of the waveform or the power of the spectrogram
  float ResampleThreshold = 0;  // frames per pixel below which the waveform is drawn as a line
  bool Oversample = true;       // two peaks per pixel instead of one
  int SpanAlpha = 256;          // alpha of the waveform; 256 is opaque
  int GammaRow = 1;             // strength of the edges, 0 to 3; not used for oversampled peaks
  /// The number of frames in a block of the peaks that the sample keeps for wide columns, or 0 for none. If it is
  /// negative, columns of three or more blocks are measured in whole blocks.
  int PeakBlockSize = -96;
  std::unique_ptr<TSpectrogram> Spectrogram;  // replaces the waveform

  /// An optional image of the content, which is redrawn by UpdateScope and not whenever the control is painted. The
  /// upper half is what the control shows, and the lower half the background on which it is drawn.
  Owned<TDIB> Cache;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Resize() override;
  void ClearSample(bool redraw = true);
  /// Call this after changing the sample or a color.
  void UpdateScope(bool invalidate = true);
  void PaintBackground() override;

  // Both draw the whole sample, stretched to the rectangle. Sample must be set.
  void DrawWave(TDIB& image, const TRect& rect, TPixel color);
  void DrawRegions(TDIB& image, const TRect& rect);

 private:
  void SetCacheSize(int width, int height);
  void DrawContent(TDIB& image);
  void DrawPeakColumns(TDIB& image, const TRect& rect, TPixel color, double framesPerPixel);
  void DrawResampledLine(TDIB& image, const TRect& rect, TPixel color, double framesPerPixel);
  void DrawRegion(TDIB& image, const TRect& rect, const TWAVRegion& region, int flagSize);
};

}  // namespace meshlo
