#pragma once

#include "runtime/Component.h"

namespace meshlo {

/// A container for components that are not visible. Like a form, it is built from a form definition.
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
