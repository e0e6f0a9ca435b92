/*
 * Turns a sample into a picture, one column of pixels at a time. A column adds up the power
 * spectra of one or more windows around its position, and each of its rows weighs a band of bins
 * from that sum and maps the loudness to a color. Draw prepares the transforms, the bands and the
 * buffers, then runs DrawColumns on the calling thread or in a thread bank. The jobs share
 * picture_, lines_ and bank_, but each writes to its own buffers and takes its columns from the
 * atomic columnsLeft_.
 */
#include "controls/Spectrogram.h"

#include <algorithm>
#include <cmath>

#include "audio/WAVSample.h"
#include "bindings/ThreadBank.h"
#include "platform/Numbers.h"
#include "raster/Color.h"

namespace meshlo {

void TSpectrogram::SetFFTSize(int size, int minSize) {
  fftSize_ = size;
  minFFTSize_ = minSize;
  lines_.clear();  // the next Draw creates the transforms
}

void TSpectrogram::SetThreaded(bool value) {
  if (!value) return ReleaseThreadBank(threads_, block_);
  if (!threads_) threads_ = AcquireThreadBank(DrawingThreadBank, block_, -1, 0, &Worker, this);
}

void TSpectrogram::Draw(TDIB& image, const TRect& rect, const TWAVSample& sample, TPixel color, float gain) {
  // The number of bands shows for which height they were made. It is 0 after SetFFTSize or a
  // failed Init, so the next Draw tries again.
  if (static_cast<int>(lines_.size()) != rect.Height()) SetHeight(rect.Height());
  const double framesPerPixel = static_cast<double>(sample.Length()) / rect.Width();
  TPicture picture{image, sample, rect, rect.Left, rect.Top, color, framesPerPixel, {}, 0, 0};
  if (bank_.Size() == 0 || !image.ClipToRect(picture.Visible)) return;

  constexpr int shadesWithoutPalette = 200;
  constexpr double kaiser = 16;
  const int size = bank_.Size();
  // With 200 frames per pixel and a bank size of 256, 2.34 + 0.5 rounds to 3 windows. This is
  // within the limit of 1024 / 256 = 4, and their offsets are -50, 0 and 50.
  const int wanted = std::max(RoundToInt(3 * framesPerPixel / size + 0.5), 1);
  const int frames = std::clamp(AnalysisSpan / size, 1, wanted);
  for (int i = 1; i <= frames; ++i) {
    picture.Offsets.push_back(RoundToInt(i * framesPerPixel / (frames + 1) - framesPerPixel / 2));
  }
  bank_.Setup(std::clamp(RoundToInt(2 * framesPerPixel), shortest_, size), wkKaiser, kaiser);
  bank_.SelectLevel(RoundToInt(4 * framesPerPixel));
  constexpr float fullScale = 44100 / 256.f;
  // Dividing by the number of windows turns the sums made in DrawColumn into averages.
  picture.PowerScale = gain * fullScale / (static_cast<float>(frames) * static_cast<float>(sample.SampleRate()));
  picture.Levels = Palette.empty() ? shadesWithoutPalette : static_cast<int>(Palette.size()) - 1;

  const int columns = picture.Visible.Width();
  const int jobs = threads_ ? std::clamp(columns / 2, 1, threads_->ThreadCount()) : 1;
  jobs_.resize(static_cast<std::size_t>(jobs));
  for (TJob& job : jobs_) {
    const auto bins = static_cast<std::size_t>(size) / 2 + 3;  // the last band extends beyond the highest bin
    job.Frames.resize(static_cast<std::size_t>(size));
    // The top band reads one entry beyond the bins that DrawColumn adds up, with a weight of 0.
    // The entry must still hold a number.
    job.Sum.assign(bins, 0);
    job.Power.resize(bins);
    job.Scratch.resize(bank_.WorkSize() / sizeof(float) + 1);
  }
  // The picture lives on this stack frame, so the jobs have to end before Draw returns.
  picture_ = &picture;
  columnsLeft_ = columns;
  if (jobs > 1) {
    block_->JobCount = jobs;
    ThreadBankRunAndWait(threads_, block_);
  } else {
    DrawColumns(0);
  }
}

void TSpectrogram::SetHeight(int height) {
  constexpr int least = 8, most = 65536, mostForHeight = 2048;
  const int wanted = fftSize_ > 0 ? fftSize_ : std::min((height + 1) * 3 / 2, mostForHeight);
  const int size = std::clamp(wanted, least, most);
  const int minSize = minFFTSize_ > 0 ? std::clamp(minFFTSize_, least, size) : size;
  shortest_ = 2 * size;
  lines_.clear();
  if (bank_.Init(FFTOrder(2 * size), FFTOrder(2 * minSize), ippAlgHintFast, IPP_FFT_NODIV_BY_ANY)) MakeLines(height);
}

// Bands are at least one bin wide, so First and Last differ. With 256 frames and 257 rows, the
// second band runs from 0.5 to 1.5 and takes half of bins 0 and 1. With fewer rows than bins, a
// band starts where the one before ended, so no bin is skipped. Dividing by the width makes the
// result an average.
void TSpectrogram::MakeLines(int count) {
  const double half = bank_.Size() / 2;
  double low = 0;
  for (int i = 0; i < count; ++i) {
    const double high = half * i / std::max(count - 1, 1) + 1;
    low = std::min(low, high - 1);
    const int first = static_cast<int>(low), last = static_cast<int>(high);
    const double firstPart = 1 - (low - first), lastPart = high - last;
    const double whole = std::max(last - first - 1, 0) + firstPart + lastPart;
    bank_.SetCutoffs(first, high - low);
    lines_.push_back({first, last, static_cast<float>(firstPart / whole), static_cast<float>(1 / whole),
                      static_cast<float>(lastPart / whole)});
    low = high;
  }
  std::ranges::reverse(lines_);
}

void TSpectrogram::Worker(void* self, ThreadSlot* slot) {
  static_cast<TSpectrogram*>(self)->DrawColumns(static_cast<std::size_t>(slot->Index));
}

void TSpectrogram::DrawColumns(std::size_t job) {
  // The atomic decrement gives each column to exactly one job, and a job that finishes early takes
  // more of them.
  for (int left; (left = --columnsLeft_) >= 0;) DrawColumn(picture_->Visible.Right - 1 - left, jobs_[job]);
}

void TSpectrogram::DrawColumn(int x, TJob& job) const {
  const TPicture& p = *picture_;
  const auto center = static_cast<std::int64_t>(std::nearbyint((x - p.Left + 0.5) * p.FramesPerPixel));
  const auto bins = static_cast<std::size_t>(bank_.Size()) / 2 + 1;
  bool silent = Analyse(center + p.Offsets[0], job, job.Sum.data());
  for (std::size_t i = 1; i < p.Offsets.size(); ++i) {
    if (Analyse(center + p.Offsets[i], job, job.Power.data())) continue;
    silent = false;
    for (std::size_t bin = 0; bin < bins; ++bin) job.Sum[bin] += job.Power[bin];
  }
  const float decibelLevels = static_cast<float>(p.Levels) * 10 / DecibelRange;
  for (int y = p.Visible.Top; y < p.Visible.Bottom; ++y) {
    int level = 0;
    if (!silent) {
      const TLine& line = lines_[static_cast<std::size_t>(y - p.Top)];
      const float* const power = job.Sum.data();
      float inner = 0;
      for (int bin = line.First + 1; bin < line.Last; ++bin) inner += power[bin];
      const float sum =
          power[line.Last] * line.LastWeight + inner * line.InnerWeight + power[line.First] * line.FirstWeight;
      constexpr float minPower = 1e-14f;
      // A tenfold drop in power costs 10 dB, which is 20.8 of 200 levels at a range of 96 dB. The
      // lower limit keeps the logarithm finite.
      const float loudness = std::log10(std::max(sum * p.PowerScale, minPower)) * decibelLevels;
      level = std::max(p.Levels + RoundToInt(loudness), 0);
    }
    if (Palette.empty()) {
      const TPixel shade = BlendColors(p.Color, p.Image.GetPixel(x, y), std::min(level, 256));
      p.Image.SetPixel(x, y, ColorScaleRGB(shade, level + 256));
    } else {
      p.Image.SetPixel(x, y, Palette[static_cast<std::size_t>(std::min(level, p.Levels))]);
    }
  }
}

/// Analyzes the frames around `center`. Returns whether they are silent.
bool TSpectrogram::Analyse(std::int64_t center, TJob& job, float* power) const {
  const int length = bank_.WindowLength();
  picture_->Sample.ReadFloats(center - length / 2, length, 1, job.Frames.data());
  return bank_.Analyse(job.Frames.data(), power, job.Scratch.data());
}

}  // namespace meshlo
