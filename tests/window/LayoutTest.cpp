#include <functional>
#include <random>

#include "support/WindowFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class TPanel : public TWinControl {
  MESHLO_CLASS(TPanel, TWinControl)
 public:
  int Resizes = 0, Painted = 0;
  void Resize() override { ++Resizes; }
  void PaintWindow(TPaintContext*) override { ++Painted; }
};
MESHLO_DEFINE_CLASS(TPanel)

/// A plain native view with a line around its client area.
class TEdged : public TPanel {
  MESHLO_CLASS(TEdged, TPanel)
 public:
  using Super::Create;
  void Create(TComponent* owner) override {
    Super::Create(owner);
    ControlStyle |= csNativeView;
  }

 protected:
  void CreateParams(TCreateParams& params) override { params.ExStyle |= WS_EX_CLIENTEDGE; }
};
MESHLO_DEFINE_CLASS(TEdged)

}  // namespace

class Layout : public WindowTest {
 protected:
  void SetUp() override {
    WindowTest::SetUp();
    form_ = ShowForm({0, 0, 200, 100});
  }
  void TearDown() override {
    if (form_) form_->Free();
    WindowTest::TearDown();
  }

  template <class T = TPanel>
  T* Add(const TRect& bounds, TAlign align = alNone, TWinControl* parent = nullptr) {
    auto* control = New<T>(form_);
    control->SetBoundsRect(bounds);
    control->SetParent(parent ? parent : form_);
    control->SetAlign(align);
    return control;
  }

  TForm* form_ = nullptr;
};

TEST_F(Layout, AlignedChildrenShareTheClientArea) {
  TPanel* client = Add({0, 0, 5, 5}, alClient);
  TPanel* top = Add({0, 0, 10, 20}, alTop);
  TPanel* left = Add({0, 0, 30, 10}, alLeft);
  TPanel* bottom = Add({0, 90, 10, 95}, alBottom);
  TPanel* right = Add({190, 0, 200, 10}, alRight);
  EXPECT_EQ(top->BoundsRect(), (TRect{0, 0, 200, 20}));
  EXPECT_EQ(bottom->BoundsRect(), (TRect{0, 95, 200, 100}));
  EXPECT_EQ(left->BoundsRect(), (TRect{0, 20, 30, 95}));
  EXPECT_EQ(right->BoundsRect(), (TRect{190, 20, 200, 95}));
  EXPECT_EQ(client->BoundsRect(), (TRect{30, 20, 190, 95}));

  form_->SetBounds(0, 0, 300, 200);
  EXPECT_EQ(client->BoundsRect(), (TRect{30, 20, 290, 195}));
  form_->Padding.SetBounds(1, 2, 3, 4);
  left->AlignWithMargins = true;
  form_->Realign();
  EXPECT_EQ(top->BoundsRect(), (TRect{1, 2, 297, 22}));
  EXPECT_EQ(left->BoundsRect(), (TRect{4, 25, 34, 188}));
  left->SetVisible(false);
  EXPECT_EQ(client->Left(), 1);
}

TEST_F(Layout, ChildrenAtTheSameEdgeKeepTheirOrder) {
  form_->DisableAlign();
  TPanel* a = Add({0, 10, 10, 20}, alTop);
  TPanel* b = Add({0, 0, 10, 10}, alTop);
  TPanel* c = Add({0, 10, 10, 20}, alTop);
  TPanel* d = Add({0, 90, 10, 100}, alBottom);
  TPanel* e = Add({0, 90, 10, 100}, alBottom);
  form_->EnableAlign();
  EXPECT_LT(b->Top(), a->Top());
  EXPECT_LT(a->Top(), c->Top()) << "with equal tops, the order of insertion counts";
  EXPECT_GT(e->Top(), d->Top()) << "with equal bottoms, the later one is nearer to the edge";
}

TEST_F(Layout, AlignmentWaitsForTheLastEnable) {
  TPanel* panel = Add({0, 0, 10, 10});
  form_->DisableAlign();
  form_->DisableAlign();
  panel->SetAlign(alClient);
  form_->EnableAlign();
  EXPECT_EQ(panel->Width(), 10);
  form_->EnableAlign();
  EXPECT_EQ(panel->Width(), 200);
}

TEST_F(Layout, ExceptionsOfHandlersReachTheCaller) {
  struct Listener {
    void Fail(TObject*, int&, int&, bool&) { throw EInvalidOperation("no"); }
  } listener;
  TPanel* panel = Add({0, 0, 60, 40});
  auto* child = New<TWinControl>(form_);
  child->SetParent(panel);
  child->SetAlign(alClient);
  child->OnCanResize = On<&Listener::Fail>(&listener);
  EXPECT_THROW(panel->ScaleBy(3, 2), EInvalidOperation);
  child->OnCanResize = nullptr;
  panel->SetWidth(80);
  EXPECT_EQ(child->Width(), 80) << "children are still aligned";
}

