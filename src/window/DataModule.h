#pragma once

#include "runtime/Component.h"

namespace meshlo {

/// A container for components that cannot be seen, with a definition of its own as a form has.
class TDataModule : public TComponent {
  MESHLO_CLASS(TDataModule, TComponent)
 public:
  TNotifyEvent OnCreate, OnDestroy;

  using Super::Create;
  void Create(TComponent* owner) override;
  void AfterConstruction() override;
  void BeforeDestruction() override;
  void Destroy() override;
};

}  // namespace meshlo
