#pragma once

#include "host/Options.h"

namespace meshlo::host {

/// Shows the editor until the user closes its window. With --picture, returns as soon as the picture is written.
void Edit(const Options& options);

}  // namespace meshlo::host
