#include "graph/HostModule.h"

namespace meshlo {

THostModule::THostModule(TModularMap* map, StringView name, std::uint64_t id) : TModularModule(map, name, id) {
  FixedBuffers = true;
}

void THostModule::RebuildPotentialIOs() {
  if (OnRebuildPotentialIOs) {
    OnRebuildPotentialIOs(*this, PotentialInputs, PotentialOutputs);
  } else {
    TModularModule::RebuildPotentialIOs();
  }
}

TModularIO* THostModule::ActivatePotentialIO(TModularPotentialIO& potential, bool isInput, bool enable) {
  if (OnActivatePotentialIO) {
    OnActivatePotentialIO(*this, potential, isInput, enable);
  } else {
    TModularModule::ActivatePotentialIO(potential, isInput, enable);
  }
  return nullptr;
}

void THostModule::IOChanged(TModularConnection* connection) {
  if (OnIOChanged) OnIOChanged(*this, connection);
}

}  // namespace meshlo
