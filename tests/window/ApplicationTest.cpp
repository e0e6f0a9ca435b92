#include "support/WindowFixture.h"
#include "window/DataModule.h"
#include "window/MenuItem.h"
#include "window/Timer.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

/// Counts the calls of an event.
struct Counter {
  int Calls = 0;
  void Count(TObject*) { ++Calls; }
  TNotifyEvent Event() { return On<&Counter::Count>(this); }
};

int Send(int kind, void* payload = nullptr) {
  TEventData event(Application->Handle(), kind, payload);
  Application->HandleAppEvent(event);
  return event.Result;
}

class TShared : public TDataModule {
  MESHLO_CLASS(TShared, TDataModule)
 public:
  TTimer* Timer = nullptr;
  bool TimerThere = false;

  static void Form(FormReader& f) {
    auto* self = static_cast<TShared*>(&f.Root);
    self->Timer = &f.Add<TTimer>(u"Timer");
    self->OnCreate = On<&TShared::Created>(self);
  }

 private:
  void Created(TObject*) {
    TimerThere = Timer && !Timer->IsLoading();
    throw EInvalidOperation("reported, no more");
  }
};
MESHLO_DEFINE_CLASS(TShared)

/// Records the order in which it is created and destroyed.
class TOrdered : public TForm {
  MESHLO_CLASS(TOrdered, TForm)
 public:
  static inline bool Old = false;
  static inline std::string Order;

  static void Form(FormReader& f) { static_cast<TOrdered&>(f.Root).OldCreateOrder = Old; }
  using Super::Create;
  void Create(TComponent* owner) override {
    Super::Create(owner);
    Order += "built ";
  }
  void Destroy() override {
    Order += "going ";
    Super::Destroy();
  }

 protected:
  void DoCreate() override { Order += "create "; }
  void DoDestroy() override { Order += "destroy "; }
};
MESHLO_DEFINE_CLASS(TOrdered)

}  // namespace

class ApplicationEvents : public WindowTest {};

TEST_F(ApplicationEvents, EnableAndRunTheSystemsCommands) {
  Counter clicks;
  auto* item = New<TMenuItem>(nullptr);
  item->OnClick = clicks.Event();
  Application->SetCommandItem(4, item);
  const auto ask = [](int kind, std::uint8_t index) { return Send(kind, &index); };
  EXPECT_EQ(ask(ApplicationEvent::ValidateCommand, 4), CommandState::Enabled);
  EXPECT_EQ(clicks.Calls, 0);
  EXPECT_EQ(ask(ApplicationEvent::ExecuteCommand, 4), CommandState::Enabled);
  EXPECT_EQ(clicks.Calls, 1);
  item->SetEnabled(false);
  EXPECT_EQ(ask(ApplicationEvent::ExecuteCommand, 4), CommandState::Disabled);
  item->SetVisible(false);
  EXPECT_EQ(ask(ApplicationEvent::ExecuteCommand, 4), CommandState::Hidden);
  EXPECT_EQ(clicks.Calls, 1);
  for (const int empty : {0, 5, 255}) {
    EXPECT_EQ(ask(ApplicationEvent::ValidateCommand, static_cast<std::uint8_t>(empty)), CommandState::Hidden);
  }
  item->Free();
  EXPECT_EQ(ask(ApplicationEvent::ValidateCommand, 4), CommandState::Hidden);
}

TEST_F(ApplicationEvents, OpenFilesOrStoreTheirNames) {
  struct Opener {
    String Name;
    bool Opens = true;
    void Open(TObject*, const String& name, bool& handled) {
      Name = name;
      handled = Opens;
    }
  } opener;
  const TBridgeText first = StringToCFString(u"/songs/é.state"), second = StringToCFString(u"/b");
  EXPECT_EQ(Send(ApplicationEvent::OpenFile, first.get()), 1);
  EXPECT_EQ(Application->PendingFileName, u"/songs/é.state");
  Application->OnOpenFile = On<&Opener::Open>(&opener);
  EXPECT_EQ(Send(ApplicationEvent::OpenFile, second.get()), 0);
  EXPECT_EQ(opener.Name, u"/b");
  opener.Opens = false;
  EXPECT_EQ(Send(ApplicationEvent::OpenFile, second.get()), 1);
  EXPECT_EQ(Application->PendingFileName, u"/songs/é.state");
}

