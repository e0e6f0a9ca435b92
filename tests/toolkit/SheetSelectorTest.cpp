/*
 * Checks a row of tabs that shows one of several pages at a time. Pages register themselves with a
 * selector, which orders their tabs by sheet index, keeps at most one page visible and chooses
 * another when the active one goes away. The fixture places a selector above the area of the pages
 * and offers helpers that read captions and edges of the tabs or click on them. A small form class
 * covers the same parts when a form definition creates them. The last tests deal with tab widths,
 * hit testing and the animation between pages.
 */
#include <gmock/gmock.h>

#include "runtime/Scope.h"
#include "support/ToolkitFixture.h"
#include "toolkit/buttons/SheetSelector.h"
#include "toolkit/forms/VectorForm.h"
#include "toolkit/look/UISettings.h"

using namespace meshlo;
using namespace meshlo::testing;
using ::testing::ElementsAre;

namespace {

/// A form whose definition creates the pages in another order than that of their tabs.
class TBook : public TVectorForm {
  MESHLO_CLASS(TBook, TVectorForm)
 public:
  TQuickSheetSelector* Selector = nullptr;
  TVectorSheet *Map = nullptr, *Sample = nullptr;
  int Changes = 0;

  static void Form(FormReader& f) {
    // The selector comes first, because the definitions of both pages use the pointer to it.
    auto* form = static_cast<TBook*>(&f.Root);
    form->SetBounds(100, 100, 300, 200);
    form->Selector = &f.Add<TQuickSheetSelector>(u"Selector", [&](TQuickSheetSelector& s) {
      s.SetBounds(0, 0, 200, 24);
      s.SetOptions(s.Options() | tsFadeAnim);
      s.OnChange = On<&TBook::Changed>(form);
    });
    form->Sample = &f.Add<TVectorSheet>(u"Sample", [&](TVectorSheet& s) {
      s.SetSelector(form->Selector);
      s.SetSheetIndex(1);
      s.SetCaption(u"Sample");
      s.SetBtnHint(u"Settings of the sample");
    });
    form->Map = &f.Add<TVectorSheet>(u"Map", [&](TVectorSheet& s) {
      s.SetCaption(u"Map");
      // Names the active page before the page belongs to the selector, which has to accept this
      // order. form->Map is not assigned until Add returns, so the reference is used.
      form->Selector->SetActiveSheet(&s);
      s.SetSelector(form->Selector);
    });
  }
  void Changed(TObject*) { ++Changes; }
};
MESHLO_DEFINE_CLASS(TBook)

class Sheets : public ToolkitTest {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    Form->SetBounds(100, 100, 400, 200);
    Host->SetBounds(0, 0, 400, 200);
    selector_ = Add<TQuickSheetSelector>({10, 10, 310, 34});
    selector_->SetBtnStyle(FS_Sober);
    selector_->OnChange = On<&Sheets::Changed>(this);
  }
  void Changed(TObject*) { ++Changes; }

  template <class T = TVectorSheet>
  T* AddSheet(const char16_t* caption, int index) {
    T* sheet = Add<T>({10, 40, 310, 190});
    sheet->SetCaption(caption);
    // The index is set before the page joins the selector, so its tab is placed correctly from the
    // start.
    sheet->SetSheetIndex(index);
    sheet->SetSelector(selector_);
    return sheet;
  }
  std::vector<std::string> TabTexts() {
    std::vector<std::string> texts;
    for (int i = 0; i < selector_->TabCount(); ++i) texts.push_back(ToUtf8(selector_->GetTab(i)->Caption()));
    return texts;
  }
  /// Returns the left and right edges of the visible tabs.
  std::vector<std::pair<int, int>> TabEdges() {
    std::vector<std::pair<int, int>> edges;
    for (int i = 0; i < selector_->TabCount(); ++i) {
      const TQuickBtn* tab = selector_->GetTab(i);
      // The tab of a disabled page still counts in TabCount() but is hidden, so it has no edges
      // here. The edges are relative to the selector.
      if (tab->Visible()) edges.emplace_back(tab->Left(), tab->BoundsRect().Right);
    }
    return edges;
  }
  void ClickTab(int index) {
    const TRect tab = selector_->GetTab(index)->BoundsRect();
    // Converts from the selector to the form. The selector is 24 pixels high, so 12 is its middle.
    Click(Form, selector_->Left() + (tab.Left + tab.Right) / 2, selector_->Top() + 12);
  }

