#pragma once

namespace meshlo {

class TModularScene;

/// Moves the boxes of all modules so that the signal flows from left to right.
void LayoutScene(TModularScene& scene);

}  // namespace meshlo
