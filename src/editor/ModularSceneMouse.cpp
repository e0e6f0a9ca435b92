#include <algorithm>

#include "editor/ModularSceneMenus.h"
#include "editor/ModuleVisualObject.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"
#include "platform/Numbers.h"
#include "settings/Translation.h"
#include "window/MouseHelp.h"

namespace meshlo {
namespace {

constexpr char16_t HintPrefix[] = u"|^d";

TModularIO& PortOf(const TSceneHit& hit) { return *static_cast<TModularIO*>(hit.Object); }
TModularConnection& WireOf(const TSceneHit& hit) { return *static_cast<TModularConnection*>(hit.Object); }
TModuleVisualObject& BoxOf(const TSceneHit& hit) {
  return static_cast<TModuleVisualObject&>(*static_cast<TSceneItem*>(hit.Object));
}

}  // namespace

// --- What is under the mouse

TSceneHit TModularScene::HitTest(TShiftState shift, float x, float y) {
  const TSceneHit hit = Super::HitTest(shift, x, y);
  return hit.Part == WirePart && WireOf(hit).Output->IOType != PortType::Audio ? TSceneHit() : hit;
}

TCursor TModularScene::GetPartCursor(const TSceneHit& hit) {
  return hit.Part == PortPart ? crHandPoint : Super::GetPartCursor(hit);
}

String TModularScene::GetPartHint(const TSceneHit& hit) {
  String hint;
  if (hit.Part == ItemPart) {
    hint = BoxOf(hit).GetHint();
  } else if (hit.Part == PortPart) {
    hint = PortOf(hit).Name;
  } else if (hit.Part == WirePart) {
    const TModularConnection& wire = WireOf(hit);
    hint = wire.Output->Name + u" > " + wire.Input->Name;
    if (wire.Muted) hint = TranslateText(u"(muted) ") + hint;
  } else if (Items().size() <= HostNodes) {
    hint = TranslateText(u"Right click: add a plug-in");
  }
  return HintPrefix + hint;
}

TSceneHit TModularScene::GetHoverTarget(const TSceneHit& hit) {
  if (hit.Part == PortPart) return dragMode_ == dmWire && hit.Object == wireDrag_.From ? TSceneHit() : hit;
  if (hit.Part == WirePart) return hit;
  return Super::GetHoverTarget(hit);
}

// --- Presses

void TModularScene::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  OnPress(this);
  const TPointF point{static_cast<float>(x), static_cast<float>(y)};
  clickedWire_ = nullptr;
  if (shift & ssCtrl) {
    figuresLive_ = false;
  } else if (button == mbLeft && !(shift & ssShift) && (shift & (ssDouble | ssAlt)) && OpenEditorAt(shift, point)) {
    return;
  } else if (dragMode_ == dmNone && (button == mbRight || (button == mbMiddle && !(shift & ssAlt)))) {
    if (const TSceneHit hit = HitTest(shift, point.X, point.Y); hit.Part == WirePart) clickedWire_ = &WireOf(hit);
    SetDragStartPoint(x, y);
  }
  Super::MouseDown(button, shift, x, y);
}

void TModularScene::MouseMove(TShiftState shift, int x, int y) {
  // If the user pans with the middle button, the press was no click on the wire below the pointer.
  if ((shift & ssMiddle) && IsDragThresholdExceeded(x, y, DispMetrics().ScaleFloor(2))) clickedWire_ = nullptr;
  Super::MouseMove(shift, x, y);
}

/// Handles double clicks and clicks with Alt on a plug-in. A double click shows the plug-in's editor and closes all
/// others; with Alt, the others stay open. A single click with Alt shows or hides the editor. Returns false if there is
/// no plug-in at the point.
bool TModularScene::OpenEditorAt(TShiftState shift, TPointF point) {
  const TSceneHit hit = HitTest(shift, point.X, point.Y);
  auto* const plugin = hit.Part == ItemPart ? dynamic_cast<TModularPlugin*>(&BoxOf(hit).Module()) : nullptr;
  if (!plugin) return false;
  if (!(shift & ssAlt)) {
    for (const auto& module : map_->Modules()) {
      auto* const other = dynamic_cast<TModularPlugin*>(module.get());
      if (other && other != plugin && other->FormCallback().IsOpen()) OnCloseModuleEditor(*other, false);
    }
  }
  if ((shift & ssDouble) || !plugin->FormCallback().IsOpen() || plugin->IsControlPlugin()) {
    OnOpenModule(*plugin);
  } else {
    OnCloseModuleEditor(*plugin, true);
  }
  return true;
}

