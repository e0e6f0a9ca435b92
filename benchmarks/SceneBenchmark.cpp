/*
 * Builds the same grid of modules twice, from the same constants and the same SourcesOf, once as a
 * TModularScene and once as a QGraphicsScene. Each class offers Move, which shifts the dragged
 * module and has the result painted before it returns, so a call can be timed as one frame.
 * DragOneOf500 calls the two in turn with equal distances and reports medians. The libraries must
 * be started before either scene exists, and the scenes must be gone before the libraries end.
 */
#include <QApplication>
#include <QGraphicsItem>
#include <QGraphicsView>
#include <QPainterPath>

#include "Peer.h"
#include "bindings/SignalLibrary.h"
#include "bindings/VectorLibrary.h"
#include "editor/EditorResources.h"
#include "editor/ModuleVisualObject.h"
#include "support/GraphModules.h"
#include "support/WindowFixture.h"
#include "toolkit/look/Look.h"
#include "toolkit/painting/QuickWinControl.h"
#include "vantic/PathManagerWrapper.h"

// Drags one of 500 modules over the others. Compares a frame of the graph's scene with a frame of a QGraphicsView that
// shows the same pictures, names and curves. Both take turns in one process. `ratio` is our time divided by Qt's.

using namespace meshlo;

namespace {

constexpr int Columns = 25, Rows = 20, CellWidth = 76, CellHeight = 54;
constexpr int Width = Columns * CellWidth, Height = Rows * CellHeight;
// The first 20 steps go 120 pixels to the right and the other 20 come back, so each iteration
// starts from the same place.
constexpr int Steps = 40, StepLength = 6;

/// Returns the modules to which a module is connected: its left neighbor, and one that is five rows further up.
std::vector<int> SourcesOf(int module) {
  // That is 128 modules back. Module 130, in column 5 of row 5, gets 129 and 2. In the first three
  // columns the subtraction wraps into the row before: 150 gets 22, six rows up at the right edge.
  // Sources always have lower numbers than the module, so both scenes can connect a module as soon
  // as they create it.
  constexpr int farAbove = 5 * Columns + 3;
  std::vector<int> sources;
  if (module % Columns > 0) sources.push_back(module - 1);
  if (module >= farAbove) sources.push_back(module - farAbove);
  return sources;
}

class OurScene : meshlo::testing::WindowTest {
 public:
  OurScene() {
    form_ = ShowForm({0, 0, Width, Height});
    auto* host = New<TQuickWinControl>(form_);
    SetPaintHost(host, true);
    host->SetBounds(0, 0, Width, Height);
    host->SetParent(form_);
    scene_ = New<TModularScene>(form_);
    scene_->SetBounds(0, 0, Width, Height);
    scene_->SetParent(host);
    scene_->OnFindThumbnail = On<&OurScene::Picture>(this);
    // The map is attached while still empty, because the loop below uses the box of each module
    // right after adding it.
    scene_->SetMap(&graph_.Map);
    scene_->ChangeUpdateLock(true);
    for (int i = 0; i < Columns * Rows; ++i) {
      TestModule& module = graph_.Add(u"Module " + IntToText(i));
      scene_->FindBox(&module)->SetPosition(static_cast<float>(i % Columns * CellWidth),
                                            static_cast<float>(i / Columns * CellHeight));
      for (const int from : SourcesOf(i)) {
        static_cast<TestModule&>(*graph_.Map.Modules()[static_cast<std::size_t>(from)]).Out().ConnectTo(&module.In());
      }
    }
    scene_->ChangeUpdateLock(false);
    scene_->BringContentIntoView();
    RunFor(std::chrono::milliseconds(50));
    // Module 262, in row 10 and column 12, near the middle. Four wires hang on it: from 261 and
    // 134, and to 263 and 390.
    dragged_ = scene_->FindBox(graph_.Map.Modules()[Columns * Rows / 2 + Columns / 2].get());
    // Read only after the content has been brought into view and events have run, since the mouse
    // has to be pressed where the box finally lies.
    const TPointF at = dragged_->Anchor();
    pressed_ = pointer_ = {RoundToInt(at.X), RoundToInt(at.Y)};
    Mouse(form_, MouseAction::Move, pointer_.X, pointer_.Y);
    Mouse(form_, MouseAction::Down, pointer_.X, pointer_.Y, 0, MouseFlag::Left);
  }
  // Releases the button first, while the scene can still finish the drag. The map belongs to
  // graph_, a member that is destroyed after this body, so the scene has to let go of it here.
  ~OurScene() override {
    Mouse(form_, MouseAction::Up, pointer_.X, pointer_.Y);
    scene_->SetMap(nullptr);
    form_->Free();
  }

  /// Returns how far the module has moved to the right since the mouse button was pressed.
  int Moved() const { return RoundToInt(dragged_->Anchor().X) - pressed_.X; }
  void Move(int dx) {
    pointer_.X += dx;
    Mouse(form_, MouseAction::Move, pointer_.X, pointer_.Y, 0, MouseFlag::Left);
    form_->Update();
  }
  TDIBmp* Picture(TModularModule&) {
    return EditorResources().GetPluginThumbnail(TEditorResources::PluginPicture, {}, TPathManagerWrapper(nullptr));
  }