TEST_F(Layout, SpaceThatAChildRefusesGoesToTheNext) {
  form_->DisableAlign();
  TPanel* first = Add({0, 0, 80, 10}, alLeft);
  TPanel* second = Add({80, 0, 100, 10}, alLeft);
  first->Constraints.SetMaxWidth(50);
  form_->EnableAlign();
  first->SetWidth(80);
  EXPECT_EQ(first->Width(), 50);
  EXPECT_EQ(second->Left(), 50);
}

TEST_F(Layout, AnchorsFollowTheParentsSize) {
  struct Case {
    TAnchors Anchors;
    TRect Expected;
  };
  const Case cases[] = {
      {akLeft | akTop, {10, 10, 60, 30}},
      {akRight | akBottom, {40, 50, 90, 70}},
      {akLeft | akTop | akRight | akBottom, {10, 10, 90, 70}},
      {0, {15, 18, 65, 38}},
  };
  for (const Case& c : cases) {
    form_->SetBounds(0, 0, 200, 100);
    auto* child = Add<TControl>({10, 10, 60, 30});
    child->SetAnchors(c.Anchors);
    form_->SetBounds(0, 0, 230, 140);
    EXPECT_EQ(child->BoundsRect(), c.Expected) << "anchors " << int{c.Anchors};
    child->Free();
  }
}

TEST_F(Layout, EndingAnAlignmentRestoresTheBounds) {
  TPanel* panel = Add({20, 30, 60, 50});
  panel->SetAlign(alTop);
  EXPECT_EQ(panel->BoundsRect(), (TRect{0, 0, 200, 20}));
  panel->SetAlign(alNone);
  EXPECT_EQ(panel->BoundsRect(), (TRect{20, 30, 60, 50}));
  panel->SetAlign(alTop);
  panel->SetAlign(alLeft);
  EXPECT_EQ(panel->Width(), 20) << "width and height are exchanged";
}

TEST_F(Layout, ContainersFitTheirChildren) {
  TPanel* box = Add({10, 10, 160, 90});
  Add({20, 30, 120, 80}, alNone, box);
  int width = 0, height = 0;
  box->CanAutoSize(width, height);
  EXPECT_EQ(width, 100);
  EXPECT_EQ(height, 50);
  EXPECT_EQ(box->GetControl(0)->BoundsRect(), (TRect{0, 0, 100, 50}));
  box->GetControl(0)->SetVisible(false);
  box->CanAutoSize(width, height);
  EXPECT_EQ(width, 0);
  EXPECT_EQ(height, 0);
}

TEST_F(Layout, ChildrenLimitTheirContainer) {
  form_->DisableAlign();
  Add({0, 0, 40, 10}, alLeft);
  Add({40, 0, 60, 10}, alClient)->Constraints.SetMinWidth(100);
  form_->EnableAlign();
  form_->SetWidth(60);
  EXPECT_EQ(form_->Width(), 140);
}

TEST_F(Layout, NestedContainersAreResizedOnce) {
  TPanel* outer = Add({0, 0, 10, 10}, alClient);
  TPanel* inner = Add({0, 0, 10, 10}, alClient, outer);
  TPanel* leaf = Add({0, 0, 10, 10}, alClient, inner);
  leaf->Resizes = 0;
  form_->SetBounds(0, 0, 320, 240);
  EXPECT_EQ(leaf->BoundsRect(), (TRect{0, 0, 320, 240}));
  EXPECT_EQ(leaf->Resizes, 1);
}

TEST_F(Layout, EndsEvenIfAControlKeepsChangingItsSize) {
  struct Listener {
    TPanel* Panel;
    int Calls = 0;
    void Position(TWinControl*, TControl*, int&, int&, int& width, int&, TRect&, const TAlignInfo&) {
      width = 20 + ++Calls % 2;
    }
  };
  TPanel* outer = Add({0, 0, 50, 50}, alLeft);
  Listener listener{outer};
  outer->OnAlignPosition = On<&Listener::Position>(&listener);
  Add({0, 0, 10, 10}, alCustom, outer);
  outer->SetAutoSize(true);
  form_->SetHeight(120);
  EXPECT_LT(listener.Calls, 200);
}

