/*
 * Keeps images of one size as cells of a single premultiplied 32-bit bitmap, the strip, filled row
 * by row from the top left. Add makes room in the strip and PutImages copies the cells in; drawing
 * and comparing then compute a cell's place from its index. The strip is created when it is first
 * needed, and count_ tells how many cells are in use, which can be fewer than the capacity. Change
 * tells the registered links first and then OnChange, unless UpdateCount is above 0.
 */
#include "window/ImageList.h"

#include <algorithm>

namespace meshlo {

MESHLO_DEFINE_CLASS(TChangeLink)
MESHLO_DEFINE_CLASS(TCustomImageList)
MESHLO_DEFINE_CLASS(TDragImageList)
MESHLO_DEFINE_CLASS(TImageList)

namespace {

constexpr std::uint32_t DrawMask = 16;
constexpr std::int32_t LargestSize = 32768;

[[noreturn]] void RaiseInvalidSize() { throw EInvalidOperation("Invalid image size"); }

/// Returns the number of images of this size in the bitmap. Throws if they do not fill the bitmap, or if the mask has
/// another size.
std::int32_t CellsIn(const TBitmap& image, const TBitmap* mask, std::int32_t width, std::int32_t height) {
  // Cells across times cells down: a 64 x 32 bitmap with 16 x 16 images gives 4 * 2 = 8.
  const std::int32_t count = (image.GetWidth() / width) * (image.GetHeight() / height);
  const bool sameSize = !mask || (mask->GetWidth() == image.GetWidth() && mask->GetHeight() == image.GetHeight());
  // An empty bitmap passes both remainder tests, since 0 % width is 0, so the count is tested too.
  if (image.GetWidth() % width != 0 || image.GetHeight() % height != 0 || count == 0 || !sameSize) RaiseInvalidSize();
  return count;
}

}  // namespace

void TChangeLink::Destroy() {
  // The list holds a bare pointer to the link, so the link must leave the list before it goes
  // away.
  if (Sender) Sender->UnRegisterChanges(this);
  Super::Destroy();
}

void TChangeLink::Change() { OnChange(Sender); }

void WatchImages(TChangeLink*& link, TCustomImageList* list, TNotifyEvent onChange) {
  // Freeing the old link also unregisters it, so the previous list stops reporting here.
  FreeAndNil(link);
  if (!list) return;
  link = New<TChangeLink>();
  link->OnChange = onChange;
  list->RegisterChanges(link);
}

void TCustomImageList::Create(TComponent* owner) {
  Super::Create(owner);
  Initialize();
}

void TCustomImageList::Initialize() { CheckSize(width_, height_); }

// The links are released first. Each gets a null Sender, so a link that outlives the list does not
// try to unregister from it, and the Change in FreeStrip no longer reaches them.
void TCustomImageList::Destroy() {
  while (!clients_.empty()) UnRegisterChanges(clients_.back());
  FreeStrip();
  FreeAndNil(mono_);
  Super::Destroy();
}

void TCustomImageList::Assign(TPersistent* source) {
  if (!source) return FreeStrip();
  auto* list = dynamic_cast<TCustomImageList*>(source);
  if (!list) return Super::Assign(source);
  AllocStrip();
  Masked = list->Masked;
  ImageType = list->ImageType;
  SetDrawingStyle(list->drawingStyle_);
  ShareImages = list->ShareImages;
  BlendColor = list->BlendColor;
}

void TCustomImageList::CheckSize(std::int32_t width, std::int32_t height) const {
  if (width < 1 || width > LargestSize || height < 1 || height > LargestSize) RaiseInvalidSize();
}

void TCustomImageList::Resize(std::int32_t width, std::int32_t height) {
  // Checked before anything is stored, so a bad size throws and leaves the list as it was.
  CheckSize(width, height);
  width_ = width;
  height_ = height;
  AllocStrip();
  // This bitmap still has the old size. DoDraw creates a new one when a mask is drawn again.
  FreeAndNil(mono_);
  Change();
}

void TCustomImageList::SetWidth(std::int32_t value) {
  // Setting the current width again keeps the images, because Resize is skipped.
  if (value != width_) Resize(value, height_);
}

void TCustomImageList::SetHeight(std::int32_t value) {
  if (value != height_) Resize(width_, value);
}

void TCustomImageList::SetDrawingStyle(TDrawingStyle value) {
  if (value == drawingStyle_) return;
  drawingStyle_ = value;
  Change();
}

void TCustomImageList::SetBkColor(TColor value) {
  bkColor_ = value;
  Change();
}

/// Creates a strip with one empty row.
void TCustomImageList::AllocStrip() {
  FreeAndNil(strip_);
  count_ = 0;
  Owned<TBitmap> strip(New<TBitmap>());
  strip->SetPixelFormat(TPixelFormat::pfPremultiplied32);
  // With AllocBy 4 and 16 x 16 images, the strip starts as 64 x 16. Its width fixes the number of
  // columns, as SetCapacity changes only the height.
  strip->SetSize(std::max(4, AllocBy) * width_, height_);
  strip_ = strip.release();
}

void TCustomImageList::FreeStrip() {
  FreeAndNil(strip_);
  count_ = 0;
  Change();
}

std::int32_t TCustomImageList::GetCapacity() const { return strip_ ? Columns() * (strip_->GetHeight() / height_) : 0; }

void TCustomImageList::SetCapacity(std::int64_t count) {
  if (!strip_) AllocStrip();
  // Rounds up to whole rows: with 4 columns, 5 images need (5 + 3) / 4 = 2 rows.
  const std::int64_t rows = (count + Columns() - 1) / Columns();
  // Keeps height_ * rows within an int, which the cast below relies on.
  if (rows > MaxInt / height_) RaiseInvalidSize();
  strip_->SetHeight(static_cast<std::int32_t>(height_ * rows));
}

TRect TCustomImageList::GetImageRect(std::int32_t index) {
  // The number of columns comes from the strip's width, so there must be a strip. With 4 columns
  // of 16 x 16 images, index 5 is column 1 of row 1, which gives 16, 16, 32, 32.
  if (!strip_) AllocStrip();
  const TPoint cell = CellOrigin(index);
  return {cell.X, cell.Y, cell.X + width_, cell.Y + height_};
}

std::int32_t TCustomImageList::Add(TBitmap* image, TBitmap* mask) {
  const std::int32_t added = image ? CellsIn(*image, mask, width_, height_) : 1, first = count_;
  // PutImages leaves out images beyond the capacity, so the room must be made first.
  SetCapacity(std::int64_t{count_} + added);
  // Raised before PutImages, which ends with Change, so that handlers see the new count.
  count_ += added;
  PutImages(first, image, mask);
  return first;
}

void TCustomImageList::PutImages(std::int32_t index, TBitmap* image, TBitmap* mask) {
  if (!strip_) return;
  Owned<TBitmap> masked;
  if (image && mask) {
    // Throws if the sizes differ, which keeps the loops over the mask's pixels inside the copy.
    CellsIn(*image, mask, width_, height_);
    masked.reset(New<TBitmap>());
    // The mask is applied to a copy, so the caller's image stays unchanged.
    masked->Assign(image);
    masked->SetPixelFormat(TPixelFormat::pfPremultiplied32);
    const TBitmapImage& hidden = mask->Image();
    for (std::int32_t y = 0; y < hidden.Height; ++y) {
      std::uint8_t* pixel = masked->ScanLine(y);
      const std::uint8_t* hides = hidden.Row(y);
      for (std::int32_t x = 0; x < hidden.Width; ++x, pixel += 4, hides += hidden.BytesPerPixel) {
        if (*hides != 0) std::fill_n(pixel, 4, 0);
      }
    }
    image = masked.get();
  }
  if (image) {
    // Clips to the end of the strip: with capacity 8 and index 6, only 2 of 4 images are copied.
    const std::int32_t count = std::min(CellsIn(*image, nullptr, width_, height_), GetCapacity() - index);
    // The source has its own number of columns. In an image 48 wide with 16 x 16 cells, i = 4 is
    // read from 16, 16, whatever its column in the strip.
    const std::int32_t columns = image->GetWidth() / width_;
    for (std::int32_t i = 0; i < count; ++i) {
      const TRect cell = GetImageRect(index + i);
      // Otherwise the old image could show through transparent parts of the new one.
      strip_->GetCanvas()->ClearRect(cell);
      image->DrawFrom(strip_->GetCanvas()->GetContext(), cell, i % columns * width_, i / columns * height_);
    }
  }
  Change();
}

bool TCustomImageList::GetBitmap(std::int32_t index, TBitmap* image) {
  if (!image || !strip_ || index < 0 || index >= count_) return false;
  image->SetHeight(height_);
  image->SetWidth(width_);
  Draw(*image->GetCanvas(), 0, 0, index);
  return true;
}

bool TCustomImageList::Equal(const TCustomImageList* other) const {
  if (!other || count_ != other->count_) return false;
  // Empty lists are equal whatever their image sizes. They may also have no strip, which the loops
  // below need.
  if (count_ == 0) return true;
  if (width_ != other->width_ || height_ != other->height_) return false;
  // Cells are compared by index, because lists with different AllocBy can keep the same index in
  // different columns.
  const auto row = [](const TCustomImageList& list, std::int32_t index, std::int32_t y) {
    const TPoint cell = list.CellOrigin(index);
    return std::span(list.strip_->Image().Row(cell.Y + y) + std::ptrdiff_t{cell.X} * 4, std::size_t(list.width_) * 4);
  };
  for (std::int32_t i = 0; i < count_; ++i) {
    for (std::int32_t y = 0; y < height_; ++y) {
      if (!std::ranges::equal(row(*this, i, y), row(*other, i, y))) return false;
    }
  }
  return true;
}

void TCustomImageList::Draw(TCanvas& canvas, std::int32_t x, std::int32_t y, std::int32_t index, bool enabled) {
  Draw(canvas, x, y, index, drawingStyle_, ImageType, enabled);
}

void TCustomImageList::Draw(TCanvas& canvas, std::int32_t x, std::int32_t y, std::int32_t index,
                            TDrawingStyle drawingStyle, TImageType imageType, bool enabled) {
  // Indexed by TDrawingStyle, so the order must follow the enum. DoDraw acts only on the mask bit,
  // so these values do not change what is drawn.
  constexpr std::uint32_t styles[] = {2, 4, 0, 1};
  const std::uint32_t type = imageType == TImageType::itMask ? DrawMask : 0;
  if (strip_) DoDraw(index, canvas, x, y, styles[static_cast<int>(drawingStyle)] | type, enabled);
}

void TCustomImageList::DoDraw(std::int32_t index, TCanvas& canvas, std::int32_t x, std::int32_t y, std::uint32_t style,
                              bool enabled) {
  if (!strip_ || index < 0 || index >= GetCapacity()) return;
  const TRect cell = GetImageRect(index);
  if (style & DrawMask) {
    // The bitmap is kept for later calls but filled anew each time, as the strip may have changed.
    if (!mono_) {
      mono_ = New<TBitmap>();
      mono_->SetMonochrome(true);
      mono_->SetSize(width_, height_);
    }
    for (std::int32_t row = 0; row < height_; ++row) {
      const std::uint8_t* pixel = strip_->Image().Row(cell.Top + row) + std::ptrdiff_t{cell.Left} * 4;
      std::uint8_t* out = mono_->ScanLine(row);
      // The fourth byte is alpha. Opaque 255 becomes black 0 and transparent 0 becomes white 255,
      // in line with the masks that Add takes.
      for (std::int32_t column = 0; column < width_; ++column) out[column] = 255 - pixel[column * 4 + 3];
    }
    canvas.Draw(x, y, mono_);
    return;
  }
  constexpr float disabledOpacity = 0.5f;
  if (!enabled) {
    // The saved state confines the lower opacity to this image.
    canvas.SaveState();
    canvas.GetContext().SetAlpha(disabledOpacity);
  }
  strip_->DrawRect(canvas.GetContext(), cell, {x, y, x + width_, y + height_});
  if (!enabled) canvas.RestoreState();
}

void TCustomImageList::Change() {
  // A suppressed change is not remembered: nothing is reported when UpdateCount returns to 0.
  if (UpdateCount > 0) return;
  // Handlers may register or unregister links, so the loop runs over a copy. The search skips
  // links that have left since, which may already be freed.
  const auto clients = clients_;
  for (TChangeLink* link : clients) {
    if (std::ranges::find(clients_, link) != clients_.end()) link->Change();
  }
  OnChange(this);
}

void TCustomImageList::RegisterChanges(TChangeLink* link) {
  link->Sender = this;
  clients_.push_back(link);
}

void TCustomImageList::UnRegisterChanges(TChangeLink* link) {
  if (std::erase(clients_, link) > 0) link->Sender = nullptr;
}

void TCustomImageList::ReadData(TStream& stream) {
  const auto fail = [] { throw EReadError("Failed to read ImageList data from stream"); };
  constexpr std::uint16_t magic = 19529, version = 0x0101, hasMask = 1;
  std::uint16_t header[14];
  if (stream.Read(header, sizeof header) != sizeof header || header[0] != magic || header[1] != version) fail();
  const std::uint16_t count = header[2], growBy = header[4], width = header[5], height = header[6], flags = header[9];
  // CellsIn divides by these values, so 0 must be refused before it is called.
  if (width == 0 || height == 0 || width > LargestSize || height > LargestSize) fail();

  Owned<TBitmap> image(New<TBitmap>()), mask;
  try {
    image->LoadFromStream(stream);
    if (flags & hasMask) {
      mask.reset(New<TBitmap>());
      mask->LoadFromStream(stream);
    }
    // Check the size first, and limit AllocBy: damaged data must not cause a huge allocation.
    const std::int32_t cells = CellsIn(*image, mask.get(), width, height);
    AllocBy = std::min<std::int32_t>(growBy, std::max(cells, 4));
    width_ = width;
    height_ = height;
    AllocStrip();
    FreeAndNil(mono_);
    Add(image.get(), mask.get());
  } catch (const Exception&) {
    // Bitmap errors and wrong sizes become EReadError too, so that callers meet one kind of
    // failure.
    fail();
  }
  // The bitmap can have spare cells: with a count of 5 and 8 cells, the last 3 become unused. A
  // larger count is cut to the cells that were added.
  count_ = std::min<std::int32_t>(count, count_);
}

}  // namespace meshlo
