/*
 * Docks controls into a site by calls and by the mouse, and compares the resulting layout as text.
 * The fixture offers a site of 300 x 200 with a dock manager and three controls of 80 x 60, named
 * a, b and c. Places lists those that are docked and visible there, so one comparison covers the
 * whole layout. The expected numbers follow from two sizes: a grabber takes 12 pixels and a
 * splitter 4. Later tests let event handlers free, move or refuse controls in the middle of an
 * operation, and store and load layouts.
 */
#include "runtime/Streams.h"
#include "support/Fuzz.h"
#include "support/WindowFixture.h"
#include "window/DockForm.h"
#include "window/DockTree.h"
#include "window/DragEngine.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

// Gives position and size, not the edges that a TRect holds: the edges 150,12,300,200 become
// "150,12 150x188".
std::string ToText(const TRect& r) {
  return std::to_string(r.Left) + "," + std::to_string(r.Top) + " " + std::to_string(r.Width()) + "x" +
         std::to_string(r.Height());
}

}  // namespace

/// A floating window with a form definition.
class TToolWindow : public TCustomDockForm {
  MESHLO_CLASS(TToolWindow, TCustomDockForm)
 public:
  static void Form(FormReader& f) {
    static_cast<TToolWindow&>(f.Root).SetBounds(500, 0, 200, 100);
    f.Add<TWinControl>(u"tools", [](TWinControl& tools) { tools.SetBounds(0, 0, 80, 60); });
  }
  using Super::Create;
  void Create(TComponent* owner) override {
    Super::Create(owner);
    // The definition is loaded when the base class has been created, since it adds controls to the
    // finished window.
    LoadForm(*this, TCustomDockForm::Info);
  }
};
MESHLO_DEFINE_CLASS(TToolWindow)

class Docking : public WindowTest {
 public:
  // The rectangle holds edges, so the site is 300 x 200 at 100,100 on the screen. It owns the
  // controls, and TearDown therefore frees only the site. Automatic mode together with dkDock lets
  // a mouse press start docking without a handler.
  void SetUp() override {
    WindowTest::SetUp();
    site_ = MakeSite({100, 100, 400, 300});
    for (const StringView name : {u"a", u"b", u"c"}) {
      auto* control = New<TWinControl>(site_);
      control->Name = name;
      control->SetBounds(0, 0, 80, 60);
      control->DragKind = dkDock;
      control->DragMode = dmAutomatic;
      controls_.push_back(control);
    }
  }
  void TearDown() override {
    site_->Free();
    WindowTest::TearDown();
  }

  static TForm* MakeSite(const TRect& bounds) {
    TForm* site = ShowForm(bounds);
    site->SetUseDockManager(true);
    site->SetDockSite(true);
    return site;
  }
  // These go by position. After a test erases the first entry, A() returns the control that was b.
  TWinControl* A() { return controls_[0]; }
  TWinControl* B() { return controls_[1]; }
  TWinControl* C() { return controls_[2]; }
  /// Returns the bounds of all visible controls that are docked in the site.
  std::vector<std::string> Places() {
    std::vector<std::string> places;
    // Each entry is used here, so a test that frees a control must erase its pointer before the
    // next call. The order is that of the vector, not that of the layout.
    for (TControl* control : controls_) {
      if (control->HostDockSite() != site_ || !control->Visible()) continue;
      places.push_back(ToUtf8(control->Name) + " " + ToText(control->BoundsRect()));
    }
    return places;
  }
  // The points are relative to the client area of the form that gets the press, and the target may
  // lie outside of it.
  void Drag(TCustomForm* form, TPoint from, TPoint to) {
    Mouse(form, MouseAction::Down, from.X, from.Y);
    Mouse(form, MouseAction::Move, to.X, to.Y);
    Mouse(form, MouseAction::Up, to.X, to.Y);
  }
  void Refuse(TObject*, TControl*, TWinControl*, bool& allow) { allow = false; }
  void End(TObject*, TObject* target, int x, int y) {
    EndTarget = target;
    EndPoint = {x, y};
  }

  TObject* EndTarget = nullptr;
  TPoint EndPoint;
  TForm* site_ = nullptr;
  std::vector<TWinControl*> controls_;
};

using Texts = std::vector<std::string>;

