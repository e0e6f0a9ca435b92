/*
 * Parameterized tests that lay button controls out on a Sheet, one cell for a style or an icon,
 * and paint the same button in several states side by side. The test parameter is the scale; it
 * reaches a control through metrics_, which SetUp fills, and again through ChangeScale in Paint.
 * AddScaled therefore takes sizes for scale 1, and Paint comes last, when the properties of the
 * button are set. The test bodies hold no expectations of their own.
 */
#include "support/Sheet.h"
#include "support/ToolkitFixture.h"
#include "toolkit/buttons/CheckBoxes.h"
#include "toolkit/buttons/SysBtn.h"
#include "toolkit/look/UISettings.h"

// Writes images of the buttons in all their states, at three scales, for visual inspection.

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class ButtonSheet : public ToolkitTest, public ::testing::WithParamInterface<float> {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    FancyAnimationsLevel = 0;  // fades are complete immediately
    // The scales 1, 1.5 and 2 give 96, 144 and 192 PPI.
    metrics_.SetSinglePPI(static_cast<int>(96 * GetParam()));
    // Paper is a pixel with red in bits 16 to 23, while control colors have red in the lowest
    // byte. The swap converts it and the mask clears the alpha byte.
    Host->SetColor(ExchangeRedBlue(Paper) & 0xFFFFFF);
  }
  void TearDown() override {
    // The level is a global that outlives the fixture, so later tests in the same program would
    // run without fades if it stayed at 0.
    FancyAnimationsLevel = 2;
    ToolkitTest::TearDown();
  }

  // The bounds start at 0, 0 because the place in the image is not the control's own position but
  // an argument of Paint.
  template <class T>
  T* AddScaled(int width, int height) {
    T* button = Add<T>({0, 0, width, height});
    button->QuickFont()->SetName("P_Normal");
    button->QuickFont()->SetColor(RGB(211, 218, 224));
    button->SetColor(0x6E665E);
    SetControlDispMetrics(button, &metrics_);
    return button;
  }
  void Paint(TControl* button, TDIB& image, int x, int y) {
    const auto scaled = static_cast<int>(96 * GetParam());
    // ChangeScale takes a fraction: at scale 1.5 the call is ChangeScale(144, 96).
    if (scaled != 96) button->ChangeScale(scaled, 96);
    PaintQuickControlToDIB(button, image, x, y);
  }

  TDispMetrics metrics_;
};

struct State {
  const char16_t* Name;
  bool Down, Over, Enabled;
};
constexpr State States[] = {{u"up", false, false, true},
                            {u"over", false, true, true},
                            {u"down", true, false, true},
                            {u"disabled", false, false, false}};

}  // namespace

/// Frame styles as buttons with a caption and an arrow.
TEST_P(ButtonSheet, Buttons) {
  constexpr std::pair<const char16_t*, TBtnFrameStyle> styles[] = {
      {u"Transparent", FS_Transparent},
      {u"QueskFlat2", FS_QueskFlat2},
      {u"Engraved", FS_Engraved},
      {u"Glass", FS_Glass},
      {u"VectorTransparent", FS_VectorTransparent},
      {u"Sober", FS_Sober},
      {u"SoberCombo", FS_SoberCombo},
      {u"SoberDarkBottom", FS_SoberDarkBottom},
      {u"SoberGlass", FS_SoberGlass},
      {u"Pad", FS_Pad},
      {u"TitleBar", FS_TitleBar},
      {u"SoberOutline", FS_SoberOutline},
      {u"OutlineColor", FS_SoberOutlineColor},
      {u"OutlineTransparent", FS_SoberOutlineTransparent},
      {u"OutlineSwitch", FS_SoberOutlineSwitch},
      {u"OutlineFill", FS_SoberOutlineFill},
      {u"PlainFadeIn", FS_SoberPlainFadeIn},
      {u"DistinctArrow", FS_DistinctArrow},
      {u"Pad2Color", FS_Pad2Color},
      {u"PadSplit", FS_PadSplit},
  };
  constexpr bool arrows[] = {false, true};
  // Twenty styles, with and without an arrow, make 40 cells. The fourth button starts at 3 * 92 =
  // 276 and ends at 360, within the cell width of 380.
  Sheet sheet("buttons", GetParam(), 2, 380, 50, std::size(styles) * std::size(arrows));
  for (const auto& [name, style] : styles) {
    for (const bool arrow : arrows) {
      // The init-capture makes a variable of the structured binding, which C++17 does not let a
      // lambda capture by name. The other captures are references to loop variables, so the
      // function must not be called after the loop has moved on.
      sheet.Cell(name + String(arrow ? u", with an arrow" : u""), [&, style = style](TDIB& image, TRect area) {
        for (std::size_t i = 0; i < std::size(States); ++i) {
          const State& state = States[i];
          auto* button = AddScaled<TQuickBtn>(84, 24);
          button->SetCaption(state.Name);
          button->SetStyle(style);
          button->SetBorderStyle(TQuickBorderStyle::bsOpaqueDouble);
          button->Corners.fill(BC_Rounded_Medium);
          if (style == FS_Pad || style == FS_Pad2Color || style == FS_PadSplit) button->SetColor(RGB(232, 163, 61));
          button->ExtraColor = style == FS_Pad ? 0x4B4841 : RGB(90, 147, 214);
          TTransBtnOptions options = tbShowPressed;
          if (arrow) options |= tbDownArrow;
          // This relies on the order of the enum: of the styles above, the first four come before
          // FS_VectorTransparent and get a border by option.
          if (style < FS_VectorTransparent) options |= tbBorder;
          button->SetOptions(options);
          if (arrow) button->TextAlign = ttaLeft;
          if (arrow) button->PopupAlign = Popup_Bottom;
          button->SetFXType(FX_Blend);
          if (arrow) button->FXWhen = FX_OnOver;
          button->SetDown(state.Down);
          button->SetMouseOver(state.Over);
          button->SetEnabled(state.Enabled);
          Paint(button, image, area.Left + sheet.S(float(i) * 92), area.Top);
        }
      });
    }
  }
}

