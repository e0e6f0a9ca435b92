/*
 * Refreshes one shared static record on each call, so references handed out earlier see the new
 * scale too.
 */
#include "hosting/AudioPluginHost.h"

#include "bindings/CocoaBridge.h"

namespace meshlo {

const THostInfo& TAudioPluginHostIf::GetHostInfo() {
  static THostInfo info;
  if (Cocoa.QNBackingscale) info.DisplayScale = static_cast<float>(Cocoa.QNBackingscale());
  return info;
}

}  // namespace meshlo
