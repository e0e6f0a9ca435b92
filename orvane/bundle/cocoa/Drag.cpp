#include "bundle/cocoa/Drag.h"

#include <QDrag>
#include <QDropEvent>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QMimeData>
#include <QUrl>
#include <memory>
#include <optional>

#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/Cursor.h"
#include "bundle/cocoa/Dialogs.h"
#include "bundle/cocoa/Editor.h"
#include "bundle/cocoa/Input.h"
#include "bundle/cocoa/KeyWindow.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/Window.h"
#include "bundle/cocoa/X11.h"
#include "bundle/cocoa/X11Drop.h"

namespace meshlo::cocoa {

namespace {

BridgeHandle lastView = nullptr;
Qt::DropAction lastAction = Qt::IgnoreAction;  // Qt reports only changes, even from one drag to the next

PreparedAnswers<std::int32_t>& DragAnswers() {
  static auto* answers = new PreparedAnswers<std::int32_t>;
  return *answers;
}

struct ActionPair {
  Qt::DropAction Native;
  std::int32_t Effect;
};
constexpr ActionPair Actions[] = {
    {Qt::CopyAction, DropEffect::Copy}, {Qt::MoveAction, DropEffect::Move}, {Qt::LinkAction, DropEffect::Link}};

std::int32_t ToEffects(Qt::DropActions actions) {
  std::int32_t effects = DropEffect::None;
  for (const ActionPair& pair : Actions) effects |= actions & pair.Native ? pair.Effect : 0;
  return effects;
}

Qt::DropActions ToActions(std::int32_t effects) {
  Qt::DropActions actions;
  for (const ActionPair& pair : Actions) actions |= effects & pair.Effect ? pair.Native : Qt::IgnoreAction;
  return actions;
}

struct ReleaseParts {
  void operator()(BridgeDragData* data) const {
    ReleaseBridge(data->Files);
    ReleaseBridge(data->Text);
    delete data;
  }
};
using OwnedDragData = std::unique_ptr<BridgeDragData, ReleaseParts>;

OwnedDragData ReadData(const QMimeData& mime) {
  OwnedDragData data(new BridgeDragData);
  QStringList files;
  for (const QUrl& url : mime.urls()) {
    if (url.isLocalFile()) files += url.toLocalFile();
  }
  data->Files = NewBridgeArray(static_cast<std::int32_t>(files.size()), true);
  for (int i = 0; i < files.size(); ++i) data->Files->Items()[i] = ToBridge(files[i]);
  if (mime.hasText()) data->Text = ToBridge(mime.text());
  return data;
}

View* Receiver(Window& surface, const QPoint& position) {
  View* view = ViewAt(surface, position);
  while (view && !view->HasEventHandler()) view = view->Parent();
  Window* const window = view ? view->EventWindow() : nullptr;
  return window && !window->Blocked() ? view : nullptr;
}

/// Sends a drag event to the view under the pointer. When the drag reaches another view, the previous one first
/// receives an End event. `position` is in the surface's pixels.
void SendDrag(Window& surface, const QPoint& position, BridgeDrag& event) {
  View* view = event.Phase == DragPhase::End ? nullptr : Receiver(surface, position);
  const BridgeHandle handle = view ? view->Handle() : nullptr;
  const BridgeHandle left = std::exchange(lastView, handle);
  if (left != handle) {
    BridgeDrag end;
    end.Phase = DragPhase::End;
    if (View* old = FindAs<View>(left)) old->Send(ViewEvent::DragAndDrop, &end);
    event.Phase = DragPhase::Enter;
  }
  const auto send = [&] {
    View* receiver = FindAs<View>(handle);
    if (!receiver) return;
    const QPoint inView = position - receiver->Origin();
    event.X = inView.x();
    event.Y = inView.y();
    receiver->Send(ViewEvent::DragAndDrop, &event);
  };
  if (event.Phase == DragPhase::Enter) {
    const std::int32_t action = std::exchange(event.Action, 0);
    send();
    event.Action = action;
    event.Phase = DragPhase::Over;
  }
  send();
  if (event.Action == BridgeDrag::Dropped) lastView = nullptr;
}

/// Drops files on a foreign window. Exists until the window has taken them, but for ten seconds at most.
class ForeignDrop : public QObject {
 public:
  ForeignDrop(std::uintptr_t target, const QPoint& point, const std::string& uris)
      : QObject(qGuiApp), drop_(target, point.x(), point.y(), uris) {
    constexpr int stepMilliseconds = 5;
    timer_ = startTimer(stepMilliseconds);
    time_.start();
  }

 protected:
  void timerEvent(QTimerEvent*) override {
    constexpr int longest = 10000;
    if (drop_.Step() && !time_.hasExpired(longest)) return;
    killTimer(timer_);
    deleteLater();
  }