  TQuickSheetSelector* selector_ = nullptr;
  int Changes = 0;
};

}  // namespace

TEST_F(Sheets, ShowAmpersandsInTheirCaptions) {
  auto* const sheet = AddSheet(u"Drums & Bass", 0);
  // In a caption, an ampersand marks the hotkey. The tab must escape it, or "R&B" would lose it
  // and underline the B. Stripping the hotkeys gives back the original text.
  EXPECT_EQ(StripHotkeys(selector_->GetTab(0)->Caption()), u"Drums & Bass");
  sheet->SetCaption(u"R&B");
  EXPECT_EQ(StripHotkeys(selector_->GetTab(0)->Caption()), u"R&B");
}

TEST_F(Sheets, MayBeFreedWhenTheyLoseTheFocus) {
  struct Freer {
    void Free(TObject* sheet) { sheet->Free(); }
  } freer;
  auto* const sheet = AddSheet<TQuickSheet>(u"Drums", 0);
  sheet->SetTabStop(true);
  sheet->SetFocus();
  sheet->OnExit = On<&Freer::Free>(&freer);
  // Hiding the page takes its focus, which calls OnExit, which frees the page while Hide() is
  // still running. The selector must have dropped the tab by then.
  sheet->Hide();
  EXPECT_EQ(selector_->TabCount(), 0);
}

TEST_F(Sheets, OnlyTheActiveOneIsVisible) {
  auto* third = AddSheet(u"Third", 2);
  auto* first = AddSheet<TQuickSheet>(u"First", 0);
  auto* second = AddSheet(u"Second", 1);
  EXPECT_THAT(TabTexts(), ElementsAre("First", "Second", "Third"));
  // Checks that the selector, the visibility of the pages and the pressed tabs all agree on one
  // page.
  const auto shows = [&](const TQuickSheetProps* sheet) {
    EXPECT_EQ(selector_->ActiveSheet(), sheet);
    EXPECT_EQ(first->Visible(), sheet == first);
    EXPECT_EQ(second->Visible(), sheet == second);
    EXPECT_EQ(third->Visible(), sheet == third);
    for (int i = 0; i < selector_->TabCount(); ++i)
      EXPECT_EQ(selector_->GetTab(i)->Down(), selector_->Sheets()[std::size_t(i)] == sheet);
  };
  // The first page added becomes active and stays so, although pages with lower indexes follow.
  shows(third);
  ClickTab(0);
  shows(first);
  ClickTab(0);
  // A click on the active tab must not release it.
  shows(first);
  selector_->SetActiveIndex(2);
  shows(third);
  EXPECT_EQ(Changes, 3);

  // The index only defines an order, so gaps and numbers above the count are allowed.
  second->SetSheetIndex(7);
  EXPECT_THAT(TabTexts(), ElementsAre("First", "Third", "Second"));
  first->SetCaption(u"1st");
  EXPECT_THAT(TabTexts(), ElementsAre("1st", "Third", "Second"));
  third->Free();
  // The order was first, third, second. The page before the freed one takes over; when the first
  // one leaves, the page after it does.
  EXPECT_EQ(selector_->ActiveSheet(), first);
  first->SetSelector(nullptr);
  EXPECT_EQ(selector_->ActiveSheet(), second);
  second->Free();
  EXPECT_EQ(selector_->ActiveSheet(), nullptr);
  EXPECT_EQ(selector_->ControlCount(), 0);
  // Must do nothing without pages.
  selector_->SelectRelative(1);
  first->SetSelector(selector_);
  selector_->Free();
  // A page outlives its selector and must not keep a pointer to it.
  EXPECT_EQ(first->Selector(), nullptr);
}