TEST_F(ApplicationEvents, CallTheirHandlers) {
  Counter activated, deactivated, launched, notice;
  Application->OnActivate = activated.Event();
  Application->OnDeactivate = deactivated.Event();
  Application->OnFinishedLaunching = launched.Event();
  Application->OnNotice = notice.Event();
  const std::size_t timers = Application->Components().size();
  for (const int kind : {ApplicationEvent::Activated, ApplicationEvent::Deactivated, ApplicationEvent::Notice,
                         ApplicationEvent::FinishedLaunching, 999, 1010}) {
    Send(kind);
  }
  EXPECT_EQ(activated.Calls, 1);
  EXPECT_EQ(deactivated.Calls, 1);
  EXPECT_EQ(launched.Calls, 1);
  EXPECT_EQ(notice.Calls, 1);
  EXPECT_EQ(Application->Components().size(), timers) << "one idle timer is enough";
  Application->OnDeactivate = {};
}

class ApplicationObject : public WindowTest {};

TEST_F(ApplicationObject, MinimizesAndRestoresAllWindows) {
  struct Listener {
    int Restored = 0;
    void Restore(TObject*) { ++Restored; }
  } listener;
  Application->OnRestore = On<&Listener::Restore>(&listener);
  TForm *main = ShowForm({0, 0, 100, 100}), *palette = ShowForm({100, 0, 200, 100});
  Application->SetMainForm(main);
  const auto shown = [](const TForm* form) { return ObjectGetPropBool(form->NativeWindow(), WindowProp::Visible); };
  const auto state = [main] { return ObjectGetPropInt(main->NativeWindow(), WindowProp::State); };
  Application->Minimize();
  EXPECT_EQ(state(), WindowState::Minimized);
  EXPECT_FALSE(shown(palette));
  EXPECT_EQ(listener.Restored, 0);
  Application->Restore();
  EXPECT_EQ(state(), WindowState::Normal);
  EXPECT_TRUE(shown(palette));
  EXPECT_TRUE(main->Active());
  EXPECT_EQ(listener.Restored, 1);

  Application->Minimize();
  ObjectSetPropInt(main->NativeWindow(), WindowProp::State, WindowState::Normal);  // as the user does
  EXPECT_EQ(main->WindowState(), wsNormal);
  EXPECT_TRUE(shown(palette));
  EXPECT_EQ(listener.Restored, 2);
  Application->OnRestore = {};
}

TEST_F(ApplicationObject, AdoptsTheHostsApplicationOnlyOnce) {
  const BridgeHandle first = Cocoa.QNApplicationCreate(), second = Cocoa.QNApplicationCreate();
  Application->AdoptExternalHandle(Application->Handle());
  EXPECT_FALSE(Application->HostHandleAdopted());
  Application->AdoptExternalHandle(first);
  EXPECT_EQ(Application->Handle(), first);
  Application->AdoptExternalHandle(second);
  EXPECT_EQ(Application->Handle(), first);
  EXPECT_EQ(&GlobalState(), Cocoa.QNApplicationGetGlobalState(first));
  auto* timer = dynamic_cast<TTimer*>(Application->Components().front());
  ASSERT_TRUE(timer);
  EXPECT_TRUE(RunUntil([timer] { return !timer->Enabled(); })) << "the host has its own idle processing";
  Cocoa.QNApplicationRelease(first);
  Cocoa.QNApplicationRelease(second);
}

