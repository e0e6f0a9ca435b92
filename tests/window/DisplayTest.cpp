/*
 * Shows forms on a display and judges them by the pixels on the screen. Small controls write plain
 * colors straight into the pixels of their window, so one pixel is enough to tell their state.
 * Input goes in through the mouse and key helpers, and RunUntil then waits for the screen or a
 * caption to show the effect, because both arrive with a delay. The density tests start the
 * framework themselves, since the density has to be set before it starts. The dialog tests act
 * from a timer, because ShowModal returns only when the dialog has a result.
 */
#include <utility>

#include "bindings/abi/PaintContext.h"
#include "raster/Regions.h"
#include "support/DisplayFixture.h"
#include "support/TemporaryFolder.h"
#include "support/WindowFixture.h"
#include "window/Timer.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

// Opaque colors with red in the third byte and blue in the lowest one, the same layout that the
// pixel helper of the first test returns.
constexpr std::uint32_t Paper = 0xFFF4F0E6, Ink = 0xFF2E3440, Up = 0xFF5E81AC, Down = 0xFFBF616A, Line = 0xFFD8DEE9;

/// Paints into the pixels of its window.
class TPainted : public TWinControl {
  MESHLO_CLASS(TPainted, TWinControl)
 public:
  using Super::Create;
  void Create(TComponent* owner) override {
    Super::Create(owner);
    UsesControlView = true;
    ControlStyle |= csOpaque;
  }
  // The context is kept only while Paint runs, so Fill must not be called from anywhere else.
  // Outside of painting the pointer is null.
  void PaintWindow(TPaintContext* context) override {
    context_ = context;
    Paint();
    context_ = nullptr;
  }

 protected:
  virtual void Paint() = 0;
  // Writes the part of the rectangle that lies in the update region, one region rectangle at a
  // time. Pixels outside of that region stay as they are.
  void Fill(const TRect& rect, std::uint32_t color) {
    for (const TRect& part : GetRegionRects(static_cast<HRGN>(context_->UpdateRegion))) {
      const TRect box = Intersection(rect, part);
      // The test for an empty box is needed besides the one for the rows: a box without width but
      // with rows would otherwise reach fill_n.
      for (int y = box.Top; y < box.Bottom && !box.Empty(); ++y) {
        // Stride counts bytes, so the row is found with a byte pointer and only then treated as
        // 32-bit pixels.
        auto* row = static_cast<std::byte*>(context_->Pixels) + std::ptrdiff_t{y} * context_->Stride;
        std::fill_n(reinterpret_cast<std::uint32_t*>(row) + box.Left, box.Width(), color);
      }
    }
  }

 private:
  TPaintContext* context_ = nullptr;
};
MESHLO_DEFINE_CLASS(TPainted)

class TButton : public TPainted {
  MESHLO_CLASS(TButton, TPainted)
 protected:
  void Paint() override {
    Fill(GetClientRect(), Ink);
    // Leaves a border of one pixel in Ink. The inner color follows the pressed state, which is why
    // both mouse handlers below ask for a repaint.
    Fill({1, 1, Width() - 1, Height() - 1}, ControlState & csLButtonDown ? Down : Up);
  }
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override {
    Invalidate();
    Super::MouseDown(button, shift, x, y);
  }
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override {
    Invalidate();
    Super::MouseUp(button, shift, x, y);
  }
};
MESHLO_DEFINE_CLASS(TButton)

/// Shows each letter as a bar. Later letters of the alphabet have taller bars.
class TField : public TPainted {
  MESHLO_CLASS(TField, TPainted)
 public:
  using Super::Create;
  void Create(TComponent* owner) override {
    Super::Create(owner);
    SetTabStop(true);
    SetCursor(crIBeam);
  }
  void KeyPress(char16_t& key) override {
    SetCaption(Caption() + key);
    // A key of zero tells the caller that the character has been used up.
    key = 0;
    Invalidate();
  }
  void MouseDown(TMouseButton, TShiftState, int, int) override { SetFocus(); }
  // The border color depends on the focus, so gaining and losing it both need a repaint.
  void DoEnter() override { Invalidate(); }
  void DoExit() override { Invalidate(); }