bool TModularScene::StartInteraction(int x, int y, TShiftState shift, const TSceneHit& hit) {
  SetActiveIO(nullptr);
  const TPointF point{static_cast<float>(x), static_cast<float>(y)};
  if (hit.Part == PortPart) {
    StartWire(PortOf(hit));
    SetDragStartPoint(x, y);
    BeginDrag(dmWire, shift, nullptr, point);
  } else if (hit.Part == WirePart) {
    TModularConnection& wire = WireOf(hit);
    if (shift & ssAlt) {
      wire.Gain = 1;
      Invalidate();
      return false;
    }
    gainDrag_ = {&wire, wire.Gain, point.Y};
    SetDragStartPoint(NoDragStart, 0);  // no threshold: each pixel changes the gain
    BeginDrag(dmWireGain, shift, nullptr, point);
  } else {
    return Super::StartInteraction(x, y, shift, hit);
  }
  return false;
}

// --- Wires

/// Starts to drag a wire from the port. If the port is an input that has a wire, that wire is picked up.
void TModularScene::StartWire(TModularIO& port) {
  SetActiveIO(&port);
  wireDrag_ = {.Pressed = &port, .From = &port};
  if (port.IsInput && !port.Connections.empty()) {
    wireDrag_.PickedUp = port.Connections.front();
    wireDrag_.From = wireDrag_.PickedUp->Output;
  }
  MarkCandidates(*wireDrag_.From, wireDrag_.PickedUp ? &port : nullptr);
}

void TModularScene::MarkCandidates(TModularIO& port, const TModularIO* pulledFrom) {
  std::vector<TModularIO*> candidates;
  port.ListConnectableIOs(&candidates, false);
  for (const auto& [io, shown] : ports_) shown->Candidate = io == pulledFrom;
  for (const TModularIO* candidate : candidates) {
    if (TPortScreenPos* shown = FindPort(candidate)) shown->Candidate = true;
  }
}

void TModularScene::DragBy(float dx, float dy, TShiftState shift) {
  const TPointF point = DragPoint();
  if (dragMode_ == dmWire) {
    SetHover(HitTest(shift, point.X, point.Y));
    AutoScrollToDragPoint();
  } else if (dragMode_ == dmWireGain) {
    constexpr float gainPerPixel = 0.005f;
    TModularConnection* const wire = gainDrag_.Connection;
    const bool slipped = std::abs(gainDrag_.StartY - point.Y) <= static_cast<float>(DispMetrics().ScaleFloor(2));
    if (!wire || (slipped && wire->Gain == gainDrag_.StartGain)) return;
    const float gain =
        std::clamp(gainDrag_.StartGain + (gainDrag_.StartY - point.Y) * gainPerPixel, 0.f, TGainDrag::MaxGain);
    wire->Gain = gain;
    SetHint(IntToText(std::lround(gain * 100)) + u"%");
  } else {
    Super::DragBy(dx, dy, shift);
    const bool moves = dragMode_ == dmMoveItems;
    if (std::exchange(moving_, moves) != moves) Invalidate();  // boxes that do not move are painted fainter
    if (moves) UpdateContentBounds();
  }
}

void TModularScene::DragFinished(TShiftState shift, TPointF point) {
  if (dragMode_ == dmWire) {
    // A click must not connect the port to another one that happens to be near.
    if (IsDragThresholdExceeded(RoundToInt(point.X), RoundToInt(point.Y), -1)) {
      FinishWire(HitTest(shift, point.X, point.Y));
      SetActiveIO(nullptr);  // the next plug-in that is added is not connected to this port
    }
  } else {
    Super::DragFinished(shift, point);
  }
  wireDrag_ = {};
  gainDrag_ = {};
  moving_ = false;
  unmovedImage_.reset();
}

/// Connects the wire to the port on which it was dropped. If it was dropped on a module, a menu lets the user choose a
/// port. If it was dropped elsewhere, a wire that was pulled off an input is removed.
void TModularScene::FinishWire(const TSceneHit& hit) {
  const TWireDrag drag = wireDrag_;
  if (!drag.Pressed || (hit.Part == PortPart && hit.Object == drag.Pressed)) return;
  TModularIO* const pulledOff = drag.PickedUp ? drag.Pressed : nullptr;
  if (hit.Part == PortPart) {
    MoveWire(*drag.From, pulledOff, PortOf(hit));
  } else if (hit.Part == ItemPart) {
    droppedWire_ = {drag.From, pulledOff, &BoxOf(hit).Module()};
  } else if (pulledOff) {
    pulledOff->Disconnect(drag.From);
  }
}

void TModularScene::MoveWire(TModularIO& from, TModularIO* old, TModularIO& to, TConnectionLevel level) {
  const TModularConnection* const wire = old ? from.FindConnection(old) : nullptr;
  if (from.ConnectTo(&to, wire ? wire->Level() : level) && wire) from.Disconnect(old);
}

