/*
 * Exercises dragging files out of the program, with the thumbnail that follows the pointer and the
 * menus whose items can be pulled out. The DragOut tests script the end of a drag with
 * Cocoa.QNPrepareDrag before it starts; OnFeedback then calls DuringDrag while the drag is under
 * way, and the checks are made there. The DisplayedDrag tests send pointer and key events from a
 * timer instead, because Execute blocks until the drag ends. The last suite saves pictures of
 * thumbnails.
 */
#include <gmock/gmock.h>

#include "bindings/abi/GlyphFont.h"
#include "controls/DragThumb.h"
#include "controls/DropSourceEx.h"
#include "platform/Numbers.h"
#include "runtime/Scope.h"
#include "support/DisplayFixture.h"
#include "support/MenuFixture.h"
#include "support/Sanitizer.h"
#include "support/Sheet.h"
#include "toolkit/look/UISettings.h"
#include "window/ImageList.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class DragOut : public MenuTest {
 public:
  void SetUp() override {
    MenuTest::SetUp();
    source_.reset(New<TDropFileSourceEx>(nullptr));
    source_->Files = {u"/tmp/kick.wav"};
    source_->OnFeedback = On<&DragOut::Feedback>(this);
    picture_ = TDIB::CreateDIB(802, 402);
    picture_->FillRectAlpha(picture_->BoundsRect(), 0xFF5A93D6);
    // The thumbnail bounds that the tests expect are counted from this pointer position.
    SetCursorPos(400, 200);
  }
  void TearDown() override {
    // The source can still hold a raw pointer to the picture, so it goes first.
    source_.reset();
    picture_.reset();
    MenuTest::TearDown();
  }
  // Searches the application's components, so it also finds a thumbnail that is still animating
  // away after its drag has ended.
  static TDragThumbForm* Thumb() {
    for (TComponent* component : Application->Components()) {
      if (auto* thumb = dynamic_cast<TDragThumbForm*>(component)) return thumb;
    }
    return nullptr;
  }
  void Feedback(TObject*, std::int32_t, bool&) {
    if (DuringDrag) DuringDrag();
  }
  /// Runs a drag that ends with `effect`. `duringDrag` is called before its end.
  TDragResult Drag(std::int32_t effect, const std::function<void()>& duringDrag = {}) {
    // Replaced on each call, so that a drag without a hook does not run the previous one, whose
    // captured locals may be gone.
    DuringDrag = duringDrag;
    Cocoa.QNPrepareDrag(effect);
    return source_->Execute();
  }

  /// Returns how far the thumbnail moves down before it is deleted.
  static int WaitUntilThumbIsDeleted() {
    // A thumbnail must exist here. Screen coordinates grow downwards, so a negative result means
    // that it rose.
    const int from = Thumb()->Bounds().Top;
    int to = from;
    EXPECT_TRUE(RunUntil([&] {
      // Sampled on each poll, since the position cannot be read once the thumbnail is gone.
      if (Thumb()) to = Thumb()->Bounds().Top;
      return !Thumb();
    }));
    return to - from;
  }
  void PullItemOut() {
    const TPoint at = PointOf(Top(), 0);
    Menu->MenuMouseMove(at);
    Menu->MenuMouseDown(mbLeft, at);
    // Moving 20 by 40 pixels with the button held turns the press into a drag.
    Menu->MenuMouseMove({at.X + 20, at.Y + 40});
  }
  void ItemClick(TObject*) {
    // The click handler also runs when an item is pulled out, and Dragging tells this apart from a
    // plain click.
    if (Menu->Dragging) Result = DragFromPopupMenu(*Menu, *source_);
  }
  void FreeMenu(TObject*) { FreeAndNil(Menu); }

  std::function<void()> DuringDrag;
  TDragResult Result = drCancel;
  Owned<TDropFileSourceEx> source_;
  Owned<TDIB> picture_;
};

}  // namespace

