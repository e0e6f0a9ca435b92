#pragma once

namespace meshlo {

class TQuickPopupMenuWindow;

/// Shows the chosen item fading out after its menu has closed.
void FadeMenuItem(TQuickPopupMenuWindow& window, int index);
void EndMenuFade();

}  // namespace meshlo
