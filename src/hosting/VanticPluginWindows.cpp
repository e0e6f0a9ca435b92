#include "hosting/VanticEngine.h"
#include "hosting/VanticPlugin.h"

// What native plug-ins need of the toolkit: menus and window messages.

namespace meshlo {

void TVanticPlugin::ShowParamMenu(int /*index*/) {}
void TVanticPlugin::ForwardWindowMessage(TMessage& /*message*/) {}
bool TVanticPlugin::ForwardMouseWheel(int /*x*/, int /*y*/, int /*delta*/, std::uint32_t /*shift*/) { return false; }

std::int32_t TVanticEngine::ShowRenameDialog(std::int32_t, std::int32_t, const char*, char*, std::uint32_t*) {
  return 0;
}

}  // namespace meshlo
