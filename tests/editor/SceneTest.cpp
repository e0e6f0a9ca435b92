/*
 * Drives a scene of coloured blocks, its zoom and its minimap with simulated mouse, wheel and
 * gesture input, and checks the resulting positions, selection and visible part. Before each test
 * that uses the fixture, two blocks are placed 100 apart, the content is refreshed and pending
 * work settles, with animations off so that a new view applies at once. Most input goes through
 * the form in client coordinates, while wheel turns go straight to the scene. Saved views are set
 * first and take effect in a later UpdateHint call, so the order of these calls matters.
 */
#include <filesystem>
#include <random>

#include "editor/PanZoomScene.h"
#include "support/Paths.h"
#include "support/ToolkitFixture.h"
#include "toolkit/look/UISettings.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

// An item whose body is one flat colour, so that a painted pixel tells which item lies on top at
// that place.
class Block : public TSceneItem {
 public:
  Block(TScene& scene, StringView caption) : TSceneItem(scene), Caption(caption) {}

  String Caption;
  TPixel Color = 0xFF3070A0;
  String GetCaption() override { return Caption; }

 protected:
  void Paint(TDIB& image) override {
    // The fill comes before the inherited painting, which would otherwise be covered by it.
    image.FillRectAlpha(LocalItemRect(), Color);
    TSceneItem::Paint(image);
  }
};

}  // namespace

class Scenes : public ToolkitTest {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    FancyAnimationsLevel = 0;
    Form->SetBounds(100, 100, 300, 200);
    Host->SetBounds(0, 0, 300, 200);
    // The scene fills the host, so scene, host and form share client coordinates and a point from
    // At can be sent to the form unchanged.
    scene_ = Add<TPanZoomScene>({0, 0, 300, 200});
    first_ = &AddBlock(u"Organ", 100, 60);
    second_ = &AddBlock(u"Echo", 200, 60);
    // Shifts the content to the origin: the anchors placed at 100 and 200 end up at 25 and 125,
    // which keeps their distance.
    scene_->RefreshContent();
    Settle();
  }
  TSceneItem& AddBlock(StringView caption, float x, float y) {
    TSceneItem& item = scene_->AddItem(std::make_unique<Block>(*scene_, caption));
    item.SetPosition(x, y);
    return item;
  }
  // Anchors are fractional and are cut to whole pixels here, one reason why comparisons of places
  // allow a difference of 1.
  TPoint At(const TSceneItem& item) { return {static_cast<int>(item.Anchor().X), static_cast<int>(item.Anchor().Y)}; }
  void DragTo(TPoint from, TPoint to, std::uint64_t flags = 0) {
    Mouse(Form, MouseAction::Down, from.X, from.Y, 0, flags | MouseFlag::Left);
    Mouse(Form, MouseAction::Move, to.X, to.Y, 0, flags | MouseFlag::Left);
    // The release carries the modifiers but not the left button, which is no longer held at that
    // moment.
    Mouse(Form, MouseAction::Up, to.X, to.Y, 0, flags);
  }

  TPanZoomScene* scene_ = nullptr;
  TSceneItem *first_ = nullptr, *second_ = nullptr;
};

TEST_F(Scenes, ContentBeginsAtTheOrigin) {
  // The anchor is the middle of a block that is 50 wide, so a block that begins at 0 has its
  // anchor at 25. The second one ends at 125 + 25 = 150.
  EXPECT_EQ(first_->Position(), (TPointF{25, 25}));
  EXPECT_EQ(second_->ScenePosition(), (TPointF{125, 25}));
  EXPECT_EQ(scene_->ContentBounds().Left, 0);
  EXPECT_GE(scene_->ContentBounds().Right, 150);
  EXPECT_GT(scene_->ContentBounds().Bottom, 50) << "the caption";
}

