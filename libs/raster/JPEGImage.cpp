/*
 * Keeps the bytes of a JPEG file together with the pixels that the video library decodes from
 * them. Both loading methods end in ReadStream, which builds a new JPEGData and then swaps it in.
 * Since the data is not modified after that, images can share it.
 */
#include "raster/JPEGImage.h"

#include <algorithm>

#include "bindings/VideoLibrary.h"
#include "raster/Bitmap.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TJPEGImage)

void TJPEGImage::Create() {
  Super::Create();
  // The getters read data_ without a check, so it must never be null.
  data_ = std::make_shared<JPEGData>();
}

void TJPEGImage::Assign(TPersistent* source) {
  if (auto* image = dynamic_cast<TJPEGImage*>(source)) {
    data_ = image->data_;
  } else if (dynamic_cast<TBitmap*>(source)) {
    // Nothing is encoded here, so assigning a bitmap leaves an empty image.
    data_ = std::make_shared<JPEGData>();
  } else {
    Super::Assign(source);
  }
}

void TJPEGImage::AssignTo(TPersistent* target) {
  auto* bitmap = dynamic_cast<TBitmap*>(target);
  if (!bitmap) return Super::AssignTo(target);
  // With no rows, there are no pixels to convert while the format and width change.
  bitmap->SetHeight(0);
  bitmap->SetPixelFormat(TPixelFormat::pfPremultipliedRGBA);
  bitmap->SetWidth(data_->Width);
  bitmap->SetHeight(data_->Height);
  const TPixel* from = data_->Pixels.data();
  for (std::int32_t y = 0; y < data_->Height; ++y, from += data_->Width) {
    std::transform(from, from + data_->Width, PixelsAt(bitmap->ScanLine(y)), ExchangeRedBlue);
  }
  bitmap->Changed(this);
}

bool TJPEGImage::Equals(TGraphic* other) {
  auto* image = dynamic_cast<TJPEGImage*>(other);
  // Shared data is equal without comparing bytes. Otherwise the files are compared, not the
  // pixels.
  return image ? image->data_ == data_ || image->data_->File == data_->File : Super::Equals(other);
}

void TJPEGImage::SetHeight(std::int32_t) { throw EInvalidGraphicOperation("Cannot change the size of a JPEG image"); }

void TJPEGImage::SetWidth(std::int32_t) { throw EInvalidGraphicOperation("Cannot change the size of a JPEG image"); }

void TJPEGImage::ReadStream(std::int64_t size, TStream& stream) {
  auto data = std::make_shared<JPEGData>();
  // The size may come from the stream itself, so it is limited to the bytes that are left.
  data->File.resize(std::clamp<std::int64_t>(size, 0, stream.Remaining()));
  stream.ReadBuffer(data->File.data(), static_cast<std::int64_t>(data->File.size()));
  if (LoadCVVideoLibrary() && CVVideo_DecodeJpeg) {
    // Captures nothing, so that it can be passed as a plain function pointer; the image arrives
    // through `target`. The pixels are copied.
    const auto take = [](void* target, std::int32_t width, std::int32_t height, std::int32_t, std::int32_t,
                         const void* pixels) {
      auto& image = *static_cast<JPEGData*>(target);
      const auto* first = static_cast<const TPixel*>(pixels);
      image.Width = width;
      image.Height = height;
      image.Pixels.assign(first, first + std::size_t(width) * height);
    };
    std::int32_t components = 0;
    CVVideo_DecodeJpeg(data->File.data(), data->File.size(), &components, data.get(), take);
    data->Grayscale = components == 1;
  }
  // Without a decoder the pixels stay empty, but the file is kept and can still be saved.
  data_ = std::move(data);
  Changed(this);
}

void TJPEGImage::LoadFromStream(TStream& stream) { ReadStream(stream.Remaining(), stream); }

void TJPEGImage::SaveToStream(TStream& stream) { stream.Put(std::span(data_->File)); }

// The stored format puts a 32-bit length before the file, so a file of 1000 bytes takes 1004.
void TJPEGImage::ReadData(TStream& stream) { ReadStream(stream.Get<std::uint32_t>(), stream); }

void TJPEGImage::WriteData(TStream& stream) {
  stream.Put(static_cast<std::uint32_t>(data_->File.size()));
  SaveToStream(stream);
}

}  // namespace meshlo
