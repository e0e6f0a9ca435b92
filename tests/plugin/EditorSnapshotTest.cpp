/*
 * Tests for the picture of the editor that the plug-in draws into a buffer of the caller. The
 * fixture shows a small blue form with one visible red frame and one hidden frame, and hands its
 * window to the plug-in. Snapshot sends the request and turns the returned pixels into rows of
 * letters, so that the tests can compare whole pictures.
 */
#include "plugin/PlugFixture.h"
#include "raster/DrawContext.h"
#include "window/Form.h"

using namespace meshlo;
using testing::Each;

namespace {

/// Draws a frame around itself.
class TFrameControl : public TWinControl {
  MESHLO_CLASS(TFrameControl, TWinControl)
 public:
  void PaintWindow(TPaintContext* context) override {
    TDrawContext draw(*context);
    draw.SetStrokeColor(RGB(255, 0, 0), 1);
    draw.StrokeRectOutline({0, 0, Width(), Height()});
  }
};
MESHLO_DEFINE_CLASS(TFrameControl)

}  // namespace

class EditorSnapshotTest : public PlugTest {
 public:
  EditorSnapshotTest() {
    Form->SetBorderStyle(bsNone);
    Form->SetBounds(0, 0, 6, 4);
    Form->SetColor(RGB(0, 0, 255));
    AddFrame({2, 1, 8, 4});  // its right part is outside the form
    // As large as the form, so it would turn the outermost pixels red if hidden controls were
    // drawn.
    AddFrame({0, 0, 6, 4})->SetVisible(false);
    Form->Show();
    Plug.EditorHandle = Form->Handle();
  }
  ~EditorSnapshotTest() override { Form->Free(); }
  static void TearDownTestSuite() { EndUnits(); }  // frees what the window framework keeps for painting

  TWinControl* AddFrame(const TRect& bounds) {
    auto* const frame = New<TFrameControl>(Form);
    frame->SetBoundsRect(bounds);
    frame->SetParent(Form);
    return frame;
  }
  /// Returns one letter per pixel, beginning with the top row.
  std::vector<std::string> Snapshot(std::int32_t maxWidth, std::int32_t maxHeight) {
    // There is room for 100 pixels, which is the most that maxWidth times maxHeight may be. The
    // value 77 shows afterwards whether anything was written behind the image.
    std::vector<std::uint8_t> pixels(3 * 100, 77);
    TSnapshotRequest request{pixels.data(), maxWidth, maxHeight, 0, 0, 0};
    Plug.HandleMessage(PlugMessage::Snapshot, 0, AddressOf(&request));
    std::vector<std::string> rows(std::size_t(request.Height));
    const std::uint8_t* pixel = pixels.data();
    // The buffer starts with the bottom row, so the rows are filled from the back. Each pixel is
    // three bytes with blue first, and there is no padding between rows: a width of 6 takes 18
    // bytes.
    for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
      for (std::int32_t x = 0; x < request.Width; ++x, pixel += 3) {
        *row += pixel[0] == 255 && pixel[2] == 0 ? 'b' : pixel[2] == 255 && pixel[0] == 0 ? 'R' : '?';
      }
    }
    EXPECT_THAT(std::span(pixel, pixels.data() + pixels.size()), Each(77)) << "after the image";
    return rows;
  }

  TForm* const Form = NewBy<TForm>(&TForm::CreateNew, nullptr);
};

TEST_F(EditorSnapshotTest, ShowsVisibleControls) {
  // The right edge of the frame would be in column 7, outside the six columns, so the third row
  // shows only its left edge.
  EXPECT_THAT(Snapshot(20, 5), testing::ElementsAre("bbbbbb", "bbRRRR", "bbRbbb", "bbRRRR"));
}

TEST_F(EditorSnapshotTest, ShowsTheTopLeftPartOfALargeEditor) {
  EXPECT_THAT(Snapshot(4, 3), testing::ElementsAre("bbbb", "bbRR", "bbRb"));
  EXPECT_TRUE(Snapshot(0, 3).empty());
}