 private:
  X11Drop drop_;
  QElapsedTimer time_;
  int timer_;
};

/// Offers files that no view accepts to the plug-in's editor under the pointer. The program from which they are dragged
/// cannot find the editor, because it is inside our window. Returns whether the editor accepts files.
bool OfferToEditor(Window& surface, const QDropEvent& drop, bool dropped) {
  if (!HasX11() || !drop.mimeData()->hasUrls() || !(drop.possibleActions() & Qt::CopyAction)) return false;
  const QPoint point = surface.Frame().topLeft() + drop.position().toPoint();
  const std::uintptr_t target = Editor::FindDropTarget(surface, point);
  if (!target) return false;
  if (!dropped) return true;
  std::string uris;
  for (const QUrl& url : drop.mimeData()->urls()) uris += url.toEncoded().toStdString() + "\r\n";
  new ForeignDrop(target, point, uris);
  return true;
}

void HandleDrop(Window& surface, QDropEvent& drop, bool dropped) {
  NoteModifiers(drop.modifiers());
  const OwnedDragData data = ReadData(*drop.mimeData());
  BridgeDrag event;
  event.Phase = DragPhase::Over;
  event.Button = !dropped;
  event.Action = dropped ? BridgeDrag::Dropped : 0;
  event.Allowed = ToEffects(drop.possibleActions());
  event.Data = data.get();
  SendDrag(surface, drop.position().toPoint(), event);
  const Qt::DropActions actions = ToActions(event.Effect & event.Allowed);
  for (const ActionPair& pair : Actions) {
    if (!(actions & pair.Native)) continue;
    drop.setDropAction(pair.Native);
    return drop.accept();
  }
  if (OfferToEditor(surface, drop, dropped)) {
    drop.setDropAction(Qt::CopyAction);
    return drop.accept();
  }
  drop.setDropAction(Qt::IgnoreAction);
  drop.ignore();
}

/// Asks the source of a drag for permission before a drop. Exists during the drag, and receives mouse events before
/// Qt's drag does.
class DropWatch : public QObject {
 public:
  std::int32_t Effect = DropEffect::None;  // effect of a drop at the pointer's position

  DropWatch(BridgeDragFeedback feedback, void* context) : feedback_(feedback), context_(context) {
    // Event filters are called in reverse order of installation. Qt installs its own when the drag starts. This one is
    // installed after that, to be called first.
    QMetaObject::invokeMethod(
        this, [this] { qApp->installEventFilter(this); }, Qt::QueuedConnection);
  }
  bool eventFilter(QObject*, QEvent* event) override {
    const bool drops = event->type() == QEvent::MouseButtonRelease && Effect != DropEffect::None;
    if (!drops || std::exchange(asked_, true) || feedback_(context_, Effect, true)) return false;
    QDrag::cancel();
    return true;
  }

 private:
  const BridgeDragFeedback feedback_;
  void* const context_;
  bool asked_ = false;
};

}  // namespace

bool HandleDrag(Window& surface, QEvent& event) {
  switch (event.type()) {
    case QEvent::DragEnter:
    case QEvent::DragMove:
      HandleDrop(surface, static_cast<QDropEvent&>(event), false);
      return true;
    case QEvent::Drop:
      HandleDrop(surface, static_cast<QDropEvent&>(event), true);
      return true;
    case QEvent::DragLeave: {
      BridgeDrag end;
      end.Phase = DragPhase::End;
      SendDrag(surface, {}, end);
      return true;
    }
    default:
      return false;
  }
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

std::int32_t QNRunDrag(const BridgeDragData* data, std::int32_t allowed, BridgeDragFeedback feedback, void* context) {
  if (const auto answer = DragAnswers().Take()) {
    if (!feedback) return *answer;
    feedback(context, *answer, false);
    return *answer != DropEffect::None && feedback(context, *answer, true) ? *answer : DropEffect::None;
  }
  // If the touched window has closed, Qt does not receive the end of the touch, and the next tap would drop the files.
  Window* const source = PressedWindow() || UsesFinger() ? PressedWindow() : KeyWindow();
  if (!source || IsOffscreen()) return DropEffect::None;
  NativeWindow& native = source->Surface().Native();
  const NativeWindow::KeepAlive keepAlive(native);
  auto* mime = new QMimeData;
  QList<QUrl> urls;
  for (std::int32_t i = 0; data->Files && i < data->Files->Count; ++i) {
    urls += QUrl::fromLocalFile(FromBridge(data->Files->StringAt(i)));
  }
  if (!urls.isEmpty()) mime->setUrls(urls);
  if (data->Text) mime->setText(FromBridge(data->Text));

  // Deletes itself when the files have been read, which may be after the window has closed.
  auto* drag = new QDrag(qGuiApp);
  drag->setMimeData(mime);
  std::optional<DropWatch> watch;
  if (feedback) watch.emplace(feedback, context);
  const auto showEffect = [&watch, feedback, context, drag](Qt::DropAction action) {
    lastAction = action;
    if (!watch) return;
    watch->Effect = ToEffects(action);
    feedback(context, watch->Effect, false);
    if (const QPixmap picture = CurrentCursor().pixmap(); !picture.isNull()) drag->setDragCursor(picture, action);
  };
  QObject::connect(drag, &QDrag::actionChanged, drag, showEffect);
  showEffect(lastAction);
  // The menu that the files are dragged out of may still have grabbed the pointer. If the drop opens a dialog, its
  // title bar and other programs would not receive clicks.
  if (HasX11() && native.type() == Qt::ToolTip) UngrabX11Pointer(QtDisplay());
  const Qt::DropAction done = drag->exec(ToActions(allowed));
  ForgetButtons();
  return ToEffects(done);
}

void QNSendDrag(BridgeHandle window, BridgeDrag* event) {
  Window* found = FindAs<Window>(window);
  if (!found || !found->Visible()) return;
  const QPoint position(static_cast<int>(event->X), static_cast<int>(event->Y));
  SendDrag(found->Surface(), found->Root().Origin() + position, *event);
}

void QNPrepareDrag(std::int32_t effect) { DragAnswers().Add(effect); }

}  // namespace meshlo
