#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "raster/Bitmap.h"
#include "runtime/Component.h"
#include "window/ControlTypes.h"

namespace meshlo {

class TCustomImageList;

/// Notifies one user of an image list when the list changes.
class TChangeLink : public TObject {
  MESHLO_CLASS(TChangeLink, TObject)
 public:
  TCustomImageList* Sender = nullptr;  // the list it is registered with
  TNotifyEvent OnChange;

  void Destroy() override;
  virtual void Change();
};

enum class TDrawingStyle : std::uint8_t { dsFocus, dsSelected, dsNormal, dsTransparent };
enum class TImageType : std::uint8_t { itImage, itMask };

/// Small images of one size, kept in rows of one bitmap.
class TCustomImageList : public TComponent {
  MESHLO_CLASS(TCustomImageList, TComponent)
 public:
  std::int32_t AllocBy = 4;  // the number of images in a row of a new strip, at least 4
  bool Masked = true;
  bool ShareImages = false;
  TImageType ImageType = TImageType::itImage;
  TColor BlendColor = clNone;
  std::array<std::int32_t, 4> Overlays{-1, -1, -1, -1};  // image indexes; stored, but not used
  std::int32_t UpdateCount = 0;                          // while above 0, changes are not reported
  TNotifyEvent OnChange;

  void Create(TComponent* owner) override;
  void Destroy() override;
  void Assign(TPersistent* source) override;

  std::int32_t Width() const { return width_; }
  std::int32_t Height() const { return height_; }
  /// Changing the size removes all images.
  void SetWidth(std::int32_t value);
  void SetHeight(std::int32_t value);
  TDrawingStyle DrawingStyle() const { return drawingStyle_; }
  void SetDrawingStyle(TDrawingStyle value);
  TColor BkColor() const { return bkColor_; }
  void SetBkColor(TColor value);
  bool HandleAllocated() const { return strip_ != nullptr; }

  std::int32_t GetCount() const { return count_; }
  /// The number of images that the strip has room for.
  std::int32_t GetCapacity() const;
  /// Returns the place of an image in the strip.
  TRect GetImageRect(std::int32_t index);
  /// Adds the images of a bitmap, whose size must be a multiple of the list's. Pixels are transparent where the mask is
  /// not black. Without a bitmap, one transparent image is added. Returns the index of the first new image.
  std::int32_t Add(TBitmap* image, TBitmap* mask);
  /// Replaces the images from `index` on by those of a bitmap.
  void PutImages(std::int32_t index, TBitmap* image, TBitmap* mask);
  bool GetBitmap(std::int32_t index, TBitmap* image);
  /// Returns whether both lists have the same images. Other properties may differ.
  bool Equal(const TCustomImageList* other) const;

  void Draw(TCanvas& canvas, std::int32_t x, std::int32_t y, std::int32_t index, bool enabled = true);
  void Draw(TCanvas& canvas, std::int32_t x, std::int32_t y, std::int32_t index, TDrawingStyle drawingStyle,
            TImageType imageType, bool enabled = true);

  virtual void Change();
  void RegisterChanges(TChangeLink* link);
  void UnRegisterChanges(TChangeLink* link);
  TPoint GetHotSpot() const { return {}; }

  /// Throws EReadError if the data is not an image list.
  virtual void ReadData(TStream& stream);

 protected:
  virtual void Initialize();
  /// With 16 in `style`, the mask is drawn.
  void DoDraw(std::int32_t index, TCanvas& canvas, std::int32_t x, std::int32_t y, std::uint32_t style, bool enabled);
  void AllocStrip();
  void FreeStrip();

 private:
  std::int32_t Columns() const { return strip_->GetWidth() / width_; }
  TPoint CellOrigin(std::int32_t index) const { return {index % Columns() * width_, index / Columns() * height_}; }
  void SetCapacity(std::int64_t count);
  void CheckSize(std::int32_t width, std::int32_t height) const;
  void Resize(std::int32_t width, std::int32_t height);

  std::int32_t height_ = 16;
  std::int32_t width_ = 16;
  std::int32_t count_ = 0;
  TDrawingStyle drawingStyle_ = TDrawingStyle::dsNormal;
  TColor bkColor_ = clNone;
  std::vector<TChangeLink*> clients_;  // borrowed
  TBitmap* strip_ = nullptr;           // owned
  TBitmap* mono_ = nullptr;            // owned; created when a mask is drawn for the first time
};

/// Images for a drag. No control of this library supplies any, so drags show only their cursor.
class TDragImageList : public TCustomImageList {
  MESHLO_CLASS(TDragImageList, TCustomImageList)
 public:
  TCursor DragCursor = -1;
  bool Dragging = false;
};

/// The class of the image lists in form definitions.
class TImageList : public TDragImageList {
  MESHLO_CLASS(TImageList, TDragImageList)
};

/// Makes `link` report the changes of `list` instead of those of the previous list. `list` can be nullptr.
void WatchImages(TChangeLink*& link, TCustomImageList* list, TNotifyEvent onChange);

}  // namespace meshlo