TEST_F(DragOut, UsesAnImageListForTheThumbnail) {
  const Owned<TCustomImageList> images(New<TCustomImageList>(nullptr));
  images->SetWidth(40);
  images->SetHeight(30);
  images->Add(nullptr, nullptr);
  source_->Images = images.get();
  source_->ImageIndex = 0;
  source_->ImageHotSpot = {10, 5};
  Drag(DropEffect::Copy, [] {
    ASSERT_TRUE(Thumb());
    // The pointer at (400, 200) less the hot spot (10, 5) gives the corner (390, 195). The image
    // of 40 x 30 gains 2 pixels each way, hence 432 and 227.
    EXPECT_EQ(Thumb()->Bounds(), (TRect{390, 195, 432, 227}));
  });
  EXPECT_EQ(source_->Images, nullptr);
}

TEST_F(DragOut, TheThumbnailFollowsThePointer) {
  source_->Thumbnail = picture_.get();
  source_->ImageHotSpot = {400, 0};
  const auto pull = [&] {
    TDragThumbForm* thumb = Thumb();
    ASSERT_TRUE(thumb);
    EXPECT_EQ(thumb->Bounds(), (TRect{0, 200, 804, 604}));
    EXPECT_EQ(thumb->FadePos(), 1);
    // A large picture starts at full size and shrinks while FadePos goes from 1 to 0. The checks
    // below need this to have finished.
    EXPECT_TRUE(RunUntil([&] { return thumb->FadePos() == 0 && thumb->Bounds().Width() < 300; }));
    // At a low frame rate the thumbnail is never seen tilted. Pull it until the rate is high enough.
    const auto isTilted = [&] {
      SetCursorPos(thumb->Bounds().Left + 400, 300);
      return thumb->Bounds().Height() > 200;
    };
    EXPECT_TRUE(IsSanitized || RunUntil(isTilted));
    SetCursorPos(600, 300);
    // At rest the thumbnail hangs about 40 pixels under the pointer and begins 70 to its left.
    // Tilting enlarges the bounds, so the size limits also show that it hangs straight again.
    const auto standsBelowThePointer = [&] {
      const TRect now = thumb->Bounds();
      return now.Width() <= 281 && now.Height() <= 142 && std::abs(now.Top - 340) <= 2 &&
             std::abs(now.Left - (600 - 70)) <= 3;
    };
    EXPECT_TRUE(RunUntil(standsBelowThePointer));
    EXPECT_GT(thumb->Alpha, 220);
    thumb->NoDrop = true;
    EXPECT_TRUE(RunUntil([&] { return thumb->Alpha < 80; }));
  };
  EXPECT_EQ(Drag(DropEffect::Copy, pull), drDropCopy);
  EXPECT_EQ(source_->Thumbnail, nullptr);
  ASSERT_TRUE(Thumb());
  EXPECT_LT(WaitUntilThumbIsDeleted(), -15) << "moves up after a drop";
}

TEST_F(DragOut, SmallThumbnailsKeepTheirSizeAndAnimationsCanBeOff) {
  const auto small = TDIB::CreateDIB(100, 50);
  source_->Thumbnail = small.get();
  // A picture of 100 x 50 is not shrunk: its bounds stay 102 wide, which is 100 plus the 2 extra
  // pixels.
  EXPECT_EQ(
      Drag(DropEffect::None,
           [&] { EXPECT_TRUE(RunUntil([] { return Thumb()->FadePos() == 0 && Thumb()->Bounds().Width() == 102; })); }),
      drCancel);
  EXPECT_GT(WaitUntilThumbIsDeleted(), 15) << "moves down without a drop";
  source_->Thumbnail = small.get();
  // Level 0 holds until the end of the test. No thumbnail is created then, although a picture is
  // set.
  const meshlo::During calm(FancyAnimationsLevel, 0);
  Drag(DropEffect::Copy, [] { EXPECT_FALSE(Thumb()); });
}

