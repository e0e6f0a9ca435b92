/*
 * Implements component ownership, destruction and form building. Destruction first marks a
 * component and what it owns and clears their watches, then notifies linked components, frees the
 * owned ones and leaves the owner. LoadForm runs form definitions through one FormReader: each
 * block passes from Read through the virtual ReadState to RunBody, and blocks nest when they call
 * Add. Finish then reports Loaded.
 */
#include "runtime/Component.h"

#include <algorithm>
#include <utility>

#include "runtime/Exceptions.h"
#include "runtime/Scope.h"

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

// Assign ends up here if the source's class has no override, so this is where an unsupported pair
// turns into an error.
void TPersistent::AssignTo(TPersistent* target) {
  throw EConvertError("Cannot assign a " + std::string(ClassName()) + " to a " + std::string(target->ClassName()));
}

void WatchLink::Attach(TComponent* component) {
  component_ = component;
  if (!component) return;
  // Storing the address of the pointer to this entry lets Detach unlink it without a search, at
  // the head or in the middle.
  link_ = &component->watches_;
  next_ = std::exchange(*link_, this);
  if (next_) next_->link_ = &next_;
}

void WatchLink::Detach() {
  // A null component_ means the entry is in no list, so a repeated Detach does nothing.
  if (!std::exchange(component_, nullptr)) return;
  *link_ = next_;
  if (next_) next_->link_ = link_;
}

TComponent::TComponent() = default;
TComponent::~TComponent() { EmptyWatches(); }  // also clears watches that were created during the destruction

void TComponent::EmptyWatches() {
  while (watches_) watches_->Detach();
}

void TComponent::Create(TComponent* owner) {
  if (owner) owner->InsertComponent(this);
}

void TComponent::BeforeDestruction() { MarkDestroying(); }

void TComponent::MarkDestroying() {
  // Owned components are marked by their owner and again by their own destruction; the flag makes
  // later calls return at once.
  if (std::exchange(destroying_, true)) return;
  EmptyWatches();
  for (TComponent* component : components_) component->MarkDestroying();
}

void TComponent::Destroy() {
  // Construct calls Destroy without BeforeDestruction if Create threw, so the marking cannot be
  // left to Free.
  MarkDestroying();
  while (!notifications_.empty()) {  // Notification can delete other components in the list
    TComponent* const other = notifications_.front();
    // Both lists drop the link before the call, so the loop advances even if the handler deletes
    // `other`.
    RemoveFreeNotification(other);
    other->Notification(this, ComponentOperation::Remove);
  }
  while (!components_.empty()) {
    TComponent* last = components_.back();
    // This clears the owner first, so that the component's own Destroy does not call back into
    // this list.
    RemoveComponent(last);
    last->Free();
  }
  if (owner_) owner_->RemoveComponent(this);
  Super::Destroy();
}

TComponent* TComponent::FindComponent(StringView name) const {
  // Unnamed components are never found, so Add with an empty name creates a new component each
  // time.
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
  // Sent before the erase, so handlers still see the component in the list and its owner set.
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
  // Handlers may shrink the list, hence the second bounds check. If the call at index 2 of 3
  // removes two components, index 1 is skipped and index 0 still runs.
  for (std::size_t i = components_.size(); i-- > 0;) {
    if (i < components_.size() && components_[i] != component) components_[i]->Notification(component, operation);
  }
}

void TComponent::ReadState(FormReader& reader) { reader.RunBody(); }

void FormReader::Read(Reading reading) {
  const During current(reading_, &reading);
  const During state(reading.Component.reading_, true);
  reading.Component.ReadState(*this);
}

void FormReader::Read(TComponent& component, Body body) { Read({component, body, false}); }

void FormReader::RunBody() {
  // Taking the pointer makes a second RunBody for the same component do nothing.
  Reading* const reading = std::exchange(reading_, nullptr);
  if (!reading) return;
  // Parent still names the enclosing block's component here, so this must precede its replacement
  // below.
  if (reading->IsNew) reading->Component.SetParentComponent(Parent);
  const During parent(Parent, &reading->Component);
  reading->Run(reading->Component);
}

TComponent& FormReader::Add(const Class& type, StringView name, Body body) {
  TComponent* component = Root.FindComponent(name);
  const bool isNew = !component;
  if (isNew) {
    component = static_cast<TComponent*>(type.Make());
    // Set before Create runs, so a FormReader made for this component during Create counts as
    // nested and leaves its Loaded call to this reader.
    component->loading_ = true;
    Construct(component, [this](TComponent& c) { c.Create(&Root); });
    component->Name = name;
    newComponents_.push_back(component);
  } else if (!component->Is(type)) {
    throw EInvalidOperation(String(name) + u" is a " + ToUtf16(component->ClassName()) + u", not a " +
                            ToUtf16(type.Name));
  }
  Read({*component, body, isNew});
  return *component;
}

void FormReader::RunForm(const Class& type) {
  Root.loading_ = true;
  Read(Root, [&](TComponent&) { type.Form(*this); });
}

void FormReader::Finish() {
  // The list is emptied first, so an Add inside Loaded cannot invalidate this loop.
  for (TComponent* component : std::exchange(newComponents_, {})) component->Loaded();
  if (!isNested_) Root.Loaded();
}

bool LoadForm(TComponent& root, const Class& base) {
  std::vector<const Class*> chain;
  for (const Class* type = &root.ClassType(); type && type != &base; type = type->Base) {
    // A class without its own Form inherits its base's pointer and is skipped. If only C in D, C,
    // base defines one, the chain is just C.
    if (!type->Base || type->Form != type->Base->Form) chain.push_back(type);
  }
  FormReader reader(root);
  for (std::size_t i = chain.size(); i-- > 0;) reader.RunForm(*chain[i]);
  if (!chain.empty()) reader.Finish();
  return !chain.empty();
}

}  // namespace meshlo