TEST_P(ButtonSheet, CheckBoxes) {
  // The index of a name is cast to the check style, so the names must keep the order of that enum.
  constexpr const char16_t* styles[] = {u"RoundLed",         u"RoundLed2", u"Flat",      u"FlatRound", u"RectangleLed",
                                        u"RectangleLedVert", u"Brellow",   u"RoundLed3", u"Zint"};
  // Nine styles and three variants make the 12 cells.
  Sheet sheet("check-boxes", GetParam(), 3, 330, 60, 12);
  const auto row = [&](const char16_t* caption, int style, TColor rim, int size) {
    sheet.Cell(caption, [&](TDIB& image, TRect area) {
      for (int i = 0; i < 4; ++i) {
        auto* box = AddScaled<TVectorCheckBox>(76, 32);
        box->CheckStyle = static_cast<TVectorCheckBoxCheckStyle>(style);
        box->CheckSize = size;
        box->ExtraColor = rim;
        // The four boxes are off, on, disabled off and disabled on: odd numbers are down, and
        // numbers from 2 are disabled.
        box->SetCaption(i % 2 ? u"On" : u"Off");
        box->SetDown(i % 2);
        box->SetEnabled(i < 2);
        Paint(box, image, area.Left + sheet.S(float(i) * 80), area.Top);
      }
    });
  };
  for (int i = 0; i < 9; ++i) row(styles[i], i, clNone, 0);
  row(u"RoundLed, plain rim", VCS_RoundLed, 0x202020, 0);
  row(u"RoundLed, 24 pixels", VCS_RoundLed, clNone, 24);
  row(u"Flat, 24 pixels", VCS_Flat, clNone, 24);
}

/// The buttons of a title bar: icons in a bean-shaped frame that lights up under the mouse.
TEST_P(ButtonSheet, TitleBarButtons) {
  constexpr const char16_t* icons[] = {u"m", u"o", u"n", u"q"};
  Sheet sheet("title-bar-buttons", GetParam(), 4, 90, 46, std::size(icons));
  for (const char16_t* icon : icons) {
    sheet.Cell(icon, [&](TDIB& image, TRect area) {
      for (int i = 0; i < 3; ++i) {
        auto* button = AddScaled<TSysBtn>(21, 21);
        // This replaces the text font that AddScaled has set, so that the letters in icons are
        // drawn as glyphs.
        button->QuickFont()->SetName("P_CVGlyphs");
        button->SetCaption(icon);
        button->SetColor(*icon == u'm' ? 0x3796FF : 0xFEB438);
        button->SetStyle(FS_SoberOutlineTransparent);
        button->SetOptions(tbTransparent);
        button->Corners.fill(BC_Bean);
        button->Spacing = 1;
        button->SetFXType(FX_Blend);
        button->FXWhen = FX_OnOver;
        // The three buttons are released, under the mouse, and pressed under the mouse. Unlike in
        // the States table, the pressed one is also under the mouse.
        button->SetMouseOver(i > 0);
        button->SetDown(i > 1);
        Paint(button, image, area.Left + sheet.S(float(i) * 26), area.Top);
      }
    });
  }
}

INSTANTIATE_TEST_SUITE_P(AtScales, ButtonSheet, ::testing::Values(1.f, 1.5f, 2.f));
