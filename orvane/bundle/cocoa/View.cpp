/*
 * Implements a tree of rectangles that share the pixels of the window at its top. Frames are
 * relative to the parent, so Surface and Origin climb the tree to find that window and the offset
 * in it. Moving or reparenting a view calls Exposed for the old area and again for the new one,
 * and Rearranged to update the window's content and the editors. The functions at the end turn
 * handles into views and pass the work to these methods.
 */
#include "bundle/cocoa/View.h"

#include "bundle/cocoa/Editor.h"
#include "bundle/cocoa/Window.h"

namespace meshlo::cocoa {

View::~View() {
  InvalidateHandle();
  // Cleared first, so that SetParent does not call RootMoved on the window while its root is being
  // destroyed. The window learns of the deletion in the last step.
  Window* const window = std::exchange(rootOf_, nullptr);
  SetParent(nullptr, nullptr);
  // Both branches take the child out of children_, which ends the loop. An embedded window's event
  // handlers can change the list, so it is read afresh in each pass.
  while (!children_.empty()) {
    View* const child = children_.back();
    child->rootOf_ ? child->rootOf_->HostDeleted() : child->SetParent(nullptr, nullptr);
  }
  for (Editor* editor : std::exchange(Editors, {})) editor->ViewDeleted();
  if (window) window->RootDeleted();
}

void View::SetFrame(const QRect& frame) {
  if (frame == frame_ || (rootOf_ && !parent_)) return;  // a root view always fills its own window
  Exposed();
  frame_ = frame;
  Exposed();
  Rearranged();
  // A handler may delete this view during Send, so the handle is saved and checked before rootOf_
  // is read.
  const BridgeHandle self = Handle();
  Send(ViewEvent::FrameChanged);
  if (Find(self) && rootOf_) rootOf_->Send(WindowEvent::FrameChanged);
}

// Leaves repainting to the caller: Window::SetFrame, for example, calls ExposeAll afterwards.
void View::Resize(const QSize& size) {
  if (size == frame_.size()) return;
  frame_.setSize(size);
  Rearranged();
}

void View::SetParent(View* parent, View* nextSibling) {
  // A view placed inside itself or a descendant would form a cycle, and the loops that climb the
  // parents would not end.
  if (parent && (parent == this || Contains(parent))) return;
  if (parent_) {
    // Must come before the view leaves its parent, while Surface and Origin still lead to the old
    // place.
    Exposed();
    Rearranged();
    std::erase(parent_->children_, this);
  }
  parent_ = parent;
  if (parent_) {
    auto& siblings = parent_->children_;
    // With siblings {A, B}, passing B gives {A, this, B}. A null or unknown sibling is not found,
    // so the view goes to the end, which is the front.
    siblings.insert(std::ranges::find(siblings, nextSibling), this);
    Exposed();
  }
  Rearranged();
  // The window may have become embedded or independent, so it adjusts its root's size and its
  // native window.
  if (rootOf_) rootOf_->RootMoved();
}

void View::SetZOrder(bool front) {
  if (!parent_) return;
  auto& siblings = parent_->children_;
  std::erase(siblings, this);
  siblings.insert(front ? siblings.end() : siblings.begin(), this);
  Exposed();
  Rearranged();
}

bool View::Contains(const View* view) const {
  while (view && view != this) view = view->parent_;
  return view == this;
}

void View::MakeTransparent() {
  transparent_ = true;
  // Only a root at the top has native pixels to make translucent. An embedded root paints into its
  // host's.
  if (rootOf_ && !parent_) rootOf_->MakeTranslucent();
  Exposed();
  Rearranged();
}

bool View::Visible() const {
  const View* view = this;
  for (; view; view = view->parent_) {
    if (!view->shown_ || (view->rootOf_ && !view->rootOf_->Shown())) return false;
    // Stops at the topmost view instead of null, because its rootOf_ decides the result: a
    // detached tree is not visible.
    if (!view->parent_) break;
  }
  return view->rootOf_ != nullptr;
}

Window* View::EventWindow() {
  View* view = this;
  while (view && !view->rootOf_) view = view->parent_;
  return view ? view->rootOf_ : nullptr;
}

Window* View::Surface() {
  View* view = this;
  while (view->parent_) view = view->parent_;
  return view->rootOf_;
}

QPoint View::Origin() const {
  QPoint origin;
  // The topmost view's own position is left out. A view at (5, 5) in a parent at (10, 20) directly
  // below the root gives (15, 25).
  for (const View* view = this; view->parent_; view = view->parent_) origin += view->frame_.topLeft();
  return origin;
}

QPoint View::ScreenOrigin() {
  const Window* surface = Surface();
  return surface ? Origin() + surface->Frame().topLeft() : Origin();
}

void View::Invalidate(const QRect& rect) {
  Window* surface = Surface();
  if (!surface || !shown_) return;
  surface->Content().Invalidate(*this, rect.translated(Origin()));
}

void View::Exposed() {
  Window* surface = Surface();
  if (surface && shown_) surface->Content().Expose(QRect(Origin(), frame_.size()));
}

void View::Rearranged() {
  if (Window* surface = Surface()) surface->Content().Rearranged();
  for (Editor* editor : Editors) editor->FollowView();
  // Descendants move along with this view, so their editors must follow as well.
  for (View* child : children_) child->Rearranged();
}

void View::Scroll(const BridgeScroll& scroll) {
  const auto rectAt = [](const std::int32_t* edges, const QRect& otherwise) {
    // The right and bottom edges are exclusive, but QRect's second corner is inclusive. Edges 10,
    // 20, 30, 50 give a width of 20 and a height of 30.
    return edges ? QRect(QPoint(edges[0], edges[1]), QPoint(edges[2] - 1, edges[3] - 1)) : otherwise;
  };
  const QRect whole(QPoint(), frame_.size());
  // A missing Rect or Clip means the whole view. In a view of 100 by 100, a Clip from x = 50 to
  // 150 leaves columns 50 to 99.
  const QRect rect = rectAt(scroll.Rect, whole) & rectAt(scroll.Clip, whole) & whole;
  if (Window* surface = Surface(); surface && !rect.isEmpty()) {
    surface->Content().Scroll(*this, rect.translated(Origin()), {scroll.DX, scroll.DY},
                              (scroll.Flags & BridgeScroll::Invalidate) != 0);
  }
}

void View::GetProperty(int id, const PropertyBuffer& buffer) {
  switch (id) {
    case ViewProp::Frame:
      return buffer.Put(ToBridge(frame_));
    case ViewProp::Parent:
      return buffer.Put(parent_ ? parent_->Handle() : nullptr);
    case ViewProp::Shown:
      return buffer.PutBool(shown_);
    case ViewProp::Text:
      return buffer.Put(cocoa::ToBridge(text_));
    case ViewProp::PaintContext:
      return buffer.Put(Pixels::ContextOf(*this));
    case ViewProp::DirtyRect:
      return buffer.Put(ToBridge(Pixels::DirtyRectOf(*this)));
    case ViewProp::Cursor:
      return buffer.Put(cursor_);
    case ViewProp::ToolTip:
      return buffer.Put(cocoa::ToBridge(toolTip_));
    case ViewProp::NativeView:
      // There is no separate native view, so the view's own handle is returned, which
      // QNApplicationGetHandleFromView also accepts.
      return buffer.Put(Handle());
    case ViewProp::IsNative:
      return buffer.Put<std::int64_t>(0);
    default:
      return Object::GetProperty(id, buffer);
  }
}

void View::SetProperty(int id, const PropertyBuffer& buffer) {
  switch (id) {
    case ViewProp::Frame:
    case ViewProp::Position:
      return SetFrame(ToQRect(buffer.Take<BridgeRect>()));
    case ViewProp::Parent:
      return SetParent(FindAs<View>(buffer.Take<BridgeHandle>()), nullptr);
    case ViewProp::Shown: {
      if (buffer.TakeBool() == shown_) return;
      // Exposed does nothing while shown_ is false, so only one of the two calls acts: the first
      // when hiding, the second when showing.
      Exposed();
      shown_ = !shown_;
      Exposed();
      return Rearranged();
    }
    case ViewProp::Text:
      text_ = FromBridge(buffer.Take<BridgeString*>());
      return;
    case ViewProp::Cursor:
      cursor_ = buffer.Take<BridgeHandle>();
      return;
    case ViewProp::ToolTip:
      toolTip_ = LinesFromBridge(buffer.Take<BridgeString*>());
      return;
    case ViewProp::Scroll:
      if (const auto* scroll = buffer.Take<const BridgeScroll*>()) Scroll(*scroll);
      return;
    case ViewProp::TextCursor:
      if (Window* surface = Surface()) {
        // Converted from the view's coordinates to those of the surface, where the window keeps
        // it.
        surface->TextCursor = ToQRect(buffer.Take<BridgeRect>()).translated(Origin());
      }
      return Object::SetProperty(id, buffer);
    case ViewProp::Font:
      return;  // the control keeps its font and paints its text itself
    default:
      return Object::SetProperty(id, buffer);
  }
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

BridgeHandle QNControlCreate(BridgeHandle, BridgeRect frame) { return (new View(ToQRect(frame), true))->Handle(); }

BridgeHandle QNControlCreateEmptyNSView(BridgeHandle, BridgeRect frame) {
  return (new View(ToQRect(frame), false))->Handle();
}

BridgeHandle QNControlCreateFromWindowRoot(BridgeHandle, BridgeHandle window) {
  Window* found = FindAs<Window>(window);
  return found ? found->Root().Handle() : nullptr;
}

void QNControlInvalidate(BridgeHandle view, const BridgeRect* rect) {
  View* found = FindAs<View>(view);
  if (!found) return;
  rect ? found->Invalidate(ToQRect(*rect)) : found->InvalidateAll();
}

void QNControlSetParent(BridgeHandle view, BridgeHandle parent, BridgeHandle nextSibling) {
  // A parent handle that finds no view becomes null, which detaches the view.
  if (View* found = FindAs<View>(view)) found->SetParent(FindAs<View>(parent), FindAs<View>(nextSibling));
}

void QNControlSetZOrder(BridgeHandle view, std::int64_t front) {
  if (View* found = FindAs<View>(view)) found->SetZOrder(front != 0);
}

void QNControlUpdate(BridgeHandle view) {
  View* found = FindAs<View>(view);
  if (Window* surface = found ? found->Surface() : nullptr) surface->Content().PaintNow();
}

void QNControlMakeTransparent(BridgeHandle view) {
  if (View* found = FindAs<View>(view)) found->MakeTransparent();
}

std::int32_t QNViewPaints(BridgeHandle view) {
  const View* found = FindAs<View>(view);
  return found && found->Paints();
}

BridgeHandle QNViewGetWindow(BridgeHandle view) {
  View* found = FindAs<View>(view);
  // For a view in an embedded window, this is the host at the top of the tree, not the window that
  // EventWindow returns.
  Window* surface = found ? found->Surface() : nullptr;
  return surface ? surface->Handle() : nullptr;
}

BridgeArray* QNViewGetChildren(BridgeHandle view) {
  const View* found = FindAs<View>(view);
  // An unknown view yields an empty list, not null.
  const auto count = found ? found->Children().size() : 0;
  BridgeArray* list = NewBridgeArray(static_cast<std::int32_t>(count), false);
  for (std::size_t i = 0; i < count; ++i) list->Items()[i] = found->Children()[i]->Handle();
  return list;
}

BridgeHandle QNApplicationGetHandleFromView(BridgeHandle, void* nativeView) {
  const View* found = FindAs<View>(nativeView);
  return found ? found->Handle() : nullptr;
}

}  // namespace meshlo
