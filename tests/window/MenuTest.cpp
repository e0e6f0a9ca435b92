#include "support/WindowFixture.h"
#include "window/Action.h"
#include "window/ImageList.h"
#include "window/KeyCodes.h"
#include "window/Menu.h"
#include "window/ShortCut.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class TDocument : public TControl {
  MESHLO_CLASS(TDocument, TControl)
 public:
  TCustomAction* Handled = nullptr;
  bool ExecuteAction(TCustomAction* action) override { return (Handled = action) != nullptr; }
};
MESHLO_DEFINE_CLASS(TDocument)

}  // namespace

TEST(ShortCuts, ReadAndShowTexts) {
  struct Case {
    StringView Text;
    TShortCut Code;
    StringView Shown;
  };
  const Case cases[] = {{u"Ctrl+S", 0x4053, u"Ctrl+S"},
                        {u"^F5", 0x4074, u"Ctrl+F5"},
                        {u"shift+alt+del", 0xA02E, u"Shift+Alt+Del"},
                        {u"alt+^f12", 0xC07B, u"Ctrl+Alt+F12"},
                        {u"ctrl+shift+pgdn", 0x6022, u"Shift+Ctrl+PgDn"},
                        {u"0", 0x30, u"0"},
                        {u"Cmd+S", 0, u""},
                        {u"Ctrl+", 0, u""}};
  for (const Case& c : cases) {
    EXPECT_EQ(TextToShortCut(c.Text), c.Code) << ToUtf8(c.Text);
    EXPECT_EQ(ShortCutToText(c.Code), c.Shown) << ToUtf8(c.Text);
  }
  EXPECT_EQ(ShortCutToText(0xE070), u"Shift+Ctrl+Alt+F1");
  EXPECT_EQ(ShortCutToText(0x2060), u"Shift+0");
  EXPECT_EQ(ShortCutToText(0x405B), u"");
  EXPECT_EQ(ShortCut(256, ssShift), 0);
}

TEST(ShortCuts, FindAndStripHotkeyMarks) {
  EXPECT_EQ(StripHotkeys(u"&Save && &go&"), u"Save & go");
  EXPECT_EQ(GetHotkey(u"&Save && &go"), u'g');
  EXPECT_EQ(GetHotkey(u"R&&B"), 0);
  EXPECT_TRUE(IsAccel('S', u"&save"));
}

TEST(KeyCodes, DependOnTheKeyThenItsCharacterThenItsPlace) {
  EXPECT_EQ(MacKeyCodeToVK(123, 0), VK_LEFT);
  EXPECT_EQ(MacKeyCodeToVK(0, 'q'), 'Q') << "another layout";
  EXPECT_EQ(MacKeyCodeToVK(0, 0x444), 'A') << "a layout without Latin letters";
  EXPECT_EQ(MacKeyCodeToVK(10, 0xA7), 255);
  EXPECT_EQ(MacKeyCodeToVK(82, '0'), VK_NUMPAD0);
  EXPECT_EQ(MacKeyCodeToScanCode(0), 30);
  EXPECT_EQ(MacKeyCodeToScanCode(60), 54);
}

class Menus : public WindowTest {
 protected:
  struct Listener {
    int Clicks = 0;
    TMenuItem* Last = nullptr;
    void Click(TObject* sender) {
      ++Clicks;
      Last = dynamic_cast<TMenuItem*>(sender);
    }
    TComponent* Clicked = nullptr;
    void NoteClicked(TObject*) { Clicked = TCustomAction::ActionComponent; }
    void FreeSender(TObject* sender) { sender->Free(); }
    void FreeMenu(TObject* sender) {
      ++Clicks;
      static_cast<TMenuItem*>(sender)->GetParentMenu()->Free();
    }
  };

  void SetUp() override {
    WindowTest::SetUp();
    menu_ = New<TPopupMenu>(nullptr);
  }

  TMenuItem* Add(const String& caption, TMenuItem* parent = nullptr) {
    auto* item = New<TMenuItem>(menu_);
    item->SetCaption(caption);
    item->OnClick = On<&Listener::Click>(&listener_);
    (parent ? parent : menu_->Items())->Add(item);
    return item;
  }
  std::vector<String> Captions() {
    std::vector<String> captions;
    for (int i = 0; i < menu_->Items()->Count(); ++i) captions.push_back((*menu_->Items())[i]->Caption());
    return captions;
  }
  static TWMKey KeyMessage(TShortCut shortCut) {
    std::uint16_t key;
    TShiftState shift;
    ShortCutToKey(shortCut, key, shift);
    return {WM_KEYDOWN, 0, key, ShiftStateToKeyData(shift), 0};
  }

