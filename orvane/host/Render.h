#pragma once

#include "host/Options.h"

namespace meshlo::host {

/// Renders to a WAV file. Returns false if the file is incomplete, for example because a plug-in is missing; a message
/// on standard error explains why. Throws an Exception if no file was written.
bool Render(const Options& options);

}  // namespace meshlo::host
