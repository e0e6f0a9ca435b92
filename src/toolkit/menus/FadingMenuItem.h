#pragma once

namespace meshlo {

class TQuickPopupMenuWindow;

/// Leaves the chosen entry on the screen for a moment, while its menu is gone.
void FadeMenuItem(TQuickPopupMenuWindow& window, int index);
void EndMenuFade();

}  // namespace meshlo
