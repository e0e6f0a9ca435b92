#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <utility>

#include "window/Application.h"
#include "window/Form.h"
#include "window/Framework.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo::testing {

/// Runs the window framework during a test, and simulates user input.
class WindowTest : public ::testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(StartWindowFramework()); }
  void TearDown() override { EndWindowFramework(); }

  /// Runs the event loop until the condition holds. Returns false after twenty seconds.
  static bool RunUntil(const std::function<bool()>& condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!condition()) {
      if (std::chrono::steady_clock::now() > end) return false;
      Application->ProcessMessages();
      Application->Idle();
    }
    return true;
  }
  /// Runs the event loop for this time, and at least once.
  static void RunFor(std::chrono::milliseconds time) {
    const auto end = std::chrono::steady_clock::now() + time;
    bool ran = false;
    RunUntil([&] { return std::exchange(ran, true) && std::chrono::steady_clock::now() >= end; });
  }

  /// Creates and shows a borderless form.
  static TForm* ShowForm(const TRect& bounds) {
    auto* form = NewBy<TForm>(&TForm::CreateNew, nullptr);
    form->SetBorderStyle(bsNone);
    form->SetBoundsRect(bounds);
    form->Show();
    return form;
  }

  /// Sends a mouse event to a point in the form's client coordinates. Returns whether the event was handled.
  static bool Mouse(TCustomForm* form, std::int64_t action, int x, int y, int button = 0, std::uint64_t flags = 0,
                    int clicks = 1) {
    BridgeInput input;
    input.Kind = static_cast<std::int32_t>(action);
    input.Button = button;
    input.Flags = flags;
    input.X = x;
    input.Y = y;
    input.Clicks = clicks;
    return Cocoa.QNSendInput(form->NativeWindow(), &input) != 0;
  }
  static void Click(TCustomForm* form, int x, int y, int button = 0, std::uint64_t flags = 0, int clicks = 1) {
    Mouse(form, MouseAction::Move, x, y, 0, flags);
    Mouse(form, MouseAction::Down, x, y, button, flags, clicks);
    Mouse(form, MouseAction::Up, x, y, button, flags);
  }
  static bool Key(TCustomForm* form, std::int32_t kind, std::int64_t macKey, char32_t character = 0,
                  std::uint64_t flags = 0) {
    BridgeInput input;
    input.Kind = kind;
    input.KeyCode = macKey;
    input.Character = character;
    input.Flags = flags;
    return Cocoa.QNSendInput(form->NativeWindow(), &input) != 0;
  }
  static bool PressKey(TCustomForm* form, std::int64_t macKey, char32_t character = 0, std::uint64_t flags = 0) {
    const bool consumed = Key(form, BridgeInput::KeyDown, macKey, character, flags);
    Key(form, BridgeInput::KeyUp, macKey, character, flags);
    return consumed;
  }
};

/// Key codes of a Mac keyboard.
namespace MacKey {
constexpr int A = 0, S = 1, Return = 36, Tab = 48, Space = 49, Back = 51, Escape = 53, F1 = 122, F5 = 96, Home = 115,
              Delete = 117, End = 119, Left = 123, Right = 124, Down = 125, Up = 126, None = 127;
}

}  // namespace meshlo::testing
