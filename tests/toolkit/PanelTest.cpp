/*
 * Tests scrolling, collapsing, painting and scaling of vector panels inside a 300 by 200 window.
 * Panels are driven through their methods and through simulated mouse input, and then their bars,
 * positions and pixels are compared with worked-out values. A scroll bar holds the goal position
 * while the panel's own position may still glide towards it, so tests wait for rest before they
 * check the content. Several tests free panels or children inside event handlers, to prove that
 * the calling method stops using them.
 */
#include <functional>

#include "runtime/Scope.h"
#include "support/ToolkitFixture.h"
#include "toolkit/forms/GlassForm.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/painting/QuickGraphicControl.h"
#include "toolkit/scrolling/VectorPanel.h"
#include "toolkit/text/QuickLabel.h"
#include "window/MouseOwner.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

constexpr int alignedAll = akLeft | akTop | akRight | akBottom;

/// A striped child, so that misplaced pixels show.
class TStripes : public TQuickGraphicControl {
  MESHLO_CLASS(TStripes, TQuickGraphicControl)
 public:
  void PaintBackground() override {
    for (int y = 0; y < Height(); ++y) {
      // Since 37 and 256 have no common factor, a shade returns only after 256 rows. Row 0 has
      // shade 0, row 1 has 37 and row 7 has 259 % 256 = 3, so even a shift by one row changes the
      // pixels.
      const auto shade = static_cast<TPixel>(y * 37 % 256);
      QuickCanvas().DIB->FillRectAlpha({0, y, Width(), y + 1}, 0xFF000000 | shade << 16 | (255 - shade));
    }
  }
};
MESHLO_DEFINE_CLASS(TStripes)

/// When it is painted, copies the pixels of the window above this control.
class TProbe : public TQuickGraphicControl {
  MESHLO_CLASS(TProbe, TQuickGraphicControl)
 public:
  // Rows follow each other without gaps, so the pixel (x, y) of the parent is at y * parent width
  // + x.
  std::vector<TPixel> Pixels;

  void PaintBackground() override {
    const TDIB& window = *QuickCanvas().DIB;
    Pixels.clear();
    for (int y = 0; y < Top(); ++y) {
      // The canvas counts from this control's corner, so window coordinates need its position
      // subtracted. Rows above the control have negative y values there.
      for (int x = 0; x < Parent()->Width(); ++x) Pixels.push_back(window.GetPixel(x - Left(), y - Top()));
    }
  }
};
MESHLO_DEFINE_CLASS(TProbe)

class TScrolledPanel : public TVectorPanel {
  MESHLO_CLASS(TScrolledPanel, TVectorPanel)
 public:
  // LoadForm runs this on the panel. The range is set before the position, which has to lie within
  // it.
  static void Form(FormReader& f) {
    auto& panel = static_cast<TScrolledPanel&>(f.Root);
    panel.SetScrollMax(VerticalAxis, 300);
    panel.SetScrollPos(VerticalAxis, 120);
  }
};
MESHLO_DEFINE_CLASS(TScrolledPanel)

class Panel : public ToolkitTest {
 protected:
  // The base class creates the form and its host, so they can be resized only after its SetUp. The
  // host fills the form, which lets tests use the same coordinates for both.
  void SetUp() override {
    ToolkitTest::SetUp();
    Form->SetBounds(100, 100, 300, 200);
    Host->SetBounds(0, 0, 300, 200);
  }

  TVectorPanel* AddPanel(const TRect& bounds, TQuickScrollBoxOptions options = sbScrollChildren) {
    auto* panel = Add<TVectorPanel>(bounds);
    panel->SetColor(0x706458);
    panel->SetStyle(psSober);
    panel->SetScrollOptions(options);
    return panel;
  }
  // Waits until the content has reached the goal of each bar. An axis without a bar counts as
  // being at rest.
  static bool ComesToRest(TVectorPanel* panel) {
    return RunUntil([=] {
      return (!panel->ScrollBar(HorizontalAxis) || panel->HPos() == panel->ScrollBar(HorizontalAxis)->Position()) &&
             (!panel->ScrollBar(VerticalAxis) || panel->VPos() == panel->ScrollBar(VerticalAxis)->Position());
    });
  }
};

}  // namespace

