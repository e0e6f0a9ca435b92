#pragma once

#include <array>
#include <span>

#include "toolkit/buttons/BmpLists.h"
#include "toolkit/painting/QuickControl.h"

namespace meshlo {

/// A piano keyboard of any length, made from a strip of two images: one octave with all keys up, and the same with all
/// keys down. Low notes are on the left, or with trVertical at the bottom. Lengths are in pixels of the strip.
class TKbDIBmpList : public TDIBmpList {
  MESHLO_CLASS(TKbDIBmpList, TDIBmpList)
 public:
  /// Set this before the rectangles of the keys.
  TTrackBarOrientation Orientation = trHorizontal;

  // The rectangles of the keys in an octave, from C = 0 to B = 11. Set them after the strip.
  /// The rectangle is that of a horizontal keyboard. If its bottom is negative, the key is as long as the image.
  void SetKeyRect(int key, const TRect& rect);
  void BuildKeyRects(int whiteWidth, int blackWidth, int blackLength, const std::array<int, 5>& blackLefts);
  /// Places the black keys over the gaps between the white ones, but `offset` further to the right. The outer keys of
  /// each group are moved outwards by `shift`.
  void SetStandardLayout(int whiteWidth, int blackWidth, int blackLength, int offset, int shift);

  /// Draws the part of the keyboard that is inside the target's clip rectangle. On a horizontal keyboard, `offset` is
  /// the position in the keyboard that appears at x = 0; on a vertical one, it is the y coordinate of the lower end.
  /// `pos` is the other coordinate of the keyboard.
  void DrawKeyboard(TDIB& target, int offset, int pos, std::span<const int> heldNotes);
  TRect GetKeyRect(int note, int offset, int pos) const;
  /// Returns the note at a point, or -1 before the first key. The point is relative to the beginning of the keyboard,
  /// so y is negative on a vertical one. The velocity grows towards the front of the key, up to 127. It is 0 beside the
  /// keys.
  int KeyAtPoint(int x, int y, int& velocity) const;

 private:
  bool Horizontal() const { return Orientation == trHorizontal; }
  TPoint OctaveOrigin(int octave, int offset, int pos) const;
  void DrawKey(TDIB& target, int note, int offset, int pos, bool down);

  std::array<TRect, 12> keyRects_;
};

}  // namespace meshlo