TEST_F(Scenes, ClicksSelect) {
  const TPoint a = At(*first_), b = At(*second_);
  Click(Form, a.X, a.Y, 0, MouseFlag::Command);
  EXPECT_EQ(scene_->Selection(), std::vector{first_});
  // Shift toggles one item and leaves the others alone: this click adds the second block, and the
  // next one takes the first block out again.
  Click(Form, b.X, b.Y, 0, MouseFlag::Shift);
  EXPECT_EQ(scene_->Selection().size(), 2u);
  Click(Form, a.X, a.Y, 0, MouseFlag::Shift);
  EXPECT_EQ(scene_->Selection(), std::vector{second_});
  // A plain click on an item clears the selection and does not select that item.
  Click(Form, a.X, a.Y);
  EXPECT_TRUE(scene_->Selection().empty());
  // The rectangle ends at the anchor of the second block and so covers it only in part, which is
  // enough to select it.
  scene_->SelectInRect({0, 0, b.X, b.Y});
  EXPECT_EQ(scene_->Selection().size(), 2u);
  // Removal must also drop the item from the selection, or a pointer to a destroyed item would
  // remain there.
  scene_->RemoveItem(*first_);
  EXPECT_EQ(scene_->Selection(), std::vector{second_});
}

// Compares hit testing with painting after random additions, removals and drags. Both have to
// agree on the stacking order, whatever the steps did to it.
TEST_F(Scenes, TheMouseFindsTheItemThatIsVisible) {
  scene_->Clear();
  // The minimap is painted above the items and would change the pixels that are compared.
  scene_->Minimap()->SetVisible(false);
  // The fixed seed repeats the same steps in each run, so a reported step number can be
  // reproduced.
  std::minstd_rand random(1);
  for (int step = 0; step < 60; ++step) {
    const auto& items = scene_->Items();
    const unsigned action = random() % 4;
    // Keeps between 3 and 8 items: below 4 a block is added whatever the action is, and with 8
    // blocks action 0 falls through to a plain drag.
    if (items.size() < 4 || (action == 0 && items.size() < 8)) {
      auto& block =
          static_cast<Block&>(AddBlock({}, static_cast<float>(random() % 120), static_cast<float>(random() % 80)));
      // Full opacity makes the painted pixel equal to the colour. With a lower alpha the blocks
      // below would shine through and the comparison would fail.
      block.Color = 0xFF000000 | random();
      scene_->RefreshContent();
    } else if (const TPoint at = At(*items[random() % items.size()]); action == 1) {
      // Removes the item that the hit test finds at this point, which can be another one than the
      // item whose anchor was chosen, if that is covered.
      scene_->RemoveItem(*static_cast<TSceneItem*>(scene_->HitTest(0, at.X, at.Y).Object));
    } else {
      DragTo(at, {at.X + 9, at.Y + 5}, action == 2 ? MouseFlag::Shift : 0);
    }
    const auto image = TDIB::CreateDIB(Host->Width(), Host->Height());
    PaintHostToDIB(Host, *image, 0, 0);
    // Samples every seventh pixel in both directions, 26 rows of 40 points, and stays away from
    // the right and lower borders.
    for (int y = 0; y < 180; y += 7) {
      for (int x = 0; x < 280; x += 7) {
        const auto* const item = static_cast<TSceneItem*>(scene_->HitTest(0, x, y).Object);
        if (!item) continue;
        ASSERT_EQ(image->GetPixel(x, y), static_cast<const Block*>(item)->Color) << "after step " << step;
      }
    }
  }
}

TEST_F(Scenes, ZoomKeepsThePointUnderTheMouse) {
  scene_->SetZoom(1, 1);
  const TPointF at = first_->Anchor();
  // The factors multiply the current zoom, and the given point of the client area stays in place.
  scene_->ZoomAt(at, {5, 6});
  EXPECT_NEAR(first_->Anchor().X, at.X, 1);
  EXPECT_NEAR(first_->Anchor().Y, at.Y, 1);
  EXPECT_EQ(scene_->ZoomX(), 5);
  EXPECT_EQ(first_->ItemRect().Width(), 50) << "items keep their size";
  // 5 * 100 would be 500, but zooming by a factor stops at 10.
  scene_->ZoomAt(at, {100, 1});
  EXPECT_EQ(scene_->ZoomX(), 10);
  // A zoom of 0 would collapse the scene, so the call leaves the zoom as it is.
  scene_->SetZoom(0, 1);
  EXPECT_EQ(scene_->ZoomX(), 10);
}

