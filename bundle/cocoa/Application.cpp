#include "bundle/cocoa/Application.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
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

#include "bundle/cocoa/KeyWindow.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/Window.h"
#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

namespace {

QApplication* ownApplication = nullptr;
bool ended = false;

std::vector<Application*>& Applications() {
  static auto* applications = new std::vector<Application*>;
  return *applications;
}

/// Sets a variable of the environment for as long as the toolkit starts.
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

/// The toolkit's own dialogs, which know of nothing but the dots per inch, at the size of everything else.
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

/// A module, as the graph shows it.
QIcon DrawIcon() {
  QPixmap picture(128, 128);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  painter.scale(8, 8);  // the field of a glyph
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

/// From here on the toolkit goes, its statics in an order that it does not know itself. Nothing is torn down: modules
/// that end later reach no object any more, except for the state that they share.
void EndToolkit() {
  ended = true;
  ForgetAll([](const Object& object) { return dynamic_cast<const Application*>(&object) == nullptr; });
}

void CreateApplication() {
  // The toolkit ends the process when it cannot reach a display, so that has to be known before.
  const QByteArray wished = qgetenv("QT_QPA_PLATFORM");
  const bool offscreen = wished == "offscreen" || !CanReachX11();
  static char program[] = "Meshlo", platformOption[] = "-platform", themeOption[] = "-platformtheme";
  static char platform[] = "offscreen", x11[] = "xcb", theme[] = "generic";
  static char* arguments[] = {program, platformOption, offscreen ? platform : x11, themeOption, theme, nullptr};
  static int count = 5;

  // Pixels are those of the screen, whatever the desktop asks of the toolkit (PixelDensity), and nothing is drawn with
  // OpenGL.
  const TemporaryVariable scaling("QT_ENABLE_HIGHDPI_SCALING", "0");
  const TemporaryVariable scale(ScaleVariable, "1"), screenScales(ScreenScalesVariable, "");
  const TemporaryVariable openGl("QT_XCB_GL_INTEGRATION", "none");
  // The process shares one locale, which the toolkit would change.
  const std::string locale = std::setlocale(LC_ALL, nullptr);
  // Its remarks on the user's folders are of no use to who renders on a server.
  const QtMessageHandler messages =
      qInstallMessageHandler([](QtMsgType type, const QMessageLogContext&, const QString& text) {
        if (type == QtCriticalMsg || type == QtFatalMsg) std::fprintf(stderr, "%s\n", qUtf8Printable(text));
      });
  ownApplication = new QApplication(count, arguments);
  qInstallMessageHandler(messages);
  std::setlocale(LC_ALL, locale.c_str());
  SurviveX11Errors();
  ownApplication->setQuitOnLastWindowClosed(false);
  ownApplication->setWindowIcon(DrawIcon());
  std::atexit(EndToolkit);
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
  if (ended) return false;
  if (!QCoreApplication::instance()) CreateApplication();
  StartPosting();
  if (!qobject_cast<QGuiApplication*>(QCoreApplication::instance())) return false;
  if (!std::exchange(watching, true)) {
    WatchNativeFocus();
    qAddPostRoutine(EndToolkit);  // somebody else's application may end before the process does
    if (ownApplication && HasX11()) EnlargeDialogs();
  }
  return true;
}

bool HasX11() { return QGuiApplication::platformName() == "xcb"; }
Display* QtDisplay() { return qGuiApp->nativeInterface<QNativeInterface::QX11Application>()->display(); }
bool IsOffscreen() { return !HasX11() && !QGuiApplication::platformName().startsWith("wayland"); }

void SendToApplications(int event) {
  for (Application* application : std::vector(Applications())) {
    if (std::find(Applications().begin(), Applications().end(), application) != Applications().end()) {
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
  static int depth = 0;
  ++depth;
  QCoreApplication::processEvents();
  // Only a run loop of the toolkit's own deletes what waits for the end of its event.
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

/// There is no menu bar outside of windows here.
void QNApplicationSetMainMenu(BridgeHandle, BridgeHandle, void*) {}

/// Floating windows lie over those of their own program only.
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