TEST_F(Docking, ControlsShareTheSite) {
  // The only control gets the whole site below its grabber: 200 - 12 = 188.
  A()->ManualDock(site_);
  EXPECT_EQ(Places(), Texts{"a 0,12 300x188"}) << "below its grabber";
  // No neighbor is given, so b goes to the left of everything. Each half has 150 pixels, and the
  // splitter takes 4 from the left one, which leaves 146.
  B()->ManualDock(site_, nullptr, alLeft);
  EXPECT_EQ(Places(), (Texts{"a 150,12 150x188", "b 0,12 146x188"})) << "beside a splitter";
  // Only the column of a is divided. Its upper half loses 12 for the grabber and 4 for the
  // splitter, 100 - 16 = 84, and the lower one just the grabber, 88.
  C()->ManualDock(site_, A(), alBottom);
  EXPECT_EQ(Places(), (Texts{"a 150,12 150x84", "b 0,12 146x188", "c 150,112 150x88"}));
  EXPECT_EQ(C()->DockOrientation, doHorizontal);

  site_->SetBounds(100, 100, 400, 200);
  EXPECT_EQ(Places(), (Texts{"a 150,12 250x84", "b 0,12 146x188", "c 150,112 250x88"})) << "the last one grows";
  site_->SetBounds(100, 100, 150, 200);
  EXPECT_EQ(B()->Width(), 52) << "no room for the last one";
  // The width of 52 was forced by the narrow site and is not kept: the earlier 146 returns with
  // the room.
  site_->SetBounds(100, 100, 300, 200);
  EXPECT_EQ(B()->Width(), 146);

  // A hidden control gives its space to its neighbor but keeps its place in the layout, so Show
  // restores the earlier bounds.
  A()->Hide();
  EXPECT_EQ(Places(), (Texts{"b 0,12 146x188", "c 150,12 150x188"}));
  A()->Show();
  EXPECT_EQ(Places(), (Texts{"a 150,12 150x84", "b 0,12 146x188", "c 150,112 150x88"}));
  B()->Free();
  // The freed control must leave the vector before Places reads it.
  controls_.erase(controls_.begin() + 1);
  EXPECT_EQ(Places(), (Texts{"a 0,12 300x84", "c 0,112 300x88"}));
}

TEST_F(Docking, AControlCanBeDockedBesideAWholeRow) {
  A()->ManualDock(site_);
  B()->ManualDock(site_, nullptr, alRight);
  // Without a neighbor, alTop puts c above both others, and the row of a and b moves into the
  // lower half.
  C()->ManualDock(site_, nullptr, alTop);
  EXPECT_EQ(Places(), (Texts{"a 0,112 146x88", "b 150,112 150x88", "c 0,12 300x84"}));
  // Docking again takes c out of its old place first. The row then has three equal parts of 100,
  // with 4 taken from the first two for splitters.
  C()->ManualDock(site_, B(), alRight);
  EXPECT_EQ(Places(), (Texts{"a 0,12 96x188", "b 100,12 96x188", "c 200,12 100x188"}));
}

TEST_F(Docking, SplittersAndCloseButtonsHandleTheMouse) {
  A()->ManualDock(site_);
  B()->ManualDock(site_);
  // The splitter covers x 146 to 150. Pulling it 50 to the left takes 50 from a and gives them to
  // b.
  Drag(site_, {148, 50}, {98, 50});
  EXPECT_EQ(Places(), (Texts{"a 0,12 96x188", "b 100,12 200x188"}));
  Drag(site_, {98, 50}, {-50, 50});
  EXPECT_EQ(A()->Width(), 10) << "the splitter keeps a distance from the edge";
  // The close button is at the right end of b's grabber. A press there counts only if the release
  // is on it too.
  Drag(site_, {294, 6}, {200, 100});
  EXPECT_TRUE(B()->Visible()) << "released outside of the close button";
  Click(site_, 294, 6);
  EXPECT_EQ(Places(), Texts{"a 0,12 300x188"});
  // The place of b is still known after closing, but a fills the whole width now, so both are back
  // at halves.
  B()->Show();
  EXPECT_EQ(A()->Width(), 146) << "too little room for the old sizes";
}

