#pragma once

#include "toolkit/buttons/CustomSelector.h"
#include "toolkit/menus/QuickPopupMenu.h"

namespace meshlo {

/// Adds items that reset, copy, paste and type in the value of a control. Call it whenever the menu opens: it replaces
/// all items from `index` on.
void AddValueMenuItems(TCustomSelector* selector, TQuickPopupMenu* menu, int index);

}  // namespace meshlo
