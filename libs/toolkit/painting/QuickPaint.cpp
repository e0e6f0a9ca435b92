#include "toolkit/painting/QuickPaint.h"

#include <algorithm>

#include "raster/ScratchImages.h"
#include "runtime/Scope.h"
#include "toolkit/painting/QuickControl.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

bool IsPaintHost(const TControl* control) {
  const TQuickControlCanvasEx* canvas = QuickCanvasOf(control);
  return canvas && (canvas->QuickOptions & qoPaintHost);
}

TWinControl* AsContainer(TControl* control) {
  return control && control->IsWindowed ? static_cast<TWinControl*>(control) : nullptr;
}

// --- Paint lists

class PaintListBuilder {
 public:
  /// `remaining` is the part of the host that nothing in front covers. Everything that the host covers is subtracted
  /// from it.
  static void Build(TWinControl* host, HRGN remaining, const TRect& rect) {
    TQuickControlCanvasEx* canvas = QuickCanvasOf(host);
    if (host->IsDestroying() || !canvas) return;
    canvas->PaintList.Items.clear();
    // The list of a hidden host is empty, and must be built again when the host is shown.
    canvas->PaintList.Valid = host->Visible();
    if (!host->Visible()) {
      for (TWinControl* child : host->WinControlList()) {
        if (UsesQuickPaintList(child)) QuickCanvasOf(child)->PaintList.Items.clear();
      }
      return;
    }
    PaintListBuilder builder{canvas->PaintList.Items, remaining, canvas->ContentTop};
    const TRect own = Intersection(host->GetRepaintRect(), rect);
    if (canvas->QuickOptions & qoPaintOverChildren) builder.Add(host, {}, own, TQuickPaintItem::Overlay);
    const TRect clip = Intersection(rect, {0, 0, host->Width(), host->Height()});
    for (std::size_t i = host->WinControlList().size(); i-- > 0;) builder.AddContainer(host->WinControlList()[i], clip);
    for (std::size_t i = host->ControlList().size(); i-- > 0;) {
      TControl* child = host->ControlList()[i];
      const TQuickControlCanvasEx* quick = QuickCanvasOf(child);
      if (!quick || !child->Visible() || (quick->QuickOptions & qoNoOwnPaint)) continue;
      builder.Add(child, {child->Left(), child->Top()}, builder.Inside(child, clip), TQuickPaintItem::Plain);
    }
    if (!(canvas->QuickOptions & qoNoOwnPaint)) builder.Add(host, {}, own, TQuickPaintItem::Host);
  }

 private:
  PaintListBuilder(std::vector<TQuickPaintItem>& items, HRGN remaining, int contentTop)
      : items_(items), remaining_(remaining), contentTop_(contentTop) {}

  TRect Inside(TControl* child, TRect clip) const {
    if (IsScrollableChild(child)) clip.Top = std::max(clip.Top, contentTop_);
    return Intersection(child->GetRepaintRect().Moved(child->Left(), child->Top()), clip);
  }

  void Cover(const TRect& rect) {
    if (rect.Empty()) return;
    const TOwnedRegion covered(CreateRectRgnIndirect(rect));
    CombineRgn(remaining_, remaining_, covered.get(), RGN_DIFF);
  }

  void AddContainer(TWinControl* child, const TRect& clip) {
    const TRect rect = Inside(child, clip);
    if (!UsesQuickPaintList(child)) {
      if (child->Visible()) Cover(Intersection(child->BoundsRect(), clip));
      return;
    }
    const TPoint offset{child->Left(), child->Top()};
    if (child->Visible()) Add(child, offset, rect, TQuickPaintItem::Window);
    TOwnedRegion copy;  // a translucent container hides nothing behind it
    if (child->Opacity < 256) {
      copy.reset(CreateRectRgn(0, 0, 0, 0));
      CombineRgn(copy.get(), remaining_, nullptr, RGN_COPY);
    }
    HRGN left = copy ? copy.get() : remaining_;
    OffsetRgn(left, -offset.X, -offset.Y);
    Build(child, left, rect.Moved(-offset.X, -offset.Y));
    OffsetRgn(left, offset.X, offset.Y);
  }

