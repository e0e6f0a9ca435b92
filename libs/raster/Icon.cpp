/*
 * Reads one image from an icon or cursor file and keeps it as a premultiplied 32-bit bitmap.
 * LoadFromStream scores the directory entries, jumps to the best one, and joins its color rows and
 * its 1-bit mask into pixels with alpha. Drawing, size and comparison with other icons are left to
 * the bitmap, which lives from Create to Destroy.
 */
#include "raster/Icon.h"

#include "raster/BmpFile.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TIcon)

namespace {

[[noreturn]] void RaiseInvalidIcon() { throw EInvalidGraphic("Icon image is not valid"); }

struct Entry {
  std::int32_t Width, Height, ColorCount, Reserved, HotSpotX, HotSpotY;
  std::uint32_t Offset;

  // Width is below 65536, so it only decides between entries with equal color values. With
  // Reserved 0, 16 colors at width 32 score 1048608, and 2 colors at width 48 score 131120.
  std::int64_t Score() const { return (ColorCount + 256 * Reserved) * std::int64_t{65536} + Width; }
};

// Reads the 16 bytes of a directory entry. The order of the calls is the order in the file.
Entry ReadEntry(TStream& stream) {
  Entry entry;
  entry.Width = stream.Get<std::uint8_t>();
  entry.Height = stream.Get<std::uint8_t>();
  entry.ColorCount = stream.Get<std::uint8_t>();
  entry.Reserved = stream.Get<std::uint8_t>();
  entry.HotSpotX = stream.Get<std::uint16_t>();
  entry.HotSpotY = stream.Get<std::uint16_t>();
  stream.Get<std::uint32_t>();  // size of the image data
  entry.Offset = stream.Get<std::uint32_t>();
  return entry;
}

}  // namespace

void TIcon::Create() {
  Super::Create();
  transparent_ = true;
  bitmap_ = New<TBitmap>();
}

void TIcon::Destroy() {
  FreeAndNil(bitmap_);
  Super::Destroy();
}

void TIcon::Assign(TPersistent* source) {
  auto* icon = dynamic_cast<TIcon*>(source);
  if (source && !icon) return Super::Assign(source);
  bitmap_->Assign(icon ? icon->bitmap_ : nullptr);
  Changed(this);
}

bool TIcon::Equals(TGraphic* other) {
  const auto* icon = dynamic_cast<TIcon*>(other);
  return icon ? bitmap_->Equals(icon->bitmap_) : Super::Equals(other);
}

void TIcon::SetHeight(std::int32_t) { throw EInvalidGraphicOperation("Cannot change the size of an icon"); }

void TIcon::SetWidth(std::int32_t) { throw EInvalidGraphicOperation("Cannot change the size of an icon"); }

void TIcon::LoadFromStream(TStream& stream) {
  // Offsets in the directory count from the start of the icon, which need not be the start of the
  // stream.
  const std::int64_t start = stream.Position();
  const auto reserved = stream.Get<std::uint16_t>(), type = stream.Get<std::uint16_t>(),
             count = stream.Get<std::uint16_t>();
  constexpr int icon = 1, cursor = 2;
  if (reserved != 0 || (type != icon && type != cursor)) RaiseInvalidIcon();
  Entry best{};
  for (int i = 0; i < count; ++i) {
    const Entry entry = ReadEntry(stream);
    // Of entries with equal scores, the first is kept.
    if (entry.Score() > best.Score()) best = entry;
  }
  if (best.Score() <= 0) RaiseInvalidIcon();
  stream.SetPosition(start + best.Offset);

  BmpHeader header = ReadBmpHeader(stream);
  // The height in the header includes the rows of the mask.
  if (header.Width != best.Width || header.Height != best.Height * 2) RaiseInvalidIcon();
  header.Height = best.Height;
  const auto colors = ReadBmpPixels(stream, header);
  const TPixelFormat format = BmpPixelFormat(header);
  // The mask follows the color rows directly, so the same header, changed to 1 bit per pixel,
  // reads it from the current position.
  header.BitCount = 1;
  const auto mask = ReadBmpPixels(stream, header);

  Owned<TBitmap> loaded(New<TBitmap>());
  loaded->UseImage(colors, format);
  loaded->SetPixelFormat(TPixelFormat::pfPremultiplied32);
  for (std::int32_t y = 0; y < best.Height; ++y) {
    std::uint8_t* pixel = loaded->ScanLine(y);
    const std::uint8_t* hidden = mask->Row(y);
    for (std::int32_t x = 0; x < best.Width; ++x, pixel += 4) {
      const std::uint8_t alpha = 255 - hidden[x];
      // Alpha is taken as 0 or 255, so the AND either clears a color or keeps it, which equals
      // premultiplying.
      for (int c = 0; c < 3; ++c) pixel[c] &= alpha;
      pixel[3] = alpha;
    }
  }
  HotSpotX = best.HotSpotX;
  HotSpotY = best.HotSpotY;
  // The bitmap is replaced only after everything has been read, so an invalid file leaves the old
  // image in place.
  bitmap_->Assign(loaded.get());
  Changed(this);
}

void TIcon::LoadFromClipboardFormat(std::uint32_t, std::span<const std::byte>) {
  throw EInvalidGraphicOperation("Clipboard does not support Icons");
}

std::vector<std::byte> TIcon::SaveToClipboardFormat(std::uint32_t&) {
  throw EInvalidGraphicOperation("Clipboard does not support Icons");
}

}  // namespace meshlo
