/*
 * Turns the platform's touch messages into a list of touch points and passes them to the controls
 * under the fingers. HandleTouchMessage reads the contacts of a message, TakeInput merges each
 * into the list, and DispatchTouches calls DoTouch once for each control with changes, then drops
 * finished points. The list stays grouped by control, since a control sees its points as one
 * range. The engine asks for a free notification for each control it refers to, so that no pointer
 * outlives its control. InitTouchTools must run first, because it binds the platform functions and
 * creates the engine.
 */
#include "toolkit/look/TouchTools.h"

#include <algorithm>

#include "bindings/DynamicLibrary.h"
#include "toolkit/look/Cursors.h"
#include "toolkit/look/DispMetrics.h"
#include "toolkit/look/UISettings.h"
#include "window/WinControl.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

int DetectTouchDigitizer() {
  constexpr int Digitizer = 94, TabletPC = 86, ConvertibleSlate = 0x2003;  // system metrics
  const int digitizer = GetSystemMetrics(Digitizer);
  // A touch digitizer counts as a touch screen only while the slate metric is 0. Otherwise the
  // device can still reach level 1 through the tablet metric or the pen bits.
  if ((digitizer & 1) && GetSystemMetrics(ConvertibleSlate) == 0) return 2;
  return GetSystemMetrics(TabletPC) != 0 || (digitizer & 0xC) ? 1 : 0;
}

bool SameContact(const TTouchPointRec& a, const TTouchPointRec& b) {
  // The time is not compared, so a finger that rests without moving counts as unchanged.
  return (a.Flags & 31) == (b.Flags & 31) && a.X == b.X && a.Y == b.Y && a.Width == b.Width && a.Height == b.Height;
}

}  // namespace

std::int32_t InputDeviceType = 0;
TTouchPlatform TouchPlatform{};
int TouchLevel = 0;
TTouchEngine* TouchEngine = nullptr;
MESHLO_DEFINE_CLASS(TTouchEngine)

void SetInputDeviceType(std::int32_t type, bool keepCursors) {
  if (type != InputDeviceType) {
    InputDeviceType = type;
    if (!keepCursors) PreloadCursors();
  }
  // Runs even if the type is the same; ApplyGUIScale relies on this to announce a new scale.
  if (OnUISettingsChanged) OnUISettingsChanged();
}

// One pointer stands for all, because InitTouchTools binds either all functions or none.
bool TouchAvailable() { return TouchLevel != 0 && TouchPlatform.RegisterTouchWindow; }

void TouchPointStart(TTouchPointRec& point) {
  // DispatchTouches turns Down into Move after delivery, so a control can call this on every event
  // and the start is stored only once.
  if (!TouchPointIsDown(point)) return;
  point.StartX = point.X;
  point.StartY = point.Y;
  point.DownTime = point.StartTime = point.Time;
}

bool TouchPointDelta(const TTouchPointRec& point, float& dx, float& dy) {
  if (!(point.Flags & (TTouchInput::Move | TTouchInput::Down | TTouchInput::Up))) return false;
  // At a TextScale of 1.5, 30 pixels give 20. On a false result `dx` and `dy` are left as they
  // were.
  dx = (point.X - point.StartX) / DefaultDispMetrics->TextScale;
  dy = (point.Y - point.StartY) / DefaultDispMetrics->TextScale;
  return true;
}

void TTouchEngine::EnableTouch(TControl* control, std::uint32_t options) {
  if (!TouchAvailable()) return;
  // The control is asked only if touch is to be enabled; disabling cannot be rejected.
  const bool enable = (options & Enable) && control->Perform(CM_REJECTSTOUCH) == 0;
  const auto mark = [&](TControl* c) {
    c->ControlStyle = enable ? c->ControlStyle | csTouch : c->ControlStyle & ~csTouch;
  };
  mark(control);
  // A control without a window of its own passes the mark on to its parent, both when it is set
  // and when it is cleared.
  if (!control->IsWindowed && control->Parent()) mark(control->Parent());

  const BridgeHandle window = control->IsWindowed ? control->Handle() : nullptr;
  if (enable) {
    constexpr std::uint32_t WantPalm = 2;
    if (window) TouchPlatform.RegisterTouchWindow(window, WantPalm);
  } else {
    if (window) TouchPlatform.UnregisterTouchWindow(window);
    if (control == captureControl_) SetCaptureControl(nullptr);
  }

  auto& tablet = control->Touch.TabletOptions;
  // Starts from the defaults on each call, so options from an earlier call do not linger.
  tablet = (tablet | toPressAndHold) & ~toTouchUIForceOn;
  if (options & NoPressAndHold) tablet &= ~toPressAndHold;
  if (options & ForceTouchUI) tablet |= toTouchUIForceOn;

  if (!control->IsWindowed || !(options & (Children | Descendants))) return;
  const auto* parent = static_cast<TWinControl*>(control);
  // Children is removed for the next level, so it reaches direct children only, while Descendants
  // is passed on and reaches the whole tree.
  for (int i = 0; i < parent->ControlCount(); ++i) EnableTouch(parent->GetControl(i), options & ~Children);
}

