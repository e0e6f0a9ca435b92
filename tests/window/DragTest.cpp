/*
 * Drags a control over two others with simulated mouse events and checks which events arrive and
 * in which order. The handlers of the fixture write a line into Seen for what they receive, and
 * most tests compare that log. Flags let the same handlers reject the drag, throw, or free the
 * controls that take part. Other tests let the program supply its own drag object, whose Finished
 * is counted in Ends.
 */
#include "support/WindowFixture.h"
#include "window/DragEngine.h"
#include "window/DragObject.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

using Log = std::vector<std::string>;

/// A drag object that the program itself creates.
class TTune : public TDragObject {
  MESHLO_CLASS(TTune, TDragObject)
 public:
  int* Ends = nullptr;
  // Adds 1 for a drag with a target and 100 for one without, so a single sum shows how many of
  // both there were.
  void Finished(TControl* target, TPoint) override { *Ends += target ? 1 : 100; }
};
MESHLO_DEFINE_CLASS(TTune)

}  // namespace

class Dragging : public WindowTest {
 public:
  // The controls lie in one row. The gap from x 50 to 100 has no target, and first and second
  // touch at 150, so one move can go straight from one to the other.
  void SetUp() override {
    WindowTest::SetUp();
    form_ = ShowForm({100, 100, 400, 300});
    source_ = Add(u"source", {0, 0, 50, 50});
    first_ = Add(u"first", {100, 0, 150, 50});
    second_ = Add(u"second", {150, 0, 200, 50});
    source_->OnEndDrag = On<&Dragging::End>(this);
    source_->OnClick = On<&Dragging::Clicked>(this);
    for (TControl* target : {first_, second_}) {
      target->OnDragOver = On<&Dragging::Over>(this);
      target->OnDragDrop = On<&Dragging::Drop>(this);
    }
    source_->DragMode = dmAutomatic;
  }
  void TearDown() override {
    form_->Free();
    WindowTest::TearDown();
  }

  TControl* Add(StringView name, const TRect& bounds) {
    auto* control = New<TControl>(form_);
    control->Name = name;
    control->SetBoundsRect(bounds);
    control->SetParent(form_);
    return control;
  }
  // A control gives its name, another object its class name and null "none", so the log tells a
  // dragged control from a drag object.
  static std::string NameOf(TObject* object) {
    auto* control = dynamic_cast<TControl*>(object);
    return control ? ToUtf8(control->Name) : object ? std::string(object->ClassName()) : "none";
  }
  void Over(TObject* sender, TObject* source, int x, int, TDragState state, bool& accept) {
    // The state is used as the index, so the texts must stay in the order of TDragState.
    constexpr const char* states[] = {"enters ", "leaves ", "moves in "};
    Seen.push_back(NameOf(source) + " " + states[state] + NameOf(sender) + " " + std::to_string(x));
    accept = Accepts;
    // Comes after the log entry, which still needs the name of the source.
    if (FreeOnLeave && state == dsDragLeave) FreeAndNil(source_);
  }
  void Drop(TObject* sender, TObject* source, int x, int y) {
    Seen.push_back(NameOf(source) + " dropped on " + NameOf(sender) + " " + std::to_string(x) + "," +
                   std::to_string(y));
    EXPECT_FALSE(IsDragging()) << "a dialog that opens here must receive the mouse";
    if (Fails) throw Exception("no");
    if (FreeOnDrop) {
      FreeAndNil(source_);
      FreeAndNil(first_);
    }
  }
  void End(TObject*, TObject* target, int x, int y) {
    Seen.push_back("accepted by " + NameOf(target));
    EndedAt = {x, y};
  }
  void Clicked(TObject*) { Seen.push_back("click"); }
  void Pressed(TObject*, TMouseButton, TShiftState, int, int) { source_->BeginDrag(false); }
  void Released(TObject*, TMouseButton, TShiftState, int x, int y) {
    Seen.push_back("released at " + std::to_string(x) + "," + std::to_string(y));
  }
  void Start(TObject*, TDragObject*& object) {
    Tune = New<TTune>();
    // Finished writes into the fixture, so the object needs this pointer before the drag ends.
    Tune->Ends = &Ends;
    object = Tune;
  }

  Log Seen;
  TPoint EndedAt;
  bool Accepts = true, FreeOnLeave = false, FreeOnDrop = false, Fails = false;
  TTune* Tune = nullptr;
  int Ends = 0;
  TForm* form_ = nullptr;
  TControl *source_ = nullptr, *first_ = nullptr, *second_ = nullptr;
};

TEST_F(Dragging, TargetsReceiveTheDragAndTheControl) {
  Mouse(form_, MouseAction::Down, 10, 10);
  // Four pixels in both directions do not start the drag yet; five in one direction do.
  Mouse(form_, MouseAction::Move, 14, 14);
  EXPECT_EQ(Screen->Cursor(), crDefault) << "not far enough";
  Mouse(form_, MouseAction::Move, 15, 10);
  EXPECT_EQ(Screen->Cursor(), crNoDrop);
  Mouse(form_, MouseAction::Move, 110, 10);
  EXPECT_EQ(Screen->Cursor(), crDrag);
  Mouse(form_, MouseAction::Move, 155, 10);
  // No move goes to y 20, and the drop is reported at 5,10, the point of the last move relative to
  // the target.
  Mouse(form_, MouseAction::Up, 155, 20);
  EXPECT_EQ(Seen, (Log{"source enters first 10", "source moves in first 10", "source leaves first 10",
                       "source enters second 5", "source moves in second 5", "source leaves second 5",
                       "source dropped on second 5,10", "accepted by second"}));
  EXPECT_EQ(EndedAt, (TPoint{5, 10}));
  EXPECT_FALSE(IsDragging());
  EXPECT_EQ(Screen->Cursor(), crDefault);
}