TEST_F(Layout, ViewsHaveTheOrderOfTheirControls) {
  TPanel* a = Add({0, 0, 50, 50});
  TPanel* b = Add({0, 0, 50, 50});
  auto* flat = Add<TControl>({0, 0, 50, 50});
  EXPECT_EQ(form_->GetControl(0), flat) << "those without a view come first";
  EXPECT_EQ(form_->ControlAtPos({5, 5}, false), b);
  a->BringToFront();
  EXPECT_EQ(form_->ControlAtPos({5, 5}, false), a);
  a->SetZOrderPosition(-3);
  EXPECT_EQ(form_->WinControlList().front(), a);
  EXPECT_EQ(form_->ControlAtPos({5, 5}, false), b);
  EXPECT_EQ(form_->ControlAtPos({5, 5}, false, false), flat);

  // The control that is visible at a point must also be the one that receives the mouse there.
  TPanel* c = Add({0, 0, 50, 50});
  for (TPanel* panel : {a, b, c}) panel->UsesControlView = true;
  for (TPanel* panel : {a, b, c}) panel->RecreateWnd();
  c->SetZOrderPosition(2);
  EXPECT_EQ(form_->WinControlList(), (std::vector<TWinControl*>{a, c, b}));
  b->SetVisible(false);
  form_->Invalidate();
  a->Painted = c->Painted = 0;
  a->Invalidate();
  c->Invalidate();
  Cocoa.QNControlUpdate(form_->Handle());
  EXPECT_EQ(c->Painted, 1);
  EXPECT_EQ(a->Painted, 0) << "covered";
}

TEST_F(Layout, ShowsAViewOnlyWhileAllItsParentsAreShown) {
  TPanel* outer = Add({0, 0, 50, 50});
  TPanel* inner = Add({0, 0, 50, 50}, alNone, outer);
  const auto shown = [](TWinControl* c) { return ObjectGetPropBool(c->Handle(), ViewProp::Shown); };
  EXPECT_TRUE(inner->Showing() && shown(inner));
  inner->SetVisible(false);
  EXPECT_FALSE(inner->Showing() || shown(inner));
  outer->SetVisible(false);
  inner->SetVisible(true);
  EXPECT_FALSE(inner->Showing());
  outer->SetVisible(true);
  EXPECT_TRUE(inner->Showing() && shown(inner));
}

TEST_F(Layout, KeepsChildrenInsideTheClientEdge) {
  auto* edged = Add<TEdged>({10, 10, 110, 60});
  TPanel* child = Add({0, 0, 5, 5}, alClient, edged);
  EXPECT_EQ(edged->GetClientRect(), (TRect{0, 0, 98, 48}));
  EXPECT_EQ(child->BoundsRect(), (TRect{1, 1, 99, 49}));
}

TEST_F(Layout, ViewsMatchTheirControlsAfterRandomChanges) {
  std::mt19937 random(1);
  const auto any = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
  const auto place = [&] { return TRect{0, 0, any(150), any(150)}.Moved(any(200) - 20, any(200) - 20); };
  std::vector<TWinControl*> all{form_};
  const std::function<void(TWinControl*)> collect = [&](TWinControl* parent) {
    for (TWinControl* child : parent->WinControlList()) {
      all.push_back(child);
      collect(child);
    }
  };
  const std::function<void(TWinControl*, bool)> check = [&](TWinControl* parent, bool showing) {
    std::vector<BridgeHandle> expected, views;
    for (TWinControl* child : parent->WinControlList()) {
      EXPECT_TRUE(!showing || child->Showing() == child->Visible());
      if (child->HandleAllocated()) {
        expected.push_back(child->Handle());
        EXPECT_EQ(ObjectGetPropRect(child->Handle(), ViewProp::Frame), child->BoundsRect());
        EXPECT_EQ(ObjectGetPropBool(child->Handle(), ViewProp::Shown), child->Showing());
      }
      check(child, showing && child->Visible());
    }
    if (!parent->HandleAllocated()) return;
    const TBridgeList list(Cocoa.QNViewGetChildren(parent->Handle()));
    for (int i = 0; i < list->Count; ++i) views.push_back(list->HandleAt(i));
    EXPECT_EQ(views, expected);
  };
  for (int step = 0; step < 2000 && !HasFailure(); ++step) {
    all.resize(1);
    collect(form_);
    TWinControl* control = all[static_cast<std::size_t>(any(static_cast<int>(all.size())))];
    TWinControl* other = all[static_cast<std::size_t>(any(static_cast<int>(all.size())))];
    const int change = control == form_ ? 0 : any(10);
    if (change == 0 && all.size() < 12) Add(place(), alNone, other);
    if (change == 1 && any(3) == 0) control->Free();
    if (change == 2 && !control->ContainsControl(other)) control->SetParent(other);
    if (change == 3) control->SetVisible(!control->Visible());
    if (change == 4) control->SetAlign(static_cast<TAlign>(any(alCustom)));
    if (change == 5) control->SetAnchors(static_cast<TAnchors>(akLeft | akTop | any(16)));
    if (change == 6) control->SetBoundsRect(place());
    if (change == 7) control->SetZOrderPosition(any(6));
    if (change == 8) control->RecreateWnd();
    if (change == 9) form_->SetBounds(0, 0, 100 + any(300), 100 + any(200));
    check(form_, true);
    EXPECT_FALSE(HasFailure()) << "after change " << change << " in step " << step;
  }
}
