/*
 * Waits for the pointer to rest before showing a tip: FollowToolTip stores the handle of the view
 * whose text applies and restarts one shared timer while no tip is visible, and the timer's
 * handler looks the view up and shows its text.
 */
#include "bundle/cocoa/ToolTip.h"

#include <QGuiApplication>
#include <QStyleHints>
#include <QTextDocument>
#include <QTimer>
#include <QToolTip>

#include "bundle/cocoa/Input.h"
#include "bundle/cocoa/View.h"

namespace meshlo::cocoa {

namespace {

constexpr int RestMilliseconds = 700;
BridgeHandle restingOn = nullptr;

QTimer& RestTimer() {
  static QTimer* timer = [] {
    auto* made = new QTimer(qGuiApp);
    made->setSingleShot(true);
    QObject::connect(made, &QTimer::timeout, made, [] {
      // The view may be gone after the 700 ms wait, so it is found again by handle.
      const View* view = FindAs<View>(restingOn);
      if (!view) return;
      const QString& text = view->ToolTip();
      // The text may contain names that look like markup.
      QToolTip::showText(PointerPosition(), Qt::mightBeRichText(text) ? Qt::convertFromPlainText(text) : text);
    });
    return made;
  }();
  return *timer;
}

}  // namespace

void FollowToolTip(View* view) {
  while (view && view->ToolTip().isEmpty()) view = view->Parent();
  const BridgeHandle handle = view ? view->Handle() : nullptr;
  // Moving between children that inherit the same ancestor's tip keeps the handle, so a visible
  // tip stays.
  if (handle != std::exchange(restingOn, handle)) HideToolTip();
  if (view && !QToolTip::isVisible()) RestTimer().start(RestMilliseconds);
}

void HideToolTip() {
  RestTimer().stop();
  if (QToolTip::isVisible()) QToolTip::hideText();
}

}  // namespace meshlo::cocoa