 protected:
  void Paint() override {
    Fill(GetClientRect(), Focused() ? Up : Ink);
    Fill({1, 1, Width() - 1, Height() - 1}, 0xFFFFFFFF);
    for (std::size_t i = 0; i < Caption().size(); ++i) {
      const int left = 4 + static_cast<int>(i) * 6;
      // The bars stand 4 pixels above the lower edge, are 4 wide and start 6 apart. Their height
      // is half the position in the alphabet, rounded down: 'e' is letter 5 and gets 2 pixels, 's'
      // is letter 19 and gets 9.
      Fill({left, Height() - 4 - (Caption()[i] - u'a' + 1) / 2, left + 4, Height() - 4}, Ink);
    }
  }
};
MESHLO_DEFINE_CLASS(TField)

class TSheet : public TPainted {
  MESHLO_CLASS(TSheet, TPainted)
 protected:
  void Paint() override {
    Fill(GetClientRect(), Paper);
    // The first line is at y 12 and the lines keep 8 pixels from both sides, so the point 2,2 that
    // the test reads is plain Paper.
    for (int y = 12; y < Height(); y += 12) Fill({8, y, Width() - 8, y + 1}, Line);
  }
};
MESHLO_DEFINE_CLASS(TSheet)

class TDemonstration : public TForm {
  MESHLO_CLASS(TDemonstration, TForm)
 public:
  TButton* Button = nullptr;
  TField* Name = nullptr;
  TSheet* Sheet = nullptr;

  // Builds the form and stores its controls in the fields above, so that tests reach them without
  // a search by name.
  static void Form(FormReader& f) {
    auto* self = static_cast<TDemonstration*>(&f.Root);
    self->SetCaption(u"Demonstration");
    self->SetBounds(200, 150, 360, 240);
    // Red is in the low byte here, unlike in the constants above: 0xC8BEB4 appears on the screen
    // as 0xB4BEC8.
    self->SetColor(0xC8BEB4);
    // Ten pixels on each side leave 340 x 220 of the 360 x 240 for the sheet, which is its
    // DesignSize.
    self->Padding.SetBounds(10, 10, 10, 10);
    self->Sheet = &f.Add<TSheet>(u"Sheet", [&](TSheet& sheet) {
      sheet.DesignSize = {340, 220};  // the size that the children's bounds below refer to
      sheet.SetAlign(alClient);
      self->Name = &f.Add<TField>(u"Name", [](TField& field) {
        field.SetBounds(16, 20, 200, 24);
        field.SetAnchors(akLeft | akTop | akRight);
      });
      self->Button = &f.Add<TButton>(u"Button", [](TButton& button) {
        button.SetBounds(236, 170, 80, 28);
        // Keeps the distances to the right and lower edge of the design size: 340 - 316 = 24 and
        // 220 - 198 = 22.
        button.SetAnchors(akRight | akBottom);
      });
    });
  }
};
MESHLO_DEFINE_CLASS(TDemonstration)

}  // namespace

using DisplayedForm = Displayed<WindowTest>;