TEST_F(DragOut, MenuItemsAreDraggedAtFullSize) {
  TQuickMenuItem* item = AddItem(u"A state with quite a long name, as wide as three of the thumbnails", nullptr,
                                 On<&DragOut::ItemClick>(this));
  item->Flags = qmfDraggable;
  int width = 0, shownWidth = 0;
  TWatch<TQuickPopupMenuWindow> pressed;
  DuringDrag = [&] {
    ASSERT_TRUE(pressed && pressed->Visible()) << "Wayland and touch screens would end the drag";
    // The popup shrinks to a single pixel but stays visible, as hiding it could end the drag.
    EXPECT_EQ(pressed->Width() * pressed->Height(), 1);
    ASSERT_TRUE(Thumb());
    EXPECT_EQ(Thumb()->FadePos(), 0);
    shownWidth = Thumb()->Bounds().Width();
  };
  // The drag starts inside Open, when the item's handler runs, so its result has to be prepared
  // beforehand.
  Cocoa.QNPrepareDrag(DropEffect::Copy);
  Open([&] {
    pressed = Top();
    width = Top()->ItemRectOnScreen(0).Width();
    PullItemOut();
    Settle();
  });
  EXPECT_EQ(Result, drDropCopy);
  // Large pictures shrink below 300 pixels, so the item must be wider than that to show that it
  // keeps its size.
  EXPECT_GT(width, 300);
  EXPECT_EQ(shownWidth, width + 2);
  EXPECT_FALSE(pressed);
}

TEST_F(DragOut, AMenuCanBeFreedDuringItsDrag) {
  AddItem(u"State", nullptr, On<&DragOut::ItemClick>(this))->Flags = qmfDraggable;
  TWatch<TQuickPopupMenuWindow> pressed;
  DuringDrag = [&] {
    // The pressed window has to outlive its menu, because the drag still depends on it. It goes
    // once the drag is over.
    FreeAndNil(Menu);
    Settle();
    EXPECT_TRUE(pressed && pressed->Visible());
  };
  Cocoa.QNPrepareDrag(DropEffect::Copy);
  Open([&] {
    pressed = Top();
    PullItemOut();
  });
  EXPECT_FALSE(Menu);
  EXPECT_FALSE(pressed);

  // The first half left Menu null, so a new one is needed. This one is freed from OnCloseMenu,
  // ahead of the drag.
  Menu = New<TQuickPopupMenu>(Form);
  AddItem(u"State")->Flags = qmfDraggable;
  Menu->OnCloseMenu = On<&DragOut::FreeMenu>(this);
  Open([&] {
    pressed = Top();
    PullItemOut();
  });
  EXPECT_FALSE(Menu);
  EXPECT_FALSE(pressed) << "the menu was freed before the drag could begin";
}

TEST_F(DragOut, ExceptionsOfTheHandlerEndTheDrag) {
  struct Owner {
    void Fail(TObject*, std::int32_t, bool&) { throw Exception("disk full"); }
  } owner;
  source_->OnDrop = On<&Owner::Fail>(&owner);
  // With SaveFileBeforeDrag the handler throws before the drag starts, so DuringDrag is not
  // reached; otherwise it throws after that. Either way Execute passes the exception on and still
  // clears the thumbnail.
  for (const bool early : {true, false}) {
    source_->SaveFileBeforeDrag = early;
    source_->Thumbnail = picture_.get();
    bool dragged = false;
    DuringDrag = [&] { dragged = true; };
    if (!early) Cocoa.QNPrepareDrag(DropEffect::Copy);  // otherwise the next drag would use this effect
    EXPECT_THROW(source_->Execute(), Exception);
    EXPECT_EQ(dragged, !early);
    EXPECT_EQ(source_->Thumbnail, nullptr);
  }
}

using DisplayedDrag = Displayed<DragOut>;