  Listener listener_;
  TPopupMenu* menu_ = nullptr;
};

TEST_F(Menus, GiveEachItemItsOwnHotkey) {
  for (const char16_t* caption : {u"Open", u"Options", u"Close", u"-", u"&Save", u"&Save As"}) Add(caption);
  EXPECT_TRUE(menu_->Items()->InternalRethinkHotkeys(false));
  EXPECT_EQ(Captions(), (std::vector<String>{u"&Open", u"O&ptions", u"&Close", u"-", u"&Save", u"S&ave As"}));
  menu_->Free();
}

TEST_F(Menus, HideUnnecessarySeparators) {
  for (const char16_t* caption : {u"-", u"A", u"-", u"-x", u"B", u"-"}) Add(caption);
  menu_->Items()->RethinkLines();
  std::vector<bool> visible;
  for (int i = 0; i < 6; ++i) visible.push_back((*menu_->Items())[i]->Visible());
  EXPECT_EQ(visible, (std::vector<bool>{false, true, false, true, true, false}));
  menu_->Free();
}

TEST_F(Menus, KeepGroupsInOrderAndOneRadioItemChecked) {
  TMenuItem *a = Add(u"a"), *b = Add(u"b"), *c = Add(u"c");
  for (TMenuItem* item : {a, b, c}) item->SetRadioItem(true);
  a->SetChecked(true);
  b->SetChecked(true);
  EXPECT_FALSE(a->Checked());
  c->SetGroupIndex(2);
  c->SetChecked(true);
  EXPECT_TRUE(b->Checked());
  b->SetGroupIndex(1);
  a->SetGroupIndex(1);
  EXPECT_THROW(c->SetGroupIndex(0), EMenuError);
  EXPECT_EQ(c->GroupIndex(), 2);
  EXPECT_THROW(menu_->Items()->Add(a), EMenuError);
  a->SetMenuIndex(1000);
  EXPECT_EQ(a->MenuIndex(), 2);
  menu_->Free();
}

TEST_F(Menus, PopUpAndClickTheChosenItem) {
  Add(u"&First");
  TMenuItem* sub = Add(u"More");
  TMenuItem* inner = Add(u"Inner", sub);
  inner->AutoCheck = true;
  Cocoa.QNPrepareMenu(StringToCFString(u"Inner").get());
  menu_->Popup(10, 20);
  EXPECT_EQ(listener_.Last, inner);
  EXPECT_TRUE(inner->Checked());
  EXPECT_EQ(menu_->PopupPoint(), (TPoint{10, 20}));

  inner->SetCaption(u"Renamed");
  Cocoa.QNPrepareMenu(StringToCFString(u"Renamed").get());
  menu_->Popup(10, 20);
  EXPECT_EQ(listener_.Clicks, 2);
  inner->SetEnabled(false);
  inner->Click();
  EXPECT_EQ(listener_.Clicks, 2);
  EXPECT_FALSE(inner->Checked());
  menu_->Free();
}

TEST_F(Menus, MayBeFreedByTheirHandlers) {
  Add(u"Delete")->OnClick = On<&Listener::FreeMenu>(&listener_);
  Cocoa.QNPrepareMenu(StringToCFString(u"Delete").get());
  menu_->Popup(0, 0);
  EXPECT_EQ(listener_.Clicks, 1);

  menu_ = New<TPopupMenu>(nullptr);
  TMenuItem* item = Add(u"Delete");
  item->SetShortCut(0x4044);
  item->OnClick = On<&Listener::FreeMenu>(&listener_);
  TWMKey key = KeyMessage(0x4044);
  EXPECT_TRUE(menu_->HandleShortCut(key));
  EXPECT_EQ(listener_.Clicks, 2);

  menu_ = New<TPopupMenu>(nullptr);
  menu_->OnPopup = On<&Listener::FreeSender>(&listener_);
  menu_->Popup(0, 0);
}

