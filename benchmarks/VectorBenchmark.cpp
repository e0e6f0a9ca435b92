/*
 * Paints a list of small pictures with both renderers and times them against each other. Each
 * Picture carries two closures that issue equivalent drawing calls, one for VectorRenderer and one
 * for QPainter. Registered walks through the list before main runs and makes a benchmark of each
 * entry; its body, Draw, sets up one pixel buffer for each side and passes both closures on to
 * CompareWithPeer. The buffers are not cleared between passes, so each pass paints over the one
 * before.
 */
#include <QImage>
#include <QLinearGradient>
#include <QPainter>
#include <QPainterPath>
#include <QRadialGradient>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "Peer.h"
#include "bindings/SignalLibrary.h"
#include "bindings/VectorLibrary.h"

// Compares the vector renderer with Qt's raster painter on the same pictures.

using namespace meshlo;

namespace {

constexpr int Width = 800, Height = 600;
constexpr std::uint32_t Light = 0xFFC0C8D0, Dark = 0xFF303840;

struct Picture {
  std::string Name;
  std::function<void(VectorRenderer&)> Draw;
  std::function<void(QPainter&)> DrawWithQt;
};

/// Sets a new color table, as every button does.
void SetFreshTable(VectorRenderer& r, int paint) {
  // 256 steps of four channels each, the lowest byte of the color first.
  std::uint16_t table[4 * 256];
  for (int i = 0; i < 256; ++i) {
    for (int c = 0; c < 4; ++c) {
      const int from = static_cast<int>(Light >> 8 * c & 0xFF), to = static_cast<int>(Dark >> 8 * c & 0xFF);
      // Blends from Light to Dark and scales a channel of 255 to 32640, which fits 16 bits. The
      // lowest channel goes from 208 * 128 = 26624 at step 0 to 64 * 128 = 8192 at step 255.
      // Multiplying before dividing keeps the fractions that whole color values would lose.
      table[4 * i + c] = static_cast<std::uint16_t>((from * 255 + (to - from) * i) * 128 / 255);
    }
  }
  r.SetColorTable(paint, table);
}

template <class Gradient>
QBrush FreshBrush(Gradient gradient) {
  // Each type of gradient has a counter of its own, as this is a template. It only changes the
  // blue of the first color, starting with 1, and the colors repeat after 256 brushes.
  static int changed = 0;  // makes each gradient different, because Qt caches their tables
  gradient.setColorAt(0, QColor(0xC0, 0xC8, ++changed & 0xFF));
  gradient.setColorAt(1, QColor(0x30, 0x38, 0x40));
  return gradient;
}

QPen Pen(double width) {
  QPen pen(QColor(0xE0, 0xE0, 0xE0), width);
  pen.setCapStyle(Qt::RoundCap);
  return pen;
}

const std::vector<Picture>& Pictures() {
  // Built on the first call and kept until the program ends. The registered benchmarks refer to
  // its elements, so the list must not change afterwards.
  static const std::vector<Picture> pictures = {
      {"button, gradient fill and line",
       [](VectorRenderer& r) {
         SetFreshTable(r, VectorFillPaint);
         r.SetLinearGradient(10, 10, 10, 36, VectorFillPaint);
         // Takes the right and bottom edges, whereas QRectF below takes a width and a height: 90
         // and 36 here are 80 and 26 there.
         r.FillRoundedRect(10, 10, 90, 36, 5);
         r.SetLineWidth(1);
         r.SetLineColor(Light);
         r.BeginPath();
         // The outline starts below the rounded top left corner and runs clockwise. Each ArcTo is
         // a quarter of a circle with radius 5, the first from (10, 15) to (15, 10), to match the
         // corners of the fill.
         r.MoveTo(10, 15);
         r.ArcTo(5, 5, 0, false, true, 15, 10);
         r.LineTo(85, 10);
         r.ArcTo(5, 5, 0, false, true, 90, 15);
         r.LineTo(90, 31);
         r.ArcTo(5, 5, 0, false, true, 85, 36);
         r.LineTo(15, 36);
         r.ArcTo(5, 5, 0, false, true, 10, 31);
         r.ClosePath();
         r.DrawPath(VectorStrokePath);
       },
       [](QPainter& p) {
         p.setPen(Pen(1));
         p.setBrush(FreshBrush(QLinearGradient(10, 10, 10, 36)));
         p.drawRoundedRect(QRectF(10, 10, 80, 26), 5, 5);
       }},
      {"disc of 400 pixels, radial gradient",
       [](VectorRenderer& r) {
         SetFreshTable(r, VectorFillPaint);
         r.SetRadialGradient(250, 250, 200, VectorFillPaint);
         r.DrawEllipse(250, 250, 200, 200);
       },
       [](QPainter& p) {
         p.setPen(Qt::NoPen);
         p.setBrush(FreshBrush(QRadialGradient(250, 250, 200)));
         p.drawEllipse(QPointF(250, 250), 200, 200);
       }},
      {"disc of 400 pixels, translucent",
       [](VectorRenderer& r) {
         r.SetFillColor(0x80FF8040);
         r.DrawEllipse(250, 250, 200, 200);
       },
       [](QPainter& p) {
         p.setPen(Qt::NoPen);
         p.setBrush(QColor(0x40, 0x80, 0xFF, 0x80));
         p.drawEllipse(QPointF(250, 250), 200, 200);
       }},
      {"100 discs of 10 pixels",
       [](VectorRenderer& r) {
         r.SetFillColor(Light);
         // The remainder gives the column and the whole quotient the row: disc 37 lies at (127.1,
         // 65.9). Because of the fractional spacing, the edges fall differently on the pixels from
         // disc to disc.
         for (int i = 0; i < 100; ++i) r.DrawEllipse(20 + i % 10 * 15.3, 20 + i / 10 * 15.3, 5, 5);
       },
       [](QPainter& p) {
         p.setPen(Qt::NoPen);
         p.setBrush(QColor(0xC0, 0xC8, 0xD0));
         for (int i = 0; i < 100; ++i) p.drawEllipse(QPointF(20 + i % 10 * 15.3, 20 + i / 10 * 15.3), 5, 5);
       }},
      {"20 wires",
       [](VectorRenderer& r) {
         r.SetLineColor(Light);
         r.SetLineWidth(2);
         // The start moves down as the end moves up, from 20 and 580 for the first wire to 210 and
         // 390 for the last, so the wires differ in shape.
         for (int i = 0; i < 20; ++i) r.DrawCurve(50, 20 + 10 * i, 300, 20 + 10 * i, 450, 580, 700, 580 - 10 * i);
       },
       [](QPainter& p) {
         p.setPen(Pen(2));
         p.setBrush(Qt::NoBrush);
         for (int i = 0; i < 20; ++i) {
           QPainterPath path(QPointF(50, 20 + 10 * i));
           path.cubicTo(300, 20 + 10 * i, 450, 580, 700, 580 - 10 * i);
           p.drawPath(path);
         }
       }},
      {"knob: ring, disc and arc",
       [](VectorRenderer& r) {
         SetFreshTable(r, VectorFillPaint);
         r.SetRadialGradient(40, 20, 60, VectorFillPaint);
         r.DrawEllipse(40, 40, 24, 24);
         r.SetLineColor(Light);
         r.SetLineWidth(4);
         r.DrawArc(40, 40, 30, 30, 2.4, 4.7);
       },
       [](QPainter& p) {
         p.setPen(Qt::NoPen);
         p.setBrush(FreshBrush(QRadialGradient(40, 20, 60)));
         p.drawEllipse(QPointF(40, 40), 24, 24);
         p.setPen(Pen(4));
         // Qt expects the rectangle around the whole circle, here with center (40, 40) and radius
         // 30, and angles in sixteenths of a degree. 137 and 270 degrees are about 2.39 and 4.71
         // radians, close to the numbers given to DrawArc.
         p.drawArc(QRectF(10, 10, 60, 60), 137 * 16, 270 * 16);
       }},
  };
  return pictures;
}

void Draw(benchmark::State& state, const Picture& picture) {
  if (!StartSignalLibrary() || !BindVectorEngineFactory()) return state.SkipWithError("no vector renderer");
  std::vector<std::uint32_t> pixels(Width * Height, Dark);
  QImage image(Width, Height, QImage::Format_ARGB32_Premultiplied);
  image.fill(Dark);
  CompareWithPeer(
      state,
      [&] {
        VectorRenderer* renderer = VectorCreateInstance(nullptr);  // one for each paint
        // The stride is in bytes, four for each pixel. Creating and destroying the renderer is
        // timed too, as is the construction and end of the QPainter below.
        renderer->AttachPixels(pixels.data(), Width, Height, Width * 4);
        renderer->SetClipBox(0, 0, Width, Height);
        picture.Draw(*renderer);
        renderer->Destroy();
      },
      [&] {
        QPainter painter(&image);
        // Off by default in a new QPainter, so it has to be set in each pass.
        painter.setRenderHint(QPainter::Antialiasing);
        picture.DrawWithQt(painter);
      });
}

// The value means nothing; the variable exists so that its initializer runs at startup. Capturing
// picture by reference is possible because it names an element of the static list, not a copy that
// ends with the loop.
const int Registered = [] {
  for (const Picture& picture : Pictures()) {
    benchmark::RegisterBenchmark(picture.Name.c_str(), [&](benchmark::State& state) {
      Draw(state, picture);
    })->UseManualTime();
  }
  return 0;
}();

}  // namespace
