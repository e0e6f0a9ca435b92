#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "bindings/abi/ThreadBank.h"
#include "dsp/FFT.h"
#include "raster/DIB.h"

namespace meshlo {

class TWAVSample;

/// Draws the spectrogram of a sample, with time from left to right and high frequencies at the top.
class TSpectrogram {
 public:
  float DecibelRange = 96;
  int AnalysisSpan = 1024;      // maximum number of frames analyzed for a column, but at least one window
  std::vector<TPixel> Palette;  // from silence to full scale; if empty, shades of the color

  TSpectrogram() = default;
  ~TSpectrogram() { SetThreaded(false); }
  TSpectrogram(const TSpectrogram&) = delete;
  TSpectrogram& operator=(const TSpectrogram&) = delete;

  /// Sets how many frequencies the transform distinguishes, 8 to 65536. With 0, the default, this depends on the height
  /// of the picture. If `minSize` is not 0, there are also shorter transforms, down to that size, which locate sounds
  /// more precisely in time.
  void SetFFTSize(int size, int minSize = 0);
  /// Sets whether the threads for drawing share the columns. By default, the calling thread draws all of them.
  void SetThreaded(bool value);

  void Draw(TDIB& image, const TRect& rect, const TWAVSample& sample, TPixel color, float gain);

 private:
  /// The frequency band of a row of pixels: the bins from First to Last, of which only the inner ones count in full.
  struct TLine {
    int First, Last;
    float FirstWeight, InnerWeight, LastWeight;
  };
  struct TJob {
    std::vector<float> Frames, Sum, Power, Scratch;
  };
  /// The data that all columns of a picture share.
  struct TPicture {
    TDIB& Image;
    const TWAVSample& Sample;
    TRect Visible;
    int Left, Top;
    TPixel Color;
    double FramesPerPixel;
    std::vector<std::int64_t> Offsets;  // positions of the analysis windows, in frames from the middle of a column
    float PowerScale;
    int Levels;
  };

  void SetHeight(int height);
  void MakeLines(int count);
  void DrawColumn(int x, TJob& job) const;
  bool Analyse(std::int64_t center, TJob& job, float* power) const;
  void DrawColumns(std::size_t job);
  static void Worker(void* self, ThreadSlot* slot);

  TFFTBank bank_;
  int fftSize_ = 0, minFFTSize_ = 0;
  int shortest_ = 0;          // the shortest analysis window, in frames
  std::vector<TLine> lines_;  // the highest frequencies first
  IThreadBank* threads_ = nullptr;
  ThreadBlock* block_ = nullptr;
  std::vector<TJob> jobs_;
  const TPicture* picture_ = nullptr;
  std::atomic<int> columnsLeft_ = 0;
};

}  // namespace meshlo