TEST_F(DisplayedDrag, TheThumbnailMovesWhileTheSystemDrags) {
  source_->Thumbnail = picture_.get();
  FocusWindowAt(Form->Left() + 5, Form->Top() + 5);
  bool seen = false;
  TTimer* timer = New<TTimer>(Form);
  struct Watcher {
    bool& Seen;
    void Look(TObject* sender) {
      TDragThumbForm* thumb = DragOut::Thumb();
      const TRect at = thumb ? thumb->Bounds() : TRect();
      // Samples the centre of the thumbnail on the screen. The picture's fill colour, without its
      // alpha byte, shows that it is painted while Execute blocks.
      Seen =
          thumb && thumb->FadePos() == 0 && ScreenPixel((at.Left + at.Right) / 2, (at.Top + at.Bottom) / 2) == 0x5A93D6;
      constexpr int escape = 1;
      // Escape ends the drag, hence the drCancel below. The timer stops as well, so that the key
      // is not pressed again.
      if (Seen) ::PressKey(escape);
      if (Seen) static_cast<TTimer*>(sender)->SetEnabled(false);
    }
  } watcher{seen};
  timer->SetInterval(50);
  timer->SetOnTimer(On<&Watcher::Look>(&watcher));
  EXPECT_EQ(source_->Execute(), drCancel);
  EXPECT_TRUE(seen);
}

TEST_F(DisplayedDrag, FilesAreWrittenWhenTheMouseButtonIsReleased) {
  // Records the order of events and plays the user's hand: ticks 1 to 9 move the pointer, tick 10
  // releases the button, and later ticks do nothing.
  struct Watcher {
    bool Allow = true;
    std::string Log{};
    int Steps = 0;
    void Write(TObject*, std::int32_t, bool& go) {
      Log += "write ";
      go = Allow;
    }
    void Take(TObject*, TShiftState, TPoint, std::int32_t&) { Log += "take "; }
    /// Moves the mouse over the form and releases the button there.
    void Move(TObject*) {
      ++Steps;
      if (Steps < 10) SendPointer(PointerEvent::Move, 250 + Steps, 250);
      if (Steps == 10) SendPointer(PointerEvent::Release, 260, 250);
    }
  } watcher;
  Form->SetBounds(200, 200, 200, 200);
  ASSERT_TRUE(RunUntil([] { return ScreenPixel(250, 250) != 0; })) << "otherwise the desktop receives the press";
  const Owned<TDropFileTarget> target(New<TDropFileTarget>(nullptr));
  target->OnDrop = On<&Watcher::Take>(&watcher);
  target->Register(Form);
  source_->OnDrop = On<&Watcher::Write>(&watcher);
  TTimer* const timer = New<TTimer>(Form);
  timer->SetInterval(20);
  timer->SetOnTimer(On<&Watcher::Move>(&watcher));
  for (const bool allow : {false, true}) {
    // The assignment resets Log and Steps for the next round but keeps the object's address, to
    // which the handlers are bound.
    watcher = {allow};
    SendPointer(PointerEvent::Press, 250, 250);
    EXPECT_EQ(source_->Execute(), allow ? drDropCopy : drCancel);
    EXPECT_EQ(watcher.Log, allow ? "write take " : "write ");
  }
}

/// The other program reads the files after the menu has been freed.
TEST_F(DisplayedDrag, MenuItemsCanBeDroppedOnOtherPrograms) {
  struct Program {
    int Steps = 0;
    std::string Taken{};
    void Use(TObject*) {
      // The pointer moves diagonally to (19, 19) and lets go at (20, 20). Reading pauses from step
      // 20 to 40, so that the menu can be freed first. Text that arrived before the release would
      // be added to Taken too and show up in the comparison.
      constexpr int release = 20, read = 40;
      if (++Steps <= release) UseMouse(Steps < release ? PointerEvent::Move : PointerEvent::Release, Steps, Steps);
      if (Steps < release || Steps > read) Taken += TakeDroppedFiles();
    }
  } program;
  OpenForeignWindow(0, 50, 50, 0xC0FFEE);
  AddItem(u"State", nullptr, On<&DragOut::ItemClick>(this))->Flags = qmfDraggable;
  TTimer* const timer = New<TTimer>(Form);
  timer->SetInterval(20);
  Open([&] {
    const TPoint at = PointOf(Top(), 0);
    UseMouse(PointerEvent::Move, at.X, at.Y);
    UseMouse(PointerEvent::Press, at.X, at.Y);
    // The press must have arrived before the timer begins to move the pointer, or the moves would
    // not pull the item.
    ASSERT_TRUE(RunUntil([] { return IsKeyDown(VK_LBUTTON); }));
    timer->SetOnTimer(On<&Program::Use>(&program));
    ASSERT_TRUE(RunUntil([&] { return !Top(); }));
  });
  EXPECT_TRUE(RunUntil([&] { return !program.Taken.empty(); }));
  EXPECT_EQ(program.Taken, "file:///tmp/kick.wav\r\n");
}

