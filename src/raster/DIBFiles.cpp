/*
 * Stores images in files, streams and clipboard data, and reads them back. The stream form puts a
 * 14-byte file header before the DIB; ReadData, WriteData and the clipboard pair go without it.
 * Both readers hand their result to TakeStored, which installs it.
 */
#include <cstring>

#include "raster/DIB.h"
#include "raster/SharedImage.h"

namespace meshlo {

void TDIB::LoadFromFile(StringView fileName) { Super::LoadFromFile(fileName); }

void TDIB::SaveToFile(StringView fileName) { Super::SaveToFile(fileName); }

void TDIB::LoadFromStream(TStream& stream) {
  constexpr std::int64_t headerSize = 14;
  std::uint8_t header[headerSize];
  const std::int64_t got = stream.Read(header, headerSize);
  // An empty stream leaves the current image alone; a header cut short raises.
  if (got == 0) return;
  if (got != headerSize || header[0] != 'B' || header[1] != 'M') throw EInvalidGraphic("DIB is invalid");
  std::uint32_t offset;
  std::memcpy(&offset, header + 10, sizeof offset);
  // The offset counts from the file's start, but 14 bytes are already read: 54 becomes 40, and 14
  // or less becomes 0.
  TakeStored(TDIBSharedImage::ReadDIB(stream, offset > headerSize ? offset - headerSize : 0));
}

void TDIB::ReadData(TStream& stream) { TakeStored(TDIBSharedImage::ReadDIB(stream, 0)); }

void TDIB::TakeStored(std::shared_ptr<TDIBSharedImage> image) {
  SetSharedImage(std::move(image));
  Changed(this);
  if (!GetEmpty() && bitDepth_ < 24) SetBitDepth(24);
}

void TDIB::SaveToStream(TStream& stream) {
  // An empty image writes nothing, not even a header.
  if (GetEmpty() || external_) return;
  const std::uint32_t offset = 14 + shared_->BitmapInfoSize();
  stream.Put('B');
  stream.Put('M');
  stream.Put(offset + shared_->Size());
  stream.Put(std::uint32_t{0});
  stream.Put(offset);
  shared_->WriteDIB(stream);
}

void TDIB::WriteData(TStream& stream) {
  if (!GetEmpty() && !external_) shared_->WriteDIB(stream);
}

void TDIB::LoadFromClipboardFormat(std::uint32_t, std::span<const std::byte> data) {
  TMemoryStream stream(data);
  ReadData(stream);
}

std::vector<std::byte> TDIB::SaveToClipboardFormat(std::uint32_t& format) {
  constexpr std::uint32_t deviceIndependentBitmap = 8;
  format = deviceIndependentBitmap;
  TMemoryStream stream;
  WriteData(stream);
  return stream.Take();
}

}  // namespace meshlo
