#pragma once

#include "toolkit/buttons/CustomSelector.h"
#include "toolkit/menus/QuickPopupMenu.h"

namespace meshlo {

/// Reset, copy, paste and type in, for a control's value. They replace all items from `index` on: called whenever the
/// menu opens.
void AddValueMenuItems(TCustomSelector* selector, TQuickPopupMenu* menu, int index);

}  // namespace meshlo
