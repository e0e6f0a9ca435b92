#include <QFontDatabase>
#include <QGuiApplication>
#include <QPointer>
#include <QScreen>
#include <algorithm>
#include <array>
#include <cmath>

#include "bindings/abi/ScreenMetric.h"
#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/Window.h"
#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

namespace {

constexpr int ScrollBarWidth = 15;
/// Sizes of the system fonts for controls, small controls, mini controls, menus and tool tips.
constexpr std::int32_t FontSizes[] = {13, 11, 9, 13, 11};

/// Converts a color to the form with red in the lowest byte.
constexpr std::int64_t Color(std::int64_t rgb) { return (rgb & 0xFF) << 16 | (rgb & 0xFF00) | rgb >> 16; }

/// Indexed by the number of the system color.
constexpr std::array SystemColors = {
    Color(0xC8C8C8), Color(0x000000), Color(0x99B4D1), Color(0xBFCDDB),  // scroll bar, desktop, captions
    Color(0xF0F0F0), Color(0xFFFFFF), Color(0x646464), Color(0x000000),  // menu, window, its frame, menu text
    Color(0x000000), Color(0x000000), Color(0xB4B4B4), Color(0xF4F7FC),  // window text, caption text, borders
    Color(0xABABAB), Color(0x0078D7), Color(0xFFFFFF), Color(0xF0F0F0),  // workspace, highlight and its text, button
    Color(0xA0A0A0), Color(0x6D6D6D), Color(0x000000), Color(0x000000),  // shadow, gray text, button text, caption
    Color(0xFFFFFF), Color(0x696969), Color(0xE3E3E3), Color(0x000000),  // button highlight, 3D edges, info text
    Color(0xFFFFE1), Color(0x000000), Color(0x0066CC), Color(0xB9D1EA),  // info, unused, hot text, caption gradients
    Color(0xD7E4F2), Color(0x3399FF), Color(0xF0F0F0),                   // and menu highlight, menu bar
};

/// Returns the area of a screen without its panels. With several screens, Qt ignores panels.
QRect WorkAreaOf(const QScreen& screen) {
  const QRect all = screen.availableGeometry();
  if (!HasX11()) return all;
  const X11Area area = WithoutX11Panels({all.left(), all.top(), all.left() + all.width(), all.top() + all.height()});
  return {area.Left, area.Top, area.Right - area.Left, area.Bottom - area.Top};
}

/// A screen. Its last known areas remain available after it is disconnected.
class Monitor : public Object {
 public:
  explicit Monitor(QScreen& screen) : screen_(&screen) {}

  const QRect& Bounds() {
    if (screen_) bounds_ = screen_->geometry();
    return bounds_;
  }

  void GetProperty(int id, const PropertyBuffer& buffer) override {
    switch (id) {
      case MonitorProp::Bounds:
        return buffer.Put(cocoa::ToBridge(Bounds()));
      case MonitorProp::WorkArea:
        if (screen_) workArea_ = WorkAreaOf(*screen_);
        return buffer.Put(cocoa::ToBridge(workArea_));
      case MonitorProp::Main:
        return buffer.PutBool(screen_ && screen_ == QGuiApplication::primaryScreen());
      default:
        return Object::GetProperty(id, buffer);
    }
  }

 private:
  const QPointer<QScreen> screen_;
  QRect bounds_ = screen_->geometry();
  QRect workArea_ = WorkAreaOf(*screen_);
};

/// Returns the factor of a screen from ScreenScalesVariable. This is a list such as "2;1.5", in the order of the
/// screens, or "eDP-1=2;HDMI-1=1.5".
double ScaleOfScreen(const QScreen& screen) {
  const QList<QByteArray> entries = qgetenv(ScreenScalesVariable).split(';');
  const QByteArray name = screen.name().toUtf8() + '=';
  for (qsizetype i = 0; i < entries.size(); ++i) {
    if (entries[i].startsWith(name)) return entries[i].mid(name.size()).toDouble();
    if (QGuiApplication::screens().value(i) == &screen && !entries[i].contains('=')) return entries[i].toDouble();
  }
  return 1;
}

}  // namespace

double PixelDensity() {
  const QScreen* screen = StartApplication() ? QGuiApplication::primaryScreen() : nullptr;
  if (!screen) return 1;
  const double all = qgetenv(ScaleVariable).toDouble(), own = ScaleOfScreen(*screen);
  // If the application is not ours, Qt has already applied these factors.
  const double requested = (all > 0 ? all : 1) * (own > 0 ? own : 1) / screen->devicePixelRatio();
  // Desktops that set both the factors and the dots per inch mean the same by both.
  const double density = std::clamp(std::max(requested, screen->logicalDotsPerInch() / 96), 1.0, 4.0);
  const double steps = density < 2 ? 4 : 2;  // per unit of density
  return std::nearbyint(density * steps) / steps;
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

BridgeArray* QNMonitorCreateAll() {
  const QList<QScreen*> screens = StartApplication() ? QGuiApplication::screens() : QList<QScreen*>();
  BridgeArray* list = NewBridgeArray(static_cast<std::int32_t>(screens.size()), false);
  for (int i = 0; i < screens.size(); ++i) list->Items()[i] = (new Monitor(*screens[i]))->Handle();
  return list;
}

std::int32_t QNMonitorContainsWindow(BridgeHandle monitor, BridgeHandle window) {
  auto* found = FindAs<Monitor>(monitor);
  const auto* shown = FindAs<Window>(window);
  return found && shown && found->Bounds().contains(shown->Frame().center());
}

void QNScreenGetFont(std::int64_t index, BridgeString** name, std::int32_t* size) {
  static BridgeString* family =
      ToBridge(StartApplication() ? QFontDatabase::systemFont(QFontDatabase::GeneralFont).family() : QString());
  *name = family;
  *size = FontSizes[static_cast<std::size_t>(index) < std::size(FontSizes) ? index : 0];
}

std::int64_t QNScreenGetMetric(std::int64_t index) {
  switch (index) {
    case ScreenMetric::Composites:
      return !HasX11() || X11Composites();
    case ScreenMetric::CanShow:
      return !IsOffscreen();
    case ScreenMetric::IdleTime:
      return HasX11() ? X11IdleTime() : 0;
    case ScreenMetric::Connection:
      return HasX11() ? X11Socket(QtDisplay()) : -1;
    default:
      return ScrollBarWidth;
  }
}

std::int64_t QNScreenGetSystemColor(std::int64_t color) {
  if (color >= 0) return color;
  const auto index = static_cast<std::size_t>(color & 0xFF);
  return index < SystemColors.size() ? SystemColors[index] : 0;
}

double QNBackingscale() { return PixelDensity(); }

std::uint8_t QNHasRetinaScreen() { return PixelDensity() >= 2; }

/// Colors are never converted, so one color space is enough. Callers only store its address.
void* QNGetMonitorColorSpace() {
  static char colorSpace = 0;
  return &colorSpace;
}

}  // namespace meshlo