TEST_F(Docking, ANewManagerPlacesExistingChildren) {
  site_->SetUseDockManager(false);
  // With the manager off, the controls become plain children that nothing arranges.
  for (TWinControl* control : controls_) control->SetParent(site_);
  EXPECT_EQ(site_->CreateDockManager(), nullptr);
  site_->SetUseDockManager(true);
  site_->SetDoubleBuffered(false);
  // With a manager in place, the call returns that one. The next line shows that double buffering
  // has been switched on as well.
  EXPECT_EQ(site_->CreateDockManager(), site_->DockManager());
  EXPECT_TRUE(site_->DoubleBuffered());
  // Each insertion at the front pushes the earlier ones back, so a, inserted first, ends up last.
  EXPECT_EQ(ToText(A()->BoundsRect()), "200,12 100x188");
  EXPECT_EQ(ToText(C()->BoundsRect()), "0,12 96x188") << "each one is inserted first";
  B()->Free();
  // The neighbor gets b's 96 pixels and the splitter between them: 96 + 4 + 96 = 196.
  EXPECT_EQ(ToText(C()->BoundsRect()), "0,12 196x188");
}

TEST_F(Docking, SizesAreStoredForEachKindOfSite) {
  TWinControl* const bar = New<TWinControl>(site_);
  bar->SetParent(site_);
  bar->SetAlign(alTop);
  bar->SetBounds(0, 0, 300, 40);
  bar->SetDockSite(true);
  A()->ManualDock(bar);
  A()->SetBounds(0, 0, 70, 30);
  // Leaving a site that is aligned to the top stores the height. The width stays 0 until the
  // control leaves a site at the left.
  A()->ManualDock(site_);
  EXPECT_EQ(A()->TBDockHeight, 30);
  EXPECT_EQ(A()->LRDockWidth, 0);
  bar->SetAlign(alLeft);
  A()->ManualDock(bar);
  A()->SetBounds(0, 0, 50, 90);
  A()->ManualFloat({500, 0, 600, 100});
  EXPECT_EQ(A()->LRDockWidth, 50);
  // The value from the horizontal site is not overwritten by the vertical one.
  EXPECT_EQ(A()->TBDockHeight, 30);
}

TEST_F(Docking, AHiddenControlIsDockedByItsBoundsWhenShown) {
  A()->ManualDock(site_);
  // Each rectangle is flat or narrow and touches one side of the site: top, left, bottom and right
  // in this order.
  const std::pair<TRect, Texts> cases[] = {
      {{0, 10, 300, 60}, {"a 0,112 300x88", "b 0,12 300x84"}},
      {{0, 10, 50, 200}, {"a 150,12 150x188", "b 0,12 146x188"}},
      {{10, 150, 300, 200}, {"a 0,12 300x84", "b 0,112 300x88"}},
      {{200, 20, 300, 200}, {"a 0,12 146x188", "b 150,12 150x188"}},
  };
  for (const auto& [bounds, places] : cases) {
    B()->Hide();
    // Docked while hidden, b has no place yet. Show chooses it from the bounds that were set in
    // between.
    B()->ManualDock(site_);
    B()->SetBoundsRect(bounds);
    B()->Show();
    EXPECT_EQ(Places(), places);
    // Takes b out of the site, so that the next case starts with a alone again.
    B()->ManualFloat({500, 0, 600, 100});
  }
}

TEST_F(Docking, GetDockEdgeReturnsTheNearestEdge) {
  A()->SetBounds(0, 0, 100, 50);
  // The control is 100 x 50. Its center is 25 from both the top and the bottom, and the top wins.
  // Points outside count by distance as well: 101,90 is 1 from the right edge but 40 from the
  // lower one.
  const std::pair<TPoint, TAlign> cases[] = {{{0, 5}, alLeft},    {{50, 49}, alBottom}, {{50, 25}, alTop},
                                             {{-5, -50}, alLeft}, {{101, 90}, alRight}, {{50, -3}, alTop}};
  for (const auto& [point, edge] : cases) EXPECT_EQ(A()->GetDockEdge(point), edge) << point.X << "," << point.Y;
}

TEST_F(Docking, GrabbersShowTheCaptionAsHint) {
  A()->SetCaption(u"Mixer");
  A()->ManualDock(site_);
  const auto hint = [&](int x, int y) {
    // The hint depends on what is under the mouse, so the mouse moves before the property is read.
    Mouse(site_, MouseAction::Move, x, y);
    return ObjectGetPropString(site_->Handle(), ViewProp::ToolTip);
  };
  EXPECT_EQ(hint(50, 6), u"Mixer");
  B()->ManualDock(site_);
  EXPECT_EQ(hint(148, 50), u"") << "a splitter";
}

