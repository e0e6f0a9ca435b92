#pragma once

#include <functional>
#include <vector>

#include "toolkit/look/BtnFrames.h"

namespace meshlo {

/// A frame that was painted once, as what each of its layers adds to the pixels under it. Drawn at its place, or whole
/// pixels away, it looks as if it were painted there.
class FinishedFrame {
 public:
  /// Called after each layer was drawn.
  using LayerDone = std::function<void()>;
  using Painter = void (*)(TBtnFrameInfo& info, TDIB& image, const LayerDone& done);

  FinishedFrame(TBtnFrameInfo info, Painter paint);

  /// `at`: how far from its place.
  void Draw(TDIB& image, TPoint at) const;
  std::size_t Size() const { return pixels_.size(); }

 private:
  /// Pixels side by side, from `First` on in the list of all.
  struct Run {
    int X, Y, Length;
    bool Opaque;
    std::size_t First;
  };

  void AddRuns(const std::vector<TPixel>& layer, const TRect& area);

  std::vector<Run> runs_;  // from the lowest layer up
  std::vector<TPixel> pixels_;
};

/// The finished frame, which is made when it is asked for again; nullptr the first time. Main thread only.
const FinishedFrame* FindFinishedFrame(const TBtnFrameInfo& info, FinishedFrame::Painter paint);

}  // namespace meshlo
