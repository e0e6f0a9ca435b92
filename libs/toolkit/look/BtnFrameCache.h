#pragma once

#include <functional>
#include <vector>

#include "toolkit/look/BtnFrames.h"

namespace meshlo {

/// A painted frame, stored as the pixels that each of its layers draws. At its original position, or whole pixels away,
/// it looks exactly like a newly painted one.
class CachedFrame {
 public:
  /// Called by the painter after each layer.
  using LayerDone = std::function<void()>;
  using Painter = void (*)(TBtnFrameInfo& info, TDIB& image, const LayerDone& done);

  CachedFrame(TBtnFrameInfo info, Painter paint);

  /// `at` is the distance from the original position.
  void Draw(TDIB& image, TPoint at) const;
  std::size_t Size() const { return pixels_.size(); }

 private:
  /// Adjacent pixels of a row. `First` is the index of the first one in `pixels_`.
  struct Run {
    int X, Y, Length;
    bool Opaque;
    std::size_t First;
  };

  void AddRuns(const std::vector<TPixel>& layer, const TRect& area);

  std::vector<Run> runs_;  // from the bottom layer up
  std::vector<TPixel> pixels_;
};

/// Returns the cached frame. A frame is only cached when it is requested for the second time: the first request, and
/// any request for a very large frame, returns nullptr. Main thread only.
const CachedFrame* FindCachedFrame(const TBtnFrameInfo& info, CachedFrame::Painter paint);

}  // namespace meshlo