  void Add(TControl* control, TPoint offset, const TRect& rect, TQuickPaintItem::TKind kind) {
    if (rect.Empty()) return;
    TOwnedRegion visible(CreateRectRgnIndirect(rect));
    const RegionKind result = CombineRgn(visible.get(), visible.get(), remaining_, RGN_AND);
    if (result == NULLREGION) return;
    const TRect bounds = GetRgnBox(visible.get());
    if (result == SIMPLEREGION) visible.reset();
    if (kind == TQuickPaintItem::Plain || kind == TQuickPaintItem::Window) {
      QuickCanvasOf(control)->PaintIndex = items_.size();
    }
    items_.push_back({control, offset, bounds, std::move(visible), kind});
    if (kind == TQuickPaintItem::Plain || kind == TQuickPaintItem::Host) {
      Cover(Intersection(control->GetOpaqueRect().Moved(offset.X, offset.Y), rect));
    }
  }

  std::vector<TQuickPaintItem>& items_;
  HRGN const remaining_;
  const int contentTop_;
};

/// Returns the list of the window's paint host. Its Valid and LockCount also apply to the lists of the containers
/// inside the host: all lists are built together, because the visible part of a control depends on what is in front of
/// it.
TQuickPaintList* HostPaintList(TControl* control) {
  TQuickControlCanvasEx* canvas = QuickCanvasOf(FindPaintHost(control).Control);
  return canvas ? &canvas->PaintList : nullptr;
}

void EnsurePaintList(TWinControl* host) {
  TQuickPaintList& list = QuickCanvasOf(host)->PaintList;
  if (list.Valid || list.LockCount > 0) return;
  const TRect all = host->GetRepaintRect();
  const TOwnedRegion remaining(CreateRectRgnIndirect(all));
  PaintListBuilder::Build(host, remaining.get(), all);
}

/// Returns nullptr while the lists are locked.
const TQuickPaintList* UsablePaintList(TWinControl* container) {
  const TQuickPaintList* hostList = HostPaintList(container);
  if (!hostList || hostList->LockCount > 0) return nullptr;
  EnsurePaintList(static_cast<TWinControl*>(FindPaintHost(container).Control));
  return &QuickCanvasOf(container)->PaintList;
}

// --- Painting

/// Moves the image's origin and narrows its clip rectangle until the end of the scope.
class ImagePart {
 public:
  ImagePart(TDIB& image, TPoint offset, const TRect& clip) : image_(image), clip_(image.ClipRect()), offset_(offset) {
    image.OffsetOrigin(offset.X, offset.Y);
    image.IntersectClipRect(clip);
  }
  ~ImagePart() {
    image_.OffsetOrigin(-offset_.X, -offset_.Y);
    image_.SetClipRect(clip_);
  }
  ImagePart(const ImagePart&) = delete;
  ImagePart& operator=(const ImagePart&) = delete;

 private:
  TDIB& image_;
  const TRect clip_;
  const TPoint offset_;
};

void PaintContainer(TWinControl* container, TDIB& image);

void PaintItemInto(TControl* control, TQuickPaintItem::TKind kind, TDIB& image) {
  if (kind == TQuickPaintItem::Window) return PaintContainer(static_cast<TWinControl*>(control), image);
  TQuickControlCanvasEx* canvas = QuickCanvasOf(control);
  const TControlWatch watch(control);
  const AtExit painted([&] {
    if (!watch) return;
    canvas->EndPaint();
    canvas->PaintsOverChildren = false;
  });
  canvas->BeginPaint(image);
  canvas->PaintsOverChildren = kind == TQuickPaintItem::Overlay;
  control->PaintBackground();
}

