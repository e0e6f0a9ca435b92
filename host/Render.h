#pragma once

#include "host/Options.h"

namespace meshlo::host {

/// Renders through the plug-in into a WAV file. Raises an Exception when there is none in the end.
void Render(const Options& options);

}  // namespace meshlo::host
