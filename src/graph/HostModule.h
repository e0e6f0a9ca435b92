#pragma once

#include <functional>

#include "graph/ModularModule.h"

namespace meshlo {

/// One of the two fixed nodes that represent the host's inputs and outputs. The owner of the graph decides which ports
/// the node offers.
class THostModule : public TModularModule {
 public:
  std::function<void(THostModule& node, std::vector<TModularPotentialIO>& inputs,
                     std::vector<TModularPotentialIO>& outputs)>
      OnListPotentialIOs;
  std::function<void(THostModule& node, TModularPotentialIO& potential, bool isInput, bool enable)> OnShowOrHideIO;
  std::function<void(THostModule& node, TModularConnection* connection)> OnConnectionSilenced;
  TDIBmp* Image = nullptr;  // borrowed

  THostModule(TModularMap* map, StringView name, std::uint64_t id);

  void ListPotentialIOs() override;
  TModularIO* ShowOrHideIO(TModularPotentialIO& potential, bool isInput, bool enable) override;
  void ConnectionSilenced(TModularConnection* connection) override;
  TDIBmp* GetImage() const override { return Image; }
};

}  // namespace meshlo