/// Paints a control with its opacity, inside the image's clip rectangle. The image's origin is the control's top left
/// corner.
void PaintQuickItem(TControl* control, TQuickPaintItem::TKind kind, TDIB& image) {
  const int opacity = control->Opacity;
  // What a container itself paints (Host, Overlay) already fades with the whole container.
  const bool fades = kind == TQuickPaintItem::Plain || kind == TQuickPaintItem::Window;
  if (opacity >= 256 || !fades) return PaintItemInto(control, kind, image);
  if (opacity < 1) return;
  const TRect clip = image.ClipRect();
  TDIB* layer = AcquireScratchDIB(clip.Width(), clip.Height());
  const AtExit used([&] { ReleaseScratchDIB(layer); });
  image.DrawDIB(*layer, 0, 0, clip);
  {
    const ImagePart part(*layer, {-clip.Left, -clip.Top}, clip);
    PaintItemInto(control, kind, *layer);
  }
  layer->DrawDIBAlpha(image, clip.Left, clip.Top, {0, 0, clip.Width(), clip.Height()}, -opacity);
}

void PaintContainer(TWinControl* container, TDIB& image) {
  const TControlWatch watch(container);
  const auto& items = QuickCanvasOf(container)->PaintList.Items;
  for (std::size_t i = items.size(); watch && i-- > 0;) {
    const TQuickPaintItem& item = items[i];
    TRect box = Intersection(item.Bounds, image.ClipRect());
    if (!item.Control || box.Empty() || (item.Region && !ClipRectToRegion(item.Region.get(), box))) continue;
    const ImagePart part(image, item.Offset, box.Moved(-item.Offset.X, -item.Offset.Y));
    PaintQuickItem(item.Control, item.Kind, image);
  }
}

}  // namespace

TPaintHost FindPaintHost(TControl* control) {
  TPoint offset;
  for (TControl* c = control; c; c = c->Parent()) {
    if (IsPaintHost(c)) return {c, offset};
    offset.X += c->Left();
    offset.Y += c->Top();
  }
  return {control, {}};
}

TPaintHost FindParentPaintHost(TControl* control) {
  TPaintHost host = control->Parent() ? FindPaintHost(control->Parent()) : TPaintHost{control, {}};
  if (host.Control != control) {
    host.Offset.X += control->Left();
    host.Offset.Y += control->Top();
  }
  return host;
}

bool UsesQuickPaintList(const TControl* control) { return QuickCanvasOf(control) && !IsPaintHost(control); }

void SetPaintHost(TWinControl* control, bool value) {
  control->UsesControlView = value;
  TQuickControlCanvasEx& canvas = *QuickCanvasOf(control);
  const TQuickOptions options = value ? canvas.QuickOptions | qoPaintHost : canvas.QuickOptions & ~qoPaintHost;
  if (options == canvas.QuickOptions) return;
  InvalidateParentPaintList(control);
  canvas.QuickOptions = options;
  canvas.PaintList.Valid = false;
}

void InvalidateHostPaintList(TControl* control) {
  if (TQuickPaintList* list = control ? HostPaintList(control) : nullptr) list->Valid = false;
}

void InvalidateParentPaintList(TControl* control) { InvalidateHostPaintList(control->Parent()); }

void ForgetPaintItem(TWinControl* parent, const TControl* control) {
  TQuickControlCanvasEx* canvas = QuickCanvasOf(parent);
  if (!canvas) return;
  InvalidateHostPaintList(parent);
  for (TQuickPaintItem& item : canvas->PaintList.Items) {
    if (item.Control == control) item.Control = nullptr;
  }
}

TPaintListLock::TPaintListLock(TControl* control) : host_(AsContainer(FindPaintHost(control).Control)), watch_(host_) {
  if (!host_) return;
  if (TQuickControlCanvasEx* canvas = QuickCanvasOf(host_)) ++canvas->PaintList.LockCount;
  host_->DisableAlign();
}

void TPaintListLock::Unlock() {
  if (!watch_) return;
  const AtExit aligned([this] {
    TQuickControlCanvasEx* canvas = watch_ ? QuickCanvasOf(host_) : nullptr;
    if (canvas) --canvas->PaintList.LockCount;
  });
  host_->EnableAlign();
}

void InvalidateThroughHost(TControl* control) {
  const TPaintHost host = FindParentPaintHost(control);
  host.Control->InvalidateViewRect(control->GetRepaintRect().Moved(host.Offset.X, host.Offset.Y));
}

