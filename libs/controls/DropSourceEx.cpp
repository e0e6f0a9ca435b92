/*
 * Runs a drag of files with a thumbnail window beside the pointer. Execute settles which picture
 * to show and runs the inherited drag. The first ShowFeedback creates the window from that
 * picture, and later calls update its dimming. AfterDrop, or the exit guard in Execute if the
 * window is still there, lets go of it and starts its fade.
 */
#include "controls/DropSourceEx.h"

#include <algorithm>

#include "controls/DragThumb.h"
#include "runtime/Scope.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "window/Application.h"
#include "window/ImageList.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TDropFileSourceEx)

namespace {

Owned<TDIB> PictureOf(TCustomImageList& images, int index) {
  auto picture = TDIB::CreateDIB(images.Width(), images.Height());
  // The inner max keeps the upper bound at 0 for an empty list, because std::clamp needs ordered
  // bounds. The default index of -1 draws image 0.
  images.Draw(*picture->GetCanvas(), 0, 0, std::clamp(index, 0, std::max(0, images.GetCount() - 1)));
  return picture;
}

}  // namespace

std::span<const Property> TDropFileSourceEx::Published() {
  static constexpr Property list[] = {PublishedField<&TDropFileSourceEx::SaveFileBeforeDrag>("SaveFileBeforeDrag")};
  return list;
}

TDragResult TDropFileSourceEx::Execute() {
  // Thumbnail only borrows this picture. It is declared before the guard, so it is destroyed after
  // the guard has cleared the pointer.
  const Owned<TDIB> listed = Thumbnail || !Images ? nullptr : PictureOf(*Images, ImageIndex);
  if (listed) Thumbnail = listed.get();
  const AtExit ended([this] {
    Thumbnail = nullptr;
    Images = nullptr;
    HideThumb(false);
  });
  // The handler runs here, before the drag. BeforeDrop then returns true without calling it a
  // second time.
  if (SaveFileBeforeDrag && !Super::BeforeDrop(DragTypes)) return drCancel;
  return Super::Execute();
}

void TDropFileSourceEx::ShowFeedback(std::int32_t effect) {
  if (Thumbnail && !thumb_ && FancyAnimationsLevel >= 1) {
    const TPoint pointer = GetCursorPos();
    thumb_ = New<TDragThumbForm>(Application);
    thumb_->ShowDIB(*Thumbnail, {pointer.X - ImageHotSpot.X, pointer.Y - ImageHotSpot.Y}, KeepThumbnailSize);
  }
  if (thumb_) thumb_->NoDrop = effect == DropEffect::None;
  Super::ShowFeedback(effect);
}

TCursor TDropFileSourceEx::DragCursor(std::int32_t effect) const {
  constexpr TCursor copies = 50, moves = 51, links = 52, refuses = 53;
  switch (SingleDropEffect(effect)) {
    case DropEffect::Copy:
      return copies;
    case DropEffect::Move:
      return moves;
    case DropEffect::Link:
      return links;
    default:
      return refuses;
  }
}

void TDropFileSourceEx::AfterDrop(TDragResult result) {
  HideThumb(result != drCancel);
  Super::AfterDrop(result);
}

void TDropFileSourceEx::HideThumb(bool dropped) {
  // The window frees itself, so the pointer is cleared before the fade starts. A second call, such
  // as the one at the exit of Execute, finds null and does nothing.
  if (TDragThumbForm* thumb = std::exchange(thumb_, nullptr)) thumb->HideThumb(dropped);
}

TDragResult DragFromPopupMenu(TQuickPopupMenu& menu, TDropFileSourceEx& source) {
  // A thumbnail set by the caller keeps its own hot spot. The two always have to come from the
  // same picture.
  if (!source.Thumbnail) {
    source.Thumbnail = menu.DragImage.get();
    source.ImageHotSpot = menu.DragHotSpot;
  }
  const During keepSize(source.KeepThumbnailSize, true);
  return menu.DoDragDrop(source);
}

}  // namespace meshlo
