#pragma once

#include <array>
#include <atomic>
#include <unordered_map>

#include "editor/GraphEditor.h"
#include "editor/PanZoomScene.h"
#include "graph/ModularIO.h"

namespace meshlo {

class TMapListener;
class TModularPlugin;
class TModularSceneMenus;
class TModuleVisualObject;
class TQuickMenuItem;
struct TPortScreenPos;

/// What the scene of a graph shows, as a set. Projects store the options that ViewSwitches lists.
using TViewOptions = std::uint8_t;
constexpr TViewOptions voAudio = 1;
constexpr TViewOptions voEvents = 2;
constexpr TViewOptions voParameters = 4;
constexpr TViewOptions voLatency = 8;
constexpr TViewOptions voActivity = 16;
constexpr TViewOptions voPerformance = 32;
constexpr TViewOptions ViewOptionOf(PortType type) {
  return static_cast<TViewOptions>(voAudio << static_cast<int>(type));
}

/// Parts that only the scene of a graph has. The object of such a hit is a TModularIO or a TModularConnection.
enum TModularScenePart : int { PortPart = 100, WirePart = 101 };

/// Drag modes that only the scene of a graph has.
enum TModularSceneDragMode : int { dmWire = 100, dmWireGain = 101 };

/// The kinds of plug-ins that a menu offers, as a set.
using TPluginKindMask = std::uint8_t;
constexpr TPluginKindMask pkEffects = 1, pkGenerators = 2;

/// The shades of a port type.
struct TIOTypeColors {
  TPixel Dark, Base, Light;
};
const TIOTypeColors& IOTypeColors(PortType type);

/// Translates the format, then replaces "%.1f" with the number and "%%" with a percent sign.
String PercentFigure(StringView format, float percent);

/// Shows a graph and lets the user edit it with the mouse: a box for each module, dots for its ports, and wires between
/// them. The scene changes the graph only through the graph's own operations, and updates itself when the graph reports
/// a change.
class TModularScene : public TPanZoomScene {
  MESHLO_CLASS(TModularScene, TPanZoomScene)
 public:
  /// Fills the item with plug-ins that can be connected to the port. `place` is where the new module goes, as in
  /// PlaceModule.
  Event<void(TQuickMenuItem& item, TModularIO& port, TPluginKindMask kinds, TScenePoint place)> OnInsertPlugin;
  /// Adds the host's commands for a parameter.
  Event<void(TMenuItem& items, TModularIO& port)> OnParameterMenu;
  Event<void(TModularModule& module)> OnRenameModule;
  Event<void(TModularModule& module)> OnDeleteModule;
  Event<void(TModularPlugin& module)> OnOpenModule;
  /// Closes the editor of a module. With `keepWindow`, the window is only hidden.
  Event<void(TModularPlugin& module, bool keepWindow)> OnCloseModuleEditor;
  /// `dragged` is true if the user drags the preset out of the shared menu.
  Event<void(TModularPlugin& module, bool dragged)> OnSaveModulePreset;
  TNotifyEvent OnViewOptionsChanged;
  Event<void(TModuleVisualObject& box)> OnModuleFailed;  // called when a module becomes silent
  TNotifyEvent OnPress;                                  // called for any button, before the press is handled
  /// Returns the image for a module that has none of its own. The scene borrows the image. Set this before SetMap.
  Event<TDIBmp*(TModularModule& module)> OnFindThumbnail;
  TQuickPopupMenu* RootMenu = nullptr;  // the context menu of the empty scene; borrowed

  TModularScene();
  ~TModularScene() override;
  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Resize() override;
  void Invalidate() override;
  void PaintBackground() override;

  /// The scene is notified if the graph is deleted first.
  void SetMap(TModularMap* map);
  TModularMap* Map() const { return map_; }

  // These return nullptr for a module or port that the scene does not show. The pointer is only compared, so it may
  // belong to a deleted object.
  TModuleVisualObject* FindBox(const TModularModule* module) const;
  TPortScreenPos* FindPort(const TModularIO* port) const;

  /// Converts a point of the client area to a place for PlaceModule. The place stays valid when the view changes.
  TScenePoint PlaceAt(TPoint clientPoint) const;
  /// Places a module. AutomaticPlace stands for the pending placement if `usePending` is set and there is one,
  /// otherwise for the middle of the view. If other modules or the arrows of wires are in the way, the nearest free
  /// place is used.
  void PlaceModule(TModularModule& module, TScenePoint place = AutomaticPlace, bool usePending = false);
  void SetPendingPlacement(TScenePoint place) { pendingPlacement_ = place; }
  /// Rearranges all boxes so that the signal flows from left to right.
  void AutoArrange();
  /// Places the two nodes of the host at the left and right edges of the view.
  void PlaceHostNodes();

  TViewOptions ViewOptions() const { return viewOptions_; }
  void SetViewOptions(TViewOptions value, bool notify);
  bool Shows(PortType type) const { return (viewOptions_ & ViewOptionOf(type)) != 0; }

  /// The port that the user pressed last, or nullptr.
  TModularIO* ActiveIO() const { return activeIO_; }
  void SetActiveIO(TModularIO* port) { activeIO_ = port; }

  /// `rate` is the number of calls of UpdateHint per second.
  void SetUpdateRate(int rate);
  void UpdateHint() override;
  /// May be called on any thread when names or latencies have changed. The next UpdateHint updates the layout of the
  /// boxes.
  void RequestRefresh() { refreshRequested_.store(true, std::memory_order_relaxed); }

