#pragma once

#include "host/Options.h"

namespace meshlo::host {

/// Renders through the plug-in into a WAV file. False when that lacks something, which standard error then says.
/// Raises an Exception when there is none in the end.
bool Render(const Options& options);

}  // namespace meshlo::host
