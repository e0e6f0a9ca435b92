#pragma once

#include <functional>
#include <vector>

#include "toolkit/look/BtnFrames.h"

namespace meshlo {

/// A frame that was painted once, as what each of its layers adds to the pixels under it. Drawn again at its place it
/// gives the same pixels as painting it.
class FinishedFrame {
 public:
  /// Called after each layer was drawn.
  using LayerDone = std::function<void()>;
  using Painter = void (*)(TBtnFrameInfo& info, TDIB& image, const LayerDone& done);

  /// The drawing origin decides how edges are rounded.
  FinishedFrame(TBtnFrameInfo info, TPoint origin, Painter paint);

  void Draw(TDIB& image) const;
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

/// The finished frame for a place in an image, which is made when it is asked for again; nullptr the first time. Main
/// thread only.
const FinishedFrame* FindFinishedFrame(const TBtnFrameInfo& info, TPoint origin, FinishedFrame::Painter paint);

}  // namespace meshlo