TEST_F(Dragging, CanceledAndRejectedDragsDropNothing) {
  const auto dragToFirst = [&] {
    Seen.clear();
    Mouse(form_, MouseAction::Down, 10, 10);
    Mouse(form_, MouseAction::Move, 110, 10);
  };
  dragToFirst();
  // Escape makes the target see a leave, and the drag ends without one.
  EXPECT_TRUE(PressKey(form_, MacKey::Escape, VK_ESCAPE));
  EXPECT_EQ(Seen,
            (Log{"source enters first 10", "source moves in first 10", "source leaves first 10", "accepted by none"}));
  Mouse(form_, MouseAction::Up, 110, 10);
  {
    // The mouse moves 100 pixels, one less than the changed threshold, so the drag does not begin.
    // The old value returns at the end of the block.
    const During farther(DragThreshold, 101);
    dragToFirst();
    EXPECT_EQ(Seen, Log());
    Mouse(form_, MouseAction::Up, 110, 10);
  }
  Accepts = false;
  dragToFirst();
  Mouse(form_, MouseAction::Up, 110, 10);
  EXPECT_EQ(Seen.back(), "accepted by none");
  // A target that rejects the drag leaves the end point at 0,0, unlike a drag that ends over no
  // target at all.
  EXPECT_EQ(EndedAt, TPoint());
  EXPECT_THROW(form_->BeginDrag(true), EInvalidOperation);
}

TEST_F(Dragging, APressWithoutMovementIsAClick) {
  source_->DragMode = dmManual;
  source_->OnMouseDown = On<&Dragging::Pressed>(this);
  source_->OnMouseUp = On<&Dragging::Released>(this);
  Mouse(form_, MouseAction::Down, 10, 10);
  // The control is told of a release as soon as the drag begins, although the button is still
  // down.
  EXPECT_EQ(Seen, Log{"released at 10,10"});
  Mouse(form_, MouseAction::Up, 11, 10);
  // One pixel is below the threshold, so the drag ends without a target and the press still counts
  // as a click.
  EXPECT_EQ(Seen, (Log{"released at 10,10", "accepted by none", "click"}));
  Seen.clear();
  Mouse(form_, MouseAction::Down, 10, 10);
  Mouse(form_, MouseAction::Move, 30, 10);
  Mouse(form_, MouseAction::Up, 30, 10);
  EXPECT_EQ(Seen, (Log{"released at 10,10", "accepted by none"}));
  // The form is at 100,100 on the screen, so 30,10 becomes 130,110.
  EXPECT_EQ(EndedAt, (TPoint{130, 110})) << "on the screen, because there is no target";
}

TEST_F(Dragging, AProgramCanDragItsOwnData) {
  source_->OnStartDrag = On<&Dragging::Start>(this);
  // The first drag ends on the first target, the second in the gap beside it.
  for (const int x : {110, 60}) {
    Mouse(form_, MouseAction::Down, 10, 10);
    Mouse(form_, MouseAction::Move, x, 10);
    Mouse(form_, MouseAction::Up, x, 10);
    // The program owns the object it supplied and frees it when the drag is over.
    Tune->Free();
  }
  // The drop is the last entry, so OnEndDrag is not called when the program supplies the object;
  // Finished takes its place.
  EXPECT_EQ(Seen.back(), "TTune dropped on first 10,10");
  EXPECT_EQ(Ends, 101);
}

TEST_F(Dragging, ATargetThatFreesItselfIsNotReported) {
  source_->OnStartDrag = On<&Dragging::Start>(this);
  FreeOnDrop = true;
  Mouse(form_, MouseAction::Down, 10, 10);
  Mouse(form_, MouseAction::Move, 110, 10);
  Mouse(form_, MouseAction::Up, 110, 10);
  // The target freed itself in its drop handler, so Finished gets null and adds 100.
  EXPECT_EQ(Ends, 100);
  Tune->Free();
}

TEST_F(Dragging, HandlersMayFreeTheDraggedControlOrThrow) {
  struct Listener {
    std::string Message;
    void HandleException(TObject*, const Exception& exception) { Message = exception.what(); }
  } listener;
  Application->OnException = On<&Listener::HandleException>(&listener);
  const auto drag = [&] {
    Mouse(form_, MouseAction::Down, 10, 10);
    Mouse(form_, MouseAction::Move, 110, 10);
    Mouse(form_, MouseAction::Move, 155, 10);
    Mouse(form_, MouseAction::Up, 155, 10);
  };
  Fails = true;
  drag();
  // The exception from the drop handler reaches the application's handler and does not leave the
  // drag active.
  EXPECT_EQ(listener.Message, "no");
  EXPECT_FALSE(IsDragging());
  // The source is now freed when the mouse goes from the first target to the second, with a move
  // and a release still to come.
  FreeOnLeave = true;
  drag();
  EXPECT_FALSE(IsDragging());
  EXPECT_EQ(source_, nullptr);
  // The listener is a local variable, so the application must not keep a handler that points to
  // it.
  Application->OnException = nullptr;
}
