/*
 * Exercises events, component ownership, forms and published properties with small classes made
 * for the purpose. TPart writes its destruction and the losses it hears of to a shared log, so
 * that a test can compare their order. TBaseForm and TDerivedForm describe the same two components
 * in two steps, and TFailing throws during its creation. Freeing an owner frees what it owns, so
 * the tests never free an owned part themselves.
 */
#include <gtest/gtest.h>

#include "runtime/Component.h"
#include "runtime/Exceptions.h"

using namespace meshlo;

namespace {

class TPart : public TComponent {
  MESHLO_CLASS(TPart, TComponent)
 public:
  String Caption;
  double Size = 0;
  TComponent* Parent = nullptr;
  TPart* Other = nullptr;  // deleted by the first notification about a removed component
  std::vector<String>* Log = nullptr;

  static std::span<const Property> Published() {
    static constexpr Property list[] = {PublishedField<&TPart::Caption>("Caption"),
                                        PublishedField<&TPart::Size>("Size"),
                                        PublishedProperty<&TPart::GetParent>("Parent")};
    return list;
  }
  TComponent* GetParent() const { return Parent; }
  void SetParentComponent(TComponent* parent) override { Parent = parent; }
  void Destroy() override {
    if (Log) Log->push_back(Name);
    Super::Destroy();
  }
  void Notification(TComponent* component, ComponentOperation operation) override {
    if (Log && operation == ComponentOperation::Remove) Log->push_back(Name + u" lost " + component->Name);
    // FreeAndNil also clears the pointer, so a later notification finds nothing to delete twice.
    if (operation == ComponentOperation::Remove) FreeAndNil(Other);
    Super::Notification(component, operation);
  }
};
MESHLO_DEFINE_CLASS(TPart)

class TBaseForm : public TPart {
  MESHLO_CLASS(TBaseForm, TPart)
 public:
  static void Form(FormReader& f) {
    f.Add<TPart>(u"Panel", [&](TPart& panel) {
      panel.Caption = u"base";
      // Added inside the callback, the button gets the panel as its parent, but the form still
      // owns it.
      f.Add<TPart>(u"Button");
    });
  }
};
MESHLO_DEFINE_CLASS(TBaseForm)

class TDerivedForm : public TBaseForm {
  MESHLO_CLASS(TDerivedForm, TBaseForm)
 public:
  static std::span<const Property> Published() {
    // Differs from the inherited name in case alone and takes its place, so the property is listed
    // once, as "caption".
    static constexpr Property list[] = {PublishedField<&TPart::Caption>("caption")};
    return list;
  }
  static void Form(FormReader& f) {
    // Both names exist by now, so Add hands out the inherited components instead of making new
    // ones. Button keeps the panel as its parent though it is named outside of it here.
    f.Add<TPart>(u"Panel", [&](TPart& panel) { panel.Caption += u", derived"; });
    f.Add<TPart>(u"Button", [](TPart& button) { button.Caption = u"named out of its panel"; });
    // The existing Button is a TPart and cannot be handed out as a TDerivedForm.
    EXPECT_THROW(f.Add<TDerivedForm>(u"Button"), EInvalidOperation);
  }
};
MESHLO_DEFINE_CLASS(TDerivedForm)

class TFailing : public TComponent {
  MESHLO_CLASS(TFailing, TComponent)
 public:
  void Create(TComponent* owner) override {
    Super::Create(owner);
    // Thrown after the base class has received the owner, so the owner's list must not keep the
    // failed component.
    throw Exception("no");
  }
};
MESHLO_DEFINE_CLASS(TFailing)

struct Listener {
  int Calls = 0;
  void Count(TObject*) { ++Calls; }
  void Ignore(TObject*) {}
};

}  // namespace

TEST(Event, ComparesCodeAndObject) {
  Listener a, b;
  TNotifyEvent event = On<&Listener::Count>(&a);
  event(nullptr);
  EXPECT_EQ(a.Calls, 1);
  EXPECT_EQ(event, TNotifyEvent(On<&Listener::Count>(&a)));
  EXPECT_NE(event, TNotifyEvent(On<&Listener::Count>(&b)));
  EXPECT_TRUE(event.SameCode(On<&Listener::Count>(&b)));
  EXPECT_FALSE(event.SameCode(On<&Listener::Ignore>(&a)));
  // An empty event may be called and does nothing.
  TNotifyEvent()(nullptr);
}

