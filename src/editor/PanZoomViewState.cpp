#include <algorithm>
#include <cstring>

#include "editor/PanZoomScene.h"
#include "platform/Numbers.h"
#include "toolkit/look/AnimationTimer.h"

namespace meshlo {
namespace {

constexpr std::uint32_t CurrentVersion = 1;

/// Lengths are in pixels at 96 per inch.
#pragma pack(push, 1)
struct StoredView {
  std::uint32_t Version = 0;
  float ZoomX = 1, ZoomY = 1;
  std::int32_t HPos = 0, VPos = 0;
  std::int32_t MapLeft = 0, MapTop = 0, MapWidth = 0, MapHeight = 0;
  std::uint32_t MapSize = 0, MapCorner = 0, MapVisible = 0;
  std::byte History[TZoomStack::StateSize]{};
  std::byte Spare[200]{};
};
#pragma pack(pop)
static_assert(sizeof(StoredView) == TPanZoomScene::ViewStateSize);

}  // namespace

void TPanZoomScene::ResetMinimap() {
  minimap_->Command(mcTiny);
  minimap_->Command(mcBottomRight);
}

std::vector<std::byte> TPanZoomScene::GetViewState() {
  if (pendingView_ && pendingViewTicks_ == 0) return {pendingView_->begin(), pendingView_->end()};
  const float scale = DispMetrics().Scale;
  const auto unscaled = [scale](int length) { return RoundToInt(static_cast<float>(length) / scale); };
  StoredView view;
  view.Version = CurrentVersion;
  view.ZoomX = ZoomX();
  view.ZoomY = ZoomY();
  view.HPos = unscaled(HPos());
  view.VPos = unscaled(VPos());
  view.MapLeft = unscaled(minimap_->Left());
  view.MapTop = unscaled(minimap_->Top());
  view.MapWidth = unscaled(minimap_->Width());
  view.MapHeight = unscaled(minimap_->Height());
  view.MapSize = static_cast<std::uint32_t>(minimap_->SizeMode());
  view.MapCorner = static_cast<std::uint32_t>(minimap_->Corner());
  view.MapVisible = minimap_->Visible();
  history_.SaveState(view.History, scale);
  std::vector<std::byte> state(sizeof view);
  std::memcpy(state.data(), &view, sizeof view);
  return state;
}

void TPanZoomScene::SetViewState(std::span<const std::byte> state) {
  UnregisterAnimation(Animate, this);
  animating_ = false;
  std::ranges::copy(state.first(std::min(state.size(), ViewStateSize)), pendingView_.emplace().begin());
  pendingViewSize_ = {};
  pendingViewTicks_ = 0;
  ResetMinimap();
  if (ViewActive()) return;
  // Items may be added before the scene is shown. How much room their names need depends on the zoom.
  StoredView view;
  std::memcpy(&view, pendingView_->data(), sizeof view);
  if (view.Version != CurrentVersion) view.ZoomX = view.ZoomY = 1;
  SetZoom(view.ZoomX, view.ZoomY);
}

/// Returns whether a view with the current zoom contains all items.
bool TPanZoomScene::ShowsAll(const TRectF& view) const {
  return view.Left < 1 && view.Top < 1 && std::ranges::all_of(Items(), [&](const auto& item) {
           const TPointF at = item->Position();
           const TRectF& extent = item->Extent();
           return at.X + (extent.Right - at.X) / ZoomX() < view.Right + 1 &&
                  at.Y + (extent.Bottom - at.Y) / ZoomY() < view.Bottom + 1;
         });
}

/// Applies the view that was set last, and again whenever the size of the scene changes within the next ticks: the host
/// gives a new editor its size only after it has shown it, and the window manager may then maximize the window. Stops
/// when the user zooms or scrolls.
void TPanZoomScene::ApplyPendingView() {
  constexpr int lastTick = 50;  // about a second
  if (!pendingView_ || !ViewActive() || UpdateLocked()) return;
  const TPoint size{Width(), Height()};
  pendingViewTicks_ = std::exchange(pendingViewSize_, size) == size ? pendingViewTicks_ + 1 : 0;
  if (pendingViewTicks_ > 1) {
    const bool moved = TPointF{ZoomX(), ZoomY()} != appliedZoom_ || TPoint{HPos(), VPos()} != appliedScroll_;
    if (moved || pendingViewTicks_ == lastTick) pendingView_.reset();
    return;
  }
  StoredView view;
  std::memcpy(&view, pendingView_->data(), sizeof view);
  history_.Clear();
  if (view.Version == CurrentVersion) {
    const TDispMetrics& metrics = DispMetrics();
    const auto scaled = [&](int length) { return metrics.ScaleFloor(static_cast<float>(length)); };
    SetZoom(view.ZoomX, view.ZoomY);
    ScrollToXY(scaled(view.HPos), scaled(view.VPos));
    const int left = scaled(view.MapLeft), top = scaled(view.MapTop);
    const auto size =
        static_cast<TMinimapSize>(view.MapSize <= 6 && view.MapSize != 3 && view.MapSize != 0 ? view.MapSize : 4);
    minimap_->Restore({left, top, left + scaled(view.MapWidth), top + scaled(view.MapHeight)}, size,
                      static_cast<TMinimapCorner>(view.MapCorner <= 4 ? view.MapCorner : 3), view.MapVisible != 0);
    history_.LoadState(view.History, metrics.Scale);
    if (IsFitAllOnTop()) {
      if (history_.Count() > 0) ZoomToContent(false);
    } else {
      const bool showedAll = ShowsAll(history_.Peek());
      RecordView();  // this window may have another size
      if (showedAll && !ShowsAll(VisibleSceneRect())) {
        const TZoomRanges ranges = ZoomRanges();
        SetZoom(std::min(ZoomX(), ranges.X.Fitting), std::min(ZoomY(), ranges.Y.Fitting));
        ScrollToXY(0, 0);
      }
    }
  } else {
    SetZoom(1, 1);
    BringContentIntoView();
  }
  minimap_->UpdateLayout();
  appliedZoom_ = {ZoomX(), ZoomY()};
  appliedScroll_ = {HPos(), VPos()};
}

}  // namespace meshlo