  /// The ports to which the module of a dropped file is connected.
  struct TDropTarget {
    TModularIO* Port = nullptr;
    TModularIO* SecondPort = nullptr;  // the other end of the wire that the module is inserted into
  };
  /// Finds the ports for a file that is dropped at `point`, in client pixels, and moves the point to where the new
  /// module has room. `types` is a set of voAudio, voEvents and voParameters.
  TDropTarget FindDropIO(TPoint& point, TViewOptions types, bool inputs, bool outputs);
  /// Returns a point beside the port, in client pixels, for a module that will be connected to it. If a module near the
  /// port is connected to it, the point is halfway between the two.
  TPoint PointBeside(const TModularIO& port) const;
  /// Highlights the port or wire under a file that is dragged over the scene.
  void UpdateDropHover(TPoint point, TViewOptions types);
  /// Returns the plug-in whose box is at the point, or nullptr.
  TModularPlugin* PluginAt(TPoint point);

  /// Connects two ports. If `from` is connected to `old`, that connection is replaced, and the new one takes over its
  /// gain and mute instead of `level`.
  void MoveWire(TModularIO& from, TModularIO* old, TModularIO& to, TConnectionLevel level = {});

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  /// Ignores wires that carry no audio: they have no commands, and must not be in the way of other parts.
  TSceneHit HitTest(TShiftState shift, float x, float y) override;
  void BuildPopupMenu(TQuickPopupMenu& menu) override;

  // In client pixels
  int PortSize() const { return DispMetrics().ScaleFloor(8); }  // diameter
  int PortGap() const { return DispMetrics().ScaleFloor(2); }
  /// The distance at which the mouse catches a port or a wire. It is larger while the user drags a wire.
  int PortReach() const { return (DragMode() == dmWire ? 4 : 2) * PortSize(); }
  int MaxMarginY() { return ClientHeight() / 6 + EdgeMargin(); }  // limit of the margins above and below the content

 protected:
  void ComputeContentBounds() override;
  void PaintContent(TDIB& image) override;
  TCursor GetPartCursor(const TSceneHit& hit) override;
  String GetPartHint(const TSceneHit& hit) override;
  TSceneHit GetHoverTarget(const TSceneHit& hit) override;
  bool StartInteraction(int x, int y, TShiftState shift, const TSceneHit& hit) override;
  void DragBy(float dx, float dy, TShiftState shift) override;
  void DragFinished(TShiftState shift, TPointF point) override;
  void UndoDrag() override;
  void InvalidateDrag() override;
  bool CanRestoreCursor(TShiftState shift) override;

 private:
  friend class TMapListener;
  friend class TModuleVisualObject;

  static constexpr std::size_t HostNodes = 2;
  TPoint SceneToClient(TScenePoint place) const;
  void AddBox(TModularModule& module);
  void ForgetMap();
  TPoint FindRoom(const TModuleVisualObject& box, TPoint wish, bool automatic) const;
  /// Clears the references to ports that no longer exist.
  void PortsChanged();
  void ForgetConnection(const TModularConnection* connection);

  // Mouse
  void MouseExited(TObject*);
  bool OpenEditorAt(TShiftState shift, TPointF point);
  void StartWire(TModularIO& port);
  void FinishWire(const TSceneHit& hit);
  void MarkCandidates(TModularIO& port, const TModularIO* pulledFrom);

  // Painting
  void MarkHostNodes(TSceneItem& item, TMinimap::TLook& look);
  void PaintPorts(TDIB& image, TModuleVisualObject& box);
  void PaintWires(TDIB& image);
  void PaintWires(TDIB& image, const TPortScreenPos& output);
  void PaintDragWire(TDIB& image);
  void PaintPerformancePanel(TDIB& image);
  bool IsMoved(const TModuleVisualObject& box) const;
  bool TouchesMoved(const TPortScreenPos& port) const;
  /// Returns whether the current pass paints the items that move with the drag (`moved`), or those that do not.
  bool Paints(bool moved) const { return paintedPart_ == TPart::All || (paintedPart_ == TPart::Moved) == moved; }
  TRect MovedArea() const;
  bool AnimateActivity();
  void UpdateFigures();

  TModularMap* map_ = nullptr;  // borrowed
  std::unique_ptr<TMapListener> listener_;
  std::unique_ptr<TModularSceneMenus> menus_;
  std::unordered_map<const TModularModule*, TModuleVisualObject*> boxes_;
  std::unordered_map<const TModularIO*, TPortScreenPos*> ports_;  // owned by the boxes

  TViewOptions viewOptions_ = voAudio | voEvents | voParameters | voActivity;
  TScenePoint pendingPlacement_;
  TModularIO* activeIO_ = nullptr;
  std::atomic<bool> refreshRequested_ = false;

  struct TWireDrag {
    TModularIO* Pressed = nullptr;
    TModularIO* From = nullptr;              // the fixed end of the wire
    TModularConnection* PickedUp = nullptr;  // the wire that was picked up at an input, if any
  } wireDrag_;
  struct TGainDrag {
    static constexpr float MaxGain = 2;
    TModularConnection* Connection = nullptr;
    float StartGain = 1;
    float StartY = 0;
  } gainDrag_;
  TModularConnection* clickedWire_ = nullptr;  // the wire on which the right or middle button is down
  // A wire that was dropped on a module. The menu with the module's ports opens after the drag.
  struct {
    TModularIO* Port = nullptr;
    TModularIO* PulledOff = nullptr;
    TModularModule* Module = nullptr;
  } droppedWire_;

  bool moving_ = false;       // boxes are being dragged
  Owned<TDIB> unmovedImage_;  // image of everything that does not move with the drag
  TRect movedArea_;           // area of the dragged boxes and their wires

  std::uint32_t ticks_ = 0;
  float activityStep_ = 0.05f;
  bool figuresLive_ = true;  // false while Ctrl and a mouse button are held: the figures do not change
  std::array<String, 4> figures_;
};

}  // namespace meshlo