void InvalidatePaintItem(TWinControl* parent, const TControl* item, const TRect& rect) {
  const TPaintHost host = FindPaintHost(parent);
  if (!host.Control || !host.Control->HandleAllocated()) return;
  const auto invalidate = [&](const TRect& r) {
    host.Control->InvalidateViewRect(r.Moved(host.Offset.X, host.Offset.Y));
  };
  const TQuickPaintList* list = UsablePaintList(parent);
  if (!list) return invalidate(rect);
  const TQuickPaintItem* entry = list->Find(item);
  if (!entry) return;
  const TRect visible = Intersection(rect, entry->Bounds);
  if (!entry->Region) return invalidate(visible);
  for (const TRect& part : GetRegionRects(entry->Region.get())) invalidate(Intersection(visible, part));
}

void ScrollQuickControl(TWinControl* control, const TRect& rect, int dx, int dy, bool onlyInvalidate) {
  const TPaintHost host = FindPaintHost(control);
  if ((dx == 0 && dy == 0) || !host.Control || !control->Showing() || !host.Control->HandleAllocated()) return;
  TRect visible = rect;
  if (host.Control != control && control->Parent()) {
    const TQuickPaintList* list = UsablePaintList(control->Parent());
    const TQuickPaintItem* item = list ? list->Find(control) : nullptr;
    if (list && !item) return;
    if (!item || item->Region) {
      onlyInvalidate = true;
    } else {
      visible = Intersection(visible, item->Bounds.Moved(-control->Left(), -control->Top()));
    }
  }
  if (visible.Empty()) return;
  // Whatever shows through a faded control must not move with it.
  for (const TControl* c = control; c != host.Control; c = c->Parent()) onlyInvalidate |= c->Opacity < 256;
  visible = visible.Moved(host.Offset.X, host.Offset.Y);
  if (onlyInvalidate) {
    host.Control->InvalidateViewRect(visible);
  } else {
    ScrollWindow(host.Control->Handle(), dx, dy, visible, visible);
  }
}

void PaintQuickView(TWinControl* host, const TPaintContext* context) {
  if (!context || host->IsDestroying() || FindPaintHost(host).Control != host) return;
  const auto image = TDIB::CreateOnBits(context->Pixels, context->Width, context->Height, context->Stride);
  if (!context->UpdateRegion) return PaintQuickHost(host, *image);
  for (const TRect& part : GetRegionRects(static_cast<HRGN>(context->UpdateRegion))) {
    image->SetClipRect(Intersection(part, image->BoundsRect()));
    PaintQuickHost(host, *image);
  }
}

void PaintQuickHost(TWinControl* host, TDIB& image) {
  if (host->IsDestroying() || image.ClipRect().Empty() || !QuickCanvasOf(host)) return;
  EnsurePaintList(host);
  TQuickPaintList& list = QuickCanvasOf(host)->PaintList;
  const TControlWatch watch(host);
  ++list.LockCount;  // PaintBackground may change controls, but must not change the lists while they are in use
  const AtExit painted([&] {
    if (watch) --list.LockCount;
  });
  PaintContainer(host, image);
}

void PaintQuickControlToDIB(TControl* control, TDIB& image, std::int32_t x, std::int32_t y) {
  if (!QuickCanvasOf(control)) return;
  const DeletionSafeDuring copy(control, control->ControlState, control->ControlState | csPaintCopy);
  const ImagePart part(image, {x, y}, control->GetRepaintRect());
  PaintItemInto(control, TQuickPaintItem::Plain, image);
}

void PaintHostToDIB(TControl* control, TDIB& image, std::int32_t x, std::int32_t y) {
  const TPaintHost host = FindPaintHost(control);
  TWinControl* container = AsContainer(host.Control);
  if (!container) return;
  const TRect all{0, 0, container->Width(), container->Height()};
  const ImagePart part(image, {x - host.Offset.X, y - host.Offset.Y}, all);
  PaintQuickHost(container, image);
}

}  // namespace meshlo