TEST(Object, BuildsFormsFromTheAncestorDown) {
  const Class* type = &TDerivedForm::Info;
  auto* form = NewOf<TPart>(*type, nullptr);
  EXPECT_TRUE(LoadForm(*form, TPart::Info));
  auto* panel = static_cast<TPart*>(form->FindComponent(u"panel"));
  ASSERT_TRUE(panel);
  EXPECT_EQ(panel->Caption, u"base, derived");
  EXPECT_EQ(panel->Parent, form);
  EXPECT_EQ(static_cast<TPart*>(form->FindComponent(u"Button"))->Parent, panel);
  EXPECT_EQ(form->Components().size(), 2u);
  EXPECT_FALSE(panel->IsLoading());
  form->Free();
}

TEST(Object, DeletesOwnedComponentsAndNotifiesOthers) {
  std::vector<String> log;
  auto* owner = New<TPart>(nullptr);
  auto* first = New<TPart>(owner);
  auto* second = New<TPart>(owner);
  auto* outside = New<TPart>(nullptr);
  first->Name = u"1";
  second->Name = u"2";
  outside->Name = u"outside";
  first->Log = second->Log = outside->Log = &log;
  outside->FreeNotification(first);
  owner->Free();
  // The part added last goes first. Its sibling hears of that before Destroy logs "2", while
  // outside hears of part 1 after "1".
  EXPECT_EQ(log, (std::vector<String>{u"1 lost 2", u"2", u"1", u"outside lost 1"}));
  outside->Free();
}

TEST(Object, NotificationsMayDeleteOtherListeners) {
  auto* source = New<TPart>(nullptr);
  auto* first = New<TPart>(nullptr);
  auto* second = New<TPart>(nullptr);
  first->FreeNotification(source);
  second->FreeNotification(source);
  first->Other = second;
  // first deletes second while source is still telling its listeners, so source must not call
  // second afterwards.
  source->Free();
  EXPECT_FALSE(first->Other);
  first->Free();
}

TEST(Object, MarksOwnedComponentsAsDestroying) {
  auto* owner = New<TPart>(nullptr);
  auto* first = New<TPart>(owner);
  New<TPart>(New<TPart>(owner));
  owner->BeforeDestruction();
  EXPECT_TRUE(first->IsDestroying());
  EXPECT_TRUE(owner->Components()[1]->Components()[0]->IsDestroying());
  owner->Free();
}

TEST(Object, ClearsWatchesWhenDestructionBegins) {
  auto* owner = New<TPart>(nullptr);
  auto* part = New<TPart>(owner);
  auto* other = New<TPart>(nullptr);
  TWatch first(part), second(other);
  {
    // This copy ends while first goes on watching, so its end must not disturb the other watches
    // of part.
    const TWatch<TPart> between = first;
    EXPECT_EQ(between, part);
  }
  const std::vector<TWatch<TPart>> copies(3, first);
  second = first;
  owner->BeforeDestruction();
  EXPECT_FALSE(first || second || copies.back());
  first = other;
  other->Free();
  EXPECT_FALSE(first);
  // part still exists, since BeforeDestruction does not free it, and a watch begun this late must
  // be cleared too.
  const TWatch late(part);
  owner->Free();
  EXPECT_FALSE(late);
}

TEST(Object, RemovesComponentsWhoseCreationFailed) {
  auto* owner = New<TPart>(nullptr);
  EXPECT_THROW(New<TFailing>(owner), Exception);
  EXPECT_TRUE(owner->Components().empty());
  owner->Free();
}

TEST(Object, FindsPropertiesByName) {
  auto* form = New<TDerivedForm>(nullptr);
  const Property* size = FindProperty(form->ClassType(), "size");
  ASSERT_TRUE(size);
  // The whole number is converted to the double that Size holds, while text is refused below and
  // leaves it at 3.
  size->Set(*form, std::int64_t{3});
  EXPECT_EQ(std::get<double>(size->Get(*form)), 3);
  EXPECT_THROW(size->Set(*form, u"large"), std::bad_variant_access);
  EXPECT_EQ(form->Size, 3);
  std::string names;
  ForEachProperty(form->ClassType(), [&](const Property& p) { names += std::string(p.Name) + (p.Set ? " " : ", "); });
  EXPECT_EQ(names, "Size Parent, caption ") << "each once, one without a setter";
  form->Free();
}
