#include "bundle/cocoa/Application.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QDir>
#include <QFont>
#include <QIcon>
#include <QPainter>
#include <QProxyStyle>
#include <QScreen>
#include <QThread>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "bundle/cocoa/Dialogs.h"
#include "bundle/cocoa/KeyWindow.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/Window.h"
#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

namespace {

/// Ignores changes of the language. KDE's image plug-ins cause one when the first dialog opens, and Qt would then
/// replace the captions of the dialog's buttons with standard ones.
class FixedLanguageApplication : public QApplication {
 public:
  using QApplication::QApplication;

 protected:
  bool event(QEvent* event) override { return event->type() == QEvent::LanguageChange || QApplication::event(event); }
};

QApplication* ownApplication = nullptr;
bool qtEnded = false;

std::vector<Application*>& Applications() {
  static auto* applications = new std::vector<Application*>;
  return *applications;
}

/// Sets an environment variable, and restores its old value when destroyed.
class TemporaryVariable {
 public:
  TemporaryVariable(const char* name, const char* value)
      : name_(name), existed_(qEnvironmentVariableIsSet(name)), old_(qgetenv(name)) {
    qputenv(name, value);
  }
  ~TemporaryVariable() { existed_ ? qputenv(name_, old_) : qunsetenv(name_); }

 private:
  const char* name_;
  bool existed_;
  QByteArray old_;
};

/// Enlarges Qt's own dialogs like the rest of the program. Qt itself considers only the dots per inch.
class EnlargedStyle : public QProxyStyle {
 public:
  explicit EnlargedStyle(double factor) : factor_(factor) {}

  int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
    return static_cast<int>(std::nearbyint(QProxyStyle::pixelMetric(metric, option, widget) * factor_));
  }

 private:
  double factor_;
};

void EnlargeDialogs() {
  const double factor = PixelDensity() * 96 / QGuiApplication::primaryScreen()->logicalDotsPerInch();
  if (factor <= 1) return;
  QFont font = QApplication::font();
  font.setPointSizeF(font.pointSizeF() * factor);
  QApplication::setFont(font);
  QApplication::setStyle(new EnlargedStyle(factor));
}

/// Draws a module as it appears in the graph.
QIcon DrawIcon() {
  QPixmap picture(128, 128);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  painter.scale(8, 8);  // glyphs are drawn in a field of 16 x 16
  painter.setBrush(QColor(0x40484D));
  painter.drawRoundedRect(0, 0, 16, 16, 3, 3);
  painter.setBrush(Qt::white);
  for (const QRect& part : {QRect(5, 2, 2, 3), QRect(9, 2, 2, 3), QRect(4, 6, 8, 2), QRect(7, 11, 2, 3)}) {
    painter.drawRect(part);
  }
  painter.drawPie(4, 4, 8, 8, -180 * 16, 180 * 16);
  painter.setBrush(QColor(0xFFBC13));
  for (const int x : {2, 14}) painter.drawEllipse(QPointF(x, 8), 1, 1);
  return picture;
}

/// Called when Qt begins to shut down, which destroys its static objects in no defined order. Our own objects are not
/// deleted, but modules that are unloaded later can no longer reach them. Only the application objects stay valid,
/// because modules share their state.
void OnQtShutdown() {
  qtEnded = true;
  InvalidateHandles([](const Object& object) { return dynamic_cast<const Application*>(&object) == nullptr; });
}

void CreateApplication() {
  DialogFolder = QDir::currentPath();
  // Qt exits the process if it cannot connect to a display, so this is checked first.
  const QByteArray requested = qgetenv("QT_QPA_PLATFORM");
  const bool offscreen = requested == "offscreen" || !CanReachX11();
  static char program[] = "Meshlo", platformOption[] = "-platform", themeOption[] = "-platformtheme";
  static char platform[] = "offscreen", x11[] = "xcb", theme[] = "generic";
  static char* arguments[] = {program, platformOption, offscreen ? platform : x11, themeOption, theme, nullptr};
  static int count = 5;
  // Otherwise, Qt would prefer the desktop's own theme to the requested one. That can load GTK 3, and plug-ins with
  // GTK 2 would then hang.
  QGuiApplication::setDesktopSettingsAware(false);
  // Session managers disconnect programs that do not respond for a minute, and libICE would then exit the process.
  QCoreApplication::setAttribute(Qt::AA_DisableSessionManager);

  // Coordinates are always pixels of the screen: the program applies the desktop's scale factors itself, by
  // PixelDensity. OpenGL is not used.
  const TemporaryVariable scaling("QT_ENABLE_HIGHDPI_SCALING", "0");
  const TemporaryVariable scale(ScaleVariable, "1"), screenScales(ScreenScalesVariable, "");
  const TemporaryVariable openGl("QT_XCB_GL_INTEGRATION", "none");
  // Some plug-ins run GLib's main loop in a call from the host. If Qt used the same loop, the program would process
  // events during that call, and could delete the plug-in.
  const TemporaryVariable ownLoop("QT_NO_GLIB", "1");
  // Qt changes the locale of the whole process, so it is restored below.
  const std::string locale = std::setlocale(LC_ALL, nullptr);
  // Only errors are printed: on a server, Qt also warns about missing folders of the user.
  const QtMessageHandler messages =
      qInstallMessageHandler([](QtMsgType type, const QMessageLogContext&, const QString& text) {
        if (type == QtCriticalMsg || type == QtFatalMsg) std::fprintf(stderr, "%s\n", qUtf8Printable(text));
      });
  ownApplication = new FixedLanguageApplication(count, arguments);
  qInstallMessageHandler(messages);
  std::setlocale(LC_ALL, locale.c_str());
  IgnoreX11Errors();
  ownApplication->setQuitOnLastWindowClosed(false);
  ownApplication->setWindowIcon(DrawIcon());
  std::atexit(OnQtShutdown);
}

}  // namespace

