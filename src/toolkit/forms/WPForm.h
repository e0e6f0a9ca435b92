#pragma once

#include "toolkit/forms/WPControl.h"

namespace meshlo {

class TNewCaption;

inline TPoint ScaledPoint(TPoint p, int m, int d) { return {MulDiv(p.X, m, d), MulDiv(p.Y, m, d)}; }

/// Which part of a form the mouse moves.
enum class TFormEdge : std::uint8_t { Move, Left, Right, Top, TopLeft, TopRight, Bottom, BottomLeft, BottomRight };

/// The base of all windows that draw their own frame, as windows of the desktop or inside a panel. The frame lies
/// inside the form's bounds; what it surrounds is the inner area, whose size has limits and steps.
class TCustomWPForm : public TQuickContainer<TForm> {
  MESHLO_CLASS(TCustomWPForm, TQuickContainer<TForm>)
 public:
  TWPControlOptions Options = wpPlainBackground | wpMovable;

  void CreateNew(TComponent* owner) override;
  void Dispatch(TMessage& message) override;

  // The inner area
  /// The widths of the four sides; a maximised form has others.
  const TRect& FrameMargins() const { return Maximized() ? maximizedMargins_ : normalMargins_; }
  /// The inner area stays where it is.
  void UpdateFrameMargins(const TRect& normal, const TRect& maximized);
  TRect GetInnerRect();
  TRect InnerBoundsInParent() const;
  /// MaxInt keeps the left or upper edge.
  void SetInnerBounds(int left, int top, int width, int height);
  /// The same for the bounds that a rolled-up or maximised form goes back to.
  TRect GetInnerBoundsState();
  void SetInnerBoundsState(int left, int top, int width, int height);

  // Its size: from the smallest one up in steps
  void SetSizeLimits(TPoint minimum, TPoint maximum, TPoint step = {1, 1});
  void MakeSizable();
  void MakeFixedSize();
  bool IsSizeable() const { return !Maximized() && minSize_ != maxSize_; }
  TPoint MinSize() const { return minSize_; }
  TPoint MaxSize() const { return maxSize_; }
  static constexpr int Unlimited = 16384;  // as a largest width or height
  bool CanBeMaximized() const { return maxSize_.X >= Unlimited || maxSize_.Y >= Unlimited; }
  int ClampInnerWidth(int width) const;
  int ClampInnerHeight(int height) const;
  bool CanResize(int& newWidth, int& newHeight) override;

  /// The smallest size while the mouse resizes the form, and that of the form when it is rolled up.
  void SetRolledUpSize(TPoint size) { rolledUpSize_ = size; }
  bool Captionized();
  void SetCaptionized(bool value) { DoSetCaptionized(value, false); }
  /// `keepRight`: the right edge stays in its place, not the left one.
  void DoSetCaptionized(bool value, bool keepRight);
  /// Also while it is minimised, with the window that it belongs to.
  bool Maximized() const {
    return (WindowState() == wsMinimized ? StateBeforeMinimize() : WindowState()) == wsMaximized;
  }
  /// No form is both rolled up and maximised.
  virtual void SetMaximized(bool value);
  /// Its bounds; those that it goes back to while it is rolled up or maximised.
  TRect NormalBounds();

  // Moving
  void SetBounds(int left, int top, int width, int height) override;
  void ChangeScale(int m, int d) override;
  /// Keeps enough of the form on the desktop, or in its panel, to be taken hold of.
  virtual void ClampPosition(int& x, int& y, int width, int height);
  /// Lets the moving edges stick to other forms and to the edges of the screen or panel, within the form's sizes. The
  /// Option key lets go.
  void SnapRect(TFormEdge edge, TRect& rect);
  TPoint SnapPosition(TPoint position);

  // Focus
  /// The other forms keep the keys.
  void ShowNoActivate();
  /// Passes the keys to the front-most other form of the panel.
  void FocusNextSibling();
  static void DeactivateOtherChildForms(TWinControl* panel, TCustomWPForm* except);

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseWheelHandler(TMessage& message) override;

  /// Lets a press on a child, as on a title bar, move the form.
  void BeginDrag(TControl* source, TShiftState shift, int x, int y, TFormEdge edge = TFormEdge::Move);
  void DragResize(TControl* source, TShiftState shift, int x, int y);
  void EndDrag();

 protected:
  void CreateWnd() override;
  virtual void FrameMarginsChanged() {}
  void SaveRestoreSize();
  void DeactivateChild();
  /// The mouse may move the form where it has no frame.
  virtual bool MovesByInnerArea() const { return false; }
  /// The mouse is where it can resize the form.
  virtual void SetHovered(bool) {}
  TFormEdge HoverZone() const { return zone_; }

 private:
  enum class TDrag : std::uint8_t { None, Armed, Moving, Resizing };

  /// What the mouse would move at a point.
  struct TZone {
    TFormEdge Edge = TFormEdge::Move;
    bool Nothing = false;
    bool Grip = false;
  };
  TZone BorderHitTest(int x, int y);
  /// Window managers cut what is larger than the screen, but not below this.
  void TellLeastSize();

  TRect normalMargins_, maximizedMargins_;
  TPoint minSize_, maxSize_{16384, 16384}, step_{1, 1};
  TPoint rolledUpSize_;
  TPoint restoreSize_;  // of the inner area, before the form was rolled up
  bool rolledUpToRight_ = false;
  TPoint dragAnchor_;
  TDrag drag_ = TDrag::None;
  TFormEdge zone_ = TFormEdge::Move;  // hovered last, or being dragged
};

/// Adds what forms inside a panel do with the keyboard, and the link to a title bar.
class TUnpaintedWPForm : public TCustomWPForm {
  MESHLO_CLASS(TUnpaintedWPForm, TCustomWPForm)
 public:
  TNewCaption* CaptionBar = nullptr;  // links and unlinks itself

  void Dispatch(TMessage& message) override;
  int ShowModal() override;
  void SetFocus() override;
  void GetTabOrderList(std::vector<TWinControl*>& list) override;

 protected:
  void DoShow() override;
  void DoHide() override;
};

/// A form with a wallpaper or a plain colour.
class TWPForm : public TUnpaintedWPForm {
  MESHLO_CLASS(TWPForm, TUnpaintedWPForm)
 public:
  TWallpaper Wallpaper;

  void CreateNew(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void PaintBackground() override;
};

}  // namespace meshlo
