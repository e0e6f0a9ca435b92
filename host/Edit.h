#pragma once

#include "host/Options.h"

namespace meshlo::host {

/// Shows the editor until the user closes its window. With --picture, returns once the picture is written.
void Edit(const Options& options);

}  // namespace meshlo::host
