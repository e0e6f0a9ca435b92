/*
 * Compares partial painting with a simple model of the window. Patterned views are moved,
 * restacked, hidden, given new parents, scrolled, recolored and deleted at random. After some of
 * the steps the window is updated, the expected picture is computed pixel by pixel from the view
 * tree, and the real pixels are read through a view of one pixel in the corner. An area that was
 * copied wrongly or not repainted shows up as a pixel that differs.
 */
#include <memory>
#include <random>
#include <span>

#include "bundle/CocoaFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

constexpr int Width = 120, Height = 90;
constexpr std::uint32_t Background = 0xFFF0F0F0;

/// A view whose pixels depend on their position, so that a misplaced pixel is noticed.
struct PatternedView {
  BridgeHandle View = nullptr;
  std::uint32_t Color = 0;
  TPoint Scrolled;
  bool Transparent = false;  // every other pixel shows what is behind the view

  // The gaps form a checkerboard that moves with the scrolling. Unscrolled, (0, 0) gives 0 and is
  // left out, while (1, 0) gives 1 and is painted.
  bool Covers(int x, int y) const { return !Transparent || ((x - Scrolled.X) ^ (y - Scrolled.Y)) & 1; }
  std::uint32_t At(int x, int y) const {
    // A step to the right adds 7 and a step down adds 13, so neighbors differ. Pixel (1, 2) of an
    // unscrolled view gives 7 + 26 = 33, which is mixed into the lowest byte of the color.
    // Negative places wrap around, which is well defined for unsigned numbers.
    const auto place = static_cast<std::uint32_t>((x - Scrolled.X) * 7 + (y - Scrolled.Y) * 13);
    return 0xFF000000 | (Color ^ (place & 0xFF));
  }
  void Handle(TEventData& event) {
    if (event.Kind != ViewEvent::Draw) return;
    const auto& context = *static_cast<TPaintContext*>(ObjectGetPropPointer(View, ViewProp::PaintContext));
    RegionRect parts[500];
    // Passed in as the room in the array and returned as the number of rectangles.
    std::int64_t count = std::size(parts);
    Cocoa.CRegionGetRectangles(static_cast<RegionHandle>(context.UpdateRegion), parts, &count);
    // Nothing outside the update region is painted, so a pixel that is missing from the region
    // stays stale and the comparison finds it.
    for (const RegionRect& part : std::span(parts, static_cast<std::size_t>(count))) {
      for (int y = part.Y; y < part.Y + part.Height; ++y) {
        auto* row = static_cast<std::uint8_t*>(context.Pixels) + std::ptrdiff_t{y} * context.Stride;
        for (int x = part.X; x < part.X + part.Width; ++x) {
          if (Covers(x, y)) reinterpret_cast<std::uint32_t*>(row)[x] = At(x, y);
        }
      }
    }
  }
};

using Picture = std::vector<std::uint32_t>;

}  // namespace

class CocoaPaint : public CocoaTest {
 protected:
  /// Computes what the window must show, in a simple but slow way.
  void Draw(BridgeHandle view, TPoint origin, TRect clip, Picture& picture) {
    const TRect frame = ObjectGetPropRect(view, ViewProp::Frame);
    // The clip shrinks with each level, so a child never shows outside any of its ancestors.
    clip = Intersection(clip, {origin.X, origin.Y, origin.X + frame.Width(), origin.Y + frame.Height()});
    // The root of the window has no PatternedView. Nothing is found for it, and the background
    // stays in the picture.
    const auto found = std::ranges::find(views_, view, [](const auto& known) { return known->View; });
    for (int y = clip.Top; y < clip.Bottom; ++y) {
      for (int x = clip.Left; x < clip.Right && found != views_.end(); ++x) {
        if (!(*found)->Covers(x - origin.X, y - origin.Y)) continue;
        picture[static_cast<std::size_t>(y * Width + x)] = (*found)->At(x - origin.X, y - origin.Y);
      }
    }
    // Children are drawn after their parent and in list order, so a later one covers an earlier
    // one.
    const TBridgeList children(Cocoa.QNViewGetChildren(view));
    for (std::int32_t i = 0; i < children->Count; ++i) {
      const BridgeHandle child = children->HandleAt(i);
      // The frame is relative to the parent. Scrolled is not added, since scrolling moves the
      // pattern of a view but not its children.
      const TRect place = ObjectGetPropRect(child, ViewProp::Frame);
      if (ObjectGetPropBool(child, ViewProp::Shown))
        Draw(child, {origin.X + place.Left, origin.Y + place.Top}, clip, picture);
    }
  }

  std::vector<std::unique_ptr<PatternedView>> views_;
};