TEST_F(Panel, HasScrollBarsWhileTheContentHasASize) {
  struct Case {
    // A range of 0 differs from -1: the bar exists but stays hidden, because there is nothing to
    // scroll.
    int HMax, VMax, HRange, VRange;  // -1 for no bar
    bool HVisible, VVisible;
  };
  // The view is 200 by 100 and a bar is 17 thick. Content of 200 by 101 is one pixel too high, so
  // a vertical bar appears and leaves a width of 183. Now the width does not fit either, which
  // adds the other bar. The ranges become 200 - 183 = 17 and 101 - 83 = 18.
  for (const auto& [hMax, vMax, hRange, vRange, hVisible, vVisible] :
       {Case{-1, -1, -1, -1, false, false}, Case{0, -1, 0, -1, false, false}, Case{500, -1, 300, -1, true, false},
        Case{200, 100, 0, 0, false, false}, Case{200, 101, 17, 18, true, true}, Case{500, 400, 317, 317, true, true}}) {
    auto* panel = AddPanel({10, 10, 210, 110});
    panel->SetScrollMax(HorizontalAxis, hMax);
    panel->SetScrollMax(VerticalAxis, vMax);
    const auto range = [&](TScrollAxis axis) {
      const TNumBar* bar = panel->ScrollBar(axis);
      return bar ? bar->MoveMax() : -1;
    };
    EXPECT_EQ(range(HorizontalAxis), hRange) << hMax << " " << vMax;
    EXPECT_EQ(range(VerticalAxis), vRange) << hMax << " " << vMax;
    EXPECT_EQ(hRange >= 0 && panel->ScrollBar(HorizontalAxis)->Visible(), hVisible);
    EXPECT_EQ(vRange >= 0 && panel->ScrollBar(VerticalAxis)->Visible(), vVisible);
    panel->SetScrollMax(HorizontalAxis, -1);
    panel->SetScrollMax(VerticalAxis, -1);
    // The bars are children of the panel, so a count of 0 proves that -1 has removed them and not
    // just hidden them.
    EXPECT_EQ(panel->ControlCount(), 0);
    panel->Free();
  }
}