void Application::GetProperty(int id, const PropertyBuffer& buffer) {
  switch (id) {
    case ApplicationProp::Active:
      return buffer.PutBool(ApplicationIsActive());
    case ApplicationProp::Module:
      return buffer.Put(this);
    default:
      return Object::GetProperty(id, buffer);
  }
}

bool StartApplication() {
  static bool watching = false;
  if (qtEnded) return false;
  if (!QCoreApplication::instance()) CreateApplication();
  StartPosting();
  if (!qobject_cast<QGuiApplication*>(QCoreApplication::instance())) return false;
  if (!std::exchange(watching, true)) {
    WatchNativeFocus();
    qAddPostRoutine(OnQtShutdown);  // an application that is not ours may be deleted before the process exits
    if (ownApplication && HasX11()) EnlargeDialogs();
  }
  return true;
}

bool HasX11() { return QGuiApplication::platformName() == "xcb"; }
Display* QtDisplay() { return qGuiApp->nativeInterface<QNativeInterface::QX11Application>()->display(); }
bool IsOffscreen() { return !HasX11() && !QGuiApplication::platformName().startsWith("wayland"); }

void SendToApplications(int event) {
  for (Application* application : std::vector(Applications())) {
    if (std::ranges::find(Applications(), application) != Applications().end()) {
      application->Send(event);
    }
  }
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

BridgeHandle QNApplicationCreate() {
  StartApplication();
  auto* application = new Application;
  Applications().push_back(application);
  return application->Handle();
}

void QNApplicationRetain(BridgeHandle application) {
  if (auto* found = FindAs<Application>(application)) ++found->References;
}

void QNApplicationRelease(BridgeHandle application) {
  auto* found = FindAs<Application>(application);
  if (!found || --found->References > 0) return;
  std::erase(Applications(), found);
  delete found;
}

void QNApplicationProcessMessages(BridgeHandle) {
  if (!QCoreApplication::instance()) return;
  static int depth = 0;
  ++depth;
  QCoreApplication::processEvents();
  // Qt deletes objects that wait for deletion only in run loops of its own.
  if (--depth == 0 && QThread::currentThread()->loopLevel() == 0) {
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  }
}

void QNApplicationRun(BridgeHandle) { QCoreApplication::exec(); }

void QNApplicationTerminate(BridgeHandle application) {
  auto* found = FindAs<Application>(application);
  if (!found || !ownApplication) return;
  if (found->Send(ApplicationEvent::TerminateRequest) != 0) return;
  Deactivate();
  QCoreApplication::quit();
}

/// There is no menu bar outside the windows.
void QNApplicationSetMainMenu(BridgeHandle, BridgeHandle, void*) {}

/// Not needed: floating windows stay in front of their own program's windows only.
void QNApplicationSetTopMosts(BridgeHandle, std::int64_t) {}

TApplicationGlobalState* QNApplicationGetGlobalState(BridgeHandle application) {
  auto* found = FindAs<Application>(application);
  return found ? &found->State : nullptr;
}

BridgeString* QNModuleGetPath(void*) {
  static BridgeString* path = ToBridge(QCoreApplication::applicationFilePath());
  return path;
}

double QNGetAppKitVersion() { return 2022.0; }

void QNCallInMainThread(void (*code)(void*), void* data, std::int32_t wait) {
  QCoreApplication* application = QCoreApplication::instance();
  if (!application) return;
  if (!code) {
    if (auto* dispatcher = QAbstractEventDispatcher::instance(application->thread())) dispatcher->wakeUp();
    return;
  }
  if (application->thread() == QThread::currentThread() && wait) return code(data);
  QMetaObject::invokeMethod(
      application, [code, data] { code(data); }, wait ? Qt::BlockingQueuedConnection : Qt::QueuedConnection);
}

}  // namespace meshlo
