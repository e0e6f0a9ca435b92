#pragma once

#include "toolkit/forms/WPControl.h"

namespace meshlo {

class TNewCaption;

inline TPoint ScaledPoint(TPoint p, int m, int d) { return {MulDiv(p.X, m, d), MulDiv(p.Y, m, d)}; }

/// The part of a form that the mouse drags.
enum class TFormEdge : std::uint8_t { Move, Left, Right, Top, TopLeft, TopRight, Bottom, BottomLeft, BottomRight };

/// The base of all forms that draw their own frame, on the desktop or inside a panel. The frame is inside the form's
/// bounds. It surrounds the inner area, whose size has limits and steps.
class TCustomWPForm : public TQuickContainer<TForm> {
  MESHLO_CLASS(TCustomWPForm, TQuickContainer<TForm>)
 public:
  TWPControlOptions Options = wpPlainBackground | wpMovable;

  void CreateNew(TComponent* owner) override;
  void Dispatch(TMessage& message) override;

  // The inner area
  /// The widths of the frame's four sides. A maximized form has its own widths.
  const TRect& FrameMargins() const { return Maximized() ? maximizedMargins_ : normalMargins_; }
  /// Sets the widths of the frame. The inner area stays where it is.
  void UpdateFrameMargins(const TRect& normal, const TRect& maximized);
  TRect GetInnerRect();
  TRect InnerBoundsInParent() const;
  /// MaxInt for `left` or `top` keeps that edge in place.
  void SetInnerBounds(int left, int top, int width, int height);
  // These get and set the inner bounds to which a rolled-up or maximized form will return.
  TRect GetInnerBoundsState();
  void SetInnerBoundsState(int left, int top, int width, int height);

  // The size of the inner area: it grows from the minimum in steps.
  void SetSizeLimits(TPoint minimum, TPoint maximum, TPoint step = {1, 1});
  void MakeSizable();
  void MakeFixedSize();
  bool IsSizeable() const { return !Maximized() && minSize_ != maxSize_; }
  TPoint MinSize() const { return minSize_; }
  TPoint MaxSize() const { return maxSize_; }
  static constexpr int Unlimited = 16384;  // as maximum width or height
  bool CanBeMaximized() const { return maxSize_.X >= Unlimited || maxSize_.Y >= Unlimited; }
  int ClampInnerWidth(int width) const;
  int ClampInnerHeight(int height) const;
  bool CanResize(int& newWidth, int& newHeight) override;

  /// The size of the form when it is rolled up. It is also the lower limit while the mouse resizes the form.
  void SetRolledUpSize(TPoint size) { rolledUpSize_ = size; }
  bool RolledUp() const;
  void SetRolledUp(bool value) { SetRolledUp(value, false); }
  /// `keepRight` keeps the right edge in place instead of the left one.
  void SetRolledUp(bool value, bool keepRight);
  /// Also true while a maximized form is minimized along with the window that it belongs to.
  bool Maximized() const {
    return (WindowState() == wsMinimized ? StateBeforeMinimize() : WindowState()) == wsMaximized;
  }
  /// A form is never rolled up and maximized at the same time.
  virtual void SetMaximized(bool value);
  /// Returns the bounds. For a rolled-up or maximized form, these are the bounds to which it will return.
  TRect NormalBounds();

  // Moving
  void SetBounds(int left, int top, int width, int height) override;
  void ChangeScale(int m, int d) override;
  /// Keeps enough of the form on the desktop, or in its panel, for the mouse to grab it.
  virtual void ClampPosition(int& x, int& y, int width, int height);
  /// Snaps the moving edges to other forms and to the edges of the screen or panel, within the limits of the form's
  /// size. Holding the Option key disables snapping.
  void SnapRect(TFormEdge edge, TRect& rect);
  TPoint SnapPosition(TPoint position);

  // Focus
  /// Shows the form without moving the focus to it.
  void ShowNoActivate();
  /// Moves the focus to the front-most other control of the panel.
  void FocusNextSibling();
  static void DeactivateOtherChildForms(TWinControl* panel, TCustomWPForm* except);

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseWheelHandler(TMessage& message) override;

  /// Starts moving or resizing the form after a press on `source`, such as the title bar.
  void BeginDrag(TControl* source, TShiftState shift, int x, int y, TFormEdge edge = TFormEdge::Move);
  void DragResize(TControl* source, TShiftState shift, int x, int y);
  void EndDrag();

 protected:
  void CreateWnd() override;
  virtual void FrameMarginsChanged() {}
  void SaveRestoreSize();
  void DeactivateChild();
  /// Whether dragging the inner area moves the form.
  virtual bool MovesByInnerArea() const { return false; }
  /// Called with true while the mouse is over a part of the frame that resizes the form.
  virtual void SetHovered(bool) {}
  TFormEdge HoverZone() const { return zone_; }

 private:
  enum class TDrag : std::uint8_t { None, Armed, Moving, Resizing };

  /// What a press at a point would drag: an edge, the whole form, or nothing.
  struct TZone {
    TFormEdge Edge = TFormEdge::Move;
    bool Nothing = false;
    bool Grip = false;
  };
  TZone BorderHitTest(int x, int y);
  TRect Snapped(const TRect& rect);
  /// Reports the minimum size to the window manager, which may shrink a window that is larger than the screen, but not
  /// below this size.
  void ReportMinimumSize();

  TRect normalMargins_, maximizedMargins_;
  TPoint minSize_, maxSize_{16384, 16384}, step_{1, 1};
  TPoint rolledUpSize_;
  TPoint restoreSize_;  // size of the inner area before the form was rolled up
  bool rolledUpToRight_ = false;
  TPoint dragAnchor_;
  TDrag drag_ = TDrag::None;
  TFormEdge zone_ = TFormEdge::Move;  // the edge that was hovered last, or is being dragged
};

/// Adds the keyboard focus of forms inside a panel, and the link to a title bar.
class TUnpaintedWPForm : public TCustomWPForm {
  MESHLO_CLASS(TUnpaintedWPForm, TCustomWPForm)
 public:
  TNewCaption* CaptionBar = nullptr;  // set and cleared by the title bar

  void Dispatch(TMessage& message) override;
  int ShowModal() override;
  void SetFocus() override;
  void GetTabOrderList(std::vector<TWinControl*>& list) override;

 protected:
  void DoShow() override;
  void DoHide() override;
};

/// A form with a wallpaper or a plain color.
class TWPForm : public TUnpaintedWPForm {
  MESHLO_CLASS(TWPForm, TUnpaintedWPForm)
 public:
  TWallpaper Wallpaper;

  void CreateNew(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void PaintBackground() override;
};

}  // namespace meshlo
