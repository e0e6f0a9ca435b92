/*
 * Converts between KeyFlag bits and shift states with one table for both directions, and holds the
 * pointer to the window factory, which is null until it is set.
 */
#include "modules/PluginWindow.h"

namespace meshlo {

std::unique_ptr<TPluginWindow> (*CreatePluginWindow)() = nullptr;

namespace KeyFlag {

constexpr TShiftState CommandKey = 0x100;
constexpr std::pair<int, TShiftState> States[] = {
    {Shift, ssShift}, {Ctrl, ssCtrl}, {Alt, ssAlt}, {Command, CommandKey}};

int FromShiftState(bool down, TShiftState shift) {
  int flags = down ? Down : 0;
  for (const auto& [flag, state] : States) flags |= shift & state ? flag : 0;
  return flags;
}

// Bits without a table entry are dropped: flags 5, Down and Ctrl, give only ssCtrl.
TShiftState ToShiftState(int flags) {
  TShiftState shift = 0;
  for (const auto& [flag, state] : States) shift |= flags & flag ? state : 0;
  return shift;
}

}  // namespace KeyFlag

}  // namespace meshlo
