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

/// A place in a dock site: either a docked control, or several zones that share the area.
struct TDockZone {
  TDockZone* Parent = nullptr;
  TControl* Control = nullptr;
  TDockOrientation Orientation = doNone;  // how the children are arranged
  std::vector<std::unique_ptr<TDockZone>> Children;
  /// The size in the parent's direction, including the splitter after the zone. 0 means an equal share.
  int Size = 0;
  TRect Area;  // where the zone was last placed in the site, without the splitter

  bool Visible() const;
  std::vector<TDockZone*> VisibleChildren() const;
  /// Returns the nearest visible sibling: the one before the zone, or else the one after it.
  TDockZone* Neighbor() const;
};

/// Lays out the controls that are docked in a site. Each control has a grabber with a close button, and splitters
/// separate them. To draw and handle these, the tree replaces the site's WindowProc. Main thread only.
class TDockTree {
 public:
  static constexpr int BorderWidth = 4;  // the width of a splitter
  static constexpr int GrabberSize = 12;
  /// When a control is shown again, it takes its old size back from its neighbor only if the neighbor keeps this
  /// size.
  static constexpr int SmallestZone = BorderWidth + GrabberSize + 14;

  /// The site owns the tree.
  explicit TDockTree(TWinControl& site);
  ~TDockTree();
  TDockTree(const TDockTree&) = delete;
  TDockTree& operator=(const TDockTree&) = delete;

  /// Docks a control on this side of `dropControl`, or of all docked controls. alNone and alClient mean alRight, and
  /// alCustom keeps the existing direction. A hidden control gets its place when it is shown.
  void InsertControl(TControl* control, TAlign side, TControl* dropControl = nullptr);
  void RemoveControl(TControl* control);
  /// Called when a docked control was shown or hidden.
  void ControlVisibilityChanged(TControl* control);
  /// Places all docked controls.
  void ResetBounds();
  /// Returns the part of the site that a control would get there.
  TRect PositionDockRect(const TControl* dropControl, TAlign side) const;
  /// Returns the place of a docked control, or an empty rectangle if it has none.
  TRect GetControlBounds(const TControl* control) const;

  /// Stores the layout. Controls are identified by their names.
  void SaveToStream(TStream& stream) const;
  /// Docks the controls as they were when the layout was stored. Throws an Exception if the layout is damaged, and then
  /// changes nothing.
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
  /// Replaces a zone that has only one child by that child.
  void Simplify(TDockZone& parent);
  /// Called when a zone disappears. Adds its size to that of its neighbor.
  static void GiveSpaceToNeighbor(const TDockZone& zone);
  /// Called when a zone appears. Takes its old size back from its neighbor, or gives all siblings equal shares.
  static void TakeSpaceFromNeighbor(TDockZone& zone);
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
  Event<void(TMessage&)> siteProc_;     // the WindowProc that the site had before
  TControlCanvas* canvas_;              // owned
  std::unique_ptr<TDockZone> top_;      // always a container, never the zone of a control
  TDockZone* splitter_ = nullptr;       // the splitter after this zone is being dragged
  TControl* controlToClose_ = nullptr;  // the control whose close button is pressed; only compared
  bool grabbersOnTop_ = true;           // otherwise they are on the left
  bool placing_ = false;
  bool changed_ = false;  // the zones have changed since the last placement began
};

}  // namespace meshlo
