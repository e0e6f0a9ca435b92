/*
 * Moves images between memory and files, streams or the clipboard. LoadFromFile picks a reader by
 * file extension; the stream, PNG, TGA and WebP readers build a complete shared image before
 * installing it and calling Changed. ReadData and WriteData handle a bitmap without its file
 * header, which is also the stored and clipboard form, while LoadFromStream and SaveToStream deal
 * with the header in front.
 */
#include <cmath>
#include <cstdio>
#include <cstring>

#include "bindings/Clipboard.h"
#include "bindings/VideoLibrary.h"
#include "platform/Files.h"
#include "raster/DIB.h"
#include "raster/Picture.h"
#include "raster/PngFile.h"
#include "raster/SharedImage.h"
#include "runtime/DiskName.h"

namespace meshlo {

// Returning true means the message was dealt with; with false, or without a function here, it goes
// to stderr.
bool (*ShowImageError)(const String& message) = nullptr;

namespace {

constexpr double InchesPerMeter = 39.37007874015748;

void ReportUnreadable(StringView fileName) {
  const String message =
      u"Unable to Open file: " + String(fileName) + u"\r\nFile may be corrupt or saved in wrong format.";
  if (!ShowImageError || !ShowImageError(message)) std::fprintf(stderr, "%s\n", ToUtf8(message).c_str());
}

}  // namespace

// A missing file is merely noted on stdout and loading goes on. PNG files and formats read through
// TPicture report failures through ReportUnreadable, whereas TGA and WebP failures reach the
// caller as exceptions.
void TDIB::LoadFromFile(StringView fileName) {
  if (!FileExistsNotDir(fileName)) std::printf("****File missing: %s\n", ToUtf8(fileName).c_str());
  if (EndsWithText(fileName, u".bmp") || EndsWithText(fileName, u".dib")) {
    Super::LoadFromFile(fileName);
  } else if (EndsWithText(fileName, u".png")) {
    LoadPNGFile(fileName);
  } else if (EndsWithText(fileName, u".tga")) {
    LoadTGAFile(fileName);
  } else if (EndsWithText(fileName, u".webp")) {
    LoadVideoLibraryImage(fileName);
  } else {
    LoadThroughPicture(fileName);
  }
  // FillRectAlpha ignores images with fewer than three bytes per pixel, so low depths are widened
  // at once.
  if (!GetEmpty() && bitDepth_ < 24) SetBitDepth(24);
}

void TDIB::SaveToFile(StringView fileName) {
  if (GetEmpty() || !EndsWithText(fileName, u".png")) return Super::SaveToFile(fileName);
  // Encoding into memory first means that an exception there leaves the existing file untouched.
  TMemoryStream stream;
  WritePNGStream(stream);
  ReplaceFile(fileName, stream.Bytes());
}

// An empty stream is accepted and leaves the image as it was; a partial or wrong header throws.
void TDIB::LoadFromStream(TStream& stream) {
  constexpr std::int64_t headerSize = 14;
  std::uint8_t header[headerSize];
  const std::int64_t got = stream.Read(header, headerSize);
  if (got == 0) return;
  if (got != headerSize || header[0] != 'B' || header[1] != 'M') throw EInvalidGraphic("DIB is invalid");
  std::uint32_t offset;
  std::memcpy(&offset, header + 10, sizeof offset);
  // The stored offset counts from the start of the file, but 14 bytes are already read: an offset
  // of 54 leaves 40. An offset of 14 or less is passed on as 0, as in ReadData.
  TakeStored(TDIBSharedImage::ReadDIB(stream, offset > headerSize ? offset - headerSize : 0));
}

void TDIB::ReadData(TStream& stream) { TakeStored(TDIBSharedImage::ReadDIB(stream, 0)); }

void TDIB::TakeStored(std::shared_ptr<TDIBSharedImage> image) {
  SetSharedImage(std::move(image));
  Changed(this);
  if (!GetEmpty() && bitDepth_ < 24) SetBitDepth(24);
}

/// Copies 32-bit pixels that are not premultiplied into this image.
void TDIB::TakePixels(std::int32_t width, std::int32_t height, const TPixel* pixels) {
  auto image = std::make_shared<TDIBSharedImage>(width, height, 32);
  // Reads as many bytes as the new image holds, so pixels must supply width * height values
  // without gaps.
  std::memcpy(image->Memory.get(), pixels, image->Size());
  TakePixels(std::move(image));
}

void TDIB::TakePixels(std::shared_ptr<TDIBSharedImage> image) {
  SetSharedImage(std::move(image));
  // Must follow SetSharedImage, because PremultiplyRect works on the pixels this image currently
  // holds.
  if (PremultipliedAlpha) PremultiplyRect(AllPixels());
  Changed(this);
}

void TDIB::SaveToStream(TStream& stream) {
  if (GetEmpty()) return;
  // External pixels are not held in shared_, so they are first copied into an image that owns
  // them.
  if (external_) return CreateCopy(*this)->SaveToStream(stream);
  const std::uint32_t offset = 14 + shared_->BitmapInfoSize();
  stream.Put('B');
  stream.Put('M');
  stream.Put(offset + shared_->Size());
  stream.Put(std::uint32_t{0});
  stream.Put(offset);
  shared_->WriteDIB(stream);
}

void TDIB::WriteData(TStream& stream) {
  if (external_) return CreateCopy(*this)->WriteData(stream);
  if (!GetEmpty()) shared_->WriteDIB(stream);
}

// DecodePng throws before anything is installed, so an unreadable file leaves the previous pixels
// in place.
void TDIB::LoadPNGFile(StringView fileName) {
  try {
    TFileStream stream(fileName, FileMode::Read);
    ReadPNGStream(stream);
  } catch (const Exception&) {
    ReportUnreadable(fileName);
  }
}

void TDIB::ReadPNGStream(TStream& stream) {
  PngImage image = DecodePng(stream.ReadRest());
  TakePixels(std::move(image.Pixels));
  // Zero or low resolutions become 96, while 11811 pixels per meter gives 300. The upper limit
  // keeps the result within 32 bits.
  PPI = static_cast<std::int32_t>(std::lrint(std::clamp(image.PixelsPerMeter / InchesPerMeter, 96.0, 1e6)));
}

void TDIB::WritePNGStream(TStream& stream, int flags) {
  if (GetEmpty()) return;
  if (bitDepth_ < 24) {
    Owned<TDIB> converted = CreateCopy(*this);
    converted->SetBitDepth(24);
    return converted->WritePNGStream(stream, flags);
  }
  // Row pointers let the encoder read from top to bottom whatever the order or spacing of rows in
  // memory.
  std::vector<const std::uint8_t*> rows(height_);
  for (std::int32_t y = 0; y < height_; ++y) rows[y] = ScanLine(y);
  // The default of 96 becomes 3780 per meter, which ReadPNGStream rounds back to 96.
  const auto perMeter = static_cast<std::uint32_t>(std::lrint(std::max(96, PPI) * InchesPerMeter));
  stream.Put(EncodePng(width_, rows, bytesPerPixel_, perMeter, !(flags & PngUnfiltered)));
}

// Accepts uncompressed true-color data only. The new image is installed after the last row has
// been read, so a failed load keeps the old one.
void TDIB::LoadTGAFile(StringView fileName) {
  constexpr int trueColor = 2, topDown = 0x20;
  TFileStream stream(fileName, FileMode::Read);
  std::uint8_t header[18];
  stream.ReadBuffer(header, sizeof header);
  const int width = header[12] | header[13] << 8, height = header[14] | header[15] << 8;
  // 15-bit pixels also occupy two bytes each.
  const int depth = header[16] == 15 ? 16 : header[16];
  const std::int64_t rowSize = std::int64_t{width} * depth / 8;
  const bool known = depth == 8 || depth == 16 || depth == 24 || depth == 32;
  if (header[2] != trueColor || !known || width == 0 || height == 0) throw EInvalidGraphic("DIB is invalid");
  stream.SetPosition(stream.Position() + header[0]);  // skip the text that identifies the image
  // Checked before allocating, so a short file with a huge stated size fails early. The product
  // needs 64 bits: 65535 rows of 262140 bytes exceed 32.
  if (rowSize * height > stream.Remaining()) throw EReadError("Stream read error");
  auto image = std::make_shared<TDIBSharedImage>(width, height, depth);
  if (depth == 8) {
    // Builds a gray scale, since these files bring no colors of their own: entry 128 becomes
    // 0x808080.
    for (TPixel i = 0; i < 256; ++i) image->ColorTable[i] = i * 0x010101;
  }
  for (int i = 0; i < height; ++i) {
    // Rows are stored from the bottom up unless the flag bit is set.
    stream.ReadBuffer(image->Row(header[17] & topDown ? i : height - 1 - i), rowSize);
  }
  SetSharedImage(std::move(image));
  Changed(this);
}

void TDIB::LoadVideoLibraryImage(StringView fileName) {
  // Has no captures, so it can serve as a plain function pointer; the image travels through the
  // target argument. The pixels are copied before the callback returns.
  const auto take = [](void* target, std::int32_t width, std::int32_t height, std::int32_t, std::int32_t,
                       const void* pixels) {
    static_cast<TDIB*>(target)->TakePixels(width, height, static_cast<const TPixel*>(pixels));
  };
  if (!LoadCVVideoLibrary() || CVVideo_LoadBitmap(DiskName(fileName).c_str(), this, take) != 0) {
    throw Exception(u"Could not open: " + String(fileName));
  }
}

void TDIB::LoadThroughPicture(StringView fileName) {
  try {
    Owned<TPicture> picture(New<TPicture>());
    picture->LoadFromFile(fileName);
    Assign(picture->Graphic());
    DropDeviceContext();
  } catch (const Exception&) {
    ReportUnreadable(fileName);
  }
}

// Expects PNG data under CF_BITMAP, matching CopyToClipboard. If decoding fails, the result is
// false and the image keeps its pixels.
bool TDIB::PasteFromClipboard() {
  TMemoryStream stream;
  if (GetClipboardDataToStream(CF_BITMAP, stream) == 0) return false;
  try {
    ReadPNGStream(stream);
  } catch (const Exception&) {
    return false;
  }
  return true;
}

bool TDIB::CopyToClipboard() {
  TMemoryStream stream;
  WritePNGStream(stream);
  stream.SetPosition(0);
  // An empty image writes no PNG data, so this returns false without calling PutClipboardData.
  return stream.Size() > 0 && PutClipboardData(CF_BITMAP, stream);
}

std::vector<std::byte> TDIB::StoredForm() {
  TMemoryStream stream;
  WriteData(stream);
  return stream.Take();
}

void TDIB::SetStoredForm(const std::vector<std::byte>& data) {
  TMemoryStream stream(data);
  ReadData(stream);
}

// The format number is ignored; the data must be a bitmap without file header.
void TDIB::LoadFromClipboardFormat(std::uint32_t, std::span<const std::byte> data) {
  TMemoryStream stream(data);
  ReadData(stream);
}

std::vector<std::byte> TDIB::SaveToClipboardFormat(std::uint32_t& format) {
  constexpr std::uint32_t deviceIndependentBitmap = 8;
  format = deviceIndependentBitmap;
  return StoredForm();
}

}  // namespace meshlo
