#pragma once

#include "toolkit/CustomSelector.h"
#include "toolkit/QuickPopupMenu.h"

namespace meshlo {

/// Reset, copy, paste and type in, for a control's value. They replace all items from `index` on: called whenever the
/// menu opens.
void AddValueMenuItems(TCustomSelector* selector, TQuickPopupMenu* menu, int index);

/// Lets the user edit a text, in the value's unit or as a plain number; -1 for x stands for the pointer. `kind` comes
/// back as it was left: 0 for the plain number. False when the user cancelled.
using TTypeInValueDialog = bool (*)(int x, int y, std::uint32_t context, const String& caption, String& text, int& kind,
                                    TTypeInConvertProc convert);
/// From whoever has the dialog. Without it, values are not typed in.
extern TTypeInValueDialog TypeInValueDialog;

}  // namespace meshlo