void TTouchEngine::SetCaptureControl(TControl* control) {
  // The member must change before Release, which keeps the notification of the control that has
  // the capture.
  TControl* const old = std::exchange(captureControl_, control);
  if (old) Release(old);
  if (control) FreeNotification(control);
}

void TTouchEngine::Release(TControl* control) {
  if (control != captureControl_ && std::ranges::find(points_, control, &TTouchPointRec::Control) == points_.end()) {
    RemoveFreeNotification(control);
  }
}

std::vector<TTouchPointRec>::iterator TTouchEngine::Find(std::uint32_t id) {
  return std::ranges::find(points_, id, &TTouchPointRec::Id);
}

TControl* TTouchEngine::TouchControlAt(TPoint screenPoint) {
  TControl* control = FindDragTarget(screenPoint, false);
  return control && (control->ControlStyle & csTouch) ? control : nullptr;
}

void TTouchEngine::HandleTouchMessage(TControl* control, const TMessage& message) {
  if (!TouchPlatform.GetTouchInputInfo) return;
  if (control != captureControl_) SetCaptureControl(control);
  constexpr std::uint64_t maxContacts = 256;
  // The low word of WParam is the number of contacts.
  std::vector<TTouchInput> inputs(std::min<std::uint64_t>(message.WParam & 0xFFFF, maxContacts));
  if (!inputs.empty() && TouchPlatform.GetTouchInputInfo(message.LParam, static_cast<std::uint32_t>(inputs.size()),
                                                         inputs.data(), sizeof(TTouchInput))) {
    for (const TTouchInput& input : inputs) TakeInput(input);
    DispatchTouches();
  }
  // The handle is closed even if there were no contacts or reading them failed.
  TouchPlatform.CloseTouchInputHandle(message.LParam);
}

void TTouchEngine::TakeInput(const TTouchInput& input) {
  auto point = Find(input.Id);
  if (point != points_.end() && !(point->Flags & TTouchPointRec::Aged)) {
    DispatchTouches();  // the control must see both events of this finger
    // Dispatching can erase points, which makes the old iterator invalid. If the finger had been
    // lifted, its point is gone and a new one is created below.
    point = Find(input.Id);
  }

  // Rounds toward negative infinity, also left of or above the main screen: -150 gives -2, and 150
  // gives 1. The rest is thus always 0 to 99 and is added back as a fraction below.
  const auto whole = [](std::int32_t hundredths) { return (hundredths - (hundredths % 100 + 100) % 100) / 100; };
  const TPoint screenPoint{whole(input.X), whole(input.Y)};
  const bool isDown = (input.Flags & TTouchInput::Down) != 0;
  if (point == points_.end()) {
    TTouchPointRec fresh;
    fresh.Id = input.Id;
    // A finger first seen in the middle of a move gets no control, and its point is dropped at the
    // next dispatch.
    if (isDown || (input.Flags & 15) == TTouchInput::InRange) fresh.Control = TouchControlAt(screenPoint);
    const auto isSibling = [&](const TTouchPointRec& p) { return p.Control == fresh.Control; };
    // The position after the last point of the same control, which keeps the groups together.
    // Without such a point it is the start of the list, and that is how the first finger on a
    // control is recognized.
    const auto place = std::find_if(points_.rbegin(), points_.rend(), isSibling).base();
    if (fresh.Control) {
      if (isDown && place == points_.begin()) fresh.Flags = TTouchPointRec::Mouse;
      FreeNotification(fresh.Control);
    }
    point = points_.insert(place, fresh);
  }

  const TTouchPointRec before = *point;
  if (point->Control) {
    const TPoint client = point->Control->ScreenToClient(screenPoint);
    point->X = static_cast<float>(client.X) + static_cast<float>(input.X - screenPoint.X * 100) * 0.01f;
    point->Y = static_cast<float>(client.Y) + static_cast<float>(input.Y - screenPoint.Y * 100) * 0.01f;
  }
  point->Time = input.Time;
  const bool hasSize = (input.Mask & TTouchInput::HasContactSize) != 0;
  point->Width = hasSize ? static_cast<float>(input.ContactWidth) * 0.01f : -1;
  point->Height = hasSize ? static_cast<float>(input.ContactHeight) * 0.01f : -1;
  // The mask keeps the platform's flags out of the three bits that TTouchPointRec defines for
  // itself. Aged and Unchanged are cleared, and Mouse stays for the life of the point.
  point->Flags = (before.Flags & TTouchPointRec::Mouse) | (input.Flags & 0x1FFFFFFF);
  if (SameContact(before, *point)) point->Flags |= TTouchPointRec::Unchanged;
}

