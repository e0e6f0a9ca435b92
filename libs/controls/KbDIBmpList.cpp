/*
 * Draws a piano keyboard from a two-cell octave image and finds the key at a point. The rectangles
 * of the twelve keys are stored relative to one octave of the image, already turned for a vertical
 * keyboard. OctaveOrigin moves them to their place on the target, for GetKeyRect and DrawKeyboard
 * alike. KeyAtPoint uses the stored rectangles directly, after reducing the point to one octave.
 */
#include "controls/KbDIBmpList.h"

#include <algorithm>

namespace meshlo {

MESHLO_DEFINE_CLASS(TKbDIBmpList)

namespace {

constexpr int Keys = 12;

// Bits 1, 3, 6, 8 and 10 of the mask are the black keys. The note must not be negative.
bool IsBlack(int note) { return 0x54A >> note % Keys & 1; }

// Rounds down also below zero, where plain division would round up: -1 / 84 gives -1. The divisor
// must be positive.
int FloorDiv(int a, int b) { return a / b - (a % b < 0); }

}  // namespace

// --- The octave

void TKbDIBmpList::SetKeyRect(int key, const TRect& rect) {
  TRect r = rect;
  if (r.Bottom < 0) r.Bottom = Horizontal() ? DefaultHeight : DefaultWidth;
  // Turns the rectangle so that low notes are at the bottom. With a DefaultHeight of 84, {12, 0,
  // 24, 50} becomes {0, 60, 50, 72}.
  if (!Horizontal()) r = {r.Top, DefaultHeight - r.Right, r.Bottom, DefaultHeight - r.Left};
  keyRects_.at(static_cast<std::size_t>(key)) = r;
}

void TKbDIBmpList::BuildKeyRects(int whiteWidth, int blackWidth, int blackLength,
                                 const std::array<int, 5>& blackLefts) {
  int white = 0;
  auto black = blackLefts.begin();
  for (int key = 0; key < Keys; ++key) {
    if (IsBlack(key)) {
      SetKeyRect(key, {*black, 0, *black + blackWidth, blackLength});
      ++black;
    } else {
      // The bottom of -1 makes SetKeyRect use the full length. Only white keys advance the
      // position.
      SetKeyRect(key, {white, 0, white + whiteWidth, -1});
      white += whiteWidth;
    }
  }
}

void TKbDIBmpList::SetStandardLayout(int whiteWidth, int blackWidth, int blackLength, int offset, int shift) {
  const int left = -((blackWidth + 3) / 2 - offset);  // relative to the gap between two white keys
  // There is no black key at 3 * whiteWidth, between E and F. With widths 12 and 7, offset 1 and
  // shift 1, `left` is -4 and the black keys begin at 7, 21, 43, 56 and 69.
  BuildKeyRects(whiteWidth, blackWidth, blackLength,
                {whiteWidth + left - shift, 2 * whiteWidth + left + shift, 4 * whiteWidth + left - shift,
                 5 * whiteWidth + left, 6 * whiteWidth + left + shift});
}

// --- The keyboard

TPoint TKbDIBmpList::OctaveOrigin(int octave, int offset, int pos) const {
  if (Horizontal()) return {octave * DefaultWidth - offset, pos};
  return {pos, offset - (octave + 1) * DefaultHeight};
}

TRect TKbDIBmpList::GetKeyRect(int note, int offset, int pos) const {
  const TPoint origin = OctaveOrigin(note / Keys, offset, pos);
  return keyRects_[static_cast<std::size_t>(note % Keys)].Moved(origin.X, origin.Y);
}

void TKbDIBmpList::DrawKeyboard(TDIB& target, int offset, int pos, std::span<const int> heldNotes) {
  const int length = Horizontal() ? DefaultWidth : DefaultHeight;
  const TRect& clip = target.ClipRect();
  if (length <= 0 || clip.Empty()) return;
  // Vertical positions count upwards from the lower end, so there the bottom of the clip gives the
  // first octave. The 1 subtracted for `last` leaves out an octave that only touches the edge of
  // the clip.
  const int first = FloorDiv(Horizontal() ? clip.Left + offset : offset - clip.Bottom, length);
  const int last = FloorDiv((Horizontal() ? clip.Right + offset : offset - clip.Top) - 1, length);
  for (int octave = first; octave <= last; ++octave) {
    const TPoint origin = OctaveOrigin(octave, offset, pos);
    Glyph().DrawDIB(target, origin.X, origin.Y, Glyph().GetCellRect(0));
  }
  // The image of a pressed white key includes parts of the black keys beside it, which also look pressed. Redraw those
  // keys.
  const auto held = [&](int note) { return std::ranges::find(heldNotes, note) != heldNotes.end(); };
  for (const int note : heldNotes) {
    if (IsBlack(note)) continue;
    DrawKey(target, note, offset, pos, true);
    // The added octave keeps the remainder valid for note 0. Its lower neighbor is a B, which is
    // white, so no negative note is drawn.
    for (const int neighbor : {note + Keys - 1, note + Keys + 1}) {
      if (IsBlack(neighbor)) DrawKey(target, neighbor - Keys, offset, pos, held(neighbor - Keys));
    }
  }
  for (const int note : heldNotes) {
    if (IsBlack(note)) DrawKey(target, note, offset, pos, true);
  }
}

void TKbDIBmpList::DrawKey(TDIB& target, int note, int offset, int pos, bool down) {
  const TRect& key = keyRects_[static_cast<std::size_t>(note % Keys)];
  const TRect to = GetKeyRect(note, offset, pos), cell = Glyph().GetCellRect(down);
  Glyph().DrawDIB(target, to.Left, to.Top, key.Moved(cell.Left, cell.Top));
}

int TKbDIBmpList::KeyAtPoint(int x, int y, int& velocity) const {
  velocity = 0;
  const int along = Horizontal() ? x : -y, length = Horizontal() ? DefaultWidth : DefaultHeight;
  if (along < 0 || length <= 0) return -1;
  const int octave = along / length;
  // The clamps let a point beside the keyboard still find a key. On a vertical keyboard the
  // position is flipped, because rows of the image count downwards.
  const TPoint at = Horizontal() ? TPoint{along % length, std::clamp(y, 0, DefaultHeight - 1)}
                                 : TPoint{std::clamp(x, 0, DefaultWidth - 1), length - 1 - along % length};
  for (const int key : {1, 3, 6, 8, 10, 0, 2, 4, 5, 7, 9, 11}) {  // black keys first, because they cover white ones
    const TRect& rect = keyRects_[static_cast<std::size_t>(key)];
    if (!rect.Contains(at)) continue;
    const int depth = Horizontal() ? at.Y : at.X, end = (Horizontal() ? rect.Bottom : rect.Right) - 1;
    // With `end` at 49, a depth of 24 gives 62, and 49 would give 128 but is limited to 127. The
    // inner max avoids a division by zero for keys one pixel long.
    velocity = std::min(depth * 128 / std::max(end, 1), 127);
    return octave * Keys + key;
  }
  // A point in a gap between the rectangles counts as the C of its octave, with velocity 0.
  return octave * Keys;
}

}  // namespace meshlo
