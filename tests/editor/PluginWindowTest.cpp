/*
 * Checks the window around a hosted plug-in: its size and place, rolling up, maximizing, title
 * buttons, presets, keys, dropped files and the messages shown without an editor. A fake module
 * with a fake editor records the calls it gets and supplies sizes, limits and preset names, so
 * tests set these first and then open the window. The window object creates a form of the toolkit,
 * which the tests find on the screen and operate with simulated input. Some effects, such as
 * closing by key and deleting released forms, happen only when `Settle` processes pending work.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "editor/SampleSheet.h"
#include "editor/WrapperPluginForm.h"
#include "editor/WrapperWindow.h"
#include "runtime/MainQueue.h"
#include "support/FakeModule.h"
#include "support/Paths.h"
#include "support/ToolkitFixture.h"
#include "toolkit/forms/NewCaption.h"
#include "toolkit/painting/CursorDrag.h"

// The window around a hosted plug-in, with a fake editor that only has a size.

using namespace meshlo;
using namespace meshlo::testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class PluginWindow : public ToolkitTest {
 protected:
  void TearDown() override {
    // The window is deleted before the toolkit is shut down, and releasing its form only schedules
    // the deletion, so pending work has to run in between.
    window_.reset();
    Settle();  // deletes released forms
    ToolkitTest::TearDown();
  }
  // The window object does not give access to its form, so the form is searched for among those of
  // the screen. The first visible one is returned; tests with several windows therefore call this
  // before they show the others.
  TWrapperPluginForm& Open() {
    window_ = CreateWrapperWindow();
    window_->Attach(module_.Editor, module_);
    window_->SetCaption(u"Delay");
    window_->OpenEditor();
    window_->Show();
    const auto& forms = Screen->CustomForms();
    return *dynamic_cast<TWrapperPluginForm*>(*std::ranges::find_if(
        forms, [](TCustomForm* form) { return dynamic_cast<TWrapperPluginForm*>(form) && form->Visible(); }));
  }
  std::unique_ptr<TPluginWindow> OpenBesideForm(FakeModule& module) {
    auto window = CreateWrapperWindow();
    window->Attach(module.Editor, module);
    window->OpenEditor();
    // The editor is open by now, so its size is known when the place is chosen, and the window is
    // still hidden, so it does not get in its own way.
    window->PlaceNextTo(reinterpret_cast<TViewHandle>(Form->GetNSView()));
    window->Show();
    return window;
  }
  static TPoint SizeOf(const TControl& control) { return {control.Width(), control.Height()}; }
  // The middle of a button in the title bar, in coordinates of the form. Only the horizontal value
  // is used for many clicks, which take a fixed height of 12.
  static TPoint InCaption(const TWrapperPluginForm& form, const TControl& button) {
    return {form.NewCaption->Left() + button.Left() + button.Width() / 2,
            form.NewCaption->Top() + button.Top() + button.Height() / 2};
  }
  FakeEditor& Editor() { return module_.Editor; }

  FakeModule module_;
  // Declared after the module, to which it refers, so that it is destroyed first.
  std::unique_ptr<TPluginWindow> window_;
};

}  // namespace

TEST_F(PluginWindow, TakesTheSizeOfTheEditor) {
  TWrapperPluginForm& form = Open();
  EXPECT_TRUE(Editor().IsOpen);
  EXPECT_EQ(SizeOf(*form.EditorArea), (TPoint{300, 200}));
  EXPECT_EQ(SizeOf(*form.PluginSheet), (TPoint{300, 200}));
  EXPECT_FALSE(form.MaxBtn->Visible());
  EXPECT_EQ(form.Caption(), u"Delay (Meshlo)");
  // The fake editor does not announce a new size. `FitToEditor` is what the module would call, and
  // only the changed width may alter the sheet.
  Editor().Width = 420;
  window_->FitToEditor();
  EXPECT_EQ(SizeOf(*form.PluginSheet), (TPoint{420, 200}));
}

TEST_F(PluginWindow, MovesOntoTheScreenWhenItGrows) {
  TWrapperPluginForm& form = Open();
  const TRect area = form.GetMonitor()->WorkAreaRect();
  // Only 200 by 100 pixels of the window are on the screen here, less than its editor needs.
  const TPoint place{area.Right - 200, area.Bottom - 100};
  form.SetBounds(place.X, place.Y, form.Width(), form.Height());
  // The size has not changed, so the window must not correct a position that the user chose.
  window_->FitToEditor();
  EXPECT_EQ((TPoint{form.Left(), form.Top()}), place) << "the user has put it there";
  Editor().Width = 420;
  window_->FitToEditor();
  EXPECT_EQ(form.BoundsRect().Right, area.Right);
  // Only the width grew, so only the horizontal position is corrected. The window still extends
  // below the screen.
  EXPECT_EQ(form.Top(), place.Y);
}

TEST_F(PluginWindow, DoesNotHideTheWindowOfACopiedPlugin) {
  TWrapperPluginForm& original = Open();
  original.SetBounds(100, 150, original.Width(), original.Height());
  const int step = original.NewCaption->Height();
  // `show` refers to this variable, so the later assignment changes where the last window is
  // tried.
  TRect place = window_->GetBounds();
  FakeModule modules[4];
  std::vector<std::unique_ptr<TPluginWindow>> windows;
  const auto show = [&](StringView caption) {
    // The number of existing windows is the index of the next module. It is read before the window
    // is added, so the four calls use modules 0 to 3.
    FakeModule& module = modules[windows.size()];
    TPluginWindow& window = *windows.emplace_back(CreateWrapperWindow());
    window.Attach(module.Editor, module);
    window.SetCaption(caption);
    window.SetBounds(place);
    window.Show();
    return window.GetPosition().first - place.Left;
  };
  EXPECT_EQ(show(u"Reverb"), 0) << "the user has put it there";
  // A copied plug-in starts with the same caption and place as the original and would cover it
  // completely. It is moved by the height of the title bar, and the next copy by two, as the first
  // step is taken by then.
  EXPECT_EQ(show(u"Delay"), step);
  EXPECT_EQ(show(u"Delay"), 2 * step);
  const TRect area = Screen->WorkAreaRect();
  // In the lower right corner there is no room for a step to the right, so the copy has to move
  // the other way.
  original.SetBounds(area.Right - original.Width(), area.Bottom - original.Height(), original.Width(),
                     original.Height());
  place = window_->GetBounds();
  EXPECT_EQ(show(u"Delay"), -step) << "in the corner of the screen";
}

TEST_F(PluginWindow, OpensWhereItCoversLittle) {
  const TRect area = Screen->WorkAreaRect();
  // The editor is at the left, in the middle, or fills the screen. In the last case windows cannot
  // avoid it, and only its top quarter has to stay free.
  const struct {
    TRect Editor, Free;  // the part of the editor that stays visible
  } cases[] = {{{10, 40, 460, 700}, {10, 40, 460, 700}},
               {{340, 40, 790, 700}, {340, 40, 790, 700}},
               {area, {area.Left, area.Top, area.Right, area.Top + area.Height() / 4}}};
  for (const auto& [editor, free] : cases) {
    Form->SetBoundsRect(editor);
    FakeModule modules[3];
    std::vector<std::unique_ptr<TPluginWindow>> windows;
    // The list starts with the part to keep visible and grows with each window, so the second and
    // third must avoid both the editor and the windows before them.
    std::vector<TRect> places{free};
    for (FakeModule& module : modules) {
      const TRect place = windows.emplace_back(OpenBesideForm(module))->GetBounds();
      // The whole window must be on the screen.
      EXPECT_EQ(Intersection(place, area), place);
      for (const TRect& other : places)
        EXPECT_TRUE(Intersection(place, other).Empty()) << editor.Left << ' ' << windows.size();
      places.push_back(place);
    }
  }
}

TEST_F(PluginWindow, CoversLittleOfTheEditorIfItMustHideAnotherWindow) {
  const TRect area = Screen->WorkAreaRect();
  Form->SetBoundsRect({area.Left, area.Top, area.Left + area.Width() / 2, area.Top + area.Height() / 2});
  TWrapperPluginForm& small = Open();
  small.SetBounds(area.Left + area.Width() / 3, area.Top + area.Height() / 3, small.Width(), small.Height());
  FakeModule module;
  // At three quarters of the screen in both directions, the window covers the middle of the screen
  // wherever it goes, and so the small window. On a width of 1200, it is about 900 wide and can
  // start between 0 and 300, while the small one starts at 400. The lower right corner then leaves
  // most of the editor visible, which occupies the upper left quarter.
  module.Editor.Size = {area.Width() * 3 / 4, area.Height() * 3 / 4};
  const TRect place = OpenBesideForm(module)->GetBounds();
  EXPECT_EQ((TPoint{place.Right, place.Bottom}), (TPoint{area.Right, area.Bottom}));
}

TEST_F(PluginWindow, DoesNotHideAnotherWindowThatIsWiderThanTheScreen) {
  const TRect area = Screen->WorkAreaRect();
  Form->SetBoundsRect(area);
  FakeModule modules[2];
  // Two windows of two thirds of the height cannot avoid each other, and the frame makes them
  // wider than the screen. Their tops must differ, so that both title bars can be reached.
  for (FakeModule& module : modules) module.Editor.Size = {area.Width(), area.Height() * 2 / 3};
  const auto first = OpenBesideForm(modules[0]);
  // The second window exists only within this statement, so its module is free for another one
  // below.
  EXPECT_NE(OpenBesideForm(modules[1])->GetBounds().Top, first->GetBounds().Top);
  first->SetBounds(first->GetBounds());  // moves it to the edge, as some window managers do
  EXPECT_NE(OpenBesideForm(modules[1])->GetBounds().Top, first->GetBounds().Top);
}

TEST_F(PluginWindow, OpensBesideTheEditorInALargerWindow) {
  Form->SetBoundsRect(Screen->WorkAreaRect());
  // The form fills the screen, so the space beside it is of no use. What counts is the control
  // with the editor, which ends at 420 and starts at a height of 100.
  Host->SetBounds(20, 100, 400, 300);
  TWrapperPluginForm& form = Open();
  const auto place = [&](TPluginWindow& window) {
    window.PlaceNextTo(reinterpret_cast<TViewHandle>(Host->GetNSView()));
    return window.GetPosition();
  };
  const std::pair beside = place(*window_);
  EXPECT_GT(beside.first, 420);
  EXPECT_EQ(beside.second, 100);

  FakeModule module;
  const auto other = CreateWrapperWindow();
  other->Attach(module.Editor, module);
  other->OpenEditor();
  EXPECT_TRUE(other->HidesAnother(window_->GetBounds()));
  EXPECT_NE(place(*other), beside);
  // A window that is minimized or hidden cannot be covered, so its place is free again.
  form.SetWindowState(wsMinimized);
  EXPECT_EQ(place(*other), beside);
  form.SetWindowState(wsNormal);
  form.Hide();
  EXPECT_FALSE(other->HidesAnother(window_->GetBounds()));
  EXPECT_EQ(place(*other), beside);
}

TEST_F(PluginWindow, ClosesTheEditorWhileRolledUp) {
  TWrapperPluginForm& form = Open();
  const TPoint size = SizeOf(form);
  const auto doubleClick = [&] { Click(&form, 20, 12, 0, 0, 2); };
  doubleClick();
  EXPECT_FALSE(Editor().IsOpen);
  EXPECT_LT(form.Height(), 40);
  // Neither a new caption nor a new size of the editor may unroll the window.
  window_->SetCaption(u"Echo");
  window_->FitToEditor();
  EXPECT_LT(form.Height(), 40);
  doubleClick();
  EXPECT_TRUE(Editor().IsOpen);
  EXPECT_EQ(SizeOf(form), size);
  // Rolling up closes the editor instead of hiding it, so unrolling opens it a second time.
  EXPECT_EQ(Editor().Opened, 2);
}

/// The host may save the position on another thread, and only the main thread may send messages.
TEST_F(PluginWindow, ReportsItsPositionWithoutMessages) {
  TWrapperPluginForm& form = Open();
  // Takes the place of the form's message handler. A position obtained by sending a message to the
  // form would be counted.
  struct Counter {
    int Messages = 0;
    void Count(TMessage&) { ++Messages; }
  } counter;
  for (const bool rolledUp : {false, true}) {
    form.SetRolledUp(rolledUp);
    const auto handler = std::exchange(form.WindowProc, On<&Counter::Count>(&counter));
    window_->GetPosition();
    // The handler is restored before anything else happens to the form, which needs it for the
    // next state and for its deletion.
    form.WindowProc = handler;
    EXPECT_EQ(counter.Messages, 0);
  }
}

TEST_F(PluginWindow, RemembersItsPositionWhenRolledUpOrMaximized) {
  module_.Limits = {200, 100, INT_MAX, INT_MAX};
  TWrapperPluginForm& form = Open();
  form.SetBounds(100, 150, form.Width(), form.Height());
  const std::pair before{100, 150};
  // Rolling up by the button moves the left edge to the right, yet the reported position stays
  // that of the unrolled window. Otherwise a saved project would open the window elsewhere.
  Click(&form, InCaption(form, *form.RollUpBtn).X, 12);
  EXPECT_GT(form.Left(), 100);
  EXPECT_EQ(window_->GetPosition(), before);
  form.SetRolledUp(false);
  form.SetBounds(100, 150, form.Width(), form.Height());
  // The same again without the mouse, from a position set after unrolling.
  form.SetRolledUp(true);
  EXPECT_EQ(window_->GetPosition(), before);
  form.SetRolledUp(false);
  form.SetMaximized(true);
  EXPECT_NE(form.Left(), 100);
  EXPECT_EQ(window_->GetPosition(), before);
}

TEST_F(PluginWindow, ResizesTheEditorInSteps) {
  module_.Limits = {200, 100, 1000, 800};
  module_.Step = {16, 8};
  TWrapperPluginForm& form = Open();
  const int frame = form.Width() - form.PluginSheet->Width();
  // The steps start at the minimum: 200 + 14 * 16 = 424 is the largest width that fits into 437.
  // The 13 pixels left over are divided, so the editor begins at 6.
  form.SetWidth(437 + frame);
  EXPECT_EQ(form.PluginSheet->Width(), 437);
  EXPECT_EQ(Editor().Width, 424);
  EXPECT_EQ(form.EditorArea->Left(), 6);
  EXPECT_EQ(form.Width(), 437 + frame) << "the window keeps the size that the user chose";
  // The maximum applies before the window is filled: 2000 would be wide enough for more, but the
  // editor stops at 1000.
  form.SetWidth(2000);
  EXPECT_EQ(Editor().Width, 1000);
}

TEST_F(PluginWindow, FillsTheScreenIfTheEditorCan) {
  module_.Limits = {200, 100, INT_MAX, INT_MAX};
  TWrapperPluginForm& form = Open();
  const TPoint size = SizeOf(form);
  ASSERT_TRUE(form.MaxBtn->Visible());
  Click(&form, InCaption(form, *form.MaxBtn).X, 12);
  EXPECT_TRUE(form.Maximized());
  EXPECT_EQ((TPoint{Editor().Width, Editor().Height}), SizeOf(*form.PluginSheet));
  // While the window is maximized, this must not replace the size that it returns to afterwards.
  window_->FitToEditor();  // as the editor reports its new size
  form.SetMaximized(false);
  EXPECT_EQ(SizeOf(form), size);
}

TEST_F(PluginWindow, IsMaximizedForAnEditorFromALargerScreen) {
  module_.Limits = {200, 100, INT_MAX, INT_MAX};
  // An editor that can be resized is reduced to the screen instead of extending beyond it. Its
  // limits allow that, as the minimum is 200 by 100.
  Editor().Size = {5000, 3000};
  TWrapperPluginForm& form = Open();
  const TRect area = Screen->WorkAreaRect();
  EXPECT_EQ(SizeOf(form), (TPoint{area.Width(), area.Height()}));
  EXPECT_EQ((TPoint{Editor().Width, Editor().Height}), SizeOf(*form.PluginSheet));
  // The size saved with the editor does not fit, so the normal size has to be chosen anew, within
  // the screen.
  form.SetMaximized(false);
  EXPECT_LT(form.Width(), area.Width());
  EXPECT_LE(form.BoundsRect().Right, area.Right);
}

TEST_F(PluginWindow, HidesButtonsWithoutRoomFromTheLeft) {
  module_.Programs = {u"One", u"Two"};
  TWrapperPluginForm& form = Open();
  // In their order from left to right, which the search below relies on.
  const std::vector<TControl*> buttons{form.PresetSelect, form.PrevPresetBtn, form.NextPresetBtn, form.RollUpBtn,
                                       form.CloseBtn};
  std::size_t shown = buttons.size();
  // The window shrinks by one pixel at a time. The visible buttons must form an unbroken group at
  // the right end, begin inside the title bar and never become more again. At the end, only the
  // close button is left.
  for (int width = 600; width > 60; --width) {
    Editor().Width = width;
    window_->FitToEditor();
    const auto first = std::ranges::find_if(buttons, [](const TControl* button) { return button->Visible(); });
    const auto count = static_cast<std::size_t>(buttons.end() - first);
    EXPECT_LE(count, shown);
    EXPECT_TRUE(std::all_of(first, buttons.end(), [](const TControl* button) { return button->Visible(); })) << width;
    EXPECT_GE((*first)->Left(), 0) << width;
    shown = count;
  }
  EXPECT_EQ(shown, 1u);
}

TEST_F(PluginWindow, StepsAndListsThePresets) {
  // The empty name is to be left out of the menu. The last name has a group before its slash,
  // which becomes a heading, whereas the slash in Pad/Bass is part of the name.
  module_.Programs = {u"One", u"Pad/Bass", u"", u"VST - Shared/Two"};
  TWrapperPluginForm& form = Open();
  const auto click = [&](const TControl& button) { Click(&form, InCaption(form, button).X, 12); };
  click(*form.NextPresetBtn);
  EXPECT_EQ(module_.Preset, 1);
  click(*form.PrevPresetBtn);
  EXPECT_EQ(module_.Preset, 0);
  // The menu fills itself when it is about to open, so this comes before its items are read.
  form.PresetPopup->DoPopup(nullptr);
  const TMenuItem& items = *form.PresetPopup->Items();
  std::vector<std::string> captions;
  for (int i = 0; i < items.Count(); ++i) {
    if (items[i]->Visible()) captions.push_back(ToUtf8(items[i]->Caption()));
  }
  EXPECT_THAT(captions, ElementsAre("Save preset as...", "-", "-Internal", "One", "Pad/Bass", "-VST - Shared", "Two",
                                    "-", "Tree display"));
  // The first three items are the save command, a line and a heading, so items 3 and 4 are the
  // first two presets.
  EXPECT_TRUE(items[3]->Checked());
  items[4]->Click();
  EXPECT_EQ(module_.Preset, 1);
}

TEST_F(PluginWindow, ThePresetMenuClosesWhenAnotherWindowIsActivated) {
  module_.Programs = {u"One"};
  TWrapperPluginForm& form = Open();
  TForm* other = nullptr;
  // The click below does not return while the menu is open, so the rest of the test is queued and
  // runs inside the loop of the menu. Its references stay valid, as the click returns before the
  // variables go out of scope.
  MainQueue::Queue([&] {
    Settle();
    EXPECT_EQ(ActiveQuickMenu, form.PresetPopup);
    other = ShowForm({0, 0, 50, 50});
  });
  Click(&form, InCaption(form, *form.PresetSelect).X, 12);  // returns when the menu has closed
  other->Free();
}

TEST_F(PluginWindow, SwitchesToTheSettingsOfThePlugin) {
  EXPECT_FALSE(Open().SettingsBtn->Visible());
  // The settings button depends on the module, so a new window is opened after the module has
  // changed.
  window_.reset();
  module_.Settings = true;
  TWrapperPluginForm& form = Open();
  const auto click = [&] { Click(&form, InCaption(form, *form.SettingsBtn).X, 12); };
  click();
  EXPECT_TRUE(module_.ShowsSettings);
  EXPECT_EQ(window_->GetActiveSheet(), 1);
  form.SetRolledUp(true);
  // The settings were shown before the window was rolled up. One click both unrolls it and
  // switches back to the editor.
  click();
  EXPECT_FALSE(form.RolledUp());
  EXPECT_FALSE(module_.ShowsSettings);
  window_->SetActiveSheet(1);
  EXPECT_TRUE(module_.ShowsSettings);
  // A hidden window returns to the editor's sheet, so it does not reopen with the settings.
  window_->Hide();
  EXPECT_EQ(window_->GetActiveSheet(), 0);
}

TEST_F(PluginWindow, HandlesItsOwnKeys) {
  TWrapperPluginForm& form = Open();
  form.SetFocus();
  // The window keeps F1 to itself and passes only the letter to the module.
  PressKey(&form, MacKey::F1);
  PressKey(&form, MacKey::A, U'a');
  EXPECT_THAT(module_.Keys, ElementsAre('A'));
  EXPECT_THAT(module_.Calls, IsEmpty());
  EXPECT_FALSE(window_->ForwardKey(true, 'A', 0, 0));
  // The result tells whether the window used the key. It takes 27, Escape, to close itself, but
  // only in `Settle`, because the editor that forwarded the key is still in its own handler.
  EXPECT_TRUE(window_->ForwardKey(true, 27, 0, 0));
  EXPECT_TRUE(form.Visible()) << "the plug-in still handles the key";
  Settle();
  EXPECT_FALSE(form.Visible());
  EXPECT_FALSE(Editor().IsOpen);
  EXPECT_THAT(module_.Calls, ElementsAre("close", "hide"));
}

TEST_F(PluginWindow, ShowsThatThereIsNoEditor) {
  Editor().Exists = false;
  TWrapperPluginForm& form = Open();
  EXPECT_TRUE(form.NoEditorLabel->Visible());
  // A new size must not lead to another attempt to open the editor, so the count stays at one.
  form.SetWidth(form.Width() + 1);
  EXPECT_EQ(Editor().Opened, 1);
  EXPECT_GT(form.PluginSheet->Height(), 20);
}

TEST_F(PluginWindow, ShowsWhyAPluginHasNoEditor) {
  Editor().Exists = false;
  module_.Problem = u"Its file is gone";
  EXPECT_EQ(Open().NoEditorLabel->Caption(), module_.Problem);
}

TEST_F(PluginWindow, CanBeDeletedInAMouseHandler) {
  TWrapperPluginForm& form = Open();
  // The middle click on the title makes the module call this, which deletes the window while its
  // form is still handling the mouse. The form has to survive until the handler returns, and the
  // module is told only that the window is hidden.
  module_.OnRename = [this] { window_.reset(); };
  constexpr int middle = 2;
  Click(&form, 20, 12, middle);
  EXPECT_FALSE(Editor().IsOpen);
  EXPECT_THAT(module_.Calls, ElementsAre("hide"));
}

TEST_F(PluginWindow, ShowsTheProblemInPlaceOfTheEditor) {
  TWrapperPluginForm& form = Open();
  EXPECT_FALSE(form.NoEditorLabel->Visible());
  module_.Problem = u"It crashed";
  window_->UpdateProblem();
  EXPECT_FALSE(Editor().IsOpen);
  EXPECT_TRUE(form.NoEditorLabel->Visible());
  EXPECT_EQ(form.NoEditorLabel->Caption(), module_.Problem);
  // Unrolling and showing normally open the editor. With a problem present, neither may do so, and
  // the message has to stay.
  for (const bool reopen : {false, true}) {
    if (reopen) {
      window_->Hide();
      window_->OpenEditor();
      window_->Show();
    } else {
      for (const bool rolledUp : {true, false}) form.SetRolledUp(rolledUp);
    }
    EXPECT_FALSE(Editor().IsOpen || form.EditorArea->Visible());
    EXPECT_TRUE(form.NoEditorLabel->Visible());
  }
  module_.Problem.clear();
  window_->UpdateProblem();
  EXPECT_TRUE(Editor().IsOpen && form.EditorArea->Visible()) << "a preset has loaded the missing plug-in";
  EXPECT_FALSE(form.NoEditorLabel->Visible());
  // Once at the start and once after the problem was gone: the attempts in between did not reach
  // the editor.
  EXPECT_EQ(Editor().Opened, 2);
}

TEST_F(PluginWindow, OffersDroppedFilesToTheModule) {
  TWrapperPluginForm& form = Open();
  const auto drop = [&](StringView file) {
    // The drop begins with the offered effect, and the handler changes it to none if the module
    // does not take the file.
    std::int32_t effect = DropEffect::Copy;
    form.DropFileTarget->Files = {String(file)};
    form.DropFileTarget->OnDrop(form.DropFileTarget, 0, {5, 50}, effect);
    return effect;
  };
  EXPECT_EQ(drop(u"a.txt"), DropEffect::None);
  EXPECT_EQ(drop(u"a.wav"), DropEffect::Copy);
  // The refused text file leaves no call. For the accepted one, the module reports a change before
  // it loads.
  EXPECT_THAT(module_.Calls, ElementsAre("change", "load a.wav"));
}

TEST_F(PluginWindow, PassesMouseAndDropsToEditorsMadeOfControls) {
  TWrapperPluginForm& form = Open();
  const Owned<TForm> editor(NewBy<TForm>(&TForm::CreateNew, nullptr));
  auto* const knob = New<TControl>(editor.get());
  knob->SetParent(editor.get());
  knob->SetBounds(10, 10, 50, 50);
  // The form is embedded through the native view, as an editor built with the same toolkit would
  // be. The window around it is not its parent control and has to find it by other means.
  editor->SetParentWindow(static_cast<BridgeHandle>(form.EditorArea->GetNSView()));
  editor->SetBounds(0, 0, 300, 200);
  editor->Show();
  // The knob covers 10 to 60 in the editor. A point 5 pixels inside finds it, while one at 90 from
  // its left edge is on the editor beside it.
  EXPECT_EQ(FindDragTarget(knob->ClientToScreen({5, 5}), false), knob);
  EXPECT_EQ(FindDragTarget(knob->ClientToScreen({90, 5}), false), editor.get());
  editor->SetFocus();
  EXPECT_FALSE(form.Active());
  // The focus is in the embedded form, so the outer one is not active itself, but the window as a
  // whole counts as focused. Bringing it to the front must leave the focus where it is.
  EXPECT_TRUE(window_->IsFocused()) << "as its title shows";
  window_->BringToFront();
  EXPECT_TRUE(editor->Active()) << "the user may be typing in it";

  const TBridgeList files(NewBridgeArray(1, true));
  files->Items()[0] = NewBridgeString(u"a.wav");
  // The data only points to the list, so both have to exist until the drag has been sent.
  BridgeDragData data;
  data.Files = files.get();
  const TPoint at = knob->ClientToScreen({5, 5});
  BridgeDrag drop;
  drop.Phase = DragPhase::Over;
  // The drag is sent to the native window of the form, so the position is relative to that form
  // and not to the screen.
  drop.X = at.X - form.Left();
  drop.Y = at.Y - form.Top();
  drop.Action = BridgeDrag::Dropped;
  drop.Allowed = DropEffect::Copy;
  drop.Data = &data;
  Cocoa.QNSendDrag(form.NativeWindow(), &drop);
  // The knob does not handle files itself, so the drop passes on to the module of the window
  // around it.
  EXPECT_THAT(module_.Calls, ElementsAre("change", "load a.wav"));
}

TEST_F(PluginWindow, ShowsPresetNamesUnchanged) {
  module_.Programs = {u"Pads & Strings"};
  TWrapperPluginForm& form = Open();
  window_->SetPresetName(u"Pads & Strings");
  // An ampersand in a caption normally marks a shortcut key and is not shown. After these marks
  // are stripped, the name must read as it was given.
  EXPECT_EQ(StripHotkeys(form.PresetSelect->Caption()), u"Pads & Strings");
}

TEST_F(PluginWindow, ShowsTheActiveTabInTheColorOfItsPage) {
  module_.HasSample = true;
  TWrapperPluginForm& form = Open();
  form.SetActiveSheet(2);
  Settle();
  const auto image = TDIB::CreateDIB(form.Width(), form.Height());
  PaintHostToDIB(&form, *image, 0, 0);
  // Sheets and tabs are counted differently: the tab of sheet 2 has index 1 here.
  TQuickBtn& tab = *form.SheetSelect->GetTab(1);
  const TPoint at = form.ScreenToClient(tab.ClientToScreen({tab.Width() / 2, 0}));
  // The color of the page stores red and blue in the opposite order of the pixels in the image, so
  // they are swapped before the comparison.
  const TPixel page = SwapRedBlueOpaque(static_cast<TColor32>(form.SmpSheet->Color()));
  // One row near the top and the last one are compared, so the tab must have the color of the page
  // down to where they meet.
  for (const int y : {2, tab.Height() - 1}) EXPECT_EQ(image->GetPixel(at.X, at.Y + y), page) << y;
}

TEST_F(PluginWindow, EndsTheDragOfAKnobWhenItIsHidden) {
  module_.HasSample = true;
  TWrapperPluginForm& form = Open();
  form.SetActiveSheet(2);
  const TPoint knob = form.ScreenToClient(form.SmpSheetFrame->PitchShiftWheel->ClientToScreen({10, 10}));
  // The button is not released, so the drag is still going on when the window is hidden.
  Mouse(&form, MouseAction::Down, knob.X, knob.Y, 0, MouseFlag::Left);
  EXPECT_NE(CursorDragReturn(), nullptr);
  window_->Hide();
  EXPECT_EQ(CursorDragReturn(), nullptr) << "the pointer is invisible during a drag";
}

/// Writes pictures to look at.
TEST_F(PluginWindow, FitsEveryScale) {
  std::filesystem::create_directories(BinDir() + "/pictures");
  module_.Programs = {u"Long Hall", u"Plate"};
  module_.Limits = {200, 100, INT_MAX, INT_MAX};
  for (const int ppi : {96, 144, 192}) {
    // This value is global. It has to be set before the window is opened, and it is reset after
    // the loop so that later tests start with 96.
    DefaultDispMetrics->SetSinglePPI(ppi);
    TWrapperPluginForm& form = Open();
    window_->SetPresetName(u"Long Hall");
    // The editor's size is in pixels, so only the frame around it grows with the scale.
    EXPECT_EQ(SizeOf(*form.EditorArea), (TPoint{300, 200}));
    const auto image = TDIB::CreateDIB(form.Width(), form.Height());
    PaintHostToDIB(&form, *image, 0, 0);
    image->SaveToFile(ToUtf16(BinDir() + "/pictures/plugin-window-" + std::to_string(ppi) + ".png"));
    form.SetRolledUp(true);
    EXPECT_EQ(form.Height(), form.PluginSheet->Top()) << "nothing shows below the title bar";
    // The next turn needs a new window that is built with the next scale.
    window_.reset();
  }
  DefaultDispMetrics->SetSinglePPI(96);
}