TEST_F(Sheets, AreCreatedByAFormDefinition) {
  const Owned<TBook> book(New<TBook>(nullptr));
  book->Show();
  EXPECT_EQ(book->Selector->ActiveSheet(), book->Map);
  EXPECT_TRUE(book->Map->Visible());
  EXPECT_FALSE(book->Sample->Visible());
  // Map was created last, yet its tab is first, because Sample has index 1.
  EXPECT_EQ(book->Selector->GetTab(0)->Caption(), u"Map");
  EXPECT_EQ(book->Selector->GetTab(1)->Hint(), u"Settings of the sample");
  EXPECT_GT(book->Selector->GetTab(1)->Left(), 20);
  EXPECT_TRUE(book->Selector->GetTab(0)->Down());
  // Choosing the first page while the form is created is not reported as a change.
  EXPECT_EQ(book->Changes, 0);
  const Property* hint = FindProperty(TVectorSheet::Info, "BtnHint");
  ASSERT_TRUE(hint);
  // Sets the hint by the name of the property, and the existing tab must take it over.
  hint->Set(*book->Sample, String(u"Probe"));
  EXPECT_EQ(book->Selector->GetTab(1)->Hint(), u"Probe") << "translation uses this property";
  book->Selector->SetActiveIndex(1);
  EXPECT_EQ(book->Changes, 1);
}

TEST_F(Sheets, TheWheelSkipsDisabledOnes) {
  AddSheet(u"A", 0);
  auto* b = AddSheet(u"B", 1);
  AddSheet(u"C", 2);
  const int width = selector_->Width();
  b->SetEnabled(false);
  EXPECT_LT(selector_->Width(), width) << "a disabled page has no tab";
  std::vector<int> visited;
  for (const int delta : {-WheelNotch, -WheelNotch, WheelNotch, WheelNotch / 2}) {
    // The delta belongs in the upper half of the parameter. The cast to 16 bits keeps the sign of
    // a negative delta out of the higher bits. The message goes to a tab, which must pass it on.
    selector_->GetTab(0)->Perform(CM_MOUSEWHEEL, std::uint64_t(std::uint16_t(delta)) << 16, 0);
    visited.push_back(selector_->GetActiveIndex());
  }
  // From A, a notch down skips B and reaches C. The next one wraps around to A, and a notch up
  // returns to C. Half a notch does nothing.
  EXPECT_THAT(visited, ElementsAre(2, 0, 2, 2));
  b->SetEnabled(true);
  selector_->SetActiveIndex(1);
  b->SetEnabled(false);
  // Disabling the active page activates the one before it and hides the disabled one.
  EXPECT_EQ(selector_->GetActiveIndex(), 0);
  EXPECT_FALSE(b->Visible());
}

TEST_F(Sheets, HandlersMayChooseAnother) {
  struct Owner {
    TQuickSheetProps* Wanted;
    void Choose(TObject*, TQuickSheetProps*& sheet) { sheet = Wanted; }
  } owner{};
  auto *a = AddSheet(u"A", 0), *b = AddSheet(u"B", 1), *c = AddSheet(u"C", 2);
  // Connected when all pages exist, so adding them does not ask the handler. It gets the requested
  // page by reference and may replace it.
  selector_->OnChanging = On<&Owner::Choose>(&owner);
  owner.Wanted = c;
  ClickTab(1);
  EXPECT_EQ(selector_->ActiveSheet(), c);
  EXPECT_FALSE(a->Visible() || b->Visible());
  ClickTab(0);
  EXPECT_EQ(selector_->ActiveSheet(), c) << "the old page can stay";
  EXPECT_TRUE(c->Visible());
  // The tab was clicked but its page was refused, so the tab must not stay pressed.
  EXPECT_FALSE(selector_->GetTab(0)->Down());
  EXPECT_EQ(Changes, 2);
}

