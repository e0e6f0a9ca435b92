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
  /// Draws in place of the scope, with DrawWave and DrawRegions.
  TNotifyEvent OnPaint;
  TWAVSample* Sample = nullptr;  // borrowed

  TColor BackColor = 0;  // for OnPaint
  TColor LineColor = 0xFFFFFF;
  float Gain = 1;               // of the height, and of a spectrogram's power
  float ResampleThreshold = 0;  // frames in a pixel; below it the waveform is a line through its frames
  bool Oversample = true;       // peaks of half pixels, else of whole ones
  int SpanAlpha = 256;          // of the waveform; 256 is opaque
  int GammaRow = 1;             // softness of its edges where half pixels do not count
  /// Frames in a block of the peaks that the sample keeps for wide columns; 0 for none. Below 0 columns of several
  /// blocks are measured by whole ones.
  int PeakBlockSize = -96;
  std::unique_ptr<TSpectrogram> Spectrogram;  // takes the place of the waveform

  /// Optional: what the scope shows then, painted by UpdateScope and not anew each time that the scope is. The upper
  /// half is the picture, the lower half the background that it begins with.
  Owned<TDIB> Cache;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Resize() override;
  void ClearSample(bool redraw = true);
  /// After the sample or a colour has changed.
  void UpdateScope(bool invalidate = true);
  void PaintBackground() override;

  /// Both need a sample, and spread it over the rectangle.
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