void TTouchEngine::DispatchTouches() {
  // Handlers may free controls, and messages that arrive while a handler runs may change the list.
  for (std::size_t end, i = 0; i < points_.size(); i = end) {
    TControl* const control = points_[i].Control;
    bool changed = false;
    for (end = i; end < points_.size() && points_[end].Control == control; ++end) {
      changed |= !(points_[end].Flags & (TTouchPointRec::Unchanged | TTouchPointRec::Aged));
    }
    // A group is skipped if each of its points is unchanged or already delivered.
    if (!control || !changed) continue;
    groupStart_ = static_cast<int>(i);
    groupCount_ = static_cast<int>(end - i);
    control->DoTouch();
  }
  groupStart_ = groupCount_ = 0;

  // Runs backwards, so that erasing a point does not shift those still to be visited.
  for (std::size_t i = points_.size(); i-- > 0;) {
    TTouchPointRec& point = points_[i];
    if (point.Control && !TouchPointIsUp(point) && (point.Flags & 15) != TTouchInput::InRange) {
      point.Flags |= TTouchPointRec::Aged;
      // If another finger causes the next DoTouch, this point must not look as if it had just gone
      // down again. It also lets a following Move at the same place count as unchanged.
      if (TouchPointIsDown(point)) point.Flags = (point.Flags & ~TTouchInput::Down) | TTouchInput::Move;
      continue;
    }
    TControl* const control = point.Control;
    // Lifted and hovering points end here. The point must be erased before Release, which searches
    // the list for the control.
    points_.erase(points_.begin() + static_cast<std::ptrdiff_t>(i));
    if (control) Release(control);
  }
}

void TTouchEngine::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation != ComponentOperation::Remove) return;
  if (component == captureControl_) captureControl_ = nullptr;
  for (TTouchPointRec& point : points_) {
    // The entry stays, so that indexes remain valid during a dispatch. The next cleanup in
    // DispatchTouches removes it.
    if (point.Control == component) point.Control = nullptr;
  }
}

void InitTouchTools() {
  const LibraryHandle library = LoadLibrary(u"user32");
  const auto bind = [&]<class Function>(Function*& slot, const char* name) {
    return (slot = Entry<Function>(library, name)) != nullptr;
  };
  TTouchPlatform& p = TouchPlatform;
  const bool complete =
      bind(p.GetTouchInputInfo, "GetTouchInputInfo") && bind(p.CloseTouchInputHandle, "CloseTouchInputHandle") &&
      bind(p.RegisterTouchWindow, "RegisterTouchWindow") && bind(p.UnregisterTouchWindow, "UnregisterTouchWindow") &&
      bind(p.IsTouchWindow, "IsTouchWindow");
  // Clears the functions that were bound before the first one that failed.
  if (!complete) p = {};
  TouchLevel = DetectTouchDigitizer();
  TouchEngine = New<TTouchEngine>(nullptr);
}

void DoneTouchTools() { FreeAndNil(TouchEngine); }

}  // namespace meshlo
