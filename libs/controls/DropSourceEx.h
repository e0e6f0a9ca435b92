#pragma once

#include "window/DropFiles.h"

namespace meshlo {

class TCustomImageList;
class TDIB;
class TDragThumbForm;
class TQuickPopupMenu;

/// Drags files out of the program, with a cursor for each kind of drop and a thumbnail that follows the pointer.
class TDropFileSourceEx : public TDropFileSource {
  MESHLO_CLASS(TDropFileSourceEx, TDropFileSource)
 public:
  TDIB* Thumbnail = nullptr;  // borrowed, and only for the next drag
  /// Supplies the thumbnail, image number ImageIndex, if Thumbnail is null. Also borrowed for the next drag.
  TCustomImageList* Images = nullptr;
  int ImageIndex = -1;
  TPoint ImageHotSpot;             // the point of the thumbnail that is under the pointer when the drag begins
  bool KeepThumbnailSize = false;  // the thumbnail does not fade in or shrink
  /// Calls OnDrop when the drag begins, for receivers that read the files before they are dropped.
  bool SaveFileBeforeDrag = false;

  static std::span<const Property> Published();

  TDragResult Execute() override;

 protected:
  void ShowFeedback(std::int32_t effect) override;
  TCursor DragCursor(std::int32_t effect) const override;
  bool BeforeDrop(std::int32_t effect) override { return SaveFileBeforeDrag || Super::BeforeDrop(effect); }
  void AfterDrop(TDragResult result) override;

 private:
  void HideThumb(bool dropped);

  TDragThumbForm* thumb_ = nullptr;  // frees itself
};

/// Drags files when the user pulls an item out of its menu. If `source` has no thumbnail, the image of the item is
/// used.
TDragResult DragFromPopupMenu(TQuickPopupMenu& menu, TDropFileSourceEx& source);

}  // namespace meshlo