TEST_F(Panel, TheWindowShowsTheScrolledContent) {
  // The probe lies below everything else, so it can copy rows 0 to 189 of the window without being
  // covered itself.
  auto* probe = Add<TProbe>({0, 190, 10, 200});
  // Scrolling may move pixels that are already on the window instead of painting them again. This
  // compares what the window shows with a complete fresh painting, and any difference is a stale
  // or misplaced pixel.
  const auto compare = [&](const char* when) {
    for (int i = 0; i < 2; ++i) {  // the first pass paints what was still pending, the second pass the probe after it
      probe->Pixels.clear();
      probe->Invalidate();
      ASSERT_TRUE(RunUntil([=] { return !probe->Pixels.empty(); }));
    }
    const std::vector<TPixel> shown = probe->Pixels;
    const auto fresh = TDIB::CreateDIB(300, 200);
    PaintHostToDIB(Host, *fresh, 0, 0);
    int wrong = 0;
    // The compared area is one pixel larger than the panel on each side, because the border is
    // painted just outside the bounds.
    for (int y = 9; y < 151; ++y) {
      for (int x = 9; x < 211; ++x) wrong += shown[static_cast<std::size_t>(y * 300 + x)] != fresh->GetPixel(x, y);
    }
    EXPECT_EQ(wrong, 0) << when;
  };
  struct Look {
    TColor Gradient = clNone;
    int Alpha = 256, Opacity = 256;
    TVectorPanelStyle Style = psSober;
  };
  for (const TQuickScrollerStyle style : {ssSimple, ssSimpleOpaque}) {
    // These looks cover a gradient, two kinds of translucency and a panel that does not paint
    // itself. In the translucent ones the stripes behind show through, and they must stay in place
    // while the content moves.
    for (const Look& look : {Look(), {0x202020}, {clNone, 128}, {clNone, 256, 128}, {clNone, 256, 256, psNoPaint}}) {
      for (const TQuickScrollBoxOptions options : {sbScrollChildren | sbElastic, sbScrollChildren | sbInvalidate}) {
        auto* behind = Add<TStripes>({0, 0, 300, 180});
        auto* panel = AddPanel({10, 10, 210, 150}, options);
        panel->SetStyle(look.Style);
        panel->SetAlpha(look.Alpha);
        SetControlOpacity(panel, look.Opacity);
        panel->SetCaption(u"Content");
        panel->SetGradColor(look.Gradient);
        panel->SetScrollerStyle(style);
        auto* stripes = Add<TStripes>({20, 40, 300, 300}, panel);
        panel->SetScrollMax(HorizontalAxis, 320);
        panel->SetScrollMax(VerticalAxis, 320);
        Settle();
        panel->ScrollToXY(40, 70);
        ASSERT_TRUE(ComesToRest(panel));
        // The child started at (20, 40) and moves against the scroll position of (40, 70), so its
        // corner is now at (-20, -30).
        EXPECT_EQ(stripes->BoundsRect(), (TRect{-20, -30, 260, 230}));
        compare("scrolled");
        // The steps go a little back, a little forward, beyond the start and finally to the start,
        // so content moves both ways by different distances.
        for (const int position : {60, 75, -30, 0}) {
          panel->ScrollTo(VerticalAxis, position, 0);
          compare("moved without a glide");
        }
        EXPECT_EQ(stripes->Top(), 40);
        panel->ScrollTo(VerticalAxis, 60, 0);
        // The jump to 60 followed by an animated return leaves the panel between the two
        // positions, which the next check relies on.
        panel->ScrollTo(VerticalAxis, 0, smAnimate);
        ASSERT_GT(panel->VPos(), 0);
        panel->SetScrollMax(HorizontalAxis, 0);
        panel->SetScrollMax(VerticalAxis, 0);  // all content fits now, but still glides back
        compare("gliding back");
        ASSERT_TRUE(ComesToRest(panel));
        compare("back");
        panel->Free();
        behind->Free();
      }
    }
  }
}

TEST_F(Panel, ContentIsAsLargeAsItsChildren) {
  auto* panel = AddPanel({10, 10, 210, 110}, sbScrollChildren | sbAutoHMax | sbAutoVMax);
  auto* child = Add<TStripes>({0, 0, 50, 300}, panel);
  // The content ends where the child ends. After scrolling by 120 the child ends at 180, so the
  // panel has to add the scroll position again to get 300. Otherwise the content would shrink with
  // each step.
  EXPECT_EQ(panel->VMax(), 300);
  EXPECT_EQ(panel->HMax(), 50);
  panel->ScrollTo(VerticalAxis, 120, 0);
  EXPECT_EQ(child->Top(), -120);
  EXPECT_EQ(panel->VMax(), 300);
  child->Free();
  EXPECT_EQ(panel->VMax(), -1);
  EXPECT_EQ(panel->ScrollBar(VerticalAxis), nullptr);

  panel->SetScrollOptions(sbScrollChildren | sbAutoVMax | sbAutoPadding);
  panel->SetCaption(u"List");
  auto* list = Add<TStripes>({0, 0, 10, 10}, panel);
  list->SetAlign(alClient);
  // The width of 183 is 200 less the 17 of a vertical bar, although the short list needs no bar
  // yet. The caption takes its height from the top.
  EXPECT_EQ(list->BoundsRect(), (TRect{0, panel->CaptionRect().Bottom, 183, 100})) << "it leaves room for the bar";
}

