#pragma once

#include <memory>
#include <vector>

#include "runtime/Exceptions.h"
#include "runtime/Object.h"
#include "window/ControlTypes.h"

namespace meshlo {

class TControlCanvas;
struct TPaintContext;
class TStream;

MESHLO_EXCEPTION(EDockLayout, Exception);

/// One place in a dock site: a docked control, or several places that share their area.
struct TDockZone {
  TDockZone* Parent = nullptr;
  TControl* Control = nullptr;
  TDockOrientation Orientation = doNone;  // how the children lie
  std::vector<std::unique_ptr<TDockZone>> Children;
  int Size = 0;  // in the direction of the parent, with the splitter behind it; 0 shares evenly with the others
  TRect Area;    // in the site, as last placed, without that splitter

  bool Visible() const;
  std::vector<TDockZone*> VisibleChildren() const;
  /// The nearest sibling that can be seen: the one before it, else the one behind it.
  TDockZone* Neighbour() const;
};

/// Lays out the controls that are docked in a site. Each has a grabber with a close button, and splitters part them,
/// for which the tree takes part in the site's messages. Main thread only.
class TDockTree {
 public:
  static constexpr int BorderWidth = 4;  // of a splitter
  static constexpr int GrabberSize = 12;
  /// What a control that is shown again must leave to its neighbour to get its old size back.
  static constexpr int SmallestZone = BorderWidth + GrabberSize + 14;

  /// Belongs to the site.
  explicit TDockTree(TWinControl& site);
  ~TDockTree();
  TDockTree(const TDockTree&) = delete;
  TDockTree& operator=(const TDockTree&) = delete;

  /// Beside another docked control, or beside all of them. alNone and alClient stand for alRight, alCustom for the
  /// direction that is there. A hidden control gets its place when it is shown.
  void InsertControl(TControl* control, TAlign side, TControl* dropControl = nullptr);
  void RemoveControl(TControl* control);
  /// A docked control was shown or hidden.
  void ControlVisibilityChanged(TControl* control);
  /// Places all controls in the site.
  void ResetBounds();
  /// The part of the site that a control would get there.
  TRect PositionDockRect(const TControl* dropControl, TAlign side) const;
  /// Where a control belongs; empty without a place.
  TRect GetControlBounds(const TControl* control) const;

  /// The controls are known by their names.
  void SaveToStream(TStream& stream) const;
  /// Docks the controls of the site's owner as they were. Raises an Exception when the layout is damaged, and changes
  /// nothing then.
  void LoadFromStream(TStream& stream);

 private:
  enum class Part { None, Grabber, CloseButton, Splitter };
  struct Hit {
    TDockZone* Zone = nullptr;
    Part What = Part::None;
  };

  TDockZone* FindZone(const TControl* control) const;
  static void InsertZone(TDockZone& parent, std::size_t index, std::unique_ptr<TDockZone> zone);
  void RemoveZone(TDockZone& zone);
  /// Takes the place of an only child's parent.
  void Simplify(TDockZone& parent);
  /// The neighbour gets what the zone had.
  static void GiveRoom(const TDockZone& zone);
  /// The zone gets back what it had, or an even share.
  static void TakeRoom(TDockZone& zone);
  static void Place(TDockZone& zone, const TRect& area, std::vector<TDockZone*>& leaves);
  TRect Content(const TRect& area) const;
  TRect Grabber(const TRect& area) const;
  TRect CloseButton(const TRect& area) const;

  void WndProc(TMessage& message);
  Hit HitTest(TPoint point) const;
  Hit HitTest(TDockZone& zone, TPoint point) const;
  bool MouseDown(TPoint point, bool twice);
  void MoveSplitter(TPoint point);
  void ShowHint(const Hit& hit);
  void MouseUp(TPoint point);
  void PaintSite(TPaintContext* context);

  TWinControl& site_;
  Event<void(TMessage&)> siteProc_;  // the site's own
  TControlCanvas* canvas_;           // owned
  std::unique_ptr<TDockZone> top_;   // never a control's
  TDockZone* splitter_ = nullptr;    // whose end is dragged
  TControl* closing_ = nullptr;      // whose close button is down; only compared
  bool grabbersOnTop_ = true;        // else on the left
  bool placing_ = false;
  bool changed_ = false;  // since the last placing began
};

}  // namespace meshlo
