#pragma once

#include "raster/Bitmap.h"

namespace meshlo {

/// The best image of an icon or cursor file. It can be neither resized nor written.
class TIcon : public TGraphic {
  MESHLO_CLASS(TIcon, TGraphic)
 public:
  /// The hot spot of a cursor. In icon files, these fields contain the number of planes and the bit count.
  std::int32_t HotSpotX = 0;
  std::int32_t HotSpotY = 0;

  void Create() override;
  void Destroy() override;
  void Assign(TPersistent* source) override;

  TBitmap& Bitmap() const { return *bitmap_; }
  void Draw(TCanvas& canvas, const TRect& rect) override { bitmap_->Draw(canvas, rect); }
  bool Equals(TGraphic* other) override;
  bool GetEmpty() const override { return bitmap_->GetEmpty(); }
  std::int32_t GetHeight() const override { return bitmap_->GetHeight(); }
  std::int32_t GetWidth() const override { return bitmap_->GetWidth(); }
  void SetHeight(std::int32_t value) override;
  void SetWidth(std::int32_t value) override;
  void SetTransparent(bool) override {}

  void LoadFromStream(TStream& stream) override;
  void SaveToStream(TStream&) override {}
  void LoadFromClipboardFormat(std::uint32_t format, std::span<const std::byte> data) override;
  std::vector<std::byte> SaveToClipboardFormat(std::uint32_t& format) override;

 private:
  TBitmap* bitmap_ = nullptr;  // owned
};

}  // namespace meshlo
