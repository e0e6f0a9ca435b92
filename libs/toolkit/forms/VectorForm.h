#pragma once

#include "toolkit/forms/WPForm.h"

namespace meshlo {

enum TVectorFormStyle : std::uint8_t {
  fsSober,
  fsFlat,
  fsSizeable,  // flat, with a frame that the mouse can drag
};

/// The form of the editor, of plug-in windows and of dialogs. Its thin frame lights up where the mouse can resize the
/// form, and a light sweeps over the frame when the form appears. Dragging the inner area moves the form.
class TVectorForm : public TUnpaintedWPForm {
  MESHLO_CLASS(TVectorForm, TUnpaintedWPForm)
 public:
  TNotifyEvent OnFocusFX;  // called after ActiveLevel has changed

  void CreateNew(TComponent* owner) override;
  void Destroy() override;
  void Dispatch(TMessage& message) override;

  TVectorFormStyle Style() const { return style_; }
  void SetStyle(TVectorFormStyle value) { style_ = value; }
  /// Sets the frame widths of the style at the form's scale, and fixes the size of the form until new size limits are
  /// set.
  void ApplyStyleMetrics(TVectorFormStyle style);
  /// 0 in the background, 1 when active, and values between during a change.
  float ActiveLevel() const { return activeLevel_; }

  TColor GetBackgroundColor() override;
  void PaintBackground() override;
  void SetMaximized(bool value) override;
  void ChangeScale(int m, int d) override;

  void DoGesture(const TGestureEventInfo& info, bool& handled) override;

 protected:
  void FrameMarginsChanged() override;
  bool MovesByInnerArea() const override { return !(Options & wpNoMoveFromClient); }
  void SetHovered(bool value) override;

 private:
  void StartSweep();
  void WakeAnimation();
  void AnimationStep();
  static void Animate(void* self) { static_cast<TVectorForm*>(self)->AnimationStep(); }
  void InvalidateFrame();
  void ActiveLevelChanged();
  void UpdateFrameColors();
  void PaintFrame(TDIB& image, TPixel background, int border);

  TPoint captionInsets_[2];  // insets of the title bar, in a normal and in a maximized form
  TPoint contentOffset_;     // how far the frame and the title bar have moved the children
  TVectorFormStyle style_ = fsSober;
  bool hovered_ = false;
  TPixel frameLightColor_ = 0, frameAccentColor_ = 0;
  float hoverLevel_ = 0, activeLevel_ = 0;
  float sweep_ = 1;  // progress of the light that sweeps over the frame
};

/// A vector form inside a panel.
class TChildVectorForm : public TVectorForm {
  MESHLO_CLASS(TChildVectorForm, TVectorForm)
 public:
  void CreateNew(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void SetMaximized(bool value) override;
};

/// A container whose content is loaded from its own form definition.
class TWPFrame : public TQuickCustomControl {
  MESHLO_CLASS(TWPFrame, TQuickCustomControl)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
};

}  // namespace meshlo