// Limits may stop a zoom step but must not turn it around. From 20, a step of 1.1 cut to the limit
// of 10 would zoom out, so 20 stays. From 0.5, a step of 0.9 stays at 0.5 and does not jump up to
// a lower limit.
TEST_F(Scenes, WheelNeverZoomsInTheWrongDirection) {
  const struct {
    float Zoom, Turned, Wanted;
  } cases[] = {{1, 0.9f, 1},        // items in one line fit at any zoom
               {1, 1.1f, 1.1f},     //
               {9.5f, 1.1f, 10},    //
               {20, 1.1f, 20},      // possible after zooming to a rectangle
               {20, 0.9f, 18},      //
               {0.5f, 0.9f, 0.5f},  //
               {0.5f, 1.1f, 0.55f}};
  for (const auto& c : cases) {
    scene_->SetZoom(1, c.Zoom);
    scene_->ZoomAt({}, {1, c.Turned});
    EXPECT_FLOAT_EQ(scene_->ZoomY(), c.Wanted) << c.Zoom << " by " << c.Turned;
  }
}

TEST_F(Scenes, TheMouseZoomsEachAxisByItself) {
  const TPoint at = At(*first_);
  // Starts each measurement at 4, from where the steps below stay under the limit of 10, and
  // returns the factor by which each axis changed.
  const auto zoomBy = [&](auto zoom) {
    scene_->SetZoom(4, 4);
    zoom();
    return TPointF{scene_->ZoomX() / 4, scene_->ZoomY() / 4};
  };
  // Each modifier is listed twice, because the form receives native mouse flags while the wheel
  // method of the scene takes a shift state.
  const struct {
    TShiftState Shift;
    std::uint64_t Flags;
    bool X, Y;
  } cases[] = {{ssCtrl, MouseFlag::Command, false, true},
               {ssAlt, MouseFlag::Option, true, false},
               {ssCtrl | ssAlt, MouseFlag::Command | MouseFlag::Option, true, true}};
  for (const auto& c : cases) {
    const TPointF dragged = zoomBy([&] {
      Mouse(Form, MouseAction::Move, at.X, at.Y, 0, c.Flags);
      Mouse(Form, MouseAction::Down, at.X, at.Y, 2, c.Flags | MouseFlag::Middle);
      Mouse(Form, MouseAction::Move, at.X - 30, at.Y - 40, 2, c.Flags | MouseFlag::Middle);
      Mouse(Form, MouseAction::Up, at.X - 30, at.Y - 40, 2, c.Flags);
    });
    const bool both = c.X && c.Y;  // the whole distance counts for each axis
    // Each pixel counts 0.005. Moving by 30 and 40 gives 1.15 and 1.2 for single axes. With both
    // modifiers the distance is the root of 30² + 40², which is 50, so both axes get 1.25.
    EXPECT_NEAR(dragged.X, c.X ? both ? 1.25 : 1.15 : 1, 1e-4) << c.Shift;
    EXPECT_NEAR(dragged.Y, c.Y ? both ? 1.25 : 1.2 : 1, 1e-4) << c.Shift;
    if (both) continue;  // the wheel zooms both axes with Shift
    const TPointF turned = zoomBy([&] { scene_->DoMouseWheel(c.Shift, -120, scene_->ClientToScreen(at)); });
    EXPECT_NEAR(turned.X, c.X ? 0.9 : 1, 1e-4) << c.Shift;
    EXPECT_NEAR(turned.Y, c.Y ? 0.9 : 1, 1e-4) << c.Shift;
  }
  const TPointF turned = zoomBy([&] { scene_->DoMouseWheel(ssShift, 120, scene_->ClientToScreen(at)); });
  EXPECT_NEAR(turned.X, 1.1, 1e-4);
  EXPECT_NEAR(turned.Y, 1.1, 1e-4);
}