TEST_F(Docking, AControlThatIsDraggedOutFloats) {
  A()->ManualDock(site_);
  B()->ManualDock(site_);
  B()->OnEndDock = On<&Docking::End>(this);
  const std::size_t forms = Screen->CustomForms().size();
  Mouse(site_, MouseAction::Down, 170, 6);  // on its grabber
  // Over the left part of a, the outline shows where b would go: half of a's 146 pixels, 73, in
  // the full height of the site.
  Mouse(site_, MouseAction::Move, 20, 100);
  ASSERT_EQ(Screen->CustomForms().size(), forms + 1) << "the outline of its future place";
  EXPECT_EQ(ToText(Screen->CustomForms().back()->BoundsRect()), "100,100 73x200");
  // x 450 is outside of the site, which is 300 wide, so the release makes b float in a window of
  // its own.
  Mouse(site_, MouseAction::Move, 450, 50);
  Mouse(site_, MouseAction::Up, 450, 50);
  ASSERT_TRUE(B()->Floating());
  auto* const window = static_cast<TCustomForm*>(B()->HostDockSite());
  EXPECT_EQ(Places(), Texts{"a 0,12 300x188"});
  EXPECT_EQ(ToText(B()->BoundsRect()), "0,12 80x60") << "the size from before it was docked";
  EXPECT_TRUE(window->Showing());
  EXPECT_EQ(EndTarget, window);
  // The site starts at 100,100 on the screen, so the point 450,50 is reported as 550,150.
  EXPECT_EQ(EndPoint, (TPoint{550, 150})) << "on the screen";

  const TPoint before{window->Left(), window->Top()};
  // A press on the grabber of a floating window moves the window itself, here by 30 to the right.
  Drag(window, {10, 6}, {40, 26});
  EXPECT_EQ(B()->HostDockSite(), window);
  EXPECT_EQ(window->Left() - before.X, 30);
  B()->SetWidth(90);
  // The window keeps room for the grabber: 60 + 12 = 72.
  EXPECT_EQ(ToText(window->GetClientRect()), "0,0 90x72") << "the window follows";
  B()->Hide();
  EXPECT_FALSE(window->Visible());
  B()->Show();
  EXPECT_TRUE(window->Visible());

  // Starts below the grabber, on the control itself, and ends 10 pixels above the lower edge of
  // the site, so b is docked at the bottom.
  Drag(window, {10, 30}, window->ScreenToClient(site_->ClientToScreen({150, 190})));
  EXPECT_EQ(Places(), (Texts{"a 0,12 300x84", "b 0,112 300x88"}));
  // The window is freed later, when messages are processed, so the pointer must not be used after
  // the drag.
  EXPECT_TRUE(RunUntil([&] { return Screen->CustomForms().size() == forms; })) << "the empty window is freed";
}

TEST_F(Docking, AFormCanFloatWithoutAWindowAroundIt) {
  TForm* const form = ShowForm({500, 0, 700, 100});
  EXPECT_FALSE(form->Floating());
  // A form whose floating site class is its own class serves as its own floating window, so it
  // counts as floating while it has no host.
  form->FloatingDockSiteClass = &TForm::Info;
  EXPECT_TRUE(form->Floating());
  A()->SetParent(site_);
  A()->SetDockSite(true);
  form->ManualDock(A());
  EXPECT_FALSE(form->Floating());
}

TEST_F(Docking, AFloatingWindowDocksTheControlsOfItsDefinition) {
  const Owned<TToolWindow> window(New<TToolWindow>(nullptr));
  TControl* const tools = window->GetControl(0);
  EXPECT_EQ(tools->HostDockSite(), window.get());
  EXPECT_FALSE(window->Visible()) << "until its definition or the program shows it";
  window->Show();
  EXPECT_EQ(ToText(tools->BoundsRect()), "0,12 200x88");
  // The width from the definition survives as the size to return to, although docking has
  // stretched the control to 200.
  EXPECT_EQ(tools->UndockWidth(), 80);
}

