#pragma once

#include <memory>

#include "modules/PluginWindow.h"

namespace meshlo {

/// The window that hosted modules open around their editor.
std::unique_ptr<TPluginWindow> CreateWrapperWindow();

}  // namespace meshlo
