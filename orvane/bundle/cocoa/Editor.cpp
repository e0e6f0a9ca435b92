#include "bundle/cocoa/Editor.h"

#include <QGuiApplication>
#include <QSocketNotifier>
#include <QTimer>
#include <chrono>
#include <vector>

#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/Window.h"
#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

namespace {

bool watches = false;

void StartWatching() {
  const int socket = WatchX11Windows();
  if (socket < 0) return;
  auto* const news = new QSocketNotifier(socket, QSocketNotifier::Read, qGuiApp);
  QObject::connect(news, &QSocketNotifier::activated, news, [] {
    for (const std::uintptr_t window : NewX11Windows()) Editor::Adopt(window);
  });
}

std::vector<Editor*>& Editors() {
  static auto* editors = new std::vector<Editor*>;
  return *editors;
}

}  // namespace

Editor::Editor(View& view, const QSize& size) : view_(&view), native_(new QWindow), place_(QPoint(), size) {
  if (!std::exchange(watches, true)) StartWatching();
  IgnoreX11Errors();
  // Unless this variable is set, amsynth crashes if the desktop's list of GTK settings is empty. KDE sometimes offers
  // such a list.
  constexpr const char* gtkScale = "GDK_SCALE";
  if (!qEnvironmentVariableIsSet(gtkScale) && X11SettingsAreEmpty())
    qputenv(gtkScale, QByteArray::number(static_cast<int>(PixelDensity())));
  view.Editors.push_back(this);
  Editors().push_back(this);
  native_->setFlags(Qt::FramelessWindowHint | Qt::WindowDoesNotAcceptFocus);
  FollowView();
  SetX11Background(native_->winId(), 0);
}

Editor::~Editor() {
  std::erase(Editors(), this);
  if (view_) std::erase(view_->Editors, this);
  ViewDeleted();
  // A thread of the plug-in may still be drawing into the window. If the window were deleted now, later windows of some
  // plug-ins would stay black.
  constexpr std::chrono::seconds deletionDelay{5};
  QTimer::singleShot(deletionDelay, native_, &QObject::deleteLater);
}

Editor* Editor::Find(VstWindow window) {
  for (Editor* editor : Editors()) {
    if (editor->Id() == window) return editor;
  }
  return nullptr;
}

bool Editor::ExistsIn(Window& surface) {
  return std::ranges::any_of(
      Editors(), [&](const Editor* editor) { return editor->view_ && editor->view_->Surface() == &surface; });
}

bool Editor::ShownIn(const Window& surface) const {
  return view_ && view_->Surface() == &surface && native_->isVisible();
}

bool Editor::ListensToKeys(Window& surface) {
  return std::ranges::any_of(Editors(), [&](const Editor* editor) {
    return editor->ShownIn(surface) && X11ListensToKeys(editor->native_->winId());
  });
}

bool Editor::ShowsMenu(Window& surface) {
  return std::ranges::any_of(Editors(), [&](const Editor* editor) {
    return editor->ShownIn(surface) && X11ShowsMenu(editor->native_->winId());
  });
}

bool Editor::SendKey(Window& surface, const QKeyEvent& event) {
  return std::ranges::any_of(Editors(), [&](const Editor* editor) {
    return editor->ShownIn(surface) && SendX11Key(editor->native_->winId(), event.type() == QEvent::KeyPress,
                                                  event.nativeScanCode(), event.nativeModifiers());
  });
}

void Editor::Adopt(std::uintptr_t window) {
  if (Editors().empty()) return;
  const auto owners = X11OwnerChain(window);
  for (const Editor* editor : Editors()) {
    Window* const surface = editor->view_ ? editor->view_->Surface() : nullptr;
    if (!surface || std::ranges::find(owners, editor->native_->winId()) == owners.end()) continue;
    // Some window managers have already placed the dialog behind our window. It is raised before its owner is set:
    // afterwards, IceWM wrongly assumes that it is in front.
    RaiseX11Window(QtDisplay(), window);
    SetX11Owner(QtDisplay(), window, surface->Native().winId());
  }
}

std::uintptr_t Editor::FindDropTarget(Window& surface, const QPoint& point) {
  for (const Editor* editor : Editors()) {
    if (!editor->ShownIn(surface)) continue;
    if (const auto target = FindX11DropTarget(editor->native_->winId(), point.x(), point.y())) return target;
  }
  return 0;
}

void Editor::SetBounds(const QRect& bounds) {
  if (!view_) return;
  place_ = bounds.translated(-view_->ScreenOrigin());
  FollowView();
}

void Editor::SetSize(const QSize& size) {
  IgnoreX11Errors();  // again, because a plug-in's toolkit may have installed a handler that exits the process
  // The size is set again when the plug-in has opened its window. Some plug-ins then wait for an X11 event that
  // contains the size. Moving the window and back causes one, although the size stays the same.
  if (place_.size() == size && !std::exchange(sameSizeReported_, true))
    native_->setPosition(native_->position() + QPoint(1, 0));
  place_.setSize(size);
  FollowView();
  ConfirmX11Embedding(native_->winId());
}

void Editor::FollowView() {
  if (!view_) return;
  Window* surface = view_->Surface();
  QWindow* parent = surface ? &surface->Native() : nullptr;
  if (native_->parent() != parent) {
    native_->setParent(parent);
    if (parent) GrabX11Shortcuts(QtDisplay(), parent->winId());
  }
  native_->setGeometry(place_.translated(view_->Origin()));
  native_->setVisible(parent && view_->Visible() && !place_.isEmpty());
}

void Editor::DetachFrom(const QWindow& window) {
  for (const Editor* editor : Editors()) {
    if (editor->native_->parent() == &window) editor->native_->setParent(nullptr);
  }
}

void Editor::ViewDeleted() {
  view_ = nullptr;
  native_->hide();
  native_->setParent(nullptr);
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

VstWindow QNVstWindowCreate(void* parentView, std::uint8_t, float width, float height) {
  View* view = FindAs<View>(parentView);
  if (!view || !HasX11()) return nullptr;
  return (new Editor(*view, QSize(static_cast<int>(width), static_cast<int>(height))))->Id();
}

VstWindow QNVstWindowCreate2(void* parentView, std::uint8_t flag, std::uint8_t, float width, float height) {
  return QNVstWindowCreate(parentView, flag, width, height);
}

void QNVstWindowSetBounds(VstWindow window, float x, float y, float width, float height) {
  if (Editor* editor = Editor::Find(window)) {
    editor->SetBounds(
        QRect(static_cast<int>(x), static_cast<int>(y), static_cast<int>(width), static_cast<int>(height)));
  }
}

void QNVstWindowUpdateParent(VstWindow window) {
  if (Editor* editor = Editor::Find(window)) editor->Raise();
}

void QNVstWindowSetSize(VstWindow window, double width, double height) {
  if (Editor* editor = Editor::Find(window)) {
    editor->SetSize(QSize(static_cast<int>(width), static_cast<int>(height)));
  }
}

void QNVstWindowGetSize(VstWindow window, BridgeSize* size) {
  const Editor* editor = Editor::Find(window);
  *size = editor ? BridgeSize{double(editor->Size().width()), double(editor->Size().height())} : BridgeSize{};
}

void QNVstWindowClose(VstWindow window) { delete Editor::Find(window); }

}  // namespace meshlo