TEST_F(Scenes, TwoFingersZoomAtTheMouse) {
  scene_->SetZoom(4, 4);
  const TPointF at = first_->Anchor();
  TGestureEventInfo info;
  info.GestureID = GestureZoom;
  info.Location = scene_->ClientToScreen(At(*first_));
  // The first distance only sets the start. The step from 210 to 240 gives 1 + 30 * 0.005 = 1.15,
  // the step back to 230 gives 0.95, and the repeated 230 changes nothing.
  for (const int distance : {210, 240, 230, 230}) {
    info.Flags = distance == 210 ? gfBegin : 0;
    info.Distance = distance;
    bool handled = false;
    Form->HandleGestureEvent(handled, info);
    EXPECT_TRUE(handled);
  }
  EXPECT_NEAR(scene_->ZoomX(), 4 * 1.15 * 0.95, 1e-4);
  EXPECT_NEAR(scene_->ZoomY(), 4 * 1.15 * 0.95, 1e-4);
  EXPECT_NEAR(first_->Anchor().X, at.X, 1);
}

TEST_F(Scenes, TheRightButtonZoomsToARectangle) {
  const TRectF before = scene_->VisibleSceneRect();
  const auto draw = [&](TPoint from, TPoint to) {
    Mouse(Form, MouseAction::Move, from.X, from.Y, 0, MouseFlag::Command);
    Mouse(Form, MouseAction::Down, from.X, from.Y, 1, MouseFlag::Command | MouseFlag::Right);
    Mouse(Form, MouseAction::Move, to.X, to.Y, 1, MouseFlag::Command | MouseFlag::Right);
    Mouse(Form, MouseAction::Up, to.X, to.Y, 1, MouseFlag::Command);
    Settle();
  };
  // Converted before the drag, because the same client rectangle stands for another part of the
  // scene once the zoom has changed.
  const TRectF wanted = scene_->ClientRectToScene({60, 20, 160, 70});
  // Drawn from the lower right to the upper left, so the corners have to be sorted. The rectangle
  // is 100 by 50 in a client area of 300 by 200, which takes a different factor for each axis.
  draw({160, 70}, {60, 20});
  const TRectF shown = scene_->VisibleSceneRect();
  EXPECT_NEAR(shown.Left, wanted.Left, 1);
  EXPECT_NEAR(shown.Top, wanted.Top, 1);
  EXPECT_NEAR(shown.Right, wanted.Right, 1);
  EXPECT_NEAR(shown.Bottom, wanted.Bottom, 1);
  // Only 8 wide. Although it is 40 high, it counts as too small to zoom to and goes back instead.
  draw({100, 100}, {108, 140});
  EXPECT_NEAR(scene_->VisibleSceneRect().Right, before.Right, 1) << "a small rectangle shows the previous view";
}

TEST_F(Scenes, ShowAllAndGoBack) {
  scene_->ToggleZoomAll(true);
  const TRectF all = scene_->VisibleSceneRect();
  EXPECT_NEAR(all.Right, static_cast<float>(scene_->ContentBounds().Right), 1);
  scene_->ZoomAt(first_->Anchor(), {4, 4});
  const TRectF part = scene_->VisibleSceneRect();
  EXPECT_LT(part.Right, all.Right / 2);
  // True shows everything from any view, and false returns to the view that was left by it.
  scene_->ToggleZoomAll(true);
  EXPECT_NEAR(scene_->VisibleSceneRect().Right, all.Right, 1);
  scene_->ToggleZoomAll(false);
  EXPECT_NEAR(scene_->VisibleSceneRect().Right, part.Right, 1);
  // Going back exchanges the current and the previous view, so an even number of calls ends where
  // it began.
  scene_->ZoomBack();
  scene_->ZoomBack();
  EXPECT_NEAR(scene_->VisibleSceneRect().Right, part.Right, 1) << "two calls return to the same view";
}