 private:
  // Needed only because the test fixture's base class declares it pure virtual; without it no
  // OurScene could be created.
  void TestBody() override {}

  TestGraph graph_;
  TForm* form_ = nullptr;
  TModularScene* scene_ = nullptr;
  TModuleVisualObject* dragged_ = nullptr;
  TPoint pressed_, pointer_;
};

class QtScene : QGraphicsView {
 public:
  QtScene() {
    QPixmap picture(32, 32);
    picture.fill(Qt::transparent);
    // The painter is a temporary that ends with this statement, so the pixmap is no longer being
    // painted on when the items take it.
    QPainter(&picture).fillRect(4, 4, 24, 24, Qt::white);
    setScene(&scene_);
    setRenderHint(QPainter::Antialiasing);
    setFrameStyle(0);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setBackgroundBrush(QColor(0x3F484D));
    // A fixed rectangle of the same size as the view keeps the scene from growing with its items,
    // which could make the view scroll.
    scene_.setSceneRect(0, 0, Width, Height);
    for (int i = 0; i < Columns * Rows; ++i) {
      QGraphicsPixmapItem* item = scene_.addPixmap(picture);
      item->setPos(i % Columns * CellWidth, i / Columns * CellHeight);
      QFont font;
      font.setPixelSize(12);
      // As a child of the picture, the name moves along with it, and its position is relative to
      // it.
      auto* name = new QGraphicsSimpleTextItem(QString("Module %1").arg(i), item);
      name->setFont(font);
      name->setBrush(Qt::white);
      name->setPos(-8, 32);
      items_.push_back(item);
      for (const int from : SourcesOf(i)) {
        wires_.push_back(
            {scene_.addPath({}, QPen(QColor(0xFFBC10), 1.4)), items_[static_cast<std::size_t>(from)], item});
        // Wires are added after the modules they join, and would cover them without a lower Z
        // value.
        wires_.back().Item->setZValue(-1);
        Draw(wires_.back());
      }
    }
    dragged_ = items_[Columns * Rows / 2 + Columns / 2];
    dragged_->setZValue(1);
    resize(Width, Height);
    show();
    QApplication::processEvents();
  }

  void Move(int dx) {
    dragged_->moveBy(dx, 0);
    for (const Wire& wire : wires_) {
      if (wire.From == dragged_ || wire.To == dragged_) Draw(wire);
    }
    // Waits until paintEvent has counted another frame. The view must be visible and dx must not
    // be 0, or no paint would follow and the loop would not end.
    for (const int before = painted_; painted_ == before;) QApplication::processEvents();
  }

 private:
  struct Wire {
    QGraphicsPathItem* Item;
    QGraphicsItem *From, *To;
  };
  // Modules and wires have no parent items, so all positions are those of the scene. Between
  // neighbors, 76 pixels apart, a wire runs from x + 34 to x + 74, and both control points fall on
  // x + 54.
  static void Draw(const Wire& wire) {
    const QPointF from = wire.From->pos() + QPointF(34, 16), to = wire.To->pos() + QPointF(-2, 16);
    QPainterPath path(from);
    path.cubicTo(from + QPointF(20, 0), to - QPointF(20, 0), to);
    wire.Item->setPath(path);
  }
  void paintEvent(QPaintEvent* event) override {
    QGraphicsView::paintEvent(event);
    // Counted after the base class has painted, so that Move cannot return before the frame is
    // drawn.
    ++painted_;
  }

  QGraphicsScene scene_;
  std::vector<QGraphicsItem*> items_;
  std::vector<Wire> wires_;
  QGraphicsItem* dragged_ = nullptr;
  int painted_ = 0;
};

void DragOneOf500(benchmark::State& state) {
  if (!StartSignalLibrary() || !BindVectorEngineFactory() || !StartWindowFramework() || !StartLook())
    return state.SkipWithError("no libraries");
  {
    // The block destroys both scenes before the editor's resources, the look and the framework are
    // released below.
    QtScene theirs;
    OurScene ours;  // created last, because it loses the mouse when another window opens
    std::vector<double> ourTimes, theirTimes;
    for (auto _ : state) {
      for (int step = 0; step < Steps; ++step) {
        const int dx = step < Steps / 2 ? StepLength : -StepLength;
        ourTimes.push_back(SecondsOf([&] { ours.Move(dx); }));
        theirTimes.push_back(SecondsOf([&] { theirs.Move(dx); }));
        // Checked once the first step back has been made, when the module should still be 19 * 6 =
        // 114 pixels to the right. If it has hardly moved, the mouse did not reach it and the
        // times would be meaningless.
        if (step == Steps / 2 && std::abs(ours.Moved()) < StepLength) return state.SkipWithError("nothing was dragged");
      }
    }
    // Five iterations of 40 steps give 200 times for each side. The median keeps a few slow frames
    // from dominating the result.
    const double our = Median(ourTimes), their = Median(theirTimes);
    state.counters["ours_ms"] = 1000 * our;
    state.counters["qt_ms"] = 1000 * their;
    state.counters["ratio"] = our / their;
  }
  FreeEditorResources();
  EndLook();
  EndWindowFramework();
}
BENCHMARK(DragOneOf500)->Unit(benchmark::kMillisecond)->Iterations(5);

}  // namespace
