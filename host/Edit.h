#pragma once

#include "host/Options.h"

namespace meshlo::host {

/// Shows the editor until its window is closed, or until there is a picture of it.
void Edit(const Options& options);

}  // namespace meshlo::host