void TModularScene::UndoDrag() {
  if (gainDrag_.Connection) gainDrag_.Connection->Gain = gainDrag_.StartGain;
  wireDrag_ = {};
  Super::UndoDrag();
}

bool TModularScene::CanRestoreCursor(TShiftState shift) {
  return dragMode_ != dmWireGain && Super::CanRestoreCursor(shift);
}

// --- Releases

void TModularScene::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  figuresLive_ = true;
  if (TPoint{x, y} == CanceledPress) wireDrag_ = {};  // the drag was interrupted: the wire stays as it was
  const TSceneHit hit = HitTest(shift, static_cast<float>(x), static_cast<float>(y));
  const bool opensMenu = button == mbRight && dragMode_ == dmNone && RootMenu && !(shift & ssCtrl) && !hit;
  TModularConnection* const wire = std::exchange(clickedWire_, nullptr);
  if (wire && hit.Object == wire) {
    if (button == mbRight) {
      wire->Muted = !wire->Muted;
    } else {
      wire->Gain = 1;
    }
    UpdateHoverHint();
    UpdateHint();
    Invalidate();
  }
  Super::MouseUp(button, shift, x, y);
  // This comes last, because the scene may be deleted while a menu is open.
  if (const auto dropped = std::exchange(droppedWire_, {}); dropped.Port) {
    menus_->ShowPotentialIOMenu(*dropped.Port, dropped.PulledOff, *dropped.Module);
  } else if (opensMenu) {
    const TPoint at = ClientToScreen({x, y});
    RootMenu->PopupEx(at.X, at.Y, this, nullptr);
  }
}

// --- Dropped files

TPoint TModularScene::PointBeside(const TModularIO& port) const {
  const TPoint anchor = FindPort(&port)->Anchor;
  // An inserted effect belongs between the port and its only neighbor, however close. Of several neighbors, those
  // closer than a box with its ports, which is 33 pixels wide, are ignored.
  const int min = port.Connections.size() > 1 ? DispMetrics().ScaleFloor(33) : 1;
  int room = DispMetrics().ScaleFloor(150);
  for (const TModularConnection* wire : port.Connections) {
    const TPortScreenPos* end = FindPort(wire->OtherEnd(&port));
    const int length = end ? (end->Anchor.X - anchor.X) * (port.IsInput ? -1 : 1) : 0;
    if (length >= min) room = std::min(room, length);
  }
  return {anchor.X + (port.IsInput ? -room : room) / 2, anchor.Y};
}

TModularScene::TDropTarget TModularScene::FindDropIO(TPoint& point, TViewOptions types, bool inputs, bool outputs) {
  const auto fits = [types](const TModularIO& port) { return (types & ViewOptionOf(port.IOType)) != 0; };
  const auto beside = [&](TModularIO& port) -> TDropTarget {
    point = PointBeside(port);
    return {.Port = &port};
  };
  const TSceneHit hit = Super::HitTest(0, static_cast<float>(point.X), static_cast<float>(point.Y));
  if (hit.Part == PortPart && fits(PortOf(hit))) return beside(PortOf(hit));
  if (hit.Part == WirePart && fits(*WireOf(hit).Output)) return {WireOf(hit).Output, WireOf(hit).Input};
  if (hit.Part != ItemPart) return {};
  const TModularModule& module = BoxOf(hit).Module();
  const auto findMain = [&](const auto& ports) -> TModularIO* {
    const auto found = std::ranges::find_if(ports, [&](const auto* port) { return port->IsMain && fits(*port); });
    return found == ports.end() ? nullptr : *found;
  };
  TModularIO* port = outputs ? findMain(module.ActiveOutputs) : nullptr;
  if (!port && inputs) port = findMain(module.ActiveInputs);
  return port ? beside(*port) : TDropTarget();
}

TModularPlugin* TModularScene::PluginAt(TPoint point) {
  const TSceneHit hit = HitTest(0, static_cast<float>(point.X), static_cast<float>(point.Y));
  return hit.Part == ItemPart ? dynamic_cast<TModularPlugin*>(&BoxOf(hit).Module()) : nullptr;
}

void TModularScene::UpdateDropHover(TPoint point, TViewOptions types) {
  const TSceneHit hit = Super::HitTest(0, static_cast<float>(point.X), static_cast<float>(point.Y));
  const TModularIO* port = hit.Part == PortPart ? &PortOf(hit) : hit.Part == WirePart ? WireOf(hit).Output : nullptr;
  SetHover(port && (types & ViewOptionOf(port->IOType)) ? hit : TSceneHit());
}

}  // namespace meshlo