TEST_F(Sheets, TabsShareTheWidthOfTheSelector) {
  for (const char16_t* caption : {u"A", u"Longer", u"The longest"}) AddSheet(caption, selector_->TabCount());
  const auto natural = TabEdges();
  // Tabs adjoin without a gap, and the selector is exactly as wide as its tabs.
  EXPECT_EQ(natural[0].second, natural[1].first);
  EXPECT_EQ(selector_->Width(), natural[2].second);
  const auto widths = [&] {
    std::vector<int> widths;
    for (const auto& [left, right] : TabEdges()) widths.push_back(right - left);
    return widths;
  };
  const int widest = widths()[2];
  selector_->SetOptions(selector_->Options() | tsFixedWidth);
  EXPECT_THAT(widths(), ElementsAre(widest, widest, widest));

  selector_->SetOptions(selector_->Options() | tsFillWidth);
  selector_->SetWidth(301);
  EXPECT_EQ(TabEdges()[2].second, 301);
  // 301 / 3 leaves one pixel over, which goes to the last tab, so that the tabs end exactly at the
  // edge.
  EXPECT_THAT(widths(), ElementsAre(100, 100, 101));
  selector_->SetMaxWidth(90);
  // MaxWidth has priority over the width set before: 90 / 3 = 30. When the limit is raised, the
  // tabs return to the width of the widest one, not to 301 pixels in total.
  EXPECT_THAT(widths(), ElementsAre(30, 30, 30));
  EXPECT_EQ(selector_->Width(), 90);
  selector_->SetMaxWidth(1000);
  EXPECT_THAT(widths(), ElementsAre(widest, widest, widest)) << "MaxWidth does not widen tabs";
  selector_->SetParentFont(false);
  selector_->ScaleBy(2, 1);
  EXPECT_EQ(selector_->MaxWidth(), 2000);
  // Text does not grow by exactly the same factor as its font, hence the tolerance.
  EXPECT_NEAR(widths()[0], 2 * widest, 4);
}

TEST_F(Sheets, OnlyTabsReactToTheMouse) {
  AddSheet(u"A", 0);
  AddSheet(u"B", 1);
  selector_->SetStyle(tsArrow);
  selector_->SetBtnGap(30);
  const TRect first = selector_->GetTab(0)->BoundsRect(), second = selector_->GetTab(1)->BoundsRect();
  const auto hit = [&](int x, int y) { return selector_->Perform(CM_HITTEST, 0, PointToLParam({x, y})) != 0; };
  EXPECT_TRUE(hit(first.Left + 5, 12));
  EXPECT_FALSE(hit((first.Right + second.Left) / 2, 12));
  // The top right corner is inside the bounds of the tab but outside its arrow shape. With
  // tsRoughHitTest, the bounds are enough.
  EXPECT_FALSE(hit(first.Right - 1, 1)) << "beside the tip of the arrow";
  selector_->SetOptions(selector_->Options() | tsRoughHitTest);
  EXPECT_TRUE(hit(first.Right - 1, 1));
}

TEST_F(Sheets, SlideWhileTheOldOneFades) {
  // TColor has red in its lowest byte, while PixelAt has it in bits 16 to 23, which redAt
  // extracts.
  constexpr TColor red = 0x0000FF, blue = 0xFF0000;
  auto* a = AddSheet(u"A", 0);
  auto* b = AddSheet(u"B", 1);
  a->SetColor(red);
  b->SetColor(blue);
  auto *free = Add<TQuickWinControl>({50, 10, 60, 20}, b), *aligned = Add<TQuickWinControl>({0, 0, 10, 10}, b);
  aligned->SetAlign(alClient);
  selector_->SetOptions(selector_->Options() | tsFadeAnim);
  // Read before the page is shown, as the resting place to which the control must return.
  const int left = aligned->Left();
  Settle();
  const auto redAt = [&] { return PixelAt(100, 180) >> 16 & 0xFF; };
  EXPECT_EQ(redAt(), 255u);
  selector_->SetActiveSheet(b);
  EXPECT_GT(free->Left(), 50) << "the page slides in from the right";
  // Controls with and without alignment must move by the same distance, or the page would distort
  // while it slides.
  EXPECT_EQ(free->Left() - 50, aligned->Left() - left);
  EXPECT_GT(redAt(), 100u);
  // A value between 0 and 255 shows a mixture of both pages, so the old one really fades.
  EXPECT_TRUE(RunUntil([&] { return redAt() < 255 && redAt() > 0; }));
  EXPECT_TRUE(RunUntil([&] { return free->Left() == 50 && redAt() == 0; }));
  EXPECT_EQ(aligned->Left(), left);

  selector_->SetActiveSheet(a);
  selector_->SetActiveSheet(b);
  selector_->SetActiveSheet(a);
  // The page was hidden in the middle of its slide. Its controls must be back in place, or the
  // next slide would start from shifted positions.
  EXPECT_EQ(free->Left(), 50) << "hidden pages do not slide";
  // At level 1, the new page appears in place and without a fade, so both checks hold without
  // waiting.
  const During calm(FancyAnimationsLevel, 1);
  selector_->SetActiveSheet(b);
  EXPECT_EQ(free->Left(), 50);
  EXPECT_EQ(redAt(), 0u);
}