/// Pictures of dragged thumbnails at three scales, for visual checks.
class DragPictures : public DragOut, public ::testing::WithParamInterface<float> {
  void TearDown() override {
    // The metrics are shared, so later tests would otherwise run at the last scale.
    DefaultDispMetrics->SetSinglePPI(96);
    DragOut::TearDown();
  }
};

TEST_P(DragPictures, OfThumbnails) {
  const int ppi = static_cast<int>(96 * GetParam());
  DefaultDispMetrics->SetSinglePPI(ppi);
  const auto S = [](float length) { return DefaultDispMetrics->ScaleFloor(length); };
  const Owned<TQuickFont> font(New<TQuickFont>());
  font->SetName("P_Large");
  const auto card = [&](int width, int height) {
    auto image = TDIB::CreateDIB(S(width), S(height));
    TRect all = image->BoundsRect();
    image->FillRectAlpha(all, 0xFF28313A);
    for (int x = 0; x < all.Right; ++x) {
      // Draws a mock waveform column by column: the phase makes the ripples, and the swell tapers
      // them at both ends. Half is at most 45 percent of the height, and the extra pixel below
      // keeps a line where it is zero.
      const double phase = x * 0.9 / S(1), swell = std::sin(x * 3.1 / all.Right);
      const int half = RoundToInt(all.Bottom * 0.45 * swell * std::abs(std::sin(phase)));
      image->FillRectAlpha({x, all.Bottom / 2 - half, x + 1, all.Bottom / 2 + half + 1}, 0xFF5A93D6);
    }
    image->FrameRectAlpha(all, 0xFFD3DAE0, 256, S(1));
    font->SetHeight(S(height / 5.f));
    image->DrawTextRect(*font, u"Kick drum.wav", all, TextHCenter | TextVCenter, 0xFFFFFFFF);
    return image;
  };
  const auto picture = TDIB::CreateDIB(S(900), S(200));
  picture->FillRectAlpha(picture->BoundsRect(), Paper);
  // The slots are 300 apart, so the three thumbnails start at 20, 320 and 620 of the 900 units.
  int place = 20;
  const auto show = [&](int width, int height, int pull, int milliseconds) {
    const auto image = card(width, height);
    source_->Thumbnail = image.get();
    Drag(DropEffect::Copy, [&] {
      RunFor(std::chrono::milliseconds(milliseconds));
      if (pull != 0) SetCursorPos(400 + pull, 200);
      if (pull != 0) RunFor(std::chrono::milliseconds(120));
      // The window has to be painted inside the hook, since the thumbnail is animated away and
      // deleted after the drag.
      auto* window = dynamic_cast<TWinControl*>(Thumb()->Components().front());
      const auto layer = TDIB::CreateDIB(window->Width(), window->Height());
      PaintHostToDIB(window, *layer, 0, 0);
      layer->DrawDIBAlpha(*picture, S(place), S(20), layer->BoundsRect(), 256);
    });
    SetCursorPos(400, 200);
    place += 300;
    // Thumb() returns the first thumbnail it finds, so the old one must be gone before the next
    // drag.
    EXPECT_TRUE(RunUntil([] { return !Thumb(); }));
  };
  // Shows a large picture after it has shrunk, a small one at rest, and one caught 120 ms after a
  // jump of 300 pixels.
  show(802, 402, 0, 1300);
  show(200, 60, 0, 350);
  show(260, 100, 300, 350);
  std::filesystem::create_directories(BinDir() + "/pictures");
  picture->SaveToFile(ToUtf16(BinDir() + "/pictures/drag-thumbnails-" + std::to_string(ppi) + ".png"));
}

INSTANTIATE_TEST_SUITE_P(AtScales, DragPictures, ::testing::Values(1.f, 1.5f, 2.f));
