/*
 * Measures what each layer of the window code adds to filling 500 rectangles with one color.
 * RepaintWindow works with bare view handles, RepaintForm with a TWinControl for each cell, and
 * RepaintTiles with controls that share one host. All three show the window and process its
 * messages before timing starts, then invalidate every cell and ask for a single update in each
 * pass. MoveControls stands apart: it times changes of bounds and requests no repaint itself.
 */
#include <benchmark/benchmark.h>

#include <vector>

#include "bindings/BridgeObjects.h"
#include "bindings/SignalLibrary.h"
#include "bindings/abi/PaintContext.h"
#include "toolkit/look/Look.h"
#include "toolkit/painting/QuickGraphicControl.h"
#include "toolkit/painting/QuickWinControl.h"
#include "window/Application.h"
#include "window/Framework.h"

// Repaints a large window with 500 views or controls that fill their rectangles. BareFills measures the fills alone.

using namespace meshlo;

namespace {

constexpr int Columns = 25, Rows = 20, CellWidth = 76, CellHeight = 54;
constexpr int Width = Columns * CellWidth, Height = Rows * CellHeight;

void Fill(void* pixels, int stride, int width, int height, std::uint32_t color) {
  auto* row = static_cast<std::uint8_t*>(pixels);
  // The stride counts bytes and the width counts pixels, so the row pointer advances as bytes and
  // is cast for the fill. This lets a cell be filled inside a wider picture, whose rows go on
  // beyond it.
  for (int y = 0; y < height; ++y, row += stride) std::fill_n(reinterpret_cast<std::uint32_t*>(row), width, color);
}

struct FilledView {
  BridgeHandle View;

