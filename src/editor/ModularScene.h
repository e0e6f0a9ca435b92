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

/// What the scene of a graph shows. A set; projects keep what is a row of ViewSwitches.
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

/// What lies under a point, beside the parts of all scenes: a TModularIO or a TModularConnection.
enum TModularScenePart : int { PortPart = 100, WirePart = 101 };

/// Drags beside those of all scenes.
enum TModularSceneDragMode : int { dmWire = 100, dmWireGain = 101 };

/// Which plug-ins a menu offers. A set.
using TPluginKindMask = std::uint8_t;
constexpr TPluginKindMask pkEffects = 1, pkGenerators = 2;

/// The shades of a port type.
struct TIOTypeColors {
  TPixel Dark, Base, Light;
};
const TIOTypeColors& IOTypeColors(PortType type);

/// The translated format with a number for its "%.1f" and a percent sign for "%%".
String PercentFigure(StringView format, float percent);

/// Shows a graph, to be edited with the mouse: a box for each module, dots for its ports, wires between them. It
/// changes the graph through the graph's own operations and learns of all changes from it.
class TModularScene : public TPanZoomScene {
  MESHLO_CLASS(TModularScene, TPanZoomScene)
 public:
  /// Fills the item with plug-ins to be joined to the port. `place` is the one for PlaceModule.
  Event<void(TQuickMenuItem& item, TModularIO& port, TPluginKindMask kinds, TScenePoint place)> OnInsertPlugin;
  /// Adds what the host offers for a parameter.
  Event<void(TMenuItem& items, TModularIO& port)> OnParameterMenu;
  Event<void(TModularModule& module)> OnRenameModule;
  Event<void(TModularModule& module)> OnDeleteModule;
  Event<void(TModularPlugin& module)> OnOpenModule;
  /// Closes its editor; with `keepWindow` it is only hidden.
  Event<void(TModularPlugin& module, bool keepWindow)> OnModuleEditor;
  /// `dragged`: out of the shared menu.
  Event<void(TModularPlugin& module, bool dragged)> OnSaveModulePreset;
  TNotifyEvent OnViewOptionsChanged;
  Event<void(TModuleVisualObject& box)> OnModuleFailed;  // and is silent from now on
  TNotifyEvent OnPress;                                  // of any button, before anything comes of it
  /// The picture of a module that has none of its own; borrowed. Set it before SetMap.
  Event<TDIBmp*(TModularModule& module)> OnFindThumbnail;
  TQuickPopupMenu* RootMenu = nullptr;  // borrowed; opens over the empty scene

  TModularScene();
  ~TModularScene() override;
  using Super::Create;
  void Create(TComponent* owner) override;
  void Destroy() override;
  void Resize() override;
  void Invalidate() override;
  void PaintBackground() override;

  /// The graph outlives the scene, or says that it goes.
  void SetMap(TModularMap* map);
  TModularMap* Map() const { return map_; }

  /// nullptr for what this scene does not show.
  TModuleVisualObject* FindBox(const TModularModule* module) const;
  TPortScreenPos* FindPort(const TModularIO* port) const;

  /// What PlaceModule takes for a point of the client area, wherever the view goes until then.
  TScenePoint PlaceAt(TPoint clientPoint) const;
  /// A module without a place goes to the pending one if it may, else to the middle of the view. Where others stand it
  /// moves aside.
  void PlaceModule(TModularModule& module, TScenePoint place = AutomaticPlace, bool usePending = false);
  void SetPendingPlacement(TScenePoint place) { pendingPlacement_ = place; }
  /// Places all boxes anew, so that the signal flows from left to right.
  void AutoArrange();
  /// The two nodes of the host: at the left and the right of the view.
  void PlaceHostNodes();

  TViewOptions ViewOptions() const { return viewOptions_; }
  void SetViewOptions(TViewOptions value, bool notify);
  bool Shows(PortType type) const { return (viewOptions_ & ViewOptionOf(type)) != 0; }

  /// The port that was pressed last.
  TModularIO* ActiveIO() const { return activeIO_; }
  void SetActiveIO(TModularIO* port) { activeIO_ = port; }