TEST_F(Menus, ShortCutsClickAllItemsDownToTheirOwn) {
  struct Builder {
    TPopupMenu* Menu;
    TNotifyEvent Click;
    int Opened = 0;
    void Open(TObject*) {
      ++Opened;
      Menu->Items()->Clear();
      auto* item = New<TMenuItem>(Menu);
      item->SetShortCut(0x4053);
      item->OnClick = Click;
      Menu->Items()->Add(item);
    }
  } builder{menu_, On<&Listener::Click>(&listener_)};
  menu_->OnPopup = On<&Builder::Open>(&builder);
  TMenuItem* hidden = Add(u"hidden");
  hidden->SetShortCut(0x4053);
  TWMKey key = KeyMessage(0x4053);
  EXPECT_TRUE(menu_->HandleShortCut(key));
  EXPECT_EQ(builder.Opened, 1);
  EXPECT_EQ(listener_.Clicks, 1) << "the item that was created when the menu opened";

  menu_->OnPopup = {};
  menu_->Items()->Clear();
  hidden = Add(u"hidden");
  TMenuItem* visible = Add(u"visible");
  hidden->SetShortCut(0x4053);
  visible->SetShortCut(0x4053);
  hidden->SetVisible(false);
  EXPECT_TRUE(menu_->HandleShortCut(key));
  EXPECT_EQ(listener_.Last, visible);
  visible->SetEnabled(false);
  listener_.Clicks = 0;
  EXPECT_TRUE(menu_->HandleShortCut(key)) << "found, but not clicked";
  EXPECT_EQ(listener_.Clicks, 0);
  menu_->Free();
}

TEST_F(Menus, CommandsForFreedItemsAreDropped) {
  TMenuItem* item = Add(u"a");
  const auto send = [](std::uint16_t command, const TMenuItem* target) {
    PostMessage(GetPopupListWindow(), WM_COMMAND, command, reinterpret_cast<std::int64_t>(target));
    RunFor(std::chrono::milliseconds(5));
  };
  send(item->Command(), item);
  EXPECT_EQ(listener_.Clicks, 1);
  const std::uint16_t command = item->Command();
  item->Free();
  TMenuItem* other = Add(u"b");
  EXPECT_EQ(other->Command(), command);
  send(command, other + 1);
  EXPECT_EQ(listener_.Clicks, 1);
  menu_->Free();
}

TEST_F(Menus, OpenForTheRightButtonAndHandleShortCuts) {
  TForm* form = ShowForm({0, 0, 100, 100});
  form->SetPopupMenu(menu_);
  TMenuItem* item = Add(u"Entry");
  item->SetShortCut(0x4053);
  Cocoa.QNPrepareMenu(StringToCFString(u"Entry").get());
  Click(form, 30, 30, 1);
  EXPECT_EQ(listener_.Clicks, 1);
  EXPECT_EQ(menu_->PopupComponent(), form);
  EXPECT_TRUE(PressKey(form, MacKey::S, U's', MouseFlag::Command));
  EXPECT_EQ(listener_.Clicks, 2);
  menu_->Free();
  EXPECT_EQ(form->PopupMenu(), nullptr);
  form->Free();
}

TEST_F(Menus, HandleTheShortCutsOfTheirForm) {
  TForm* form = ShowForm({0, 0, 100, 100});
  auto* main = New<TMainMenu>(form);
  form->SetMenu(main);
  TMenuItem* item = Add(u"Save", main->Items());
  item->SetShortCut(0x4053);
  EXPECT_TRUE(PressKey(form, MacKey::S, U's', MouseFlag::Command));
  EXPECT_EQ(listener_.Last, item);
  main->Free();
  EXPECT_FALSE(PressKey(form, MacKey::S, U's', MouseFlag::Command));
  form->Free();
  menu_->Free();
}

TEST_F(Menus, ReplaceGroupsByThoseOfAMergedMenu) {
  const auto add = [this](const String& caption, std::uint8_t group, TMenu* menu) {
    TMenuItem* item = Add(caption, menu->Items());
    item->SetGroupIndex(group);
    return item;
  };
  auto* other = New<TPopupMenu>(nullptr);
  for (const auto& [caption, group] : {std::pair(u"a0", 0), {u"a1", 1}, {u"a3", 3}}) add(caption, group, menu_);
  add(u"b1", 1, other);
  TMenuItem* last = add(u"b2", 2, other);
  last->SetShortCut(0x4053);
  menu_->Items()->MergeWith(other->Items());
  const auto shown = [this] {
    String text;
    for (const TMenuItem* item : menu_->Items()->MergedItems()) text += StripHotkeys(item->Caption()) + u" ";
    return text;
  };
  EXPECT_EQ(shown(), u"a0 b1 b2 a3 ");
  Cocoa.QNPrepareMenu(StringToCFString(u"b2").get());
  menu_->Popup(0, 0);
  EXPECT_EQ(listener_.Last, last);
  TWMKey key = KeyMessage(0x4053);
  EXPECT_TRUE(menu_->HandleShortCut(key));
  EXPECT_EQ(listener_.Clicks, 2);
  last->SetCaption(u"new");
  Cocoa.QNPrepareMenu(StringToCFString(u"new").get());
  menu_->Popup(0, 0);
  EXPECT_EQ(listener_.Clicks, 3);
  other->Free();
  EXPECT_EQ(shown(), u"a0 a1 a3 ");
  menu_->Free();
}

