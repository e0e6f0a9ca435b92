/*
 * Saves pictures of menus and menu bars at three scales, for judging by eye. SetUp changes the
 * metrics and the default look before a test builds its menu, and Open or the main queue then runs
 * the code that takes the picture while the menu is shown. Besides failed setup, the only thing
 * checked here is the number of open levels in Save.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "support/MenuFixture.h"
#include "support/Paths.h"
#include "toolkit/menus/NewMenu.h"

using namespace meshlo;
using namespace meshlo::testing;

class MenuPictures : public MenuTest, public ::testing::WithParamInterface<float> {
 protected:
  void SetUp() override {
    MenuTest::SetUp();
    // Scale 1.5 gives 96 * 1.5 = 144 pixels per inch. This comes before ApplyDisplayScale so that
    // the default look is scaled by the new value.
    MenuDispMetrics->SetSinglePPI(static_cast<int>(96 * GetParam()));
    DefaultMenuProp->ApplyDisplayScale();
    DefaultMenuProp->Padding = {};
  }
  static String PicturePath(const std::string& name) {
    std::filesystem::create_directories(BinDir() + "/pictures");
    // The pixels per inch in the name keep the pictures of one scale from overwriting those of
    // another.
    return ToUtf16(BinDir() + "/pictures/" + name + "-" + std::to_string(MenuDispMetrics->GraphicsPPI) + ".png");
  }
  void Save(const char* name, std::size_t levels = 1) {
    // A wrong number of levels fails the test but does not stop it, so the picture is still saved
    // and shows what was open.
    EXPECT_EQ(Menu->Windows().size(), levels);
    Picture({0, 0, Screen->Width(), Screen->Height()})->SaveToFile(PicturePath(name));
  }
};

TEST_P(MenuPictures, AllKindsOfItems) {
  Menu->SetAutoLineReduction(maManual);
  AddItem(u"&Add plugin");
  AddItem(u"Save preset as...")->Flags = qmfDraggable;
  AddItem(u"&Undo last edit")->SetShortCut(TextToShortCut(u"Ctrl+Z"));
  AddItem(u"Redo")->SetEnabled(false);
  AddItem(u"-");
  AddItem(u"-View");
  for (const char16_t* caption : {u"Show wires", u"Show minimap", u"Show latency"}) AddItem(caption)->AutoCheck = true;
  // Lines and headings count as items too: 6 is "Show wires", 8 is "Show latency", and 11 further
  // down is "Good".
  Menu->Items()->Items(6)->SetChecked(true);
  Menu->Items()->Items(8)->SetEnabled(false);
  AddItem(u"-Quality of resampling");
  for (const char16_t* caption : {u"Fast", u"Good", u"Best"}) {
    TQuickMenuItem* item = AddItem(caption);
    item->SetRadioItem(true);
    item->AutoCheck = true;
  }
  Menu->Items()->Items(11)->SetChecked(true);
  AddItem(u"-");
  AddItem(u"Settings")->SetImageIndex('Y');
  TQuickMenuItem* folder = AddItem(u"Browse");
  folder->SetImageIndex('r' << 16 | 0xFFFF);
  TMenuItem* sub = AddItem(u"Insert");
  AddItem(u"Delay", sub)->SetDefault(true);
  TMenuItem* reverb = AddItem(u"Reverb", sub);
  AddItem(u"-", sub);
  AddItem(u"Equalizer", sub);
  AddItem(u"Small room", reverb);
  AddItem(u"Large hall", reverb);
  AddItem(u"Removed", reverb)->SetEnabled(false);
  TQuickMenuItem* locked = AddItem(u"Locked");
  AddItem(u"Nothing", locked);
  locked->SetEnabled(false);
  Open(
      [&] {
        TWMKey up{WM_KEYDOWN, 0, VK_END, 0, 0}, right{WM_KEYDOWN, 0, VK_RIGHT, 0, 0},
            down{WM_KEYDOWN, 0, VK_DOWN, 0, 0};
        // End has to pass over the disabled "Locked" and select "Insert". Right then opens its
        // submenu at "Delay", Down goes to "Reverb", and the second Right opens the third level
        // that Save expects.
        Menu->HandleKey(up);
        Menu->HandleKey(right);
        Menu->HandleKey(down);
        Menu->HandleKey(right);
        RunFor(std::chrono::milliseconds(300));
        Save("menu", 3);
      },
      {20, 20});
}

TEST_P(MenuPictures, LongMenus) {
  for (int i = 1; i <= 70; ++i) AddItem(u"Preset " + IntToText(i));
  // Indices start at 0, so this is "Preset 61" before it gets its new caption.
  TMenuItem* item = Menu->Items()->Items(60);
  item->SetCaption(u"After a bar");
  item->SetBreak(mbBarBreak);
  item = Menu->Items()->Items(65);
  item->SetCaption(u"After a wide band");
  item->SetBreak(mbBreak);
  Open([&] { Save("menu-long"); }, {20, 20});
}

TEST_P(MenuPictures, ScrollingMenus) {
  for (int i = 1; i <= 400; ++i) AddItem(u"Preset " + IntToText(i));
  Open(
      [&] {
        Top()->SelectIndex(250);
        Save("menu-scrolling");
      },
      {20, 20});
  Menu->SetOptions(Menu->Options() | poSingleColumn);
  Menu->ColumnWidth = 250;
  Open([&] { Save("menu-one-column"); }, {20, 20});
}

TEST_P(MenuPictures, MenuBars) {
  const float scale = GetParam();
  const auto scaled = [scale](int length) { return static_cast<int>(static_cast<float>(length) * scale); };
  for (const char16_t* caption : {u"&File", u"&Edit", u"-", u"&View"}) {
    TQuickMenuItem* top = AddItem(caption);
    // The line gets no items of its own; "&File" gets "File 1" to "File 4", without the hotkey
    // mark.
    for (int i = 1; i < 5 && !top->IsLine(); ++i) AddItem(StripHotkeys(caption) + u' ' + IntToText(i), top);
  }
  for (const bool transparent : {false, true}) {
    Form->SetBounds(20, 20, scaled(320), scaled(200));
    Host->SetBounds(0, 0, scaled(320), scaled(200));
    auto* bar = Add<TNewMenu>({scaled(10), scaled(10), scaled(310), scaled(34)});
    SetControlDispMetrics(bar, MenuDispMetrics);
    bar->SetColor(transparent ? 0x4A4038 : 0xC7C2B9);
    bar->QuickFont()->SetHeight(11 * scale);
    bar->QuickFont()->SetColor(transparent ? 0xE0E0E0 : 0x202020);
    bar->ExtraColor = 0xFFFFFF;
    bar->SetTransparent(transparent);
    bar->SetMirrorMenu(Menu);
    // Queued before the mouse press so that it runs while the menu under the bar is open. It
    // paints the bar into the picture at its place on the screen, saves the result and closes the
    // menu.
    MainQueue::Queue([&] {
      Settle();
      const TRect area{0, 0, 800, 400};
      const auto picture = Picture(area);
      PaintQuickControlToDIB(bar, *picture, bar->ClientToScreen({0, 0}).X, bar->ClientToScreen({0, 0}).Y);
      picture->SaveToFile(PicturePath(transparent ? "menu-bar-transparent" : "menu-bar"));
      CloseActiveQuickMenu();
    });
    Mouse(Form, MouseAction::Down, scaled(120), scaled(20));
    // Removes the bar so that the next pass does not put its own on top of it.
    bar->Free();
  }
}

INSTANTIATE_TEST_SUITE_P(AtScales, MenuPictures, ::testing::Values(1.f, 1.5f, 2.f));
