/*
 * Tests popup menus from the building of their items to the choice of one by mouse, keyboard,
 * wheel or host controls. A menu runs its own event loop and returns only when it has closed, so
 * the steps of a test run inside that loop, either through Open or through functions queued before
 * the call. Handlers write to a log whose text proves both what was called and in which order.
 * Further tests cover menus that are freed, hidden or interrupted while open, their place on the
 * screen, and the buttons and menu bars that open them.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "support/MenuFixture.h"
#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/menus/NewMenu.h"
#include "window/KeyCodes.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

/// Returns the items as "caption", "caption(sub-items)" and, for the default item, "*caption".
String Outline(const TMenuItem* parent) {
  String text;
  for (int i = 0; i < parent->Count(); ++i) {
    const TMenuItem* item = parent->Items(i);
    // A space goes between items but not before the first, so an outline can be compared as one
    // string.
    text += (i ? u" " : u"") + String(item->Default() ? u"*" : u"") + item->Caption();
    if (item->Count() > 0) text += u"(" + Outline(item) + u")";
  }
  return text;
}

String OutlineOf(std::initializer_list<StringView> lines, TMenuPathStyle style, TMenuStringOptions options = 0) {
  const Owned<TQuickMenuItem> root(New<TQuickMenuItem>(nullptr));
  // This item exists before the lines are added, so the outlines also show that new items go after
  // the existing ones.
  InsertQuickMenuItem(root.get(), -1, u"first", {});
  TStringList list;
  for (const StringView line : lines) list.Add(line);
  AddQuickMenuItemsFromStrings(root.get(), list, style, 100, {}, {}, options);
  return Outline(root.get());
}

}  // namespace

TEST(QuickMenuItems, AreCreatedFromLinesWithFolders) {
  using enum TMenuPathStyle;
  // The part before a slash becomes a folder, which lines with the same folder share. A line that
  // reads "Default" becomes the default item.
  EXPECT_EQ(OutlineOf({u"A/x", u"A/y", u"B", u"Default"}, SubMenus), u"first A(x y) B *Default");
  // Sub-menus come before plain items at each level, so A precedes B although B was the first
  // line.
  EXPECT_EQ(OutlineOf({u"B", u"A/C/x", u"D", u"A/C/y", u"A/z"}, SubMenus), u"first A(C(x y) z) B D");
  // With titles a folder becomes a heading inside the same menu. Items without a folder must come
  // before the first heading, or they would seem to belong to it.
  EXPECT_EQ(OutlineOf({u"A/x", u"B/y", u"A/z", u"w"}, Titles), u"first w -A x z -B y");
  // Only the first folder of a path becomes a title here, while deeper ones still become
  // sub-menus.
  EXPECT_EQ(OutlineOf({u"A/B/x", u"C/y", u"A/z"}, TitlesAndMenus), u"first -A B(x) z -C y");
  // The ampersand is doubled, because a single one would mark the next letter as a hotkey.
  EXPECT_EQ(OutlineOf({u"R&B/x"}, Titles), u"first -R&&B x");
  // Only the last extension of the item itself is removed: "c.d.ovs" becomes "c.d", and the folder
  // "A.b" keeps its dot.
  EXPECT_EQ(OutlineOf({u"a.ovs", u"A.b/c.d.ovs", u"-"}, SubMenus, msNoExtension), u"first A.b(c.d) a -");
  // A and E hold a single item each, so these items move up and the folders vanish. B has two
  // items and C has a sub-menu, so both stay.
  EXPECT_EQ(OutlineOf({u"A/z", u"B/x", u"B/y", u"C/D/b", u"E/a"}, SubMenus, msCollapse), u"first B(x y) C(D(b)) a z");
}

TEST(QuickMenuItems, DistinguishSeparatorsAndTitles) {
  const Owned<TQuickMenuItem> root(New<TQuickMenuItem>(nullptr));
  const auto shown = [&] {
    root->RethinkLines();
    String text;
    for (int i = 0; i < root->Count(); ++i) text += root->Items(i)->Visible() ? u"1" : u"0";
    return text;
  };
  // A caption of "-" is a line, and text after the dash makes it a title.
  for (const char16_t* caption : {u"-", u"-Title", u"-", u"a", u"-", u"-Other", u"b", u"-", u"-", u"c", u"-"})
    InsertQuickMenuItem(root.get(), -1, caption, {});
  // Lines at the start and the end are hidden as well, and of the two adjacent lines before "c"
  // only the second one is shown.
  EXPECT_EQ(shown(), u"01010110110") << "lines beside a title are hidden";
  auto* plain = static_cast<TQuickMenuItem*>(root->Items(1));
  EXPECT_EQ(GetSeparatorKind(plain), TSeparatorKind::Title);
  // With this flag the leading dash is ordinary text, so the same item can be selected.
  plain->Flags = qmfNormalCaption;
  EXPECT_EQ(GetSeparatorKind(plain), TSeparatorKind::None);
  EXPECT_TRUE(IsSelectableItem(plain));
}

class QuickMenus : public MenuTest {
 protected:
  // Each click ends with a full stop and each closing adds an exclamation mark, so the log also
  // shows their order.
  struct Listener {
    String Log;
    void Click(TObject* sender) { Log += StripHotkeys(static_cast<TMenuItem*>(sender)->Caption()) + u"."; }
    void Select(TObject*, TMenuItem* item) { Log += item ? item->Caption() : u"closed"; }
    void Close(TObject*) { Log += u"!"; }
  };
  void SetUp() override {
    MenuTest::SetUp();
    // The indices used below are 0 One, 1 Two, 2 a line, 3 Three, 4 Off and 5 More. Off is
    // disabled, and More gets the sub-menu.
    for (const char16_t* caption : {u"One", u"&Two", u"-", u"Three", u"Off", u"More"})
      AddItem(caption, nullptr, On<&Listener::Click>(&listener_));
    Item(4)->SetEnabled(false);
    Item(5)->OnClick = {};  // would be called whenever the sub-menu opens
    for (const char16_t* caption : {u"Tic", u"Tac", u"Toe"})
      AddItem(caption, Item(5), On<&Listener::Click>(&listener_));
  }
  TQuickMenuItem* Item(int index) { return static_cast<TQuickMenuItem*>(Menu->Items()->Items(index)); }

  void Point(TQuickPopupMenuWindow* window, int index) { Use(window, index, MouseAction::Move); }
  // Moves to the item before pressing, as a real mouse would, so the item is selected when the
  // button goes down.
  void Press(TQuickPopupMenuWindow* window, int index, int button = 0) {
    const TControlWatch kept(window);
    Use(window, index, MouseAction::Move);
    Use(window, index, MouseAction::Down, button);
    Use(window, index, MouseAction::Up, button);
  }
  void Use(TQuickPopupMenuWindow* window, int index, std::int64_t action, int button = 0) {
    // PointOf gives a place on the screen, while mouse events take coordinates of their window.
    const TPoint at = window->ScreenToClient(PointOf(window, index));
    Mouse(window, action, at.X, at.Y, button);
  }
  void Keys(std::initializer_list<std::pair<std::int64_t, char32_t>> keys) {
    for (const auto& [code, character] : keys) PressKey(Form, code, character);
  }
  // Gives an empty text when no menu is open or nothing is selected, so it can also be called
  // after the menu has closed.
  String Selected() { return Top() && Top()->SelectedItem() ? StripHotkeys(Top()->SelectedItem()->Caption()) : u""; }

  Listener listener_;
};

namespace {
// Each pair holds a key code and the character it types, which is 0 for keys that type none.
constexpr std::pair<std::int64_t, char32_t> Up{126, 0}, Down{125, 0}, Left{123, 0}, Right{124, 0}, Return{36, 13},
    Escape{53, 27}, PageDown{121, 0}, Home{115, 0}, End{119, 0};
}

TEST_F(QuickMenus, ClickTheChosenItemAfterClosing) {
  Menu->OnCloseMenu = On<&Listener::Close>(&listener_);
  Open([&] {
    EXPECT_EQ(ActiveQuickMenu, Menu);
    EXPECT_EQ(Top()->Left(), 200);
    Press(Top(), 2);
    Press(Top(), 4);
    ASSERT_EQ(Menu->Windows().size(), 1u) << "neither a separator nor a disabled item can be chosen";
    Press(Top(), 3);
    EXPECT_EQ(Top(), nullptr);
  });
  // The menu closes before the item is clicked, so a handler never runs behind an open menu.
  EXPECT_EQ(listener_.Log, u"!Three.");
  EXPECT_EQ(ActiveQuickMenu, nullptr);
  EXPECT_EQ(GetCaptureControl(), nullptr);

  Open([&] { Mouse(Form, MouseAction::Down, 1, 1); });
  EXPECT_EQ(listener_.Log, u"!Three.!") << "a click elsewhere closes the menu";
}

TEST_F(QuickMenus, IgnoreClicksThatWereNotMeantForThem) {
  TPoint at;
  Open([&] {
    at = PointOf(Top(), 3);
    const TPoint behind = Form->ScreenToClient(at);
    // The click goes to the form, at the place where the menu now covers it. It must close the
    // menu without choosing the item that lies there.
    Click(Form, behind.X, behind.Y);
    EXPECT_EQ(Top(), nullptr) << "the click was made before the menu appeared";
  });
  EXPECT_EQ(listener_.Log, u"");
  Open([&] {
    const TPoint inMenu = Top()->ScreenToClient(at);
    // A second click so near to the last one, and so soon after it, must not choose the item under
    // it.
    Click(Top(), inMenu.X + 3, inMenu.Y - 2);
    ASSERT_NE(Top(), nullptr) << "the second half of a double-click";
    // A press on another item, farther away, counts again.
    Press(Top(), 0);
  });
  EXPECT_EQ(listener_.Log, u"One.");
}

TEST_F(QuickMenus, OpenSubMenusWhenTheMouseRests) {
  Open([&] {
    Point(Top(), 5);
    ASSERT_TRUE(RunUntil([&] { return Menu->Windows().size() == 2; }));
    TQuickPopupMenuWindow *root = Menu->Windows()[0], *sub = Menu->Windows()[1];
    EXPECT_EQ(sub->Left(), root->ItemRectOnScreen(5).Right);
    EXPECT_EQ(sub->ItemRectOnScreen(0).Top, root->ItemRectOnScreen(5).Top);
    // A sub-menu stays open while the mouse crosses other items briefly. Arriving in it selects
    // its parent item again.
    Point(root, 3);  // on the way to the sub-menu
    Point(sub, 1);
    EXPECT_EQ(root->SelectedIndex(), 5);
    // Long enough for a delayed closing to show, if crossing item 3 had started one.
    RunFor(std::chrono::milliseconds(600));
    ASSERT_EQ(Menu->Windows().size(), 2u);
    Point(root, 0);
    ASSERT_TRUE(RunUntil([&] { return Menu->Windows().size() == 1; }));
    // A press opens the sub-menu at once, without the delay of a resting mouse.
    Press(root, 5);
    ASSERT_EQ(Menu->Windows().size(), 2u);
    Press(Top(), 2);
  });
  EXPECT_EQ(listener_.Log, u"Toe.");
}

TEST_F(QuickMenus, SupportTheKeyboard) {
  struct Case {
    std::initializer_list<std::pair<std::int64_t, char32_t>> Keys;
    StringView Selected;
    std::size_t Levels;
    StringView Clicked;
  };
  // Down and Up wrap around and skip the line and the disabled item. Moving up with nothing
  // selected therefore gives More, and three steps down lead to Three.
  const Case cases[] = {{{Down}, u"One", 1, u""},
                        {{Up}, u"More", 1, u""},
                        {{Down, Down, Down}, u"Three", 1, u""},
                        {{Down, PageDown}, u"One", 1, u""},  // eight steps through four selectable items
                        {{End, Down}, u"One", 1, u""},
                        {{End, Right, Down}, u"Tac", 2, u""},
                        {{End, Return, Left}, u"More", 1, u""},
                        {{End, Right, Escape}, u"More", 1, u""},
                        {{Home, Return}, u"", 0, u"One."},
                        {{Escape}, u"", 0, u""},
                        {{{17, U't'}}, u"", 0, u"Two."},  // a hotkey comes before first letters
                        {{{46, U'm'}}, u"Tic", 2, u""},
                        {{{46, U'm'}, {17, U't'}, {17, U't'}}, u"Toe", 2, u""}};
  for (const Case& c : cases) {
    listener_.Log.clear();
    Open([&] {
      Keys(c.Keys);
      // Checked while the loop may still run, whereas clicks are checked after Open returns, since
      // they come after the closing.
      EXPECT_EQ(Selected(), c.Selected);
      EXPECT_EQ(Menu->Windows().size(), c.Levels) << ToUtf8(c.Selected);
    });
    EXPECT_EQ(listener_.Log, c.Clicked);
  }
}

TEST_F(QuickMenus, SelectItemsByTypedNames) {
  for (const char16_t* caption : {u"7. Cutoff", u"12. Cutoff 2"})
    AddItem(caption, nullptr, On<&Listener::Click>(&listener_));
  TMenuItem* folder = AddItem(u"Z");
  // Names that begin alike show whether the best match is chosen and not just the first.
  for (const char16_t* caption : {u"ZamAutoSat", u"Zam-Gate X2", u"Zam-Gate", u"Zyn"})
    AddItem(caption, folder, On<&Listener::Click>(&listener_));
  constexpr int decimalPoint = 65;  // on the number pad
  // These characters are not typed but control the timing of the test.
  constexpr char32_t pause = U'|', busy = U'#', rest = U'~', enter = 13;
  // Spaces, dashes and dots do not matter in a match, so "Zam gate-x" finds "Zam-Gate X2". If no
  // name fits, as with "zamgatz", Return chooses nothing. A leading number such as "12. " can be
  // typed or left out.
  const std::pair<std::u32string_view, StringView> cases[] = {{U"zamgate\r", u"Zam-Gate."},  // not the longer name
                                                              {U"Zam gate-x\r", u"Zam-Gate X2."},
                                                              {U"zam.gate\r", u"Zam-Gate."},
                                                              {U"zamgatz\r", u""},
                                                              {U"zamg#ate\r", u"Zam-Gate."},
                                                              {U"zz\r", u"Zam-Gate X2."},
                                                              {U"~zy|z\r", u"ZamAutoSat."},
                                                              {U"m|o\r", u"Tic."},
                                                              {U"on\r", u"One."},
                                                              {U"cutoff2\r", u"12. Cutoff 2."},
                                                              {U"12\r", u"12. Cutoff 2."},
                                                              {U"more\r\r", u"Tic."}};  // "m" has opened the sub-menu
  for (const auto& [typed, clicked] : cases) {
    listener_.Log.clear();
    Open([&, text = typed] {
      for (const char32_t character : text) {
        if (character == pause) {
          // After such a long pause the next key starts a new name, so "m|o" is not read as the
          // start of "More".
          RunFor(std::chrono::milliseconds(2000));
        } else if (character == busy) {
          // The thread sleeps without handling events, as in a busy program. This delay is not a
          // pause of the user, so the name typed so far must be kept.
          std::this_thread::sleep_for(std::chrono::milliseconds(1100));
          RunFor(std::chrono::milliseconds(20));
        } else if (character == rest) {
          Point(Top(), 5);
          ASSERT_TRUE(RunUntil([&] { return Menu->Windows().size() == 2; }));
        } else {
          // Letters are sent with key code 0, since only their character matters here. The dot
          // comes from the number pad, to show that it works in names as well.
          PressKey(Form, character == enter ? Return.first : character == U'.' ? decimalPoint : 0, character);
        }
      }
    });
    EXPECT_EQ(listener_.Log, clicked);
  }
}

TEST_F(QuickMenus, SupportTheHostsNavigationControls) {
  // Without an open menu the call returns false, so the host can handle the control itself.
  EXPECT_FALSE(QuickMenuNavigate(0, 1));
  Open([&] {
    EXPECT_TRUE(QuickMenuNavigate(0, 1));
    EXPECT_TRUE(QuickMenuNavigate(14, 1));
    // A release is reported as handled but must not move the selection, which stays on the second
    // item after two presses.
    EXPECT_TRUE(QuickMenuNavigate(13, 0)) << "the button was released";
    EXPECT_EQ(Selected(), u"Two");
    // An unused control is passed back to the host even while the menu is open.
    EXPECT_FALSE(QuickMenuNavigate(12, 1));
    EXPECT_TRUE(QuickMenuNavigate(10, 1));
  });
  EXPECT_EQ(listener_.Log, u"Two.");
}

TEST_F(QuickMenus, StayOpenAfterARightClick) {
  Item(0)->AutoCheck = true;
  Item(1)->Flags = qmfNoClose;
  Item(3)->AutoCheck = true;
  Item(3)->Flags = qmfCloseOnAutoCheck;
  Open([&] {
    Press(Top(), 0, 1);
    // Clicks with the right button are handled while the menu is still open, so both the check
    // mark and the log can be seen before it closes.
    EXPECT_TRUE(Item(0)->Checked());
    Press(Top(), 1, 1);
    EXPECT_EQ(listener_.Log, u"One.Two.");
    // The flag makes an item with a check mark close the menu even after a right click.
    Press(Top(), 3, 1);
    EXPECT_EQ(Top(), nullptr);
  });
  EXPECT_EQ(listener_.Log, u"One.Two.Three.");
  EXPECT_TRUE(Item(3)->Checked());
}

/// Handlers that free items or the whole menu, or throw an exception.
struct Saboteur {
  TQuickPopupMenu* Menu;
  void Rebuild(TObject*) {
    Menu->Items()->Clear();
    InsertQuickMenuItem(Menu->Items(), -1, u"New", {});
  }
  void Free(TObject*) {
    FreeAndNil(Menu);
    for (int i = 0; i < 3; ++i) Application->ProcessMessages();  // as a dialog does
  }
  void FreeWithWindow(TObject*, TQuickPopupMenuWindow*) { Free(nullptr); }
  void FreeWithItem(TObject*, TMenuItem* item) {
    // The event also comes without an item when the selection is cleared, which must not free the
    // menu.
    if (item) Free(nullptr);
  }
  void Throw(TObject*, TQuickPopupMenuWindow*) { throw EAbort("no"); }
};

TEST_F(QuickMenus, SurviveHandlersThatFreeThemOrThrow) {
  int rounds = 0;  // passes through the menu's loop
  // The window follows a change of the items only after some passes through the loop. The function
  // queues itself again until five entries are left, and the limit of 100 rounds makes it fail
  // rather than run forever.
  std::function<void()> close = [&] {
    if (Top()->Infos().size() != 5 && ++rounds < 100) return MainQueue::Queue(close);
    EXPECT_EQ(Top()->Infos().size(), 5u);
    CloseActiveQuickMenu();
  };
  // Popup does not return before the menu closes, so everything to be done with the open menu must
  // be queued before the call.
  MainQueue::Queue([&] {
    Item(0)->Free();
    Point(Top(), 0);  // the freed item is still shown
    MainQueue::Queue(close);
  });
  Menu->Popup(200, 150);
  // Puts back the freed item, so that the indices are right for the next part.
  InsertQuickMenuItem(Menu->Items(), 0, u"One", {});

  Saboteur saboteur{Menu};
  Item(1)->Flags = qmfNoClose;
  // The handler removes the clicked item, its neighbours and the parent of the open sub-menu while
  // the click is still being handled. The sub-menu must close, and the root window must show only
  // the new item.
  Item(1)->OnClick = On<&Saboteur::Rebuild>(&saboteur);
  Open([&] {
    Press(Top(), 5);
    Press(Menu->Windows()[0], 1, 1);
    ASSERT_EQ(Menu->Windows().size(), 1u);
    ASSERT_EQ(Top()->Infos().size(), 1u);
    Point(Top(), 0);
    EXPECT_EQ(Selected(), u"New");
    // The window may still know items that are gone, so the press afterwards must not reach one of
    // them.
    Menu->Items()->Clear();
    Settle();
    Press(Top(), 0);
  });

  InsertQuickMenuItem(Menu->Items(), -1, u"Any", {});
  // An exception while the window opens must not leave the menu marked as active, or no other menu
  // could open normally.
  Menu->OnOpenWindow = On<&Saboteur::Throw>(&saboteur);
  Menu->Popup(100, 100);
  EXPECT_EQ(ActiveQuickMenu, nullptr);

  // Each round frees the menu in another event, so that each place where the menu calls a handler
  // must notice that it no longer exists.
  for (int when = 0; when < 7; ++when) {
    // The menu has no owner, so the handler alone is responsible for freeing it.
    auto* menu = saboteur.Menu = New<TQuickPopupMenu>(nullptr);
    TQuickMenuItem* item = InsertQuickMenuItem(menu->Items(), -1, u"Any", {});
    TQuickMenuItem* entry = InsertQuickMenuItem(item, -1, u"Inside", {});
    entry->Flags = qmfNoClose;
    if (when == 0) menu->OnPopup = On<&Saboteur::Free>(&saboteur);
    if (when == 1) menu->OnOpenWindow = On<&Saboteur::FreeWithWindow>(&saboteur);
    if (when == 2) menu->OnCloseWindow = On<&Saboteur::FreeWithWindow>(&saboteur);
    if (when == 3) menu->OnCloseMenu = On<&Saboteur::Free>(&saboteur);
    if (when == 4) entry->OnClick = On<&Saboteur::Free>(&saboteur);
    if (when == 5) menu->OnSelectItem = On<&Saboteur::FreeWithItem>(&saboteur);
    if (when == 6) item->OnClick = On<&Saboteur::Free>(&saboteur);
    MainQueue::Queue([&] {
      // The first press opens the sub-menu with the left button, and the second uses the right
      // button on the entry inside. The loop ends early if a handler has already freed the menu.
      for (int level = 0; level < 2 && ActiveQuickMenu; ++level) Press(ActiveQuickMenu->Windows().back(), 0, level);
      CloseActiveQuickMenu();
    });
    menu->Popup(100, 100);
    Settle();
    // The handler sets this pointer to null, so the check proves that the event of this round
    // really came.
    EXPECT_EQ(saboteur.Menu, nullptr) << when;
    EXPECT_EQ(ActiveQuickMenu, nullptr) << when;
  }
  EXPECT_TRUE(RunUntil([] { return Screen->CustomForms().size() == 1; }))
      << "only the form is left, without any menu window";
}

TEST_F(QuickMenus, CloseWhenAnotherOneOpens) {
  auto* other = New<TQuickPopupMenu>(Form);
  InsertQuickMenuItem(other->Items(), -1, u"Other", On<&Listener::Click>(&listener_));
  Open([&] {
    Menu->Popup(0, 0);  // does nothing, because this menu is already open
    EXPECT_EQ(Top()->Left(), 200);
    // Runs inside the loop of the second menu, when the first one has already lost its windows.
    MainQueue::Queue([&] {
      EXPECT_EQ(ActiveQuickMenu, other);
      EXPECT_EQ(Top(), nullptr);
      Press(other->Windows()[0], 0);
    });
    other->Popup(50, 50);
  });
  EXPECT_EQ(listener_.Log, u"Other.");
}

TEST_F(QuickMenus, ReceiveTheKeysEvenIfAKeyOfAnotherMenuHasOpenedThem) {
  struct Opener {
    TQuickPopupMenu* Next;
    void Open(TObject*) { Next->Popup(50, 50); }
  } opener{New<TQuickPopupMenu>(Form)};
  InsertQuickMenuItem(opener.Next->Items(), -1, u"Next", On<&Listener::Click>(&listener_));
  Menu->OnCloseMenu = On<&Opener::Open>(&opener);
  Open([&] {
    // These keys are queued for the second menu, which opens only while the first one is closing.
    // The close call ends its loop even if the keys do not arrive.
    MainQueue::Queue([&] {
      Keys({Down, Return});
      CloseActiveQuickMenu();
    });
    Keys({Down, Return});
  });
  // The second menu opens in OnCloseMenu, which comes before the click. Its whole run therefore
  // ends before the first menu reports its own item.
  EXPECT_EQ(listener_.Log, u"Next.One.");
}

TEST_F(QuickMenus, CloseWhenTheirControlIsHiddenMovedOrFreed) {
  auto* control = Add<TQuickWinControl>({0, 0, 20, 20});
  // In each part the queued function disturbs the control or its form, and PopupEx returns only if
  // that closes the menu. A menu that misses the change would keep the test waiting.
  MainQueue::Queue([&] { Host->Hide(); });
  Menu->PopupEx(100, 100, control, nullptr);
  Host->Show();
  TForm* other = nullptr;
  MainQueue::Queue([&] {
    Settle();
    other = ShowForm({0, 0, 50, 50});  // takes the keyboard focus
  });
  Menu->PopupEx(100, 100, control, nullptr);
  other->Free();
  MainQueue::Queue([&] {
    Settle();
    Form->SetBounds(110, 100, 300, 200);  // as if dragged by its title bar
  });
  Menu->PopupEx(100, 100, control, nullptr);
  MainQueue::Queue([&] { control->Free(); });
  Menu->PopupEx(100, 100, control, nullptr);
  EXPECT_EQ(ActiveQuickMenu, nullptr);
}

TEST_F(QuickMenus, BlockGesturesOutside) {
  struct Control {
    int Gestures = 0;
    void Count(TObject*, const TGestureEventInfo&, bool& handled) {
      ++Gestures;
      handled = true;
    }
  } below;
  Form->Touch.InteractiveGestures = igZoom;
  Form->OnGesture = On<&Control::Count>(&below);
  const auto pinch = [&] {
    // A gesture has a beginning and an end, so one pinch that reaches the form counts as two.
    for (const auto flags : {gfBegin, gfEnd}) {
      TGestureEventInfo info;
      info.GestureID = GestureZoom;
      info.Location = Form->ClientToScreen({1, 1});
      info.Flags = flags;
      bool handled = false;
      Form->HandleGestureEvent(handled, info);
    }
  };
  pinch();
  EXPECT_EQ(below.Gestures, 2);
  Open([&] {
    pinch();
    // By default an outside gesture is swallowed: the form does not receive it and the menu stays
    // open.
    EXPECT_NE(Top(), nullptr);
  });
  EXPECT_EQ(below.Gestures, 2);
  // With this option a gesture outside closes the menu, just as a click would.
  Menu->SetOptions(Menu->Options() | poClickAnyOutside);
  Open([&] {
    pinch();
    EXPECT_EQ(Top(), nullptr);
  });
}

TEST_F(QuickMenus, CaptureTheMouseAfterALostRelease) {
  AddItem(u"One");
  GlobalState().MouseFlags |= MouseFlag::Left;  // as after a click on the desktop that closed the previous menu
  Open([&] {
    // The click must still reach the menu and close it, although the left button already counts as
    // pressed.
    Click(Form, 5, 5);
    EXPECT_TRUE(Menu->Windows().empty());
  });
}

TEST_F(QuickMenus, StayOnTheScreen) {
  const TRect area = Screen->WorkAreaRect();
  Menu->Alignment = paRight;
  // The menu opens to the left of the given point, so its right edge is next to x = 300.
  Open([&] { EXPECT_EQ(Top()->BoundsRect().Right, 301); }, {300, 100});
  Menu->Alignment = paLeft;
  Open(
      [&] {
        // Opened at the corner of the work area, the menu moves back inside and keeps a small
        // distance from both edges.
        EXPECT_EQ(Top()->BoundsRect().Right, area.Right - 1);
        EXPECT_EQ(Top()->BoundsRect().Bottom, area.Bottom - 12);
        Press(Top(), 5);
        ASSERT_EQ(Menu->Windows().size(), 2u);
        EXPECT_EQ(Top()->BoundsRect().Right, Menu->Windows()[0]->ItemRectOnScreen(5).Left + 1) << "opens to the left";
      },
      {area.Right, area.Bottom});
}

TEST_F(QuickMenus, GrowAwayFromTheirOpeningEdge) {
  for (const TPopupAlign side : {Popup_Normal, Popup_Left, Popup_Top}) {
    Menu->PopupAlign = side;
    Open(
        [&] {
          const TRect before = Top()->BoundsRect();
          // The entry stays in the menu for the following rounds, where another one like it may
          // add no width. For this reason only the growth in height is checked.
          AddItem(u"An entry that makes the menu wider " + IntToText(side));
          Top()->UpdateItems();
          const TRect after = Top()->BoundsRect();
          EXPECT_GT(after.Height(), before.Height());
          // The edge at the opening side must not move: the right one for a menu that opens to the
          // left, and the bottom one for a menu that opens upwards.
          EXPECT_EQ(side == Popup_Left ? after.Right : after.Left, side == Popup_Left ? before.Right : before.Left);
          EXPECT_EQ(side == Popup_Top ? after.Bottom : after.Top, side == Popup_Top ? before.Bottom : before.Top);
        },
        {400, 350});
  }
}

TEST_F(QuickMenus, SupportDraggingItemsOut) {
  struct Target {
    TQuickPopupMenu* Menu;
    bool Dragged = false;
    // Dragging and the image exist only while the handler runs, so their state is stored for the
    // check after the menu has closed.
    void Click(TObject*) { Dragged = Menu->Dragging && Menu->DragImage; }
  } target{Menu};
  Item(0)->Flags = qmfDraggable;
  Item(0)->OnClick = On<&Target::Click>(&target);
  const auto drag = [&](int fromItem) {
    const TPoint at = Top()->ScreenToClient(PointOf(Top(), 0));
    // The distance that starts a drag is measured from the lower edge of the item. A mouse 7
    // pixels below has only slipped, while 8 pixels count as dragging out.
    const int bottom = Top()->ItemRectOnScreen(0).Bottom - Top()->Top();
    Mouse(Top(), MouseAction::Move, at.X, at.Y);
    Mouse(Top(), MouseAction::Down, at.X, at.Y);
    Mouse(Top(), MouseAction::Move, at.X + 15, bottom + fromItem, 0, MouseFlag::Left);
  };
  Open([&] {
    drag(7);
    EXPECT_NE(Top(), nullptr);
  });
  EXPECT_FALSE(target.Dragged) << "the mouse has slipped";
  Open([&] {
    drag(8);
    EXPECT_EQ(Top(), nullptr);
  });
  EXPECT_TRUE(target.Dragged);
}

TEST_F(QuickMenus, ScrollSidewaysWhenTooWide) {
  // Enough entries to need more columns than the screen can show side by side. With the six items
  // of the fixture, the last index is 605.
  for (int i = 0; i < 600; ++i) AddItem(u"Preset " + IntToText(i));
  Open([&] {
    TQuickPopupMenuWindow* window = Top();
    EXPECT_EQ(window->Width(), Screen->WorkAreaWidth() - 2);
    const int first = window->ItemRectOnScreen(0).Left;
    // Selecting the last item must scroll it into view, which pushes the first one off the left
    // side.
    Keys({End});
    EXPECT_LE(window->ItemRectOnScreen(605).Right, window->BoundsRect().Right);
    EXPECT_LT(window->ItemRectOnScreen(0).Left, 0);
    // The first control of the window is its scroll bar, and the point 5 pixels from its left end
    // is on the arrow.
    const TRect bar = window->GetControl(0)->BoundsRect();
    const int arrow = bar.Left + 5, y = (bar.Top + bar.Bottom) / 2;
    EXPECT_TRUE(RunUntil([&] {  // one step for each click
      Mouse(window, MouseAction::Down, arrow, y);
      Mouse(window, MouseAction::Up, arrow, y);
      return window->ItemRectOnScreen(0).Left == first;
    }));
    EXPECT_EQ(Top(), window);
    // This entry has no handler, so the menu closes and the log stays empty.
    Press(window, 6);
  });
  EXPECT_EQ(listener_.Log, u"");
  EXPECT_EQ(ActiveQuickMenu, nullptr);
}

TEST_F(QuickMenus, ChooseThePressedItemWhileTheyScroll) {
  for (int i = 0; i < 600; ++i) AddItem(u"Preset " + IntToText(i), nullptr, On<&Listener::Click>(&listener_));
  const std::function<void(TNumBar&)> movements[] = {
      [](TNumBar& bar) { bar.MoveToPos(true, smAnimate, 1000); },
      [&](TNumBar& bar) {  // dragged beyond the end, and now springing back
        bar.MoveToPos(true, smAnimate | smDrag, -290);
        // The dragged bar follows with a delay, so the test waits until it is well beyond the
        // start before letting go.
        RunUntil([&] { return bar.GetElasticPosition() < -40; });
        bar.EndGesture();
      }};
  for (const auto& move : movements) {
    String pressed;
    listener_.Log.clear();
    Open([&] {
      TQuickPopupMenuWindow* const window = Top();
      auto& bar = static_cast<TNumBar&>(*window->GetControl(0));
      move(bar);
      const int start = bar.GetElasticPosition();
      // The press must happen during the movement, so the bar has to leave its first position
      // before the test goes on.
      ASSERT_TRUE(RunUntil([&] { return bar.GetElasticPosition() != start; }));
      TPoint at{window->Width() - 20, window->Height() / 2};
      while (window->IndexAt(window->ClientToScreen(at)) < 0) --at.X;  // between two columns
      Mouse(window, MouseAction::Down, at.X, at.Y);
      // The caption is stored at the moment of the press. The entries then go on moving under the
      // resting mouse, so the release happens over another place of the menu but must still choose
      // this entry.
      pressed = window->Entry(window->IndexAt(window->ClientToScreen(at))).Item()->Caption() + u".";
      // One movement ends at 0 and the other at 1000. Without this check a movement that was
      // already over would make the test pass for no reason.
      ASSERT_NE(bar.GetElasticPosition(), bar.Position() == 0 ? 0 : 1000) << "the menu has not arrived yet";
      RunFor(std::chrono::milliseconds(300));
      Mouse(window, MouseAction::Move, at.X, at.Y + 1, 0, MouseFlag::Left);
      Mouse(window, MouseAction::Up, at.X, at.Y + 1);
    });
    EXPECT_EQ(listener_.Log, pressed);
  }
}

TEST_F(QuickMenus, ScrollWithAnyButtonAndWheel) {
  for (int i = 0; i < 600; ++i) AddItem(u"Preset " + IntToText(i));
  Open([&] {
    TQuickPopupMenuWindow* const window = Top();
    auto& bar = static_cast<TNumBar&>(*window->GetControl(0));
    const TPoint arrow{bar.BoundsRect().Right - 5, bar.Top() + 5};
    int position = 0;
    for (const int button : {0, 1, 2}) {
      Mouse(window, MouseAction::Down, arrow.X, arrow.Y, button);
      Mouse(window, MouseAction::Up, arrow.X, arrow.Y, button);
      // The exchange returns the position before the click and stores the new one for the next
      // round.
      EXPECT_GT(bar.Position(), std::exchange(position, bar.Position())) << button;
      // A press on the bar must not keep the mouse captured after the release, whichever button
      // was used.
      EXPECT_EQ(GetCaptureControl(), nullptr) << button;
      SetCaptureControl(window);  // as the menu's loop does
    }
    const auto turn = [&](std::uint32_t wheel, int delta) {
      // The distance is in the upper 16 bits of the parameter. The cast to 16 bits first keeps a
      // negative value from filling the bits above, so -1 becomes 0xFFFF.
      window->Perform(wheel, static_cast<std::uint64_t>(static_cast<std::uint16_t>(delta)) << 16);
      return bar.Position() - std::exchange(position, bar.Position());
    };
    // The two wheels have opposite signs: turning the vertical one backwards scrolls ahead, and so
    // does a positive horizontal distance.
    EXPECT_GT(turn(WM_MOUSEWHEEL, -WheelNotch), 0);
    EXPECT_LT(turn(WM_MOUSEWHEEL, WheelNotch), 0);
    EXPECT_GT(turn(WM_MOUSEHWHEEL, WheelNotch), 0);
    // A touch pad sends parts of a notch. The menu has to add them up, since a single part may be
    // too small for a step.
    EXPECT_LT(turn(WM_MOUSEHWHEEL, -WheelNotch / 2) + turn(WM_MOUSEHWHEEL, -WheelNotch / 2), 0) << "a touch pad";
  });
}

TEST_F(QuickMenus, OpenWideSubMenusBesideTheirItem) {
  for (int i = 0; i < 600; ++i) AddItem(u"Parameter " + IntToText(i), Item(5));
  // Opens the menu once near each side of the screen, so the sub-menu has its space on the right
  // and then on the left.
  for (const int x : {100, Screen->WorkAreaWidth() - 200}) {
    Open(
        [&] {
          Press(Top(), 5);
          ASSERT_EQ(Menu->Windows().size(), 2u);
          const TRect item = Menu->Windows()[0]->ItemRectOnScreen(5), window = Top()->BoundsRect();
          // A wide sub-menu must not cover the item that opened it. On the left side an overlap of
          // one pixel is allowed, for the shared border.
          EXPECT_TRUE(window.Left >= item.Right || window.Right <= item.Left + 1) << window.Left << " " << window.Right;
          EXPECT_GT(window.Width(), Screen->WorkAreaWidth() / 2);
        },
        {x, 100});
  }
}

TEST_F(QuickMenus, OpenAtTheEdgeOfAButton) {
  auto* button = Add<TQuickBtn>({20, 10, 120, 30});
  button->SetPopupMenu(Menu);
  button->PopupButton = mbLeft;
  button->PopupAlign = Popup_Bottom;
  button->SetOptions(tbOwnPopupProp | tbFlatCornersOnPopup);
  button->SetColor(0x406080);
  button->QuickFont()->SetColor(0xFFFFFF);
  button->Corners.fill(BC_Rounded_Full);
  // The second round shows that the first one has left the button and the menu ready to open
  // again.
  for (int i = 0; i < 2; ++i) {
    MainQueue::Queue([&] {
      ASSERT_NE(Top(), nullptr);
      // The button is 20 high, so the menu starts at its lower left corner.
      EXPECT_EQ((TPoint{Top()->Left(), Top()->Top()}), button->ClientToScreen({0, 20}));
      EXPECT_TRUE(button->Down());
      // While the menu is open, the two corners that touch it are square, so both look like one
      // shape.
      EXPECT_EQ(button->Corners, (TBtnCorners{BC_Rounded_Full, BC_Rounded_Full, BC_Square, BC_Square}));
      const TQuickMenuProp& look = Top()->Prop;
      // The menu takes its colours from the button, and the highlighted text must still stand out
      // clearly.
      EXPECT_GT(std::abs(ColorLuma(look.HighlightColor) - ColorLuma(look.HighlightTextColor)), 60);
      Mouse(Form, MouseAction::Up, 30, 20);
      EXPECT_NE(Top(), nullptr) << "releasing the button does not close the menu";
      Mouse(Form, MouseAction::Down, 30, 20);  // closes the menu, and does not open it again
      Mouse(Form, MouseAction::Up, 30, 20);
    });
    // The press runs the whole menu loop, so the lines below see the state after closing.
    Mouse(Form, MouseAction::Down, 30, 20);
    EXPECT_EQ(ActiveQuickMenu, nullptr);
    EXPECT_FALSE(button->Down());
    EXPECT_EQ(button->Corners[2], BC_Rounded_Full);
    // The button must not leave a handler of its own in the menu, because other controls may open
    // the same menu.
    EXPECT_FALSE(Menu->OnOpenWindow);
  }
}

TEST_F(QuickMenus, OpenFromAMenuBar) {
  Menu->Items()->Clear();
  for (const char16_t* caption : {u"&File", u"-", u"&Edit", u"&View"}) {
    TQuickMenuItem* top = AddItem(caption);
    if (!top->IsLine()) AddItem(StripHotkeys(caption) + u" it", top, On<&Listener::Click>(&listener_));
  }
  auto* bar = Add<TNewMenu>({0, 0, 200, 24});
  bar->SetMirrorMenu(Menu);
  EXPECT_EQ(bar->LabelRect(0).Left, 0);
  // The line takes up space in the bar and has an index of its own, so Edit is label 2 and View is
  // label 3.
  EXPECT_EQ(bar->LabelRect(2).Left, bar->LabelRect(1).Right);
  EXPECT_EQ(bar->LabelRect(3).Right, 197);
  const auto point = [&](std::int64_t action, int label) {
    const TRect rect = bar->LabelRect(label);
    Mouse(Form, action, (rect.Left + rect.Right) / 2, 10);
  };
  const auto shows = [&](int label) {
    // The label and the menu change separately, so both must have arrived, and the menu must
    // belong to the item of that label.
    return RunUntil([&] { return Top() && bar->HotIndex() == label && Top()->ParentItem() == Item(label); });
  };
  bool done = false;
  MainQueue::Queue([&] {
    EXPECT_TRUE(shows(0));
    EXPECT_EQ(Top()->Left(), bar->ClientToScreen({0, 0}).X);
    done = true;
  });
  // Each menu of the bar runs its own event loop. A timer therefore calls the steps of the test.
  struct Script {
    std::vector<std::function<void()>> Steps;
    std::size_t Next = 0;
    void Tick(TObject*) {
      // The index moves on before the step runs. A step may open another menu with its own loop,
      // and a tick inside that loop must call the next step and not the same one again.
      if (Next < Steps.size()) Steps[Next++]();
    }
  } script;
  // Each step checks the result of the one before. Pointing at the line changes nothing, so Right
  // moves from Edit to View. A further Right wraps to File, and Left wraps back to View.
  script.Steps = {[&] { point(MouseAction::Move, 2); },
                  [&] {
                    EXPECT_EQ(bar->HotIndex(), 2);
                    point(MouseAction::Move, 1);  // a separator
                    Keys({Right});
                  },
                  [&] {
                    EXPECT_EQ(bar->HotIndex(), 3);
                    Keys({Right});
                  },
                  [&] {
                    EXPECT_EQ(bar->HotIndex(), 0);
                    Keys({Left});
                  },
                  [&] {
                    ASSERT_EQ(Top()->ParentItem(), Item(3));
                    Keys({Down, Return});
                  }};
  auto* timer = New<TTimer>(Form);
  timer->SetInterval(50);
  timer->SetOnTimer(On<&Script::Tick>(&script));
  // Returns only when the last menu of the bar has closed, after the timer has called the steps.
  point(MouseAction::Down, 0);
  timer->Free();
  EXPECT_TRUE(done);
  EXPECT_EQ(script.Next, script.Steps.size());
  EXPECT_EQ(bar->HotIndex(), -1);
  Settle();
  EXPECT_EQ(listener_.Log, u"View it.");
}

TEST_F(QuickMenus, ChooseTheDefaultItemOnADoubleClick) {
  Item(5)->Items(1)->SetDefault(true);
  Open([&] {
    Press(Top(), 5);
    ASSERT_EQ(Menu->Windows().size(), 2u);
    EXPECT_EQ(Selected(), u"Tac") << "the default item is selected when its menu opens";
    TQuickPopupMenuWindow* root = Menu->Windows()[0];
    const TPoint at = root->ScreenToClient(PointOf(root, 5));
    // The last argument marks the second press of a double-click. On an item with a sub-menu it
    // chooses the default item inside, although the mouse is still on the parent.
    Mouse(root, MouseAction::Down, at.X, at.Y, 0, 0, 2);
    Mouse(root, MouseAction::Up, at.X, at.Y);
  });
  EXPECT_EQ(listener_.Log, u"Tac.");
}

TEST_F(QuickMenus, AreTranslucentIfTheUserWantsIt) {
  AddItem(u"One");
  for (const bool translucent : {true, false}) {
    const During mode(MenuAnimationMode, translucent);
    // If the setting is off, the window is opaque whatever alpha the menu's look has.
    Open([&] { EXPECT_EQ(Top()->AlphaBlendValue(), translucent ? DefaultMenuProp->Alpha : 255); });
  }
}

TEST_F(QuickMenus, ShowHintsAndFollowTheWheel) {
  // Only the part after the bar goes to the application's hint, while the part before it is the
  // short form.
  Item(1)->Hint = u"Two|The second one, Ctrl+T";
  Open([&] {
    TMessage wheel{WM_MOUSEWHEEL, 0, static_cast<std::uint64_t>(static_cast<std::uint16_t>(-WheelNotch)) << 16, 0, 0};
    // Without a selection the first notch backwards goes to the first item, and the next one goes
    // on from there.
    Top()->MouseWheelHandler(wheel);
    EXPECT_EQ(Selected(), u"One");
    Top()->MouseWheelHandler(wheel);
    EXPECT_EQ(Selected(), u"Two");
    EXPECT_EQ(Application->Hint(), u"The second one, Ctrl+T");
  });
}

TEST_F(QuickMenus, SupportItemsThatPaintThemselves) {
  struct Painter {
    void Measure(TObject*, TCanvas*, int& width, int& height) {
      width = 200;
      height = 50;
    }
    void Draw(TObject*, TCanvas*, const TRect& rect, bool selected) {
      // Paints directly on the pixels of the menu window. The two colours tell whether the item
      // was painted as selected.
      LayoutWindow->QuickCanvas().DIB->FillRectAlpha(rect, selected ? 0xFF112233 : 0xFF445566);
    }
  } painter;
  Item(0)->OnMeasureItem = On<&Painter::Measure>(&painter);
  Item(0)->OnDrawItem = On<&Painter::Draw>(&painter);
  Open([&] {
    const TRect rect = Top()->ItemRectOnScreen(0);
    EXPECT_EQ(rect.Height(), 50);
    // Other items may need more width, so the measured width is only a lower limit, while the
    // height belongs to the item alone.
    EXPECT_GE(rect.Width(), 200);
    EXPECT_EQ(Picture(rect)->GetPixel(100, 40), 0xFF445566);
    Point(Top(), 0);
    EXPECT_EQ(Picture(rect)->GetPixel(100, 40), 0xFF112233);
  });
}

TEST_F(QuickMenus, HandleShortCuts) {
  Item(0)->SetShortCut(TextToShortCut(u"Ctrl+S"));
  struct Filter {
    TBeforeShortcutResult Answer;
    void Before(TObject*, TWMKey&, TBeforeShortcutResult& result) { result = Answer; }
  } filter{bsrStopCheckingForShortcut};
  TWMKey key{WM_KEYDOWN, 0, 'S', ShiftStateToKeyData(ssCtrl), 0};
  // A short cut works without opening the menu.
  EXPECT_TRUE(Menu->HandleShortCut(key));
  Menu->OnBeforeShortCut = On<&Filter::Before>(&filter);
  // The filter's answer stops the search, so the log below still holds the single click from the
  // first call.
  EXPECT_FALSE(Menu->HandleShortCut(key));
  EXPECT_EQ(listener_.Log, u"One.");
}

TEST_F(QuickMenus, ScaleWithTheDisplay) {
  TQuickMenuProp prop;
  prop.SetDefaults();
  prop.SetScale(0.5f);
  // At half the scale thin parts keep a minimum, so borders and lines do not vanish. Twice the
  // scale does not simply double the border either.
  EXPECT_EQ(prop.BorderWidth, 2);
  EXPECT_EQ(prop.SeparatorThickness, 1);
  EXPECT_FLOAT_EQ(prop.Font(mfItem).Height(), 9);
  prop.SetScale(2);
  EXPECT_EQ(prop.BorderWidth, 3);
  EXPECT_EQ(prop.GutterWidth, 32);
  EXPECT_EQ(prop.ShortcutGap, 44);
  EXPECT_EQ(prop.Padding.Left, 4);
  prop.SetColorScheme(0xFFFFFF, 0x404040);
  // The lowest byte is 91, which makes the background lighter than the given 0x40, or 64. The text
  // keeps its given colour.
  EXPECT_EQ(prop.BackgroundColor & 0xFF, 255u - 164);
  EXPECT_EQ(prop.TextColor, 0xFFFFFFu);
}

TEST_F(QuickMenus, HaveReadableTextsInAllColors) {
  const auto check = [](const TQuickMenuProp& prop, TColor32 color) {
    // A ratio of 4.5 is the usual minimum for normal text in accessibility guidelines. Disabled
    // items may be weaker, but must still be recognizable.
    EXPECT_GE(ContrastRatio(prop.TextColor, prop.BackgroundColor), 4.5) << std::hex << color;
    EXPECT_GE(ContrastRatio(prop.HighlightTextColor, prop.HighlightColor), 4.5) << std::hex << color;
    EXPECT_GE(ContrastRatio(prop.SeparatorTextColor, prop.SeparatorColor), 4.5) << std::hex << color;
    EXPECT_GE(ContrastRatio(prop.DisabledColor, prop.BackgroundColor), 2.5) << std::hex << color;
  };
  for (const TColor32 color : {0u, 0xFFFFFFu, 0x808080u, 0x00B0FFu, 0x90E020u, 0x4040FFu, 0xFF0000u, 0x305070u}) {
    TQuickMenuProp prop;
    prop.SetDefaults();
    check(prop, 0);
    prop.TintColors(color);
    check(prop, color);
    // The subtraction inverts each channel. The hardest case is the middle grey, since 0x808080
    // gives 0x7F7F7F, two almost equal colours from which the scheme must still make readable
    // text.
    prop.SetColorScheme(color, 0xFFFFFF - color);
    check(prop, color);
  }
}

/// Handlers that throw an exception.
class FailingHandlers : public MenuTest {
 public:
  void Fail(TObject*) { throw Exception("handler"); }

 protected:
  TNotifyEvent failing_ = On<&FailingHandlers::Fail>(this);
};

TEST_F(FailingHandlers, LeaveAMenuReadyToOpenAgain) {
  auto* button = Add<TQuickBtn>({10, 10, 60, 40});
  button->SetPopupMenu(Menu);
  button->PopupButton = mbLeft;
  button->SetOptions(tbOwnPopupProp | tbFlatCornersOnPopup);
  button->Corners.fill(BC_Rounded_Full);
  auto* bar = Add<TNewMenu>({0, 60, 200, 80});
  AddItem(u"First", AddItem(u"File"));
  bar->SetMirrorMenu(Menu);
  Menu->OnPopup = failing_;
  // The exception has to reach the caller, but the button must first be released and get its round
  // corners back.
  EXPECT_THROW(button->OpenPopup(false), Exception);
  EXPECT_FALSE(button->Down());
  EXPECT_EQ(button->Corners[1], BC_Rounded_Full);
  // The bar calls the same failing handler, and afterwards no label may stay highlighted.
  EXPECT_THROW(bar->MouseDown(mbLeft, ssLeft, 100, 10), Exception);
  EXPECT_EQ(bar->HotIndex(), -1);

  Menu->OnPopup = nullptr;
  Menu->OnCloseWindow = nullptr;
  int opened = 0;
  // If the failure had left the menu marked as open, this attempt would do nothing and the count
  // would stay 0.
  Open([&] { opened += Top() != nullptr; });
  EXPECT_EQ(opened, 1);
  MainQueue::Queue([&] {
    Settle();
    // The second count comes from the bar, so the total of 2 proves that both ways of opening work
    // again.
    opened += bar->HotIndex() == 0;
    CloseActiveQuickMenu();
  });
  bar->MouseDown(mbLeft, ssLeft, 100, 10);
  EXPECT_EQ(opened, 2);
}