TEST_F(CocoaPaint, MatchesAFullRepaintAfterRandomChanges) {
  // The seed is fixed, so a failure at some step can be repeated.
  std::mt19937 random(3);
  const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
  const auto place = [&] {
    // The left edge lies between -30 and 109 and the top between -30 and 79, so views may stick
    // out of the window, lie outside it or be empty.
    const int left = below(140) - 30, top = below(110) - 30;
    return TRect{left, top, left + below(80), top + below(70)};
  };
  TestWindow window(app_, {0, 0, Width, Height});
  window.Show();
  // A view of one pixel in the bottom right corner. All other pixels of the window can be read from there.
  Picture shown;
  const BridgeHandle corner = Cocoa.QNControlCreate(app_, {Width - 1, Height - 1, 1, 1});
  EventLog reader(corner);
  reader.Then = [&](TEventData& event) {
    if (event.Kind != ViewEvent::Draw) return;
    const auto& context = *static_cast<TPaintContext*>(ObjectGetPropPointer(corner, ViewProp::PaintContext));
    const auto* last = static_cast<const std::uint8_t*>(context.Pixels);
    shown.clear();
    // Pixels points at the corner view, the last pixel of the window, so the other rows lie at
    // negative offsets. Row -89 is the top one. The end is one past the last pixel of a row, and
    // the 120 pixels before it are the whole row.
    for (int y = 1 - Height; y <= 0; ++y) {
      const auto* end = reinterpret_cast<const std::uint32_t*>(last + std::ptrdiff_t{y} * context.Stride) + 1;
      shown.insert(shown.end(), end - Width, end);
    }
  };
  for (int step = 0; step < 4000; ++step) {
    // With fewer than two views a new one is added at once, otherwise with a chance of one in
    // twelve until there are twelve.
    if (views_.size() < 2 || (views_.size() < 12 && below(12) == 0)) {
      auto& view = *views_.emplace_back(std::make_unique<PatternedView>());
      view.View = Cocoa.QNControlCreate(app_, RectToNSRect(place()));
      view.Color = random() & 0xFFFFFF;
      // The handler keeps this address, which is why views_ holds pointers: the objects stay in
      // place when the vector grows.
      ObjectSetEventHandler(view.View, On<&PatternedView::Handle>(&view));
      Cocoa.QNControlSetParent(view.View, window.Root, nullptr);
      view.Transparent = below(3) == 0;
      if (view.Transparent) Cocoa.QNControlMakeTransparent(view.View);
    }
    PatternedView& view = *views_[static_cast<std::size_t>(below(static_cast<int>(views_.size())))];
    PatternedView& other = *views_[static_cast<std::size_t>(below(static_cast<int>(views_.size())))];
    const TRect frame = ObjectGetPropRect(view.View, ViewProp::Frame);
    switch (below(10)) {
      case 0:
        ObjectSetPropRect(view.View, ViewProp::Frame, place());
        break;
      case 1:
        ObjectSetPropRect(view.View, ViewProp::Frame, frame.Moved(below(9) - 4, below(9) - 4));
        break;
      case 2:
        Cocoa.QNControlSetZOrder(view.View, below(2) ? -1 : 0);
        break;
      case 3:
        ObjectSetPropBool(view.View, ViewProp::Shown, below(3) != 0);
        break;
      case 4:
        // Both views are picked independently, so the new parent may be the view itself or one of
        // its descendants. The model reads the tree back from the bridge and thus follows whatever
        // the call made of it.
        Cocoa.QNControlSetParent(view.View, below(2) ? other.View : window.Root, below(2) ? other.View : nullptr);
        break;
      case 5:
        view.Color = random() & 0xFFFFFF;
        Cocoa.QNControlInvalidate(view.View, nullptr);
        break;
      case 6:
      case 7: {
        const BridgeScroll scroll{below(21) - 10, below(21) - 10, nullptr, nullptr, BridgeScroll::Invalidate};
        // Changed before the scroll is sent, so that newly exposed parts are painted with the new
        // offset.
        view.Scrolled = {view.Scrolled.X + scroll.DX, view.Scrolled.Y + scroll.DY};
        ObjectSetPropPointer(view.View, ViewProp::Scroll, &scroll);
        break;
      }
      case 8:
        if (below(4) == 0) {
          Cocoa.QNObjectDispose(view.View);
          // The view is disposed first, because its handler points into the object that is freed
          // here. The reference must not be used after this line.
          std::erase_if(views_, [&](const auto& known) { return known.get() == &view; });
        }
        break;
      default:
        break;
    }
    if (below(3)) continue;  // several changes are painted together
    Cocoa.QNControlUpdate(window.Root);
    Picture wanted(Width * Height, Background);
    Draw(window.Root, {}, {0, 0, Width, Height}, wanted);
    // The corner view joins the window just for the reading, so that it takes no part in the
    // random changes.
    Cocoa.QNControlSetParent(corner, window.Root, nullptr);
    Cocoa.QNControlUpdate(corner);
    Cocoa.QNControlSetParent(corner, nullptr, nullptr);
    ASSERT_EQ(shown.size(), wanted.size());
    // The last pixel belongs to the corner view itself and says nothing about the others, so it is
    // taken as correct.
    shown.back() = wanted.back();
    // The index of the first difference, or 10800 if there is none. An index of 245 means column 5
    // of row 2.
    const auto wrong = std::ranges::mismatch(shown, wanted).in1 - shown.begin();
    ASSERT_EQ(wrong, Width * Height) << "at " << wrong % Width << ", " << wrong / Width << " after step " << step;
  }
  Cocoa.QNObjectDispose(corner);
  for (const auto& view : views_) Cocoa.QNObjectDispose(view->View);
}
