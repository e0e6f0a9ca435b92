#pragma once

namespace meshlo {

/// Starts the window framework, which creates Screen and Application. Returns false if the host's window library is
/// missing.
bool StartWindowFramework();
void EndWindowFramework();

}  // namespace meshlo
