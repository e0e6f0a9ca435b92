#pragma once

#include <memory>

#include "modules/PluginWindow.h"

namespace meshlo {

/// Creates the window that a hosted module opens around its editor.
std::unique_ptr<TPluginWindow> CreateWrapperWindow();

}  // namespace meshlo