TEST_F(Scenes, TheMinimapShowsAndMovesTheView) {
  TMinimap& map = *scene_->Minimap();
  scene_->ZoomAt(first_->Anchor(), {6, 6});
  Settle();
  for (const TScrollAxis axis : {HorizontalAxis, VerticalAxis}) {
    ASSERT_TRUE(scene_->ScrollBar(axis)->Visible());
    EXPECT_TRUE(Intersection(map.BoundsRect(), scene_->ScrollBar(axis)->BoundsRect()).Empty()) << axis;
  }
  EXPECT_EQ(map.BoundsRect().Right, scene_->ScrollBar(VerticalAxis)->Left()) << "in the lower right corner";
  EXPECT_GT(map.Width(), map.Height());

  // Pressing this point of the map and dragging scrolls the scene, while the map itself stays
  // where it is.
  const int before = scene_->HPos();
  const TPoint inside{map.Left() + 40, map.Top() + 28};
  Mouse(Form, MouseAction::Move, inside.X, inside.Y);
  Mouse(Form, MouseAction::Down, inside.X, inside.Y, 0, MouseFlag::Left);
  Mouse(Form, MouseAction::Move, inside.X + 30, inside.Y, 0, MouseFlag::Left);
  Mouse(Form, MouseAction::Up, inside.X + 30, inside.Y);
  EXPECT_NE(scene_->HPos(), before);
  // Measured from the pressed point. The pointer has to end where the frame was dragged to, 30
  // pixels further right.
  const int moved = GetCursorPos().X - Form->ClientToScreen(inside).X;
  EXPECT_NEAR(moved, 30, 1) << "the frame follows the pointer, which reappears on it";

  map.Command(mcTopLeft);
  EXPECT_EQ(map.Left(), scene_->MarginX);
  const int tiny = map.Height();
  map.Command(mcLarge);
  EXPECT_GT(map.Height(), tiny);
  const auto image = TDIB::CreateDIB(Host->Width(), Host->Height());
  PaintHostToDIB(Host, *image, 0, 0);
  std::filesystem::create_directories(BinDir() + "/pictures");
  // The picture is written for people to look at, and no expectation reads it.
  image->SaveToFile(ToUtf16(BinDir() + "/pictures/scene.png"));
}

TEST_F(Scenes, TheMinimapIsMovedAndResizedByHand) {
  TMinimap& map = *scene_->Minimap();
  scene_->ZoomAt(first_->Anchor(), {6, 6});
  Settle();
  // Takes the grip relative to the map's current place, so the same grip works again after the map
  // has moved.
  const auto drag = [&](TPoint inMap, TPoint by) {
    const TPoint from{map.Left() + inMap.X, map.Top() + inMap.Y};
    Mouse(Form, MouseAction::Move, from.X, from.Y);
    DragTo(from, {from.X + by.X, from.Y + by.Y});
  };
  const TRect docked = map.BoundsRect();
  // A drag that starts here moves the map, unlike one that starts near its left part, where the
  // frame of the view is at this zoom.
  const TPoint inside{map.Width() - 30, map.Height() / 2};
  drag(inside, {-50, -40});
  EXPECT_EQ(map.BoundsRect(), docked.Moved(-50, -40));
  EXPECT_EQ(map.Corner(), TMinimapCorner::Free);
  // Leaves the map 50 - 44 = 6 pixels left of and 40 - 36 = 4 pixels above its docked place, close
  // enough to snap.
  drag(inside, {44, 36});
  EXPECT_EQ(map.BoundsRect(), docked) << "it snaps into the corner";
  EXPECT_EQ(map.Corner(), TMinimapCorner::BottomRight);

  // Grips the lower left corner. The opposite edges stay fixed, so a move to the left widens the
  // map and leaves its right edge alone.
  drag({3, map.Height() - 3}, {-20, 0});
  EXPECT_EQ(map.BoundsRect(), (TRect{docked.Left - 20, docked.Top, docked.Right, docked.Bottom}));
  EXPECT_EQ(map.SizeMode(), TMinimapSize::ByHand);
  drag({3, map.Height() - 3}, {150, 0});
  EXPECT_EQ(map.Width(), 64) << "the least width";
  EXPECT_EQ(map.Left() + map.Width(), docked.Right);
  map.Command(mcNextSize);
  EXPECT_EQ(map.SizeMode(), TMinimapSize::Tiny);
}

