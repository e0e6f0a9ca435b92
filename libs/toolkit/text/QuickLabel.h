#pragma once

#include "toolkit/painting/QuickGraphicControl.h"

namespace meshlo {

enum TQuickLabelStyle : std::uint8_t { QL_Square, QL_Rounded, QL_RoundedTop, QL_RoundedBottom, QL_RoundedSubtle };

/// A set of TQuickLabelOption.
using TQuickLabelOptions = std::uint16_t;
enum TQuickLabelOption : TQuickLabelOptions {
  loAutoSize = 1,   // the control takes the size of the text
  loAutoWidth = 2,  // the control takes the width of the text
  loKeepInside = 4,
  loVCenter = 8,
  loVCenterUpper = 0x10,  // centers capital letters vertically
  loWordWrap = 0x20,
  loEndEllipsis = 0x40,
  loPathEllipsis = 0x80,  // ellipsis in the middle
  loTransparent = 0x100,
  loNoFlicker = 0x200,     // no effect
  loNoClicks = 0x400,      // mouse events pass through the label
  loShowDisabled = 0x800,  // engraved text
  loNoMoveUp = 0x1000,     // without this, the text is drawn a pixel higher
  loHCenter = 0x2000,
};

/// Text with or without a background. With loAutoSize or loAutoWidth, text that does not fit is drawn beyond the
/// edges of the control.
class TQuickLabel : public TQuickGraphicControl {
  MESHLO_CLASS(TQuickLabel, TQuickGraphicControl)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void Loaded() override;
  void Resize() override;
  void ChangeScale(int m, int d) override;

  TQuickLabelStyle Style() const { return style_; }
  void SetStyle(TQuickLabelStyle value);
  TQuickLabelOptions Options() const { return options_; }
  void SetOptions(TQuickLabelOptions value);
  TAlignment Alignment() const { return alignment_; }
  void SetAlignment(TAlignment value);

  TRect GetRepaintRect() override { return textRect_; }
  void PaintBackground() override;

 private:
  bool SizesItself() const { return (options_ & (loAutoSize | loAutoWidth)) != 0; }
  void UpdateTransparent();
  void AdjustBounds();
  void UpdateTextRect();
  TRect GetTextRect();
  void PaintPlate(TDIB& image, TPixel color);

  TQuickLabelStyle style_ = QL_Square;
  TAlignment alignment_ = taLeftJustify;
  TQuickLabelOptions options_ = loAutoSize;
  std::uint32_t textFlags_ = 0;
  TRect textRect_;  // the painted area
};

}  // namespace meshlo
