#include "window/DataModule.h"

#include "window/Application.h"
#include "window/Screen.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TDataModule)

namespace {

/// Reports exceptions of the handler, so that they prevent neither the creation nor the deletion of the module.
void CallGuarded(const TNotifyEvent& event, TDataModule* module) {
  try {
    event(module);
  } catch (...) {
    if (!Application) throw;
    Application->HandleException(module);
  }
}

}  // namespace

void TDataModule::Create(TComponent* owner) {
  Super::Create(owner);
  if (Screen) Screen->AddDataModule(this);
  LoadForm(*this, TDataModule::Info);
}

void TDataModule::AfterConstruction() {
  Super::AfterConstruction();
  CallGuarded(OnCreate, this);
}

void TDataModule::BeforeDestruction() {
  CallGuarded(OnDestroy, this);
  Super::BeforeDestruction();
}

void TDataModule::Destroy() {
  if (Screen) Screen->RemoveDataModule(this);
  Super::Destroy();
}

}  // namespace meshlo