TEST_F(Menus, ProvideImagesForTheirItems) {
  struct Drawer {
    std::string Log;
    void Draw(TObject*, TCanvas*, const TRect&, bool selected) { Log += selected ? "selected " : "plain "; }
    void Changed(TObject*, TMenuItem*, bool) { Log += "changed "; }
  } drawer;
  auto* images = New<TCustomImageList>(nullptr);
  TMenuItem* sub = Add(u"More");
  TMenuItem* inner = Add(u"Inner", sub);
  inner->OnDrawItem = On<&Drawer::Draw>(&drawer);
  inner->AdvancedDrawItem(nullptr, {}, 1);
  EXPECT_EQ(drawer.Log, "") << "without images, items are not drawn by events";
  menu_->SetImages(images);
  EXPECT_EQ(inner->GetImageList(), images);
  inner->AdvancedDrawItem(nullptr, {}, 1);
  EXPECT_EQ(drawer.Log, "selected ");
  drawer.Log.clear();
  menu_->Items()->GetHandle();
  EXPECT_EQ(menu_->FindItemOfMenu(sub->GetHandle()), sub);
  menu_->OnChange = On<&Drawer::Changed>(&drawer);
  images->Add(nullptr, nullptr);
  EXPECT_NE(drawer.Log, "");
  auto* others = New<TCustomImageList>(nullptr);
  sub->SetSubMenuImages(others);
  EXPECT_EQ(inner->GetImageList(), others);
  others->Free();
  images->Free();
  EXPECT_EQ(inner->GetImageList(), nullptr);
  menu_->Free();
}

TEST_F(Menus, ActionsAreUpdatedWhenIdle) {
  struct Updater {
    int Updates = 0;
    void Update(TObject* action) {
      ++Updates;
      static_cast<TCustomAction*>(action)->SetEnabled(Updates > 1);
    }
  } updater;
  TForm* form = ShowForm({0, 0, 100, 100});
  auto* action = New<TCustomAction>(form);
  action->OnUpdate = On<&Updater::Update>(&updater);
  action->SetOnExecute(On<&Listener::Click>(&listener_));
  auto* button = New<TControl>(form);
  button->SetParent(form);
  button->SetAction(action);
  Application->Idle();
  EXPECT_EQ(updater.Updates, 1);
  EXPECT_FALSE(action->Enabled());
  form->Free();
  menu_->Free();
}

TEST_F(Menus, ActionsWithoutAHandlerAreOfferedToControls) {
  TForm* form = ShowForm({0, 0, 100, 100});
  auto* document = New<TDocument>(form);
  document->SetParent(form);
  const Owned<TCustomAction> action(New<TCustomAction>(nullptr));
  EXPECT_TRUE(action->Execute());
  EXPECT_EQ(document->Handled, action.get());
  document->Hide();
  EXPECT_FALSE(action->Execute());
  form->Free();
  menu_->Free();
}

TEST_F(Menus, ActionsHandledByTheirListStayEnabled) {
  struct Handler {
    int Runs = 0;
    void Execute(TCustomAction*, bool& handled) { handled = ++Runs > 0; }
  } handler;
  Owned<TCustomActionList> list(New<TCustomActionList>(nullptr));
  list->OnExecute = On<&Handler::Execute>(&handler);
  auto* action = New<TCustomAction>(nullptr);
  action->SetActionList(list.get());
  EXPECT_TRUE(action->Execute() && action->Execute());
  EXPECT_EQ(handler.Runs, 2);
  menu_->Free();
}