TEST_F(Scenes, TheMinimapCanBeMovedWhileAllContentShows) {
  TMinimap& map = *scene_->Minimap();
  // The second round repeats the drags after a zoom to all content. The bounds are read anew in
  // each round, since the reset at the end puts the map back.
  for (const bool fitsAll : {false, true}) {
    if (fitsAll) scene_->ToggleZoomAll(true);
    const TRect docked = map.BoundsRect();
    const TPoint corner{docked.Left + 3, docked.Top + 3}, middle{docked.Left + 30, docked.Top + 30};
    Mouse(Form, MouseAction::Move, corner.X, corner.Y);
    EXPECT_EQ(map.Cursor(), crSizeNWSE);
    DragTo(corner, {corner.X - 10, corner.Y - 20});
    EXPECT_EQ(map.BoundsRect(), (TRect{docked.Left - 10, docked.Top - 20, docked.Right, docked.Bottom})) << fitsAll;
    Mouse(Form, MouseAction::Move, middle.X, middle.Y);
    EXPECT_EQ(map.Cursor(), crDefault);
    // The map has grown by 10 and 20 at its upper left, so this point now lies at 40, 50 in the
    // map, still away from its borders.
    DragTo(middle, {middle.X - 50, middle.Y - 30});
    EXPECT_EQ(map.BoundsRect().Right, docked.Right - 50) << fitsAll;
    scene_->ResetMinimap();
  }
}

TEST_F(Scenes, TheMinimapKeepsItsDistanceToTheNearestEdges) {
  TMinimap& map = *scene_->Minimap();
  // Lets the scene follow the size of the host, which the test changes below.
  scene_->SetAlign(alClient);
  const TRect docked = map.BoundsRect();
  // The host grows by 100 and 60. A map near the right or lower edge moves along with that edge,
  // and one near the left or upper edge stays, so the place at the right and top moves by 100, 0.
  const struct {
    TPoint Place, Moved;
  } cases[] = {{{docked.Left - 20, docked.Top - 30}, {100, 60}},  //
               {{docked.Left - 20, 40}, {100, 0}},
               {{40, 40}, {0, 0}}};
  for (const auto& [place, moved] : cases) {
    map.Restore({place.X, place.Y, 0, 0}, TMinimapSize::Tiny, TMinimapCorner::Free, true);
    const TRect before = map.BoundsRect();
    Host->SetBounds(0, 0, 400, 260);
    EXPECT_EQ(map.BoundsRect(), before.Moved(moved.X, moved.Y));
    // Shrinking the host back must restore the exact place, so no rounding or drift may add up.
    Host->SetBounds(0, 0, 300, 200);
    EXPECT_EQ(map.BoundsRect(), before);
    EXPECT_EQ(map.Corner(), TMinimapCorner::Free);
  }
  map.Restore({60, 40, 0, 0}, TMinimapSize::Tiny, TMinimapCorner::Free, true);
  Host->SetBounds(0, 0, 180, 200);
  EXPECT_EQ(map.Corner(), TMinimapCorner::TopRight) << "the nearest corner when the window becomes too small";
}

TEST_F(Scenes, TheMinimapIsDenserUnderTheMouse) {
  TMinimap& map = *scene_->Minimap();
  map.Command(mcTopLeft);
  Settle();
  Mouse(Form, MouseAction::Move, map.Left() + 10, map.Top() + 10);
  Settle();
  EXPECT_TRUE(ShowsNothingStale());
  // Leaving the map changes its look again, so the scene has to repaint it both times or old
  // pixels would remain.
  Mouse(Form, MouseAction::Move, 5, 5);
  Settle();
  EXPECT_TRUE(ShowsNothingStale());
}

TEST_F(Scenes, ZoomingUpdatesWhatIsUnderThePointer) {
  scene_->SetZoom(1, 1);
  const TPoint at = At(*first_);
  Mouse(Form, MouseAction::Move, at.X, at.Y);
  Settle();
  EXPECT_EQ(scene_->Hover().Object, first_);
  // The block keeps its width of 50 while its anchor moves away from the left border, so it slides
  // out from under a pointer that has not moved.
  scene_->ZoomAt({}, {4, 1});
  scene_->UpdateHint();
  EXPECT_FALSE(scene_->Hover());
}

