#include "hosting/AudioPluginHost.h"

namespace meshlo {

const THostInfo& TAudioPluginHostIf::GetHostInfo() {
  static constexpr THostInfo info;
  return info;
}

}  // namespace meshlo
