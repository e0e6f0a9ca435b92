/*
 * Keeps trees of owned components and builds forms from class definitions. Free notifications are
 * stored on both sides, so whichever component is destroyed first can remove itself from the
 * other. LoadForm passes each definition to FormReader, which stores a body and calls ReadState;
 * that returns through RunBody to run it, and Finish ends with the Loaded calls.
 */
#include "runtime/Component.h"

#include <algorithm>
#include <utility>

#include "runtime/Exceptions.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TPersistent)
MESHLO_DEFINE_CLASS(TComponent)

void TPersistent::Assign(TPersistent* source) {
  if (source) {
    source->AssignTo(this);
  } else {
    throw EConvertError("Cannot assign nil to a " + std::string(ClassName()));
  }
}

void TPersistent::AssignTo(TPersistent* target) {
  throw EConvertError("Cannot assign a " + std::string(ClassName()) + " to a " + std::string(target->ClassName()));
}

void TComponent::Create(TComponent* owner) {
  if (owner) owner->InsertComponent(this);
}

void TComponent::BeforeDestruction() { destroying_ = true; }

void TComponent::Destroy() {
  destroying_ = true;
  // Taking the list out first keeps this loop valid when a handler changes notifications_.
  for (TComponent* other : std::exchange(notifications_, {})) {
    std::erase(other->notifications_, this);
    other->Notification(this, ComponentOperation::Remove);
  }
  while (!components_.empty()) {
    TComponent* last = components_.back();
    // Detached before Free, so the child's own Destroy finds no owner to call back.
    RemoveComponent(last);
    last->Free();
  }
  if (owner_) owner_->RemoveComponent(this);
  Super::Destroy();
}

TComponent* TComponent::FindComponent(StringView name) const {
  if (name.empty()) return nullptr;
  const auto found = std::ranges::find_if(components_, [&](TComponent* c) { return SameText(c->Name, name); });
  return found == components_.end() ? nullptr : *found;
}

void TComponent::InsertComponent(TComponent* component) {
  if (component->owner_ == this) return;
  if (component->owner_) component->owner_->RemoveComponent(component);
  components_.push_back(component);
  component->owner_ = this;
  Notification(component, ComponentOperation::Insert);
}

void TComponent::RemoveComponent(TComponent* component) {
  if (component->owner_ != this) return;
  // Sent before the erase, while the component still has its owner.
  Notification(component, ComponentOperation::Remove);
  std::erase(components_, component);
  component->owner_ = nullptr;
}

void TComponent::FreeNotification(TComponent* other) {
  if (!other || other == this || std::ranges::find(notifications_, other) != notifications_.end()) return;
  notifications_.push_back(other);
  other->notifications_.push_back(this);
}

void TComponent::RemoveFreeNotification(TComponent* other) {
  if (!other) return;
  std::erase(notifications_, other);
  std::erase(other->notifications_, this);
}

void TComponent::Notification(TComponent* component, ComponentOperation operation) {
  // Counts down and checks the bound again, as a handler may shrink the list: if the call at i = 4
  // removes three of five entries, 3 and 2 are skipped and 1 comes next.
  for (std::size_t i = components_.size(); i-- > 0;) {
    if (i < components_.size() && components_[i] != component) components_[i]->Notification(component, operation);
  }
}

void TComponent::ReadState(FormReader& reader) {
  SetParentComponent(reader.Parent);
  reader.RunBody();
}

void FormReader::Read(TComponent& component, std::function<void()> body) {
  // The outer body is set aside for nested reads. Parent changes only when the body runs, so
  // ReadState still sees the enclosing component.
  auto outer = std::exchange(body_, [this, &component, body = std::move(body)] {
    TComponent* parent = std::exchange(Parent, &component);
    body();
    Parent = parent;
  });
  component.reading_ = true;
  component.ReadState(*this);
  component.reading_ = false;
  body_ = std::move(outer);
}

void FormReader::RunBody() {
  // Emptied before the call, so a second RunBody does nothing.
  if (const auto body = std::exchange(body_, nullptr)) body();
}

void FormReader::RunForm(const Class& type) {
  Root.loading_ = true;
  Read(Root, [&] { type.Form(*this); });
}

void FormReader::Finish() {
  for (TComponent* component : std::exchange(made_, {})) component->Loaded();
  if (!partOfOther_) Root.Loaded();
}

bool LoadForm(TComponent& root, const Class& below) {
  std::vector<const Class*> chain;
  for (const Class* type = &root.ClassType(); type && type != &below; type = type->Base) {
    // A Form equal to the base's is inherited and would run twice. If A and C define one and B
    // between them does not, the chain is C, A and runs as A, C.
    if (!type->Base || type->Form != type->Base->Form) chain.push_back(type);
  }
  FormReader reader(root);
  for (std::size_t i = chain.size(); i-- > 0;) reader.RunForm(*chain[i]);
  if (!chain.empty()) reader.Finish();
  return !chain.empty();
}

}  // namespace meshlo