TEST_F(Scenes, ProjectsStoreViews) {
  scene_->ZoomAt(first_->Anchor(), {5, 4});
  scene_->Minimap()->Command(mcTopRight);
  const std::vector<std::byte> state = scene_->GetViewState();
  ASSERT_EQ(state.size(), 324u);
  const TRectF view = scene_->VisibleSceneRect();
  scene_->ZoomToContent(false);
  // The view is only remembered here. Reading it back gives the same bytes, so saving a project
  // whose scene was not opened loses nothing.
  scene_->SetViewState(state);
  EXPECT_EQ(scene_->GetViewState(), state) << "although the scene was never shown";
  EXPECT_EQ(scene_->ZoomY(), 4) << "needed to place new items";
  scene_->SetViewActive(true);
  scene_->UpdateHint();
  EXPECT_EQ(scene_->ZoomX(), 5);
  EXPECT_NEAR(scene_->VisibleSceneRect().Left, view.Left, 1);
  EXPECT_EQ(scene_->Minimap()->Corner(), TMinimapCorner::TopRight);
  EXPECT_EQ(scene_->GetViewState().size(), state.size());

  scene_->SetBounds(0, 0, scene_->Width() / 2, scene_->Height());
  // Half the width cannot show the stored rectangle at the same zoom, so the current entry of the
  // history has to be adjusted to what is visible.
  scene_->SetViewState(state);
  scene_->UpdateHint();
  EXPECT_EQ(scene_->GetZoomRects().Current.Right, scene_->VisibleSceneRect().Right) << "the window is smaller";

  FancyAnimationsLevel = 2;
  scene_->ToggleZoomAll(true);
  // The animation towards all content is still running and must not overwrite the restored view,
  // even after the 200 ms below.
  scene_->SetViewState(state);
  scene_->UpdateHint();
  FancyAnimationsLevel = 0;
  RunFor(std::chrono::milliseconds(200));
  EXPECT_EQ(scene_->ZoomX(), 5) << "set during an animation";

  // Apart from the first four bytes, each group of four bytes reads as a float NaN. A check such
  // as zoom < limit is false for NaN, so range checks alone may let it pass.
  std::vector<std::byte> damaged(324, std::byte{0xFF});
  damaged[0] = std::byte{1};
  damaged[1] = damaged[2] = damaged[3] = std::byte{0};
  scene_->SetViewState(damaged);
  scene_->UpdateHint();
  EXPECT_EQ(scene_->ZoomX(), 5) << "NaN is ignored";
  std::vector<std::byte> mirrored = state;
  // Turns the stored 5 into -5, which has to be refused like NaN.
  mirrored[7] ^= std::byte{0x80};  // the sign of the horizontal zoom
  scene_->SetViewState(mirrored);
  scene_->UpdateHint();
  EXPECT_EQ(scene_->ZoomX(), 5);
}

TEST_F(Scenes, ShowsAllContentInTheFinalSize) {
  second_->SetPosition(900, 100);
  scene_->RefreshContent();
  scene_->SetZoom(5, 5);
  // An empty state asks for all content. The zoom of 5 set before is dropped: the width is fitted,
  // and the height keeps zoom 1.
  scene_->SetViewState({});
  scene_->SetViewActive(true);
  scene_->UpdateHint();
  scene_->UpdateHint();
  EXPECT_NEAR(second_->ControlRect().Right, scene_->Width() - scene_->EdgeMargin(), 1);
  EXPECT_EQ(scene_->ZoomY(), 1) << "there is room";
  // A host may resize its editor after showing it.
  scene_->SetViewState({});
  scene_->UpdateHint();
  scene_->SetBounds(0, 0, 300, scene_->Height());
  scene_->UpdateHint();
  EXPECT_NEAR(second_->ControlRect().Right, scene_->Width() - scene_->EdgeMargin(), 1);
  // After a zoom by the user, a change of size no longer fits the content again.
  scene_->SetZoom(3, 3);
  scene_->UpdateHint();
  scene_->SetBounds(0, 0, 200, scene_->Height());
  scene_->UpdateHint();
  EXPECT_EQ(scene_->ZoomX(), 3) << "the user's zoom is kept";
}

