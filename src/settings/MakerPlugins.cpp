#include "settings/MakerPlugins.h"

namespace meshlo {

TMakerPlugins& MakerPlugins() {
  static TMakerPlugins plugins;
  return plugins;
}

}  // namespace meshlo