TEST_F(DisplayedForm, CanBeShownClickedTypedIntoAndCaptured) {
  struct Listener {
    int Clicks = 0;
    void Click(TObject*) { ++Clicks; }
  } listener;
  auto* form = New<TDemonstration>(nullptr);
  form->Button->OnClick = On<&Listener::Click>(&listener);
  form->Show();
  // ScreenPixel delivers no alpha, so it is added to make the result comparable with the color
  // constants.
  const auto pixel = [](TControl* control, int x, int y) {
    const TPoint at = control->ClientToScreen({x, y});
    return 0xFF000000 | ScreenPixel(at.X, at.Y);
  };
  // Once the button has appeared, the form and the sheet behind it are read without waiting.
  EXPECT_TRUE(RunUntil([&] { return pixel(form->Button, 10, 10) == Up; }));
  EXPECT_EQ(pixel(form, 2, 2), 0xFFB4BEC8) << "the form's own color, red in the low byte";
  EXPECT_EQ(pixel(form->Sheet, 2, 2), Paper);

  // Mouse and Click expect coordinates of the form, so a point inside the control is converted by
  // way of the screen.
  const auto inForm = [&](TControl* control) { return form->ScreenToClient(control->ClientToScreen({10, 10})); };
  const TPoint button = inForm(form->Button), name = inForm(form->Name);
  Mouse(form, MouseAction::Down, button.X, button.Y);
  // The pressed color has to reach the screen before the release, or the next wait could succeed
  // with the old picture.
  EXPECT_TRUE(RunUntil([&] { return pixel(form->Button, 10, 10) == Down; }));
  Mouse(form, MouseAction::Up, button.X, button.Y);
  EXPECT_TRUE(RunUntil([&] { return pixel(form->Button, 10, 10) == Up; }));
  EXPECT_EQ(listener.Clicks, 1);

  Click(form, name.X, name.Y);
  EXPECT_TRUE(form->Name->Focused());
  constexpr int M = 50, E = 18, S = 31, H = 35;
  // M is pressed again on each attempt until one arrives. Several may be under way by then, so the
  // caption can start with more than one m, and the later check looks only at its end.
  EXPECT_TRUE(RunUntil([&] {
    if (form->Name->Caption().empty()) ::PressKey(M);  // keys only arrive once the window is on the screen
    return !form->Name->Caption().empty();
  }));
  for (const int key : {E, S, H}) ::PressKey(key);
  EXPECT_TRUE(RunUntil([&] { return form->Name->Caption().ends_with(u"esh"); }));

  // The form grows by 100 x 60. The button, anchored right and bottom, moves by that much from
  // 236,170 to 336,230, and the field, anchored left and right, widens from 200 to 300.
  form->SetBounds(100, 100, 460, 300);
  EXPECT_EQ(form->Button->BoundsRect(), (TRect{336, 230, 416, 258}));
  EXPECT_EQ(form->Name->Width(), 300);
  EXPECT_TRUE(RunUntil([&] { return pixel(form->Button, 10, 10) == Up; }));

  const TemporaryFolder folder;
  const String picture = folder.File(u"form.png");
  EXPECT_TRUE(Cocoa.QNMakeScreenshot(form->NativeWindow(), StringToCFString(picture).get()));
  // The size check catches a picture file that is nearly empty; file_size throws if there is none.
  EXPECT_GT(std::filesystem::file_size(ToUtf8(picture)), 200u);
  // Keeps the picture for a person to look at. The folder named by the variable must exist,
  // because copy does not create it.
  if (const char* keep = std::getenv("MESHLO_PICTURES"))
    std::filesystem::copy(ToUtf8(picture), std::string(keep) + "/form.png",
                          std::filesystem::copy_options::overwrite_existing);
  form->Free();
}

TEST(DisplayedScreen, UsesTheDensityOfTheDesktop) {
  if (Cocoa.QNObjectDispose) GTEST_SKIP() << "the process already uses another display";
  ASSERT_TRUE(StartVirtualDisplay());
  // Set before the framework starts, so that the screen reports it from the beginning.
  SetDotsPerInch(192);
  ASSERT_TRUE(StartWindowFramework());
  EXPECT_EQ(Screen->PixelsPerInch(), 192);
  EndWindowFramework();
}

// Pairs a value for QT_SCALE_FACTOR with the pixels per inch that the screen should report for it.
struct EnlargingDesktop : ::testing::TestWithParam<std::pair<const char*, int>> {};

TEST_P(EnlargingDesktop, DoesNotEnlargeForms) {
  if (Cocoa.QNObjectDispose) GTEST_SKIP() << "the process already uses another display";
  ASSERT_TRUE(StartVirtualDisplay());
  // Qt reads the variable when its application starts, so it must be set before the framework.
  setenv("QT_SCALE_FACTOR", GetParam().first, 1);
  ASSERT_TRUE(StartWindowFramework());
  EXPECT_EQ(Screen->PixelsPerInch(), GetParam().second);
  auto* form = NewBy<TForm>(&TForm::CreateNew, nullptr);
  form->SetBorderStyle(bsNone);
  // Pure green reads the same in both byte orders, so no conversion is needed below.
  form->SetColor(0x00FF00);
  form->SetBounds(100, 100, 400, 300);
  form->Show();
  // The limit turns a form that does not appear into a failed check instead of an endless loop.
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (ScreenPixel(495, 395) != 0x00FF00 && std::chrono::steady_clock::now() < end) Application->ProcessMessages();
  // The form spans 100 to 500 and 100 to 400. One point lies 5 pixels inside its right edge and
  // the other 5 outside; a form enlarged by 1.25 from the same corner would reach x 600 and cover
  // both.
  EXPECT_EQ(ScreenPixel(495, 395), 0x00FF00u);
  EXPECT_NE(ScreenPixel(505, 395), 0x00FF00u);
  EndWindowFramework();
}
// The expected values are 96 times the factor: 96 x 1.25 = 120, 96 x 1.5 = 144 and 96 x 2 = 192.
INSTANTIATE_TEST_SUITE_P(Scales, EnlargingDesktop,
                         ::testing::Values(std::pair{"1.25", 120}, std::pair{"1.5", 144}, std::pair{"2", 192}));