  void Handle(TEventData& event) {
    // The handler receives the view's other events too; the paint context is only asked for while
    // drawing.
    if (event.Kind != ViewEvent::Draw) return;
    const auto& context = *static_cast<TPaintContext*>(ObjectGetPropPointer(View, ViewProp::PaintContext));
    Fill(context.Pixels, context.Stride, context.Width, context.Height, 0xFF336699);
  }
};

void BareFills(benchmark::State& state) {
  std::vector<std::uint32_t> pixels(std::size_t{Width} * Height);
  for (auto _ : state) {
    for (int row = 0; row < Rows; ++row) {
      for (int column = 0; column < Columns; ++column) {
        // The index counts pixels: the cell in row 1 and column 2 starts at 54 * 1900 + 2 * 76 =
        // 102752. The stride is that of the whole picture, 7600 bytes.
        Fill(&pixels[std::size_t(row) * CellHeight * Width + std::size_t(column) * CellWidth], Width * 4, CellWidth,
             CellHeight, 0xFF336699);
      }
    }
    // Makes the compiler treat the pixels as read, so that it cannot drop fills that the next pass
    // overwrites.
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BareFills);

void RepaintWindow(benchmark::State& state) {
  // Has to come first, since everything below calls through the entries of Cocoa.
  if (!BindQuenloCocoa()) return state.SkipWithError("no window library");
  const BridgeHandle app = Cocoa.QNApplicationCreate();
  const BridgeHandle window = Cocoa.QNWindowCreate(app, 0, {0, 0, Width, Height});
  const BridgeHandle root = Cocoa.QNControlCreateFromWindowRoot(app, window);
  // Created at its full size, because the event handlers keep the addresses of its elements.
  // Growing it later would move them.
  std::vector<FilledView> views(Columns * Rows);
  for (int i = 0; i < Columns * Rows; ++i) {
    // The handle is stored before the handler is set, as Handle reads it to find the paint
    // context.
    views[i].View = Cocoa.QNControlCreate(
        app, {double(i % Columns * CellWidth), double(i / Columns * CellHeight), CellWidth, CellHeight});
    ObjectSetEventHandler(views[i].View, On<&FilledView::Handle>(&views[i]));
    Cocoa.QNControlSetParent(views[i].View, root, nullptr);
  }
  ObjectSetPropBool(window, WindowProp::Shown, true);
  // Lets the window appear and handle its pending events now, so that this does not count towards
  // the first pass.
  Cocoa.QNApplicationProcessMessages(app);
  for (auto _ : state) {
    for (const FilledView& view : views) Cocoa.QNControlInvalidate(view.View, nullptr);
    Cocoa.QNControlUpdate(root);
  }
  // The views go before the window that contains them, and while the elements their handlers point
  // to still exist.
  for (const FilledView& view : views) Cocoa.QNObjectDispose(view.View);
  Cocoa.QNObjectDispose(window);
}
BENCHMARK(RepaintWindow);

class TFilledControl : public TWinControl {
  MESHLO_CLASS(TFilledControl, TWinControl)
 public:
  // Receives the context as an argument, where FilledView has to look it up, but fills it with the
  // same function and color.
  void PaintWindow(TPaintContext* context) override {
    Fill(context->Pixels, context->Stride, context->Width, context->Height, 0xFF336699);
  }
};
MESHLO_DEFINE_CLASS(TFilledControl)

void RepaintForm(benchmark::State& state) {
  if (!StartWindowFramework()) return state.SkipWithError("no window library");
  auto* form = NewBy<TForm>(&TForm::CreateNew, nullptr);
  form->SetBorderStyle(bsNone);
  form->SetBounds(0, 0, Width, Height);
  for (int i = 0; i < Columns * Rows; ++i) {
    auto* control = New<TFilledControl>(form);
    control->UsesControlView = true;
    control->SetBounds(i % Columns * CellWidth, i / Columns * CellHeight, CellWidth, CellHeight);
    control->SetParent(form);
  }
  form->Show();
  Application->ProcessMessages();
  for (auto _ : state) {
    for (TWinControl* control : form->WinControlList()) control->Invalidate();
    // One update after all controls have been invalidated, so a pass measures a repaint of the
    // whole form and not 500 separate ones.
    Cocoa.QNControlUpdate(form->Handle());
  }
  form->Free();
  EndWindowFramework();
}
BENCHMARK(RepaintForm);

class TFilledTile : public TQuickGraphicControl {
  MESHLO_CLASS(TFilledTile, TQuickGraphicControl)
 public:
  // Draws into the bitmap of the shared canvas with FillRectAlpha instead of Fill, so the cost of
  // the filling itself may differ from that in BareFills.
  void PaintBackground() override { QuickCanvas().DIB->FillRectAlpha(GetLocalRect(this), 0xFF336699); }
};
MESHLO_DEFINE_CLASS(TFilledTile)

/// Repaints self-drawn controls, which have no views of their own and are painted by their host.
void RepaintTiles(benchmark::State& state) {
  if (!StartSignalLibrary() || !StartWindowFramework() || !StartLook()) return state.SkipWithError("no libraries");
  auto* form = NewBy<TForm>(&TForm::CreateNew, nullptr);
  form->SetBorderStyle(bsNone);
  form->SetBounds(0, 0, Width, Height);
  auto* host = New<TQuickWinControl>(form);
  // The tiles get this control as their parent, not the form, and the timed loop finds them in its
  // list.
  SetPaintHost(host, true);
  host->SetBounds(0, 0, Width, Height);
  host->SetParent(form);
  for (int i = 0; i < Columns * Rows; ++i) {
    auto* tile = New<TFilledTile>(form);
    tile->SetBounds(i % Columns * CellWidth, i / Columns * CellHeight, CellWidth, CellHeight);
    tile->SetParent(host);
  }
  form->Show();
  Application->ProcessMessages();
  for (auto _ : state) {
    for (TControl* tile : host->ControlList()) tile->Invalidate();
    Cocoa.QNControlUpdate(form->Handle());
  }
  // The form goes first, while the look and the framework still run; those two then end in the
  // reverse order of their start.
  form->Free();
  EndLook();
  EndWindowFramework();
}
BENCHMARK(RepaintTiles);

/// Moves each of a thousand controls in a container that also has children to align.
void MoveControls(benchmark::State& state) {
  if (!StartWindowFramework()) return state.SkipWithError("no window library");
  auto* form = New<TForm>(nullptr);
  form->SetBounds(0, 0, Width, Height);
  New<TWinControl>(form)->SetParent(form);
  // New's result was not kept, so the control is fetched from the form. It is the only one there
  // at this point, which is why this must precede the loop that adds the thousand.
  form->WinControlList().front()->SetAlign(alTop);
  std::vector<TControl*> controls(1000);
  for (TControl*& control : controls) {
    control = New<TWinControl>(form);
    control->SetParent(form);
  }
  form->Show();
  int place = 0;
  for (auto _ : state) {
    ++place;
    // The position changes with each pass, so no call repeats the bounds a control already has.
    // Both coordinates wrap separately: pass 1900 puts the controls at x = 0 and y = 1900 - 1080 =
    // 820.
    for (TControl* control : controls) control->SetBounds(place % Width, place % Height, 20, 20);
  }
  form->Free();
  EndWindowFramework();
}
BENCHMARK(MoveControls)->Unit(benchmark::kMillisecond);

}  // namespace