TEST_F(Menus, HandlersMayFreeTheirAction) {
  struct Handler {
    void Free(TObject* action) { action->Free(); }
    void Offer(TCustomAction* action, bool&) { action->Free(); }
  } handler;
  const TNotifyEvent free = On<&Handler::Free>(&handler);
  const Owned<TCustomActionList> list(New<TCustomActionList>(nullptr));
  const std::function<void(TCustomAction&)> cases[] = {
      [&](TCustomAction& action) { action.OnUpdate = free; },
      [&](TCustomAction& action) { action.OnChange = free; },
      [&](TCustomAction&) { list->OnUpdate = On<&Handler::Offer>(&handler); },
      [&](TCustomAction&) { list->OnExecute = On<&Handler::Offer>(&handler); },
      [&](TCustomAction&) { Application->OnActionUpdate = On<&Handler::Offer>(&handler); },
      [&](TCustomAction&) { Application->OnActionExecute = On<&Handler::Offer>(&handler); },
  };
  for (const auto& prepare : cases) {
    auto* const action = New<TCustomAction>(nullptr);
    action->SetActionList(list.get());
    action->AutoCheck = true;
    prepare(*action);
    action->Execute();
    EXPECT_TRUE(list->Actions().empty());
    list->OnUpdate = list->OnExecute = nullptr;
    Application->OnActionUpdate = Application->OnActionExecute = nullptr;
  }
  menu_->Free();
}

TEST_F(Menus, ToolTipsShowTheShortCutOfTheAction) {
  TForm* form = ShowForm({0, 0, 100, 100});
  auto* action = New<TCustomAction>(form);
  action->SetHint(u"Save|Writes the project");
  action->SetShortCut(0x4053);
  auto* button = New<TWinControl>(form);
  button->SetParent(form);
  button->SetShowHint(true);
  button->SetAction(action);
  const auto toolTip = [&] { return ObjectGetPropString(button->Handle(), ViewProp::ToolTip); };
  EXPECT_EQ(toolTip(), u"Save (Ctrl+S)");
  Application->HintShortCuts = false;
  button->SetHint(u"Keep");
  EXPECT_EQ(toolTip(), u"Keep");
  form->Free();
  menu_->Free();
}

TEST_F(Menus, CopyTheStateOfTheirAction) {
  auto* list = New<TCustomActionList>(nullptr);
  auto* action = New<TCustomAction>(nullptr);
  action->SetActionList(list);
  action->SetCaption(u"Save");
  action->SetShortCut(0x4053);
  action->SetOnExecute(On<&Listener::Click>(&listener_));
  TMenuItem* item = Add(u"old");
  item->OnClick = {};
  item->SetAction(action);
  EXPECT_EQ(item->Caption(), u"Save");
  EXPECT_EQ(item->ShortCut(), 0x4053);
  action->OnUpdate = On<&Listener::NoteClicked>(&listener_);
  item->Click();
  EXPECT_EQ(listener_.Clicks, 1);
  EXPECT_EQ(listener_.Clicked, item);
  action->Update();
  EXPECT_EQ(listener_.Clicked, nullptr);
  action->SetCaption(u"New");
  EXPECT_EQ(item->Caption(), u"Save") << "copied only once";

  action->AutoCheck = true;
  action->GroupIndex = 2;
  action->Execute();
  action->Execute();
  EXPECT_TRUE(action->Checked()) << "one of a group stays checked";
  action->SetEnabled(false);
  EXPECT_FALSE(action->Execute());
  action->SetEnabled(true);
  action->SecondaryShortCuts = {TextToShortCut(u"Ctrl+Shift+N")};
  TWMKey key = KeyMessage(0x604E);
  EXPECT_TRUE(list->HandleShortCut(key));

  auto* second = New<TCustomAction>(nullptr);
  second->SetActionList(list);
  second->SetIndex(-5);
  EXPECT_EQ(action->Index(), 1);
  second->SetIndex(1000);
  EXPECT_EQ(action->Index(), 0);
  Owned<TCustomImageList> images(New<TCustomImageList>(nullptr));
  list->SetImages(images.get());
  list->OnChange = On<&Listener::Click>(&listener_);
  listener_.Clicks = 0;
  images->Add(nullptr, nullptr);
  action->SetCategory(u"File");
  EXPECT_EQ(listener_.Clicks, 2);
  images.reset();
  EXPECT_EQ(list->Images(), nullptr);
  list->Free();
  EXPECT_EQ(item->Action(), nullptr);
  menu_->Free();
}
