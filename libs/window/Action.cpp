#include "window/Action.h"

#include <algorithm>

#include "window/Application.h"
#include "window/ImageList.h"
#include "window/KeyCodes.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomAction)
MESHLO_DEFINE_CLASS(TCustomActionList)

std::span<const Property> TCustomAction::Published() {
  static constexpr Property list[] = {
      PublishedProperty<&TCustomAction::Caption, &TCustomAction::SetCaption>("Caption"),
      PublishedProperty<&TCustomAction::Hint, &TCustomAction::SetHint>("Hint"),
  };
  return list;
}

void TCustomAction::Destroy() {
  SetActionList(nullptr);
  Super::Destroy();
}

void TCustomAction::SetParentComponent(TComponent* value) {
  if (auto* list = dynamic_cast<TCustomActionList*>(value)) SetActionList(list);
}

void TCustomAction::AssignTo(TPersistent* target) {
  auto* action = dynamic_cast<TCustomAction*>(target);
  if (!action) return Super::AssignTo(target);
  action->SetCaption(caption_);
  action->SetChecked(checked_);
  action->SetEnabled(enabled_);
  action->SetHelpContext(helpContext_);
  action->SetHint(hint_);
  action->SetImageIndex(imageIndex_);
  action->SetShortCut(shortCut_);
  action->SetVisible(visible_);
  action->SetOnExecute(onExecute_);
  action->OnUpdate = OnUpdate;
  action->OnChange = OnChange;
}

bool TCustomAction::SendToForms(std::uint32_t message) {
  if (!Application) return false;
  TMessage record{message, 0, 0, reinterpret_cast<std::int64_t>(this), 0};
  Application->Dispatch(record);
  return record.Result == 1;
}

bool TCustomAction::Execute() {
  const TWatch self(this);
  Update();
  if (!self || !enabled_) return false;
  if (AutoCheck && !(checked_ && GroupIndex != 0)) SetChecked(!checked_);
  bool handled = false;
  if (self && list_) list_->OnExecute(this, handled);
  if (handled || !self || (Application && Application->ExecuteAction(this)) || !self) return true;
  if (onExecute_) {
    onExecute_(this);
    return true;
  }
  return SendToForms(CM_ACTIONEXECUTE);
}

bool TCustomAction::Update() {
  const TWatch self(this);
  bool handled = false;
  if (list_) list_->OnUpdate(this, handled);
  if (handled || !self || (Application && Application->UpdateAction(this)) || !self) return true;
  if (OnUpdate) {
    OnUpdate(this);
    return true;
  }
  return SendToForms(CM_ACTIONUPDATE);
}

bool TCustomAction::DoHint(String& hint) {
  bool canShow = true;
  OnHint(hint, canShow);
  return canShow;
}

void TCustomAction::SetOnExecute(TNotifyEvent value) {
  for (const Client& client : std::vector(clients_)) client.Changed(value);
  onExecute_ = value;
  OnChange(this);
}

void TCustomAction::SetChecked(bool value) {
  if (checking_ || checked_ == value) return;
  const TWatch self(this);
  const DeletionSafeDuring checking(this, checking_, true);
  checked_ = value;
  if (value && GroupIndex > 0 && list_) {
    for (TCustomAction* other : DeletionSafeList(list_->actions_)) {
      if (self && other != this && other->GroupIndex == GroupIndex) other->SetChecked(false);
    }
  }
  if (self) OnChange(this);
}

void TCustomAction::SetActionList(TCustomActionList* value) {
  if (list_ == value) return;
  if (list_) std::erase(list_->actions_, this);
  list_ = value;
  if (value) value->actions_.push_back(this);
}

void TCustomAction::SetCategory(const String& value) {
  if (category_ == value) return;
  category_ = value;
  if (list_) list_->Change();
}

int TCustomAction::Index() const {
  return list_ ? static_cast<int>(std::ranges::find(list_->actions_, this) - list_->actions_.begin()) : -1;
}

void TCustomAction::SetIndex(int value) {
  if (!list_) return;
  auto& actions = list_->actions_;
  const int last = static_cast<int>(actions.size()) - 1;
  std::erase(actions, this);
  actions.insert(actions.begin() + std::clamp(value, 0, last), this);
}

void TCustomAction::RemoveClient(TComponent* client) {
  if (ActionComponent == client) ActionComponent = nullptr;
  std::erase_if(clients_, [client](const Client& c) { return c.Component == client; });
}

void TCustomActionList::Destroy() {
  FreeAndNil(imageChanges_);
  while (!actions_.empty()) actions_.back()->Free();
  Super::Destroy();
}

void TCustomActionList::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation == ComponentOperation::Remove && component == images_) SetImages(nullptr);
}

void TCustomActionList::SetImages(TCustomImageList* value) {
  if (images_) RemoveFreeNotification(images_);
  images_ = value;
  FreeNotification(value);
  WatchImages(imageChanges_, value, On<&TCustomActionList::ImageListChanged>(this));
}

void TCustomActionList::Change() {
  OnChange(this);
  for (TCustomAction* action : DeletionSafeList(actions_)) action->OnChange(action);
}

bool TCustomActionList::HandleShortCut(TWMKey& message) {
  const TShortCut wanted = ShortCut(LowWord(message.WParam), KeyDataToShiftState(message.LParam));
  if (wanted == 0) return false;
  const auto found = std::ranges::find_if(actions_, [wanted](TCustomAction* action) {
    return action->ShortCut() == wanted ||
           std::ranges::find(action->SecondaryShortCuts, wanted) != action->SecondaryShortCuts.end();
  });
  return found != actions_.end() && (*found)->HandleShortCut();
}

}  // namespace meshlo
