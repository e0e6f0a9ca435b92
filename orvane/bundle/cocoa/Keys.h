#pragma once

#include <QKeyEvent>

#include "bundle/cocoa/Entries.h"

namespace meshlo::cocoa {

/// Key codes of a Mac keyboard, which the program uses for all keys.
namespace MacKey {
constexpr int RightCommand = 54, Command = 55, Shift = 56, Option = 58, Control = 59, RightShift = 60, RightOption = 61,
              RightControl = 62, None = 127;
}

int MacKeyFromEvdev(int code);
/// Returns -1 if there is no such key.
int EvdevFromMacKey(int key);
int MacKeyOf(const QKeyEvent& event);
bool IsModifierKey(int macKey);
/// Returns whether the key begins a composed character or controls an input method.
bool IsComposingKey(const QKeyEvent& event);
/// Returns MouseFlag bits. Ctrl counts as Command, so that Ctrl+C does what Command-C does on a Mac.
std::uint64_t FlagsOf(Qt::KeyboardModifiers modifiers);
std::uint64_t FlagsOf(Qt::MouseButtons buttons);
BridgeKey ToBridgeKey(const QKeyEvent& event);

}  // namespace meshlo::cocoa
