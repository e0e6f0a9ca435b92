#pragma once

#include <QKeyEvent>

#include "bundle/cocoa/Entries.h"

namespace meshlo::cocoa {

/// Key codes of a Mac keyboard, which is what the program knows.
namespace MacKey {
constexpr int RightCommand = 54, Command = 55, Shift = 56, Option = 58, Control = 59, RightShift = 60, RightOption = 61,
              RightControl = 62, None = 127;
}

int MacKeyFromEvdev(int code);
/// -1 when there is no such key.
int EvdevFromMacKey(int key);
int MacKeyOf(const QKeyEvent& event);
bool IsModifierKey(int macKey);
/// It begins a character, or steers an input method.
bool IsComposingKey(const QKeyEvent& event);
/// MouseFlag bits. Ctrl is Command, so that Ctrl+C does what Command-C does.
std::uint64_t FlagsOf(Qt::KeyboardModifiers modifiers);
std::uint64_t FlagsOf(Qt::MouseButtons buttons);
BridgeKey ToBridgeKey(const QKeyEvent& event);

}  // namespace meshlo::cocoa