TEST_F(Panel, HasNoScrollBarWithoutContent) {
  auto* panel = AddPanel({10, 10, 210, 110}, sbScrollChildren | sbAutoHMax | sbAutoVMax);
  // With automatic sizes the children decide, so a maximum set by hand has no effect on an empty
  // panel.
  panel->SetScrollMax(VerticalAxis, 300);
  EXPECT_EQ(panel->ScrollBar(VerticalAxis), nullptr);
  EXPECT_EQ(panel->VMax(), -1);
}

TEST_F(Panel, StartsAtThePositionInItsFormDefinition) {
  auto* panel = Add<TScrolledPanel>({10, 10, 210, 110});
  LoadForm(*panel, TVectorPanel::Info);
  // The view must already be at the position of the bar, without a glide after loading.
  EXPECT_EQ(panel->VPos(), 120);
  EXPECT_EQ(panel->ScrollBar(VerticalAxis)->Position(), 120);
}

TEST_F(Panel, CanBeFreedByItsHandlers) {
  struct Freer {
    void Free(TObject* panel) { panel->Free(); }
  } freer;
  // At this level changes happen at once, so the handlers run inside the calls below and not in a
  // later animation step.
  const During plain(FancyAnimationsLevel, 1);
  const auto add = [&](const TRect& bounds) {
    auto* panel = AddPanel(bounds, sbScrollChildren | sbAutoVMax | sbCollapsible | sbCollapseOtherPanels);
    Add<TStripes>({0, 30, 50, 300}, panel);
    return panel;
  };
  // Each change aligns the children and so calls the handler, which frees the panel while its own
  // method is still running. That method must not use the panel after the handler returns.
  const std::function<void(TVectorPanel&)> changes[] = {
      [](TVectorPanel& panel) { panel.Realign(); },
      [](TVectorPanel& panel) { panel.SetScrollOptions(sbScrollChildren | sbAutoHMax); },
      [](TVectorPanel& panel) { panel.ScrollTo(VerticalAxis, 50, 0); },
  };
  for (const auto& change : changes) {
    auto* panel = add({10, 10, 140, 110});
    panel->OnControlsAligned = On<&Freer::Free>(&freer);
    change(*panel);
    // A count of 0 shows that the handler was really called, which a test without a crash alone
    // would not prove.
    EXPECT_EQ(Host->ControlCount(), 0);
  }
  auto* panel = add({10, 10, 140, 110});
  panel->SetCollapsed(true);
  panel->OnExpanded = On<&Freer::Free>(&freer);
  Click(Form, 20, 20);
  EXPECT_EQ(Host->ControlCount(), 0);
}

TEST_F(Panel, SiblingsCanBeFreedWhileTheyCollapse) {
  struct Freer {
    std::vector<TVectorPanel*> Victims;
    void Free(TObject*) {
      // The list is emptied before the first panel is freed, so a further resize event finds no
      // victims and frees nothing twice.
      for (TVectorPanel* victim : std::exchange(Victims, {})) victim->Free();
    }
  } freer;
  const During plain(FancyAnimationsLevel, 1);
  TVectorPanel* panels[4];
  for (int i = 0; i < 4; ++i) {
    panels[i] = AddPanel({10, 10 + 40 * i, 140, 40 + 40 * i}, sbCollapsible | sbCollapseOtherPanels);
    panels[i]->OnResize = On<&Freer::Free>(&freer);
  }
  // Collapsing resizes the panel and calls the handler too, so the victims are named only
  // afterwards.
  panels[0]->SetCollapsed(true);
  freer.Victims = {panels[1], panels[2]};
  // Opening the first panel collapses its siblings one by one. The first resize event frees two of
  // them, and the loop over the siblings must still reach the last panel.
  Click(Form, 20, 15);
  EXPECT_FALSE(panels[0]->Collapsed());
  EXPECT_TRUE(panels[3]->Collapsed());
  EXPECT_EQ(Host->ControlCount(), 2);
}

