#include <algorithm>
#include <cmath>

#include "runtime/Streams.h"
#include "window/DockTree.h"
#include "window/Screen.h"
#include "window/WinControl.h"

// The format of a stored layout, with 32-bit numbers unless noted otherwise:
//
//   version
//   flags (1 byte) and orientation of the top zone (1 byte), which the older version does not have
//   number and names of the hidden controls
//   end of the top zone in the direction of its orientation
//   for each zone: depth, orientation (1 byte), end in the parent's direction, name of the control
//   -1
//
// Ends are client coordinates of the site. With the flag `Relative`, they are ten-thousandths of the screen's size.
// A name is stored as its length and its UTF-8 bytes.

namespace meshlo {
namespace {

constexpr std::int32_t Version = 0x80000, OlderVersion = 0x40000;
constexpr std::int32_t DeepestZone = 64;
constexpr std::uint8_t Relative = 1;

struct StoredZone {
  std::int32_t Depth;
  TDockOrientation Orientation;
  std::int32_t End;
  String Name;
};

struct StoredLayout {
  std::vector<String> Hidden;  // names of the hidden controls
  std::vector<StoredZone> Zones;
};

void PutName(TStream& stream, StringView name) {
  const std::string utf8 = ToUtf8(name);
  stream.Put(static_cast<std::int32_t>(utf8.size()));
  stream.WriteBuffer(utf8.data(), static_cast<std::int64_t>(utf8.size()));
}

String GetName(TStream& stream) {
  const auto length = stream.Get<std::int32_t>();
  if (length < 0 || length > stream.Remaining()) throw EDockLayout("Error loading dock zone from the stream.");
  std::string utf8(static_cast<std::size_t>(length), '\0');
  stream.ReadBuffer(utf8.data(), length);
  return ToUtf16(utf8);
}

TDockOrientation GetOrientation(TStream& stream) {
  return static_cast<TDockOrientation>(std::min<std::uint8_t>(stream.Get<std::uint8_t>(), doVertical));
}

int EndOf(const TRect& area, TDockOrientation orientation) {
  return orientation == doHorizontal ? area.Bottom : area.Right;
}

/// Returns where a zone ends in the parent's direction, including its splitter. A hidden zone ends where it begins.
int StoredEnd(const TDockZone& zone) {
  const TDockOrientation orientation = zone.Parent->Orientation;
  const TRect& around = zone.Parent->Area;
  int end = orientation == doHorizontal ? around.Top : around.Left;
  for (const auto& sibling : zone.Parent->Children) {
    if (sibling->Visible()) {
      const bool last = sibling.get() == zone.Parent->VisibleChildren().back();
      end = EndOf(sibling->Area, orientation) + (last ? 0 : TDockTree::BorderWidth);
    }
    if (sibling.get() == &zone) break;
  }
  return end;
}

void PutZone(TStream& stream, const TDockZone& zone, std::int32_t depth) {
  const TDockOrientation across = zone.Orientation == doHorizontal ? doVertical : doHorizontal;
  stream.Put(depth);
  stream.Put(zone.Orientation);
  stream.Put(static_cast<std::int32_t>(zone.Parent ? StoredEnd(zone) : EndOf(zone.Area, across)));
  if (zone.Control && zone.Control->Name.empty()) throw EDockLayout("Docked control must have a name");
  PutName(stream, zone.Control ? zone.Control->Name : String());
  for (const auto& child : zone.Children) PutZone(stream, *child, depth + 1);
}

StoredLayout ReadLayout(TStream& stream) {
  const auto version = stream.Get<std::int32_t>();
  if (version != Version && version != OlderVersion) {
    throw EDockLayout(FormatText(u"Error loading dock zone from the stream. Expecting version %d, but found %d.",
                                 {IntToText(Version), IntToText(version)}));
  }
  bool relative = false;
  if (version == Version) {
    relative = stream.Get<std::uint8_t>() & Relative;
    stream.Get<std::uint8_t>();
  }
  StoredLayout layout;
  for (auto count = stream.Get<std::int32_t>(); count > 0; --count) layout.Hidden.push_back(GetName(stream));
  stream.Get<std::int32_t>();  // not used: the site keeps its current size
  std::vector<StoredZone>& zones = layout.Zones;
  for (std::int32_t depth; (depth = stream.Get<std::int32_t>()) != -1;) {
    const StoredZone* before = zones.empty() ? nullptr : &zones.back();
    const int deepest = before ? std::min(before->Depth + before->Name.empty(), DeepestZone) : 0;
    if (depth < (before ? 1 : 0) || depth > deepest) throw EDockLayout("Error loading dock zone from the stream.");
    const TDockOrientation orientation = GetOrientation(stream);
    double end = stream.Get<std::int32_t>();
    if (relative) end *= (orientation == doHorizontal ? Screen->Width() : Screen->Height()) / 10000.0;
    zones.push_back({depth, orientation, static_cast<int>(std::nearbyint(std::clamp(end, 0.0, 1e6))), GetName(stream)});
  }
  return layout;
}

/// Removes the zones of controls that no longer exist.
void RemoveEmptyZones(TDockZone& zone) {
  for (const auto& child : zone.Children) RemoveEmptyZones(*child);
  std::erase_if(zone.Children, [](const auto& child) { return !child->Control && child->Children.empty(); });
}

/// Replaces the ends, which were read into Size, by sizes.
void MeasureChildren(TDockZone& zone, int left, int top) {
  int& start = zone.Orientation == doHorizontal ? top : left;
  for (const auto& child : zone.Children) {
    const int end = child->Size;
    MeasureChildren(*child, left, top);
    child->Size = std::max(end - start, 0);
    start = std::max(start, end);
  }
}

}  // namespace

void TDockTree::SaveToStream(TStream& stream) const {
  stream.Put(Version);
  stream.Put(std::uint8_t{0});
  stream.Put(top_->Orientation);
  std::vector<String> hidden;
  for (const TControl* client : site_.DockClients()) {
    if (!client->Visible() && !client->Name.empty()) hidden.push_back(client->Name);
  }
  stream.Put(static_cast<std::int32_t>(hidden.size()));
  for (const String& name : hidden) PutName(stream, name);
  stream.Put(static_cast<std::int32_t>(EndOf(top_->Area, top_->Orientation)));
  PutZone(stream, *top_, 0);
  stream.Put(std::int32_t{-1});
}

void TDockTree::LoadFromStream(TStream& stream) {
  const auto [hidden, zones] = ReadLayout(stream);
  const TControlWatch alive(&site_);
  const auto dock = [&](const String& name, bool visible) -> TControl* {
    TControl* control = name.empty() || !alive ? nullptr : site_.ReloadDockedControl(name);
    if (!control || (control->IsWindowed && static_cast<TWinControl*>(control)->ContainsControl(&site_)))
      return nullptr;
    if (!visible) control->Hide();
    control->Dock(&site_, control->BoundsRect());
    return control;
  };
  for (const String& name : hidden) dock(name, false);
  std::vector<TControl*> controls;
  for (const StoredZone& zone : zones) controls.push_back(dock(zone.Name, true));
  if (!alive) return;

  auto top = std::make_unique<TDockZone>();
  std::vector<TDockZone*> path;  // from the top zone to the last one
  std::vector<TControl*> rest = site_.DockClients();
  for (std::size_t i = 0; i < zones.size(); ++i) {
    auto made = std::make_unique<TDockZone>();
    TDockZone* const zone = made.get();
    zone->Orientation = zones[i].Orientation;
    zone->Size = zones[i].End;
    // A control has only one zone, and none if a handler has undocked it. The top zone never has a control.
    if (i > 0 && std::erase(rest, controls[i])) zone->Control = controls[i];
    path.resize(static_cast<std::size_t>(zones[i].Depth));
    if (path.empty()) {
      top = std::move(made);
    } else {
      zone->Parent = path.back();
      path.back()->Children.push_back(std::move(made));
    }
    path.push_back(zone);
  }
  RemoveEmptyZones(*top);
  TRect area = site_.GetClientRect();
  site_.AdjustClientRect(area);
  MeasureChildren(*top, area.Left, area.Top);
  splitter_ = nullptr;
  top_ = std::move(top);
  for (TControl* client : rest) InsertControl(client, alRight);
  ResetBounds();
}

}  // namespace meshlo
