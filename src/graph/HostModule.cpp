/*
 * Passes port requests and silence notices to callbacks that can be set on the node. Without a
 * callback, the base class handles the port requests, and silence notices are ignored.
 */
#include "graph/HostModule.h"

namespace meshlo {

THostModule::THostModule(TModularMap* map, StringView name, std::uint64_t id) : TModularModule(map, name, id) {
  FixedBuffers = true;
}

void THostModule::ListPotentialIOs() {
  if (OnListPotentialIOs) {
    // The callback replaces the base class's listing and works on the node's own lists.
    OnListPotentialIOs(*this, PotentialInputs, PotentialOutputs);
  } else {
    TModularModule::ListPotentialIOs();
  }
}

TModularIO* THostModule::ShowOrHideIO(TModularPotentialIO& potential, bool isInput, bool enable) {
  if (OnShowOrHideIO) {
    OnShowOrHideIO(*this, potential, isInput, enable);
  } else {
    TModularModule::ShowOrHideIO(potential, isInput, enable);
  }
  return nullptr;
}

void THostModule::ConnectionSilenced(TModularConnection* connection) {
  if (OnConnectionSilenced) OnConnectionSilenced(*this, connection);
}

}  // namespace meshlo
