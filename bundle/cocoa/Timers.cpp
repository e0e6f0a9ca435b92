/*
 * Turns Qt signals into bridge events. An entry starts the application, makes an object that owns
 * its Qt source, and returns that object's handle. From then on the source's signal runs a lambda
 * that sends FiredEvent; the display observer first waits for the changes to pause.
 */
#include <QAbstractEventDispatcher>
#include <QGuiApplication>
#include <QScreen>
#include <QSocketNotifier>
#include <QTimer>

#include "bundle/cocoa/Application.h"

// Objects that send FiredEvent: timers, and observers of file descriptors, of the run loop and of the displays.

namespace meshlo::cocoa {

namespace {

template <class Source>
class Firing : public Object {
 public:
  template <class... Arguments>
  explicit Firing(Arguments... arguments) : From(arguments...) {}

  // Also the context of the connections below: it dies with this object and Qt then drops them, so
  // no lambda runs with a dangling `this`.
  Source From;
};

class Timer : public Firing<QTimer> {
 public:
  explicit Timer(int milliseconds) {
    From.setTimerType(Qt::PreciseTimer);
    QObject::connect(&From, &QTimer::timeout, &From, [this] { Send(FiredEvent); });
    From.start(milliseconds);
  }
};

class SocketWatch : public Firing<QSocketNotifier> {
 public:
  // Qt reports the descriptor as long as unread data waits, so whoever gets the event has to read,
  // or it fires again.
  explicit SocketWatch(int descriptor) : Firing(qintptr{descriptor}, QSocketNotifier::Read) {
    QObject::connect(&From, &QSocketNotifier::activated, &From, [this] { Send(FiredEvent); });
  }
};

class RunLoopObserver : public Firing<QObject> {
 public:
  RunLoopObserver() {
    // Emitted whenever the loop of the creating thread has run out of work and is about to sleep.
    QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, &From,
                     [this] { Send(FiredEvent); });
  }
};

/// Fires when the displays are in their final places. They are added, removed and moved one after the other.
class DisplayObserver : public Firing<QTimer> {
 public:
  DisplayObserver() {
    constexpr int settleMilliseconds = 300;
    From.setSingleShot(true);
    From.setInterval(settleMilliseconds);
    QObject::connect(&From, &QTimer::timeout, &From, [this] { Send(FiredEvent); });
    // A start while the timer runs begins the interval anew: changes at 0, 100 and 250 ms give one
    // event, at 550 ms.
    const auto changed = [this] { From.start(); };
    QObject::connect(qGuiApp, &QGuiApplication::screenAdded, &From, changed);
    QObject::connect(qGuiApp, &QGuiApplication::screenRemoved, &From, changed);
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
