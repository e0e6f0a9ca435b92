#pragma once

namespace meshlo {

/// Brings up the window framework: Screen and Application exist afterwards. False when the host's window library is
/// missing.
bool StartWindowFramework();
void EndWindowFramework();

}  // namespace meshlo