TEST_F(Panel, RepaintsTheCaptionWhenItsTextsChange) {
  auto* panel = AddPanel({0, 0, 300, 200}, sbFullCaption);
  panel->SetCaption(u"First");
  panel->SetBadge(u"1");
  // Everything pending is painted first, so that only the change of a text can cause the repaint
  // that is checked.
  Settle();
  panel->SetCaption(u"Other");
  Settle();
  EXPECT_TRUE(ShowsNothingStale());
  panel->SetBadge(u"8");
  Settle();
  EXPECT_TRUE(ShowsNothingStale());
}

TEST_F(Panel, TheCaptionCoversTheBorder) {
  auto* panel = AddPanel({20, 20, 280, 180}, sbFullCaption);
  panel->SetCaption(u"Caption");
  const int middle = 20 + panel->CaptionRect().Bottom / 2;
  // The panel starts at 20, but its border is painted at 19. A full caption covers that column and
  // the row above the panel as well.
  EXPECT_EQ(PixelAt(19, middle), PixelAt(22, middle));
  EXPECT_EQ(PixelAt(150, 19), PixelAt(150, 21));
  EXPECT_NE(PixelAt(19, 170), PixelAt(22, 170)) << "the rest of the panel has a border";
}

TEST_F(Panel, ScrollsARectangleIntoView) {
  auto* panel = AddPanel({0, 0, 200, 100});
  panel->SetScrollerStyle(ssSimpleOpaque);
  panel->SetScrollMax(VerticalAxis, 1000);
  struct Case {
    int From, To, Position;
  };
  // The cases build on each other, with a view of 100. For 150 to 170 the end decides: 170 - 100 =
  // 70. At 70 the range 80 to 160 is already visible, so nothing moves. Going back to 50 aligns
  // the start. A range of 400 does not fit, so its start wins, and the last case ends at the
  // largest position, 900.
  for (const auto& [from, to, position] : {Case{20, 40, 0}, Case{150, 170, 70}, Case{80, 160, 70}, Case{50, 60, 50},
                                           Case{300, 700, 300}, Case{990, 1000, 900}}) {
    panel->ScrollRectIntoView({0, from, 10, to});
    EXPECT_EQ(panel->ScrollBar(VerticalAxis)->Position(), position) << from;
  }
}

TEST_F(Panel, ScrollsWithTheMouseAndTheWheel) {
  auto* panel = AddPanel({0, 0, 200, 100}, sbScrollChildren | sbPan);
  panel->SetScrollMax(HorizontalAxis, 1000);
  panel->SetScrollMax(VerticalAxis, 1000);
  // Reads the goals from the bars, which change at once, while the content may still glide.
  const auto position = [&] {
    return TPoint{panel->ScrollBar(HorizontalAxis)->Position(), panel->ScrollBar(VerticalAxis)->Position()};
  };
  const auto wheel = [&](TShiftState shift) { return panel->DoMouseWheel(shift, -WheelNotch, {}); };
  EXPECT_TRUE(wheel(0));
  EXPECT_EQ(position(), (TPoint{0, 32}));
  EXPECT_TRUE(wheel(ssAlt));
  EXPECT_EQ(position(), (TPoint{32, 32}));
  // The drag starts from the position at that moment, so the glide of the wheel has to end first.
  ASSERT_TRUE(ComesToRest(panel));

  Mouse(Form, MouseAction::Down, 100, 50, 2, MouseFlag::Middle);
  Mouse(Form, MouseAction::Move, 90, 10, 0, MouseFlag::Middle);
  // Moving the mouse 10 to the left and 40 up adds the same amounts to the position: 32 + 10 = 42
  // and 32 + 40 = 72.
  EXPECT_EQ(position(), (TPoint{42, 72})) << "the content follows the mouse";
  EXPECT_EQ(GetCursor(), Screen->GetCursors(crSizeAll));
  Mouse(Form, MouseAction::Up, 90, 10, 2);
  EXPECT_EQ(GetCursor(), Screen->GetCursors(crDefault));
  Mouse(Form, MouseAction::Move, 50, 10);
  EXPECT_EQ(position(), (TPoint{42, 72}));

  Mouse(Form, MouseAction::Down, 100, 50, 2, MouseFlag::Middle);
  MouseOwner::Cancel();  // as when a dialog opens during the drag
  Mouse(Form, MouseAction::Move, 80, 10);
  EXPECT_EQ(position(), (TPoint{42, 72})) << "the drag has ended";

  // Content of 10 fits into the view, so no axis can scroll and the wheel event is refused.
  panel->SetScrollMax(HorizontalAxis, 10);
  panel->SetScrollMax(VerticalAxis, 10);
  EXPECT_FALSE(wheel(0)) << "a control around the panel can scroll instead";
}