TEST_F(Scenes, ShowAllContentAgainInAWindowOfAnotherSize) {
  AddBlock(u"Hall", 115, 60);  // covers "Organ" in the small window
  second_->SetPosition(900, 100);
  scene_->RefreshContent();
  scene_->SetViewActive(true);
  const auto resize = [&](int width) { scene_->SetBounds(0, 0, width, scene_->Height()); };
  // Gives the scene its new size before the state arrives, as when a window opens smaller or
  // larger than the one that was saved.
  const auto reopen = [&](const std::vector<std::byte>& state, int width) {
    resize(width);
    scene_->SetViewState(state);
    scene_->UpdateHint();
    scene_->UpdateHint();
  };
  resize(1200);
  scene_->SetZoom(1, 1);
  // At zoom 1 the content, about 925 wide, fits into 1200, so this state also shows everything,
  // though not by a command to do so.
  const std::vector<std::byte> natural = scene_->GetViewState();
  scene_->ToggleZoomAll(true);
  const std::vector<std::byte> fitted = scene_->GetViewState();
  const float zoom = scene_->ZoomX();
  reopen(fitted, 600);
  EXPECT_NEAR(second_->ControlRect().Right, 600 - scene_->EdgeMargin(), 1);
  resize(1200);
  scene_->UpdateHint();
  EXPECT_EQ(scene_->ZoomX(), zoom) << "the window manager maximizes the window";
  std::vector<std::byte> bare = fitted;
  // Four bytes of 0xFF are -1, which means no stored views. Without them it can't be told that the
  // state showed all content.
  std::fill_n(bare.begin() + 52, 4, std::byte{0xFF});  // the number of stored views, minus 1
  reopen(bare, 600);
  EXPECT_EQ(scene_->ZoomX(), zoom) << "without a history, the zoom is kept";
  reopen(natural, 600);
  EXPECT_NEAR(second_->ControlRect().Right, 600 - scene_->EdgeMargin(), 1);
  // A wider window does not magnify a view that was at its natural zoom.
  reopen(natural, 1800);
  EXPECT_EQ(scene_->ZoomX(), 1);
}

TEST_F(Scenes, SeparatesItemsThatHaveGrown) {
  scene_->SetZoom(4, 4);
  scene_->ScrollToXY(60, 40);
  scene_->SeparateItems();
  EXPECT_EQ(scene_->ZoomX(), 4) << "there is room";
  // At 0.5 the anchors are only 50 pixels apart, the width of one block, so the items have no room
  // left between them.
  scene_->SetZoom(0.5f, 1);
  const TRectF before = scene_->VisibleSceneRect();
  scene_->SeparateItems();
  EXPECT_TRUE(Intersection(first_->ControlRect(), second_->ControlRect()).Empty());
  EXPECT_NEAR(scene_->VisibleSceneRect().Left, before.Left, 1) << "the view still begins at the same place";
  // Separating counts as a zoom step that can be undone.
  scene_->ZoomBack();
  EXPECT_FLOAT_EQ(scene_->ZoomX(), 0.5f);
}

TEST(ZoomStack, KeepsFourViewsAndStoresThem) {
  TZoomStack stack;
  for (int i = 1; i <= 5; ++i) stack.Push({static_cast<float>(i), 0, 0, 0});
  EXPECT_EQ(stack.Count(), 4);
  // The fifth view pushes out the first. Peek counts from the newest, so index 3 holds view 2, and
  // index 4 is past the end and gives an empty rectangle.
  EXPECT_EQ(stack.Peek(3).Left, 2);
  EXPECT_EQ(stack.Peek(4).Left, 0);
  std::array<std::byte, TZoomStack::StateSize> state;
  stack.SaveState(state, 2);
  TZoomStack loaded;
  loaded.LoadState(state, 4);
  // Rectangles are scaled between the two factors: 5 * 4 / 2 = 10.
  EXPECT_EQ(loaded.Peek().Left, 10);
  // A count made of these bytes would be far above four, and the stack must still not report more
  // than it can hold.
  state.fill(std::byte{0x7F});
  loaded.LoadState(state, 1);
  EXPECT_EQ(loaded.Count(), 4);
}
