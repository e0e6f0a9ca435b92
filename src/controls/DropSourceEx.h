#pragma once

#include "window/DropFiles.h"

namespace meshlo {

class TCustomImageList;
class TDIB;
class TDragThumbForm;
class TQuickPopupMenu;

/// Drags files out of the program, with a cursor for each kind of drop and a picture that trails the pointer.
class TDropFileSourceEx : public TDropFileSource {
  MESHLO_CLASS(TDropFileSourceEx, TDropFileSource)
 public:
  TDIB* Thumbnail = nullptr;  // borrowed, and only for the next drag
  /// Whose image is the thumbnail when there is no other. Also borrowed, for the next drag.
  TCustomImageList* Images = nullptr;
  int ImageIndex = -1;
  TPoint ImageHotSpot;           // of the picture: lies under the pointer when the drag begins
  bool ThumbnailAsItIs = false;  // it neither comes softly nor shrinks
  /// OnDrop is called when the drag begins, for a receiver that looks into the files before they are dropped.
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

/// For the handler of a menu item that was dragged out of its menu: without a thumbnail the user drags the item itself.
TDragResult DragFromPopupMenu(TQuickPopupMenu& menu, TDropFileSourceEx& source);

}  // namespace meshlo
