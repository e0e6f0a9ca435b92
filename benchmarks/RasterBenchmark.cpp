/*
 * Draws the same pictures with two painters into images of 1024 by 768 pixels. Each entry of
 * Comparisons pairs a function for a TDIB with one for a QPainter, and the initializer of
 * Registered makes benchmarks of them that run both through CompareWithPeer. Own and Qt6 create
 * their objects at the first call and keep them for all benchmarks. A function must therefore
 * restore the pen, opacity and composition mode that it changes; the brush may stay, since
 * functions that depend on it set it first.
 */
#include <QFont>
#include <QFontDatabase>
#include <QGuiApplication>
#include <QImage>
#include <QLinearGradient>
#include <QPainter>

#include <cstring>

#include "Peer.h"
#include "bindings/SignalLibrary.h"
#include "bindings/VectorLibrary.h"
#include "raster/DIB.h"
#include "raster/QuickFont.h"
#include "toolkit/look/BtnFrames.h"

// Compares drawing into a TDIB with drawing the same picture by Qt's raster painter.

namespace {

using namespace meshlo;

constexpr int width = 1024, height = 768;
// The highest byte is alpha. The colors of the translucent pixel are already multiplied by it: red
// 0x40 under alpha 0x80 stands for about half of the full intensity.
constexpr TPixel solid = 0xFF3A6EA5, translucent = 0x80402010;
constexpr char16_t caption[] = u"Plugin picker: 48 effects, gain 0.75 dB";

// The members are created first. The constructor's body then starts the libraries, before it fills
// the images and chooses the font.
struct Ours {
  Ours() {
    StartSignalLibrary();
    BindVectorEngineFactory();
    InitQuickFonts();
    Image->FillRectAlpha(Image->BoundsRect(), 0xFF202428);
    Picture->FillRectAlpha(Picture->BoundsRect(), translucent);
    Font->SetFileName(u"OpenSans-Regular");
    Font->SetHeight(13);
  }
  Owned<TDIB> Image = TDIB::CreateDIB(width, height), Picture = TDIB::CreateDIB(width, height);
  Owned<TQuickFont> Font{New<TQuickFont>()};
};
// The object is created when a benchmark first asks for it, and not while static variables are
// still being initialized.
Ours& Own() {
  static Ours ours;
  return ours;
}

// The painter works on Image for its whole life, so Image must be declared before it.
struct Theirs {
  Theirs() : Image(width, height, QImage::Format_ARGB32_Premultiplied), Picture(Image), Painter(&Image) {
    Image.fill(0xFF202428);
    Picture.fill(translucent);
    Painter.setRenderHint(QPainter::Antialiasing);
    // Shapes have no outline by default. A function that sets a pen has to set NoPen again at its
    // end.
    Painter.setPen(Qt::NoPen);
    const int id = QFontDatabase::addApplicationFont("/usr/share/fonts/truetype/open-sans/OpenSans-Regular.ttf");
    Font = QFont(QFontDatabase::applicationFontFamilies(id).value(0));
    Font.setPixelSize(13);
    Font.setHintingPreference(QFont::PreferVerticalHinting);
    Painter.setFont(Font);
  }
  QImage Image, Picture;
  QPainter Painter;
  QFont Font;
};
/// Returns a painter that is never deleted, because Qt's application must not be destroyed after the end of main.
QPainter& Qt6() {
  static Theirs* const theirs = [] {
    // QGuiApplication keeps referring to the count and the arguments, so they are static. The
    // count of 3 leaves out the null at the end. The application must exist before Theirs loads a
    // font, and the offscreen platform needs no display.
    static int count = 3;
    static char name[] = "bench", option[] = "-platform", platform[] = "offscreen";
    static char* arguments[] = {name, option, platform, nullptr};
    new QGuiApplication(count, arguments);
    return new Theirs;
  }();
  return theirs->Painter;
}
// Holds the same pixels as the picture in Ours, because fill stores the premultiplied value as it
// is.
const QImage& QtPicture() {
  static const QImage picture = [] {
    QImage image(width, height, QImage::Format_ARGB32_Premultiplied);
    image.fill(translucent);
    return image;
  }();
  return picture;
}

template <class Draw>
void Time(benchmark::State& state, Draw draw) {
  for (auto _ : state) {
    draw();
    benchmark::ClobberMemory();
  }
}

// The functions are plain pointers, so the lambdas in the table can't capture anything. They get
// pictures and fonts from Own and QtPicture.
struct Comparison {
  const char* Name;
  void (*Own)(TDIB& image);
  void (*Qt)(QPainter& painter);
};

const QColor SolidColor = QColor::fromRgba(solid);

/// areNew: makes every frame different, so that no cached image can be used.
void DrawOwnFrames(TDIB& image, bool areNew) {
  static const TDispMetrics metrics;
  // Static, so that the count goes on from one picture to the next.
  static float different = 0;
  for (int i = 0; i < 50; ++i) {
    TBtnFrameInfo info;
    info.Color = 0x6E665E;
    // Left, top, right and bottom: each frame is 80 by 26 pixels, as in DrawQtFrames. They start
    // 18 pixels apart and so overlap.
    info.Rect = {i * 18.f, 100, i * 18.f + 80, 126};
    info.Corners.fill(BC_Rounded_Medium);
    info.Style = FS_Sober;
    info.BorderEx = bsxDouble;
    info.Metrics = &metrics;
    if (areNew) info.Glow = ++different;  // has no effect in this style, but changes the key of the cache
    PaintVectorFrame(info, image);
  }
}
/// areNew: changes the colors, because Qt caches the color tables of gradients.
void DrawQtFrames(QPainter& painter, bool areNew) {
  static int different = 0;
  for (int i = 0; i < 50; ++i) {
    const QRectF frame(i * 18, 100, 80, 26);
    // The second gradient copies the first before any color is set, so both run from the top to
    // the bottom of the frame.
    QLinearGradient edge(frame.topLeft(), frame.bottomLeft()), face = edge;
    if (areNew) ++different;
    // The counter is spread over green and blue: 300 gives green 1 and blue 44. A pair of colors
    // comes back after 65536 steps.
    edge.setColorAt(0, QColor(120, different >> 8 & 0xFF, different & 0xFF));
    edge.setColorAt(1, QColor(84, 92, 100));
    face.setColorAt(0, QColor(100, different >> 8 & 0xFF, different & 0xFF));
    face.setColorAt(1, QColor(88, 96, 104));
    // Four rectangles lie inside each other. Each is one pixel smaller on every side than the
    // last, and its radius is one less, from 5 down to 2.
    painter.setBrush(QColor(0, 0, 0, 60));
    painter.drawRoundedRect(frame, 5, 5);
    painter.setBrush(QColor(0, 0, 0, 100));
    painter.drawRoundedRect(frame.adjusted(1, 1, -1, -1), 4, 4);
    painter.setBrush(edge);
    painter.drawRoundedRect(frame.adjusted(2, 2, -2, -2), 3, 3);
    painter.setBrush(face);
    painter.drawRoundedRect(frame.adjusted(3, 3, -3, -3), 2, 2);
  }
}

const Comparison Comparisons[] = {
    {"OpaqueFill",
     [](TDIB& image) {
       image.FillRectAlpha({0, 0, width, height}, solid);
     },
     [](QPainter& painter) { painter.fillRect(0, 0, width, height, SolidColor); }},
    {"ManySmallFills",
     [](TDIB& image) {
       // TDIB takes the right and bottom edges, whereas Qt takes width and height, here 40 and 20.
       for (int i = 0; i < 500; ++i) image.FillRectAlpha({i, i, i + 40, i + 20}, solid);
     },
     [](QPainter& painter) {
       for (int i = 0; i < 500; ++i) painter.fillRect(i, i, 40, 20, SolidColor);
     }},
    {"AlphaFill",
     [](TDIB& image) {
       // The opacity is 100 of 256. Qt gets it as the alpha of the color: 255 * 100 / 256 = 99.6,
       // rounded to 100, which is 0x64.
       image.FillRectAlpha({0, 0, width, height}, solid, 100);
     },
     [](QPainter& painter) { painter.fillRect(0, 0, width, height, QColor::fromRgba(0x643A6EA5)); }},
    {"Gradient",
     [](TDIB& image) {
       image.FillRectGradient({0, 0, width, height}, solid, 0xFF202428, 256);
     },
     [](QPainter& painter) {
       QLinearGradient gradient(0, 0, 0, height);
       gradient.setColorAt(0, QColor::fromRgba(solid));
       gradient.setColorAt(1, QColor::fromRgba(0xFF202428));
       painter.fillRect(0, 0, width, height, gradient);
     }},
    {"OpaqueCopy", [](TDIB& image) { Own().Picture->DrawDIB(image, 0, 0, image.BoundsRect()); },
     [](QPainter& painter) {
       // This mode replaces the pixels, including alpha, instead of blending them. The next
       // benchmark uses the same painter and needs the usual mode back.
       painter.setCompositionMode(QPainter::CompositionMode_Source);
       painter.drawImage(0, 0, QtPicture());
       painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
     }},
    {"BlendImage", [](TDIB& image) { Own().Picture->DrawDIBAlpha(image, 0, 0, image.BoundsRect(), 256); },
     [](QPainter& painter) { painter.drawImage(0, 0, QtPicture()); }},
    {"BlendImageFaded", [](TDIB& image) { Own().Picture->DrawDIBAlpha(image, 0, 0, image.BoundsRect(), 100); },
     [](QPainter& painter) {
       painter.setOpacity(100 / 256.0);
       painter.drawImage(0, 0, QtPicture());
       painter.setOpacity(1);
     }},
    {"Text",
     [](TDIB& image) {
       for (int i = 0; i < 40; ++i) {
         // Left 10 and right 500 give the width of 490 that Qt gets below.
         TRect rect = {10, i * 18, 500, i * 18 + 18};
         image.DrawTextRect(*Own().Font, caption, rect, TextVCenter | TextNoAccelerator, 0xFFE0E4E8);
       }
     },
     [](QPainter& painter) {
       // Converted once, so that the conversion isn't timed with each picture.
       static const QString text = QString::fromUtf16(caption);
       painter.setPen(QColor(0xE0, 0xE4, 0xE8));
       for (int i = 0; i < 40; ++i) painter.drawText(QRect(10, i * 18, 490, 18), Qt::AlignVCenter, text);
       painter.setPen(Qt::NoPen);
     }},
    {"SmallDiscs",
     [](TDIB& image) {
       for (int i = 0; i < 100; ++i) image.FillCircleAA(solid, 20.f + i * 9, 30, 0, 8, 1);
     },
     [](QPainter& painter) {
       painter.setBrush(SolidColor);
       for (int i = 0; i < 100; ++i) painter.drawEllipse(QPointF(20 + i * 9, 30), 8, 8);
     }},
    {"LargeDisc", [](TDIB& image) { image.FillCircleAA(solid, 400, 380, 0, 350, 0.9f); },
     [](QPainter& painter) {
       // 0.9 * 255 = 229.5, rounded up to 230, which is 0xE6.
       painter.setBrush(QColor::fromRgba(0xE63A6EA5));
       painter.drawEllipse(QPointF(400, 380), 350, 350);
     }},
    {"Rings",
     [](TDIB& image) {
       // The rings reach from radius 17 to radius 20. Qt draws them as a circle through the
       // middle, at 18.5, with a pen that is 3 wide.
       for (int i = 0; i < 20; ++i) image.FillCircleAA(solid, 60.f + i * 40, 80, 17, 20, 1);
     },
     [](QPainter& painter) {
       painter.setBrush(Qt::NoBrush);
       painter.setPen(QPen(SolidColor, 3));
       for (int i = 0; i < 20; ++i) painter.drawEllipse(QPointF(60 + i * 40, 80), 18.5, 18.5);
       painter.setPen(Qt::NoPen);
     }},
    {"RoundRects",
     [](TDIB& image) {
       for (int i = 0; i < 50; ++i) image.FillRoundRect({i * 18, 100, i * 18 + 80, 126}, 6, solid, 256);
     },
     [](QPainter& painter) {
       painter.setBrush(SolidColor);
       for (int i = 0; i < 50; ++i) painter.drawRoundedRect(QRectF(i * 18, 100, 80, 26), 6, 6);
     }},
    {"ButtonFrames", [](TDIB& image) { DrawOwnFrames(image, false); },
     [](QPainter& painter) { DrawQtFrames(painter, false); }},
    {"NewButtonFrames", [](TDIB& image) { DrawOwnFrames(image, true); },
     [](QPainter& painter) { DrawQtFrames(painter, true); }},
    {"Lines",
     [](TDIB& image) {
       // The lines fan out from one point at the left, (10, 300), to heights from 0 to 49 * 14 =
       // 686 at the right.
       for (int i = 0; i < 50; ++i) image.DrawLineAA(solid, 0, 10, 300, 900, i * 14.f, 1, 1);
     },
     [](QPainter& painter) {
       painter.setPen(QPen(SolidColor, 2, Qt::SolidLine, Qt::RoundCap));
       for (int i = 0; i < 50; ++i) painter.drawLine(QPointF(10, 300), QPointF(900, i * 14));
       painter.setPen(Qt::NoPen);
     }},
};

const bool Registered = [] {
  benchmark::RegisterBenchmark("Memory/Set", [](benchmark::State& state) {
    TDIB& image = *Own().Image;
    // Writes the whole image in one go, so row 0 must be at the start of its memory.
    Time(state, [&] { std::memset(image.ScanLine(0), 7, image.GetSize()); });
  });
  benchmark::RegisterBenchmark("Memory/Copy", [](benchmark::State& state) {
    TDIB &image = *Own().Image, &picture = *Own().Picture;
    Time(state, [&] { std::memcpy(image.ScanLine(0), picture.ScanLine(0), image.GetSize()); });
  });
  for (const Comparison& comparison : Comparisons) {
    // The lambda refers to an entry of Comparisons, which is static and so still exists when the
    // benchmark runs.
    benchmark::RegisterBenchmark(comparison.Name, [&](benchmark::State& state) {
      // Both sides are fetched before the comparison starts, so that creating them isn't timed.
      TDIB& image = *Own().Image;
      QPainter& painter = Qt6();
      CompareWithPeer(
          state, [&] { comparison.Own(image); }, [&] { comparison.Qt(painter); });
    })->UseManualTime();
  }
  return true;
}();

}  // namespace
