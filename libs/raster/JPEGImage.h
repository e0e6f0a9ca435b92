#pragma once

#include <memory>
#include <vector>

#include "raster/Graphic.h"
#include "raster/Pixels.h"

namespace meshlo {

/// A JPEG file and its decoded pixels. It is saved exactly as it was read, never encoded. Copies share the data.
class TJPEGImage : public TGraphic {
  MESHLO_CLASS(TJPEGImage, TGraphic)
 public:
  void Create() override;
  void Assign(TPersistent* source) override;
  /// Copies size and pixels to a TBitmap.
  void AssignTo(TPersistent* target) override;
  bool Equals(TGraphic* other) override;

  void Draw(TCanvas&, const TRect&) override {}
  bool GetEmpty() const override { return data_->Pixels.empty(); }
  std::int32_t GetHeight() const override { return data_->Height; }
  std::int32_t GetWidth() const override { return data_->Width; }
  void SetHeight(std::int32_t value) override;
  void SetWidth(std::int32_t value) override;
  bool Grayscale() const { return data_->Grayscale; }
  /// Returns opaque pixels, with rows from the top and without padding.
  std::span<const TPixel> GetBits() const { return data_->Pixels; }

  void LoadFromStream(TStream& stream) override;
  void SaveToStream(TStream& stream) override;
  void ReadData(TStream& stream) override;
  void WriteData(TStream& stream) override;
  void LoadFromClipboardFormat(std::uint32_t, std::span<const std::byte>) override {}
  std::vector<std::byte> SaveToClipboardFormat(std::uint32_t&) override { return {}; }

 private:
  struct JPEGData {
    std::vector<std::byte> File;
    std::vector<TPixel> Pixels;  // empty if the file is not a valid JPEG
    std::int32_t Width = 0;
    std::int32_t Height = 0;
    bool Grayscale = false;
  };

  void ReadStream(std::int64_t size, TStream& stream);

  std::shared_ptr<const JPEGData> data_;
};

}  // namespace meshlo