TEST_F(Panel, CanBeFreedInOnResize) {
  struct Killer {
    void Free(TObject* sender) { sender->Free(); }
  } killer;
  TVectorPanel* panel = AddPanel({0, 0, 200, 100}, sbScrollChildren | sbElastic);
  // The watch turns false when the panel is freed, so it can be checked without touching the
  // panel.
  const TWatch watch(panel);
  panel->OnResize = On<&Killer::Free>(&killer);
  panel->SetWidth(150);
  EXPECT_FALSE(watch);
}

TEST_F(Panel, ChildrenCanBeFreedWhenTheirSizeChanges) {
  struct Killer {
    TControl* Victim;
    void Free(TObject*) {
      // Clearing the field before the call means that a second alignment during the freeing finds
      // nothing to free.
      if (Victim) std::exchange(Victim, nullptr)->Free();
    }
  };
  TVectorPanel* panel = AddPanel({0, 0, 200, 100}, sbScrollChildren);
  auto* plain = Add<TStripes>({0, 0, 50, 50}, panel);
  auto* label = Add<TQuickLabel>({0, 0, 50, 50}, panel);
  label->QuickFont()->SetName("P_Normal");
  // One child is resized directly, while the label takes a new size from its text. In both cases
  // the child is freed while its own setter is still running.
  const std::pair<TControl*, std::function<void()>> changes[] = {
      {plain, [&] { plain->SetWidth(60); }},
      {label, [&] { label->SetCaption(u"A text of another width"); }},
  };
  for (const auto& [child, change] : changes) {
    const TWatch watch(child);
    Killer killer{child};
    panel->OnControlsAligned = On<&Killer::Free>(&killer);
    change();
    EXPECT_FALSE(watch);
  }
}

TEST_F(Panel, PagesAreAsLongAsTheView) {
  auto* panel = AddPanel({0, 0, 200, 100}, sbScrollChildren | sbPages | sbElastic);
  panel->SetScrollMax(VerticalAxis, 400);
  TNumBar* bar = panel->ScrollBar(VerticalAxis);
  EXPECT_EQ(bar->PageSize, 100);
  panel->DoMouseWheel(0, -WheelNotch, {});
  EXPECT_EQ(bar->Position(), 100);
  // A drag ends between two pages, and releasing it snaps to the nearest one: 160 is closer to 200
  // than to 100.
  bar->MoveToPos(true, smAnimate | smDrag, 160);
  bar->EndGesture();
  EXPECT_EQ(bar->Position(), 200);
}

TEST_F(Panel, DisablesItsChildrenWhileScrolling) {
  auto* panel = AddPanel({0, 0, 200, 100}, sbScrollChildren | sbDisableChildrenOnScroll);
  auto *child = Add<TStripes>({0, 0, 50, 50}, panel), *freed = Add<TStripes>({0, 0, 50, 50}, panel);
  panel->SetScrollMax(VerticalAxis, 400);
  panel->ScrollTo(VerticalAxis, 10, 0);
  EXPECT_FALSE(child->Enabled());
  // The bar is a child of the panel too, but it must stay usable while the content is disabled.
  EXPECT_TRUE(panel->ScrollBar(VerticalAxis)->Enabled());
  // The panel has to forget a child that is freed while disabled, or enabling the children again
  // would reach a freed object.
  freed->Free();
  EXPECT_TRUE(RunUntil([&] { return child->Enabled(); }));
}

