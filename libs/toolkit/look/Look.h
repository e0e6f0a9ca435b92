#pragma once

namespace meshlo {

/// Sets up image formats, display metrics, fonts and cursors. Needs the window framework, and the host's signal and
/// font-cache libraries.
bool StartLook();
void EndLook();

}  // namespace meshlo