TEST_F(Docking, AnEmptySiteGrowsWithItsFirstControl) {
  struct Case {
    TAlign Align;
    std::string Site, Control, EmptySite;
  };
  // The grabber is on top except in a site aligned to the top, where it is at the left and takes
  // 12 from the width: 300 - 12 = 288.
  for (const Case& c :
       {Case{alLeft, "0,0 80x200", "0,12 80x188", "0,0 0x200"}, Case{alTop, "0,0 300x60", "12,0 288x60", "0,0 300x0"},
        Case{alNone, "0,0 80x60", "0,12 80x48", "0,0 0x0"}}) {
    const Owned<TWinControl> bar(New<TWinControl>(site_));
    bar->SetParent(site_);
    bar->SetAlign(c.Align);
    bar->SetBounds(0, 0, 0, 0);
    bar->SetAutoSize(true);
    bar->SetUseDockManager(true);
    bar->SetDockSite(true);
    A()->ManualDock(bar.get());
    EXPECT_EQ(ToText(bar->BoundsRect()), c.Site);
    EXPECT_EQ(ToText(A()->BoundsRect()), c.Control);
    // Another alignment must not add the room for the grabber a second time.
    bar->Realign();
    EXPECT_EQ(ToText(A()->BoundsRect()), c.Control) << "the size does not change again";
    // The rectangle is 80 x 60, so the next case starts with the same size. The site shrinks to
    // nothing in the direction in which it had grown.
    A()->ManualFloat({500, 0, 580, 60});
    EXPECT_EQ(ToText(bar->BoundsRect()), c.EmptySite);
  }
}

TEST_F(Docking, AnEarlierAlignmentDoesNotCoverTheGrabber) {
  TForm* const other = ShowForm({500, 0, 700, 100});
  A()->SetParent(other);
  A()->SetAlign(alTop);
  EXPECT_EQ(ToText(A()->BoundsRect()), "0,0 200x60");
  // If alTop stayed in force, the control would be placed at 0,0, on top of its grabber.
  A()->ManualDock(site_);
  EXPECT_EQ(Places(), Texts{"a 0,12 300x188"});
  B()->SetParent(other);
  B()->SetAlign(alRight);
  B()->ManualFloat({200, 200, 280, 260});
  EXPECT_EQ(ToText(B()->BoundsRect()), "0,12 80x60");
  other->Free();
}

TEST_F(Docking, HandlersMayUndockAndFreeControls) {
  struct Killer {
    // A reference to the entry in the vector, so FreeAndNil clears the entry itself and A()
    // returns null afterwards.
    TWinControl*& Control;
    void Kill(TObject*) { FreeAndNil(Control); }
    void Float(TObject*) { Control->ManualFloat({500, 0, 600, 100}); }
  } killer{controls_[0]}, floater{controls_[1]};
  A()->ManualDock(site_);
  B()->ManualDock(site_);
  // Docking c makes b narrower, and the handler takes b out of the site while the manager is still
  // arranging it.
  B()->OnResize = On<&Killer::Float>(&floater);
  C()->ManualDock(site_);
  // Removed again, so that later size changes do not run the handler.
  B()->OnResize = nullptr;
  EXPECT_EQ(Places(), (Texts{"a 0,12 196x188", "c 200,12 100x188"})) << "its neighbor takes its space";
  C()->OnResize = On<&Killer::Kill>(&killer);
  // The last control, c, grows with the site, and its handler frees a in the middle of the
  // arrangement. The whole width is then left to c.
  site_->SetBounds(0, 0, 350, 200);
  controls_.erase(controls_.begin());
  EXPECT_EQ(Places(), Texts{"c 0,12 350x188"});
}

TEST_F(Docking, ADragEndsWhenASiteCancelsItOrFreesAControl) {
  struct Handler {
    std::function<void()> Action;
    void GetSiteInfo(TObject*, TControl*, TRect&, TPoint, bool&) { Action(); }
  } handler;
  A()->ManualDock(site_);
  B()->ManualDock(site_);
  TForm* other = MakeSite({500, 0, 700, 100});
  other->OnGetSiteInfo = On<&Handler::GetSiteInfo>(&handler);
  // The order matters: the site whose handler runs the actions is freed last. The second action
  // frees the very control that is being dragged.
  for (const std::function<void()>& action :
       {std::function<void()>(CancelDrag), {[&] { FreeAndNil(controls_[0]); }}, {[&] { FreeAndNil(other); }}}) {
    handler.Action = action;
    // When a has been freed, the press goes to a point on b instead.
    Mouse(site_, MouseAction::Down, A() ? 10 : 170, 30);
    ASSERT_TRUE(IsDragging());
    Mouse(site_, MouseAction::Move, 450, 0);
    EXPECT_FALSE(IsDragging());
    Mouse(site_, MouseAction::Up, 450, 0);
  }
  EXPECT_EQ(B()->HostDockSite(), site_);
  controls_.erase(controls_.begin());
}

