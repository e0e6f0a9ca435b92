#include "window/DataModule.h"

#include "window/Application.h"
#include "window/Screen.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TDataModule)

namespace {

/// A failing handler neither stops the module from being made nor from being freed.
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