TEST_F(Panel, CollapsesToItsCaption) {
  constexpr TQuickScrollBoxOptions options = sbScrollChildren | sbCollapsible | sbCollapseOtherPanels;
  auto *first = AddPanel({10, 10, 140, 110}, options), *second = AddPanel({150, 10, 290, 110}, options);
  auto* child = Add<TStripes>({10, 40, 100, 90}, first);
  // With all four anchors the child follows each change of the panel's size. This shows whether
  // collapsing is kept apart from a real resize: the child must move but not shrink.
  child->SetAnchors(alignedAll);
  const int caption = first->CaptionRect().Bottom;
  const auto settled = [&](TVectorPanel* panel, int height) {
    return RunUntil([=] { return panel->Height() == height; });
  };
  Click(Form, 135, 20);  // the arrow
  ASSERT_TRUE(settled(first, caption - 1));
  EXPECT_TRUE(first->Collapsed());
  const int slid = caption - 1;
  EXPECT_EQ(child->BoundsRect(), (TRect{10, 40 - slid, 100, 90 - slid})) << "the child has moved under the caption";
  EXPECT_EQ(first->CaptionRect().Right, first->Width() + 1) << "the tab has become a full bar";
  // A resize while collapsed still counts for the hidden child. Its width drops from 90 to 80 with
  // the panel's, and it keeps that width after opening.
  first->SetWidth(120);
  EXPECT_EQ(child->Width(), 80);
  Click(Form, 20, 20);  // anywhere on the caption
  ASSERT_TRUE(settled(first, 100));
  EXPECT_EQ(child->BoundsRect(), (TRect{10, 40, 90, 90}));
  ASSERT_TRUE(settled(second, caption - 1)) << "only one is open";

  // From here on panels collapse at once, so the heights can be checked without waiting.
  const During plain(FancyAnimationsLevel, 1);
  first->SetCollapsed(true);
  EXPECT_EQ(first->Height(), caption - 1);
  // Scaling a collapsed panel must also scale the height it will open to, here from 100 to 200.
  first->ChangeScale(2, 1);
  EXPECT_LT(first->Height(), 2 * caption);
  first->SetCollapsed(false);
  EXPECT_EQ(first->Height(), 200);
}

TEST_F(Panel, ScalesWithItsContent) {
  auto* panel = AddPanel({0, 0, 100, 100});
  auto* child = Add<TStripes>({10, 200, 50, 240}, panel);
  panel->SetScrollMax(VerticalAxis, 300);
  panel->ScrollTo(VerticalAxis, 150, 0);
  panel->ChangeScale(3, 2);
  EXPECT_EQ(panel->VMax(), 450);
  EXPECT_EQ(panel->VPos(), 225);
  // The child was at 200 and is scrolled by 150, so it is at 50, and 50 * 3 / 2 = 75. The child
  // and the scroll position must be scaled together, or the content would jump.
  EXPECT_EQ(child->BoundsRect(), (TRect{15, 75, 75, 135}));
  // The thickness is rounded down: 17 * 1.5 = 25.5 gives 25.
  EXPECT_EQ(panel->ScrollBar(VerticalAxis)->Width(), 25);
}

TEST_F(Panel, GlassFormsAreDarkenedCompletely) {
  auto* form = NewBy<TBaseGlassForm>(&TBaseGlassForm::CreateNew, nullptr);
  form->SetColor(0x604020);
  form->Brightness = 0.5f;
  const auto image = TDIB::CreateDIB(10, 10);
  PaintQuickControlToDIB(form, *image, 0, 0);
  const TColor full = form->GetBackgroundColor();
  // A brightness of 0.5 is 128 of 256. Form colours keep red in the lowest byte but pixels keep
  // blue there, so the two are swapped before the comparison.
  EXPECT_EQ(image->GetPixel(5, 5), SwapRedBlueOpaque(ColorScaleRGB(static_cast<TColor32>(full), 128)));
  form->Free();
}