TEST_F(Docking, ADragEndsWithTheFramework) {
  A()->ManualDock(site_);
  Mouse(site_, MouseAction::Down, 10, 30);
  Mouse(site_, MouseAction::Move, 450, 50);
  EXPECT_TRUE(IsDragging());
  // Ends the framework with the button still down, so that a drag is in progress.
  EndWindowFramework();
  EXPECT_FALSE(IsDragging());
  ASSERT_TRUE(StartWindowFramework());
  // TearDown frees site_, which therefore must point to a form of the new framework.
  site_ = ShowForm({});
}

TEST_F(Docking, ASiteCanRefuseToReleaseControls) {
  A()->ManualDock(site_);
  B()->ManualDock(site_);
  site_->OnUnDock = On<&Docking::Refuse>(this);
  // A refusal is reported by the return value, whereas the drag below simply leaves the control
  // where it is.
  EXPECT_FALSE(A()->ManualFloat({0, 0, 50, 50}));
  Drag(site_, {10, 30}, {450, 50});
  EXPECT_EQ(A()->HostDockSite(), site_);
  EXPECT_FALSE(IsDragging());
  // Giving up the site releases its controls without asking the handler. They stay children of the
  // form.
  site_->SetDockSite(false);
  EXPECT_EQ(A()->HostDockSite(), nullptr);
  EXPECT_EQ(A()->Parent(), site_);
}

TEST_F(Docking, WithoutAManagerAControlStaysWhereItIsDropped) {
  site_->SetUseDockManager(false);
  A()->SetParent(site_);
  // The control moves by the same distance as the mouse, 100 to the right and 50 down from 0,0.
  Drag(site_, {10, 10}, {110, 60});
  EXPECT_EQ(A()->HostDockSite(), site_);
  EXPECT_EQ(Places(), Texts{"a 100,50 80x60"});
}

TEST_F(Docking, TheLayoutCanBeStored) {
  A()->ManualDock(site_);
  B()->ManualDock(site_, nullptr, alLeft);
  C()->ManualDock(site_, A(), alBottom);
  // Moves the splitter, so that the stored sizes differ from the halves that docking alone would
  // give.
  Drag(site_, {148, 50}, {98, 50});
  const Texts before = Places();
  TMemoryStream stream;
  site_->DockManager()->SaveToStream(stream);
  const auto load = [&](Bytes bytes) {
    TMemoryStream copy(std::move(bytes));
    site_->DockManager()->LoadFromStream(copy);
  };
  const Bytes stored(stream.Bytes().begin(), stream.Bytes().end());
  A()->ManualDock(site_, B(), alTop);
  C()->ManualFloat({500, 100, 600, 200});
  B()->Hide();
  EXPECT_NE(Places(), before);
  // Places leaves out hidden controls, so b has to be visible before the layouts are compared.
  B()->Show();
  load(stored);
  EXPECT_EQ(Places(), before);

  Bytes other = stored;
  // The layout starts with a number like the 0x40000 below, stored with its lowest byte first.
  // Changing its third byte makes it one that the manager refuses.
  other[2] = std::byte{7};
  EXPECT_THROW(load(other), EDockLayout);
  // A refused layout leaves the present one untouched.
  EXPECT_EQ(Places(), before);
  Fuzz({stored}, load);

  TMemoryStream alone;  // a layout whose top zone has a control
  alone.Put<std::int32_t>(0x40000);
  for (const std::int32_t number : {0, 0, 0}) alone.Put(number);
  alone.Put(std::uint8_t{0});
  for (const std::int32_t number : {100, 1}) alone.Put(number);
  alone.Put('a');
  alone.Put<std::int32_t>(-1);
  load({alone.Bytes().begin(), alone.Bytes().end()});
  // The layout names only a, yet b and c stay docked and visible.
  EXPECT_EQ(Places().size(), 3u);

  load(stored);
  // The layouts loaded in between may have left controls hidden, so all are shown before the last
  // comparison.
  for (TControl* control : controls_) control->Show();
  EXPECT_EQ(Places(), before);
}
