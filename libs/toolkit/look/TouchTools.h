#pragma once

#include <cstdint>
#include <vector>

#include "window/Control.h"

// Touch and pen hardware, the input device that the user prefers, and the points where fingers touch controls. Main
// thread only.

namespace meshlo {

/// 0 for a mouse. All other values mean touch-style input, which has its own cursors and menus.
extern std::int32_t InputDeviceType;
/// Also updates the default cursor, which depends on the device, unless `keepCursors` is set.
void SetInputDeviceType(std::int32_t type, bool keepCursors = false);

/// A contact as the platform reports it: screen coordinates and sizes in hundredths of a pixel.
struct TTouchInput {
  static constexpr std::uint32_t Move = 1, Down = 2, Up = 4, InRange = 8;  // Flags
  static constexpr std::uint32_t HasContactSize = 4;                       // Mask

  std::int32_t X = 0;
  std::int32_t Y = 0;
  void* Source = nullptr;
  std::uint32_t Id = 0;
  std::uint32_t Flags = 0;
  std::uint32_t Mask = 0;
  std::uint32_t Time = 0;
  std::uint64_t Extra = 0;
  std::int32_t ContactWidth = 0;
  std::int32_t ContactHeight = 0;
};
static_assert(sizeof(TTouchInput) == 48);

/// The platform's touch functions, under their original names. If one is missing, none is bound.
struct TTouchPlatform {
  std::int32_t (*GetTouchInputInfo)(std::int64_t handle, std::uint32_t count, TTouchInput* inputs, std::int32_t size);
  std::int32_t (*CloseTouchInputHandle)(std::int64_t handle);
  std::int32_t (*RegisterTouchWindow)(BridgeHandle window, std::uint32_t flags);
  std::int32_t (*UnregisterTouchWindow)(BridgeHandle window);
  std::int32_t (*IsTouchWindow)(BridgeHandle window, std::uint32_t* flags);
};
extern TTouchPlatform TouchPlatform;
extern int TouchLevel;  // 0: none, 1: pen or tablet, 2: touch screen
bool TouchAvailable();
/// Sent to a control before it receives touch input. A result other than 0 rejects touch.
constexpr std::uint32_t CM_REJECTSTOUCH = 1613;

struct TTouchPointRec {
  static constexpr std::uint32_t Mouse = 0x20000000;      // the first finger on its control; also acts as the mouse
  static constexpr std::uint32_t Aged = 0x40000000;       // the control has already received the last event
  static constexpr std::uint32_t Unchanged = 0x80000000;  // the last event changed nothing

  TControl* Control = nullptr;  // nullptr if there was none, or if it was freed
  float StartX = 0, StartY = 0;
  std::uint32_t DownTime = 0;
  std::uint32_t StartTime = 0;  // the control may change it
  std::uint32_t Id = 0;
  std::uint32_t Time = 0;
  std::uint32_t Flags = 0;               // flags of TTouchInput and the ones above
  float X = 0, Y = 0;                    // client coordinates
  float Width = -1, Height = -1;         // size of the contact; -1 if unknown
  std::int32_t Data[4]{-1, -1, -1, -1};  // for use by the control
};

inline bool TouchPointIsMouse(const TTouchPointRec& point) { return (point.Flags & TTouchPointRec::Mouse) != 0; }
inline bool TouchPointIsDown(const TTouchPointRec& point) { return (point.Flags & TTouchInput::Down) != 0; }
inline bool TouchPointIsUp(const TTouchPointRec& point) { return (point.Flags & TTouchInput::Up) != 0; }
/// Stores the position and time as the start if the point has just gone down.
void TouchPointStart(TTouchPointRec& point);
/// Computes the distance from the start, in design pixels. Returns false for a point that only hovers.
bool TouchPointDelta(const TTouchPointRec& point, float& dx, float& dy);

/// Converts the platform's touch messages to touch points, and calls DoTouch of the controls whose points changed.
class TTouchEngine : public TComponent {
  MESHLO_CLASS(TTouchEngine, TComponent)
 public:
  enum Option : std::uint32_t {
    Enable = 1,  // without this flag, touch is disabled
    NoPressAndHold = 2,
    ForceTouchUI = 4,
    Children = 16,
    Descendants = 32,
  };

  void EnableTouch(TControl* control, std::uint32_t options);
  /// Handles a WM_TOUCH message that was sent to `control`.
  void HandleTouchMessage(TControl* control, const TMessage& message);

  /// Inside DoTouch: the touch points of that control.
  int GroupCount() const { return groupCount_; }
  TTouchPointRec& GetTouchPoint(int index) { return points_[static_cast<std::size_t>(groupStart_ + index)]; }

  void Notification(TComponent* component, ComponentOperation operation) override;

 private:
  static TControl* TouchControlAt(TPoint screenPoint);
  void SetCaptureControl(TControl* control);
  void TakeInput(const TTouchInput& input);
  void DispatchTouches();
  /// Removes the free notification of a control that has neither the capture nor a touch point.
  void Release(TControl* control);
  std::vector<TTouchPointRec>::iterator Find(std::uint32_t id);

  TControl* captureControl_ = nullptr;  // received the last message
  std::vector<TTouchPointRec> points_;  // grouped by control
  int groupStart_ = 0;
  int groupCount_ = 0;
};
extern TTouchEngine* TouchEngine;

void InitTouchTools();
void DoneTouchTools();

}  // namespace meshlo