  /// Calls of UpdateHint in a second.
  void SetUpdateRate(int rate);
  void UpdateHint() override;
  /// Any thread: names or latencies changed. The next UpdateHint lays the boxes out anew.
  void RequestRefresh() { refreshRequested_.store(true, std::memory_order_relaxed); }

  /// What a file that is dropped is joined to.
  struct TDropTarget {
    TModularIO* Port = nullptr;
    TModularIO* SecondPort = nullptr;  // the other end of the wire into which it goes
  };
  /// `types` is a set of voAudio, voEvents and voParameters. `point`, in client pixels, moves to where the new module
  /// has room.
  TDropTarget FindDropIO(TPoint& point, TViewOptions types, bool inputs, bool outputs);
  /// In client pixels: where a module has room that is joined to the port.
  TPoint PointBeside(const TModularIO& port) const;
  /// While files are dragged over the scene.
  void UpdateDropHover(TPoint point, TViewOptions types);
  /// nullptr where there is no box of one.
  TModularPlugin* PluginAt(TPoint point);

  /// Joins two ports. The wire takes the place of the one to `old`, if there is any, and keeps its gain and mute.
  void MoveWire(TModularIO& from, TModularIO* old, TModularIO& to);

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  /// Only audio wires are found: nothing can be done to others, and they shall not be in the way.
  TSceneHit HitTest(TShiftState shift, float x, float y) override;
  void BuildPopupMenu(TQuickPopupMenu& menu) override;

  // In pixels of the display
  int PortSize() const { return DispMetrics().ScaleFloor(8); }  // across
  int PortGap() const { return DispMetrics().ScaleFloor(2); }
  /// From where the mouse finds ports and wires. A wire in the hand looks for the next port.
  int PortReach() const { return (DragMode() == dmWire ? 4 : 2) * PortSize(); }
  int MostMarginY() { return ClientHeight() / 6 + EdgeMargin(); }  // above and below the content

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
  TPoint FindRoom(const TModuleVisualObject& box, TPoint wish) const;
  /// Lets go of ports that are gone.
  void PortsChanged();
  void ConnectionGone(const TModularConnection* connection);

  // Mouse
  void MouseLeft(TObject*);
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
  /// Whether the part that is being painted has what moves, or what does not.
  bool Paints(bool moved) const { return paintedPart_ == TPart::All || (paintedPart_ == TPart::Moved) == moved; }
  TRect MovedArea() const;
  bool AnimateActivity();
  void UpdateFigures();

  TModularMap* map_ = nullptr;  // borrowed
  std::unique_ptr<TMapListener> listener_;
  std::unique_ptr<TModularSceneMenus> menus_;
  std::unordered_map<const TModularModule*, TModuleVisualObject*> boxes_;
  std::unordered_map<const TModularIO*, TPortScreenPos*> ports_;  // in the boxes

  TViewOptions viewOptions_ = voAudio | voEvents | voParameters | voActivity;
  TScenePoint pendingPlacement_;
  TModularIO* activeIO_ = nullptr;
  std::atomic<bool> refreshRequested_ = false;

  struct TWireDrag {
    TModularIO* Pressed = nullptr;
    TModularIO* From = nullptr;              // from which the wire is drawn
    TModularConnection* PickedUp = nullptr;  // off an input
  } wireDrag_;
  struct TGainDrag {
    TModularConnection* Connection = nullptr;
    float StartGain = 1;
    float StartY = 0;
  } gainDrag_;
  TModularConnection* clickedWire_ = nullptr;  // by the right or middle button, which is still down
  struct {
    TModularIO* Port = nullptr;
    TModularIO* PulledOff = nullptr;
    TModularModule* Module = nullptr;
  } droppedWire_;  // on a module, whose menu opens when the drag has ended

  bool moving_ = false;   // boxes, after the press
  Owned<TDIB> standing_;  // what stands still meanwhile, as it was painted last
  TRect movedArea_;       // where the others are

  std::uint32_t ticks_ = 0;
  float activityStep_ = 0.05f;
  bool figuresLive_ = true;  // they stand still while Ctrl and a button are held
  std::array<String, 4> figures_;
};

}  // namespace meshlo
