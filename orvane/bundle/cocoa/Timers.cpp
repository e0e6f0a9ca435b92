#include <QAbstractEventDispatcher>
#include <QGuiApplication>
#include <QScreen>
#include <QSocketNotifier>
#include <QTimer>
#include <map>
#include <memory>

#include "bundle/cocoa/Application.h"

// Objects that send FiredEvent: timers, and observers of file descriptors, of the run loop and of the displays.

namespace meshlo::cocoa {

namespace {

template <class QtObject>
class FiringObject : public Object {
 public:
  template <class... Arguments>
  explicit FiringObject(Arguments... arguments) : Native(arguments...) {}

  QtObject Native;
};

class Timer : public FiringObject<QTimer> {
 public:
  explicit Timer(int milliseconds) {
    Native.setTimerType(Qt::PreciseTimer);
    QObject::connect(&Native, &QTimer::timeout, &Native, [this] { Send(FiredEvent); });
    Native.start(milliseconds);
  }
};

/// Returns the notifier of a descriptor. All its watches share one, because Qt serves only the latest of several.
std::shared_ptr<QSocketNotifier> NotifierOf(int descriptor) {
  static auto& notifiers = *new std::map<int, std::weak_ptr<QSocketNotifier>>;
  std::shared_ptr<QSocketNotifier> notifier = notifiers[descriptor].lock();
  if (!notifier) {
    notifier = std::make_shared<QSocketNotifier>(descriptor, QSocketNotifier::Read);
    notifiers[descriptor] = notifier;
  }
  notifier->setEnabled(true);  // Qt may have disabled it because an earlier descriptor with this number was closed
  return notifier;
}

class SocketWatch : public FiringObject<QObject> {
 public:
  explicit SocketWatch(int descriptor) : notifier_(NotifierOf(descriptor)) {
    QObject::connect(notifier_.get(), &QSocketNotifier::activated, &Native, [this] { Send(FiredEvent); });
  }

 private:
  const std::shared_ptr<QSocketNotifier> notifier_;
};

class RunLoopObserver : public FiringObject<QObject> {
 public:
  RunLoopObserver() {
    QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, &Native,
                     [this] { Send(FiredEvent); });
  }
};

/// Fires when the displays are in their final places. They are added, removed and moved one after the other.
class DisplayObserver : public FiringObject<QTimer> {
 public:
  DisplayObserver() {
    constexpr int settleMilliseconds = 300;
    Native.setSingleShot(true);
    Native.setInterval(settleMilliseconds);
    QObject::connect(&Native, &QTimer::timeout, &Native, [this] { Send(FiredEvent); });
    const auto changed = [this] { Native.start(); };
    QObject::connect(qGuiApp, &QGuiApplication::screenAdded, &Native, changed);
    QObject::connect(qGuiApp, &QGuiApplication::screenRemoved, &Native, changed);
  }
};

}  // namespace

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

BridgeHandle QNTimerCreate(std::int64_t milliseconds) {
  StartApplication();
  return (new Timer(static_cast<int>(milliseconds)))->Handle();
}

BridgeHandle QNSocketWatchCreate(std::int32_t descriptor) {
  StartApplication();
  return (new SocketWatch(descriptor))->Handle();
}

BridgeHandle QNRunLoopObserverCreate() {
  StartApplication();
  return (new RunLoopObserver)->Handle();
}

BridgeHandle QNDisplayObserverCreate() { return StartApplication() ? (new DisplayObserver)->Handle() : nullptr; }

}  // namespace meshlo