TEST_F(ApplicationObject, NotifiesControlsThatTheMouseEntersAndLeaves) {
  TForm* form = ShowForm({0, 0, 200, 100});
  auto* a = New<TControl>(form);
  a->SetParent(form);
  a->SetBounds(0, 0, 50, 50);
  a->SetHint(u"short|long");
  Mouse(form, MouseAction::Move, 10, 10);
  Application->Idle();
  EXPECT_TRUE(a->MouseInControl());
  EXPECT_TRUE(form->MouseInControl());
  EXPECT_EQ(Application->Hint(), u"long");
  Mouse(form, MouseAction::Move, 100, 10);
  Application->Idle();
  EXPECT_FALSE(a->MouseInControl());
  EXPECT_EQ(Application->Hint(), u"");
  Mouse(form, MouseAction::Move, 10, 10);
  Application->Idle();
  a->Free();
  EXPECT_EQ(GlobalState().MouseControl, nullptr);
  Application->Idle();
  form->Free();
}

TEST_F(ApplicationObject, PassesExceptionsOfHandlersToOnException) {
  struct Listener {
    String Message;
    void Fail(TObject*) { throw EInvalidOperation("no"); }
    void Stop(TObject*) { throw EAbort("silent"); }
    void Exception(TObject*, const meshlo::Exception& e) { Message = e.Message(); }
  } listener;
  Application->OnException = On<&Listener::Exception>(&listener);
  TForm* form = ShowForm({0, 0, 200, 100});
  form->OnClick = On<&Listener::Fail>(&listener);
  Click(form, 5, 5);
  EXPECT_EQ(listener.Message, u"no");
  listener.Message.clear();
  form->OnClick = On<&Listener::Stop>(&listener);
  Click(form, 5, 5);
  EXPECT_EQ(listener.Message, u"");
  form->Free();
}

class DataModules : public WindowTest {};

TEST_F(DataModules, AreBuiltFromFormDefinitionsAndListed) {
  struct Listener {
    String Message;
    void Failed(TObject*, const Exception& e) { Message = e.Message(); }
  } listener;
  Application->OnException = On<&Listener::Failed>(&listener);
  Counter destroyed;
  auto* module = New<TShared>(nullptr);
  module->OnDestroy = destroyed.Event();
  EXPECT_TRUE(module->TimerThere);
  EXPECT_EQ(listener.Message, u"reported, no more");
  EXPECT_EQ(Screen->DataModules(), std::vector<TDataModule*>{module});
  module->Free();
  EXPECT_EQ(destroyed.Calls, 1);
  EXPECT_TRUE(Screen->DataModules().empty());
}

class FormSettings : public WindowTest {};

TEST_F(FormSettings, DecideWhenOnCreateIsCalled) {
  for (const bool old : {false, true}) {
    TOrdered::Old = old;
    TOrdered::Order.clear();
    New<TOrdered>(nullptr)->Free();
    EXPECT_EQ(TOrdered::Order, old ? "create built going destroy " : "built create destroy going ");
  }
}

TEST_F(FormSettings, KeepSheetOfGlassWhileAMarginIsWholeWindow) {
  auto* form = New<TForm>(nullptr);
  Counter changes;
  TGlassFrame& glass = form->GlassFrame;
  glass.OnChange = changes.Event();
  glass.SetExtendedFrame(1, TGlassFrame::WholeWindow);
  EXPECT_TRUE(glass.SheetOfGlass());
  glass.SetSheetOfGlass(false);
  EXPECT_TRUE(glass.SheetOfGlass());
  EXPECT_EQ(changes.Calls, 1);
  auto* other = New<TForm>(nullptr);
  other->GlassFrame.Assign(&glass);
  EXPECT_EQ(other->GlassFrame.Top(), TGlassFrame::WholeWindow);
  glass.SetExtendedFrame(1, 0);
  glass.SetSheetOfGlass(false);
  EXPECT_FALSE(glass.SheetOfGlass());
}

TEST_F(FormSettings, EndFullScreenWhenTheFormIsFreed) {
  TForm* form = ShowForm({10, 10, 200, 100});
  EXPECT_FALSE(form->ToggleFullScreen(true)) << "not requested yet";
  EXPECT_TRUE(form->ToggleFullScreen(false));
  EXPECT_TRUE(TCustomForm::FullScreenActive());
  form->Free();
  EXPECT_FALSE(TCustomForm::FullScreenActive());
}
