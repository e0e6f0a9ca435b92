#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "bindings/ThreadBank.h"
#include "dsp/FFT.h"
#include "raster/DIB.h"

namespace meshlo {

class TWAVSample;

/// Draws what frequencies a sample has: time runs to the right, high frequencies are on top. The columns are shared out
/// to the threads for drawing.
class TSpectrogram {
 public:
  float DecibelRange = 96;
  int AnalysisSpan = 1024;      // frames of a column that are looked at, at most, unless one look takes more
  std::vector<TPixel> Palette;  // from silence to full scale; shades of the colour when it is empty

  TSpectrogram();
  ~TSpectrogram();
  TSpectrogram(const TSpectrogram&) = delete;
  TSpectrogram& operator=(const TSpectrogram&) = delete;

  void Draw(TDIB& image, const TRect& rect, const TWAVSample& sample, TPixel color, float gain);

 private:
  /// A row of pixels: a band between two bins, which belong to it in part, with those in between.
  struct TLine {
    int First, Last;
    float FirstWeight, InnerWeight, LastWeight;
  };
  struct TJob {
    std::vector<float> Frames, Sum, Power, Scratch;
  };
  /// What all columns of a picture share.
  struct TPicture {
    TDIB& Image;
    const TWAVSample& Sample;
    TRect Visible;
    int Left, Top;
    TPixel Color;
    double FramesPerPixel;
    std::vector<std::int64_t> Offsets;  // of the frames that are analysed, from the middle of a column
    float PowerScale;
    int Levels;
  };

  void SetHeight(int height);
  void MakeLines(int count);
  void DrawColumn(int x, TJob& job) const;
  bool Analyse(std::int64_t centre, TJob& job, float* power) const;
  void DrawColumns(std::size_t job);
  static void Worker(void* self, ThreadSlot* slot);

  TFFTBank bank_;
  int shortest_ = 0;          // frames that are analysed at once, at least
  std::vector<TLine> lines_;  // the highest first
  IThreadBank* threads_ = nullptr;
  ThreadBlock* block_ = nullptr;
  std::vector<TJob> jobs_;
  const TPicture* picture_ = nullptr;
  std::atomic<int> columnsLeft_ = 0;
};

}  // namespace meshlo