TEST_F(DisplayedForm, AModalDialogTakesTheKeyboardBackFromBlockedForms) {
  struct Script {
    TForm* Dialog;
    TField* Field;
    int Ticks = 0;
    // Runs every 10 ms while the dialog is modal. Tick 40 gives the keyboard to the blocked form,
    // the first key follows at tick 80, and after tick 400 the dialog is canceled, which fails the
    // check for mrOk.
    void Tick(TObject*) {
      constexpr int Shown = 40, Settled = 80, TooLate = 400, A = 30;
      ++Ticks;
      // A point on the screen inside the blocked form, which starts at 200,150. The dialog at
      // 700,500 does not cover it.
      if (Ticks == Shown) FocusWindowAt(210, 160);
      if (!Field->Caption().empty()) return Dialog->SetModalResult(mrOk);
      if (Ticks % Settled == 0) ::PressKey(A);  // rarely: a key that arrives after the dialog would go to the form
      if (Ticks > TooLate) Dialog->SetModalResult(mrCancel);
    }
  };
  auto* form = New<TDemonstration>(nullptr);
  form->Show();
  auto* dialog = New<TForm>(nullptr);
  dialog->SetBounds(700, 500, 200, 100);
  auto* field = New<TField>(dialog);
  field->SetParent(dialog);
  field->SetBounds(10, 10, 100, 24);
  Script script{dialog, field};
  auto* timer = New<TTimer>(dialog);
  timer->SetInterval(10);
  timer->SetOnTimer(On<&Script::Tick>(&script));
  EXPECT_EQ(dialog->ShowModal(), mrOk);
  // The key must have reached the dialog's field and not the one in the form behind it.
  EXPECT_EQ(form->Name->Caption(), u"");
  dialog->Free();
  form->Free();
}

TEST_F(DisplayedForm, CanBeDeletedWhenADialogTakesTheKeyboardBack) {
  struct Script {
    TForm *Dialog, *Form;
    int Ticks = 0;
    // Clears the pointer before the form is freed, so that Tick sees that it is gone and does not
    // use it again.
    void Deactivate(TObject*) { std::exchange(Form, nullptr)->Free(); }
    void Tick(TObject*) {
      constexpr int TooLate = 100;
      // Showing the form moves the keyboard away from the modal dialog. When the dialog takes it
      // back, the form is deactivated and frees itself inside its own event.
      if (++Ticks == 1) Form->Show();
      // Success is a form that is gone. After 100 ticks of 50 ms the dialog gives up with
      // mrCancel.
      if (!Form || Ticks > TooLate) Dialog->SetModalResult(Form ? mrCancel : mrOk);
    }
  } script{New<TForm>(nullptr), New<TForm>(nullptr)};
  script.Form->OnDeactivate = On<&Script::Deactivate>(&script);
  auto* timer = New<TTimer>(script.Dialog);
  timer->SetInterval(50);
  timer->SetOnTimer(On<&Script::Tick>(&script));
  EXPECT_EQ(script.Dialog->ShowModal(), mrOk);
  script.Dialog->Free();
}

TEST_F(DisplayedForm, FloatingFormsTakeTheKeyboard) {
  auto* form = New<TForm>(nullptr);
  form->SetBorderStyle(bsNone);
  form->PopupMode = pmExplicit;
  form->SetBounds(200, 150, 360, 240);
  auto* field = New<TField>(form);
  field->SetParent(form);
  field->SetBounds(10, 10, 100, 24);
  form->Show();
  // The test sets no form style itself; the form is expected to have this one after Show.
  EXPECT_EQ(form->FormStyle(), fsStayOnTop);
  constexpr int A = 30;
  // Pressed again on each attempt, because keys are lost until the window is on the screen.
  EXPECT_TRUE(RunUntil([&] {
    ::PressKey(A);
    return !field->Caption().empty();
  }));
  form->Free();
}
