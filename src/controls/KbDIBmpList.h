#pragma once

#include <array>
#include <span>

#include "toolkit/buttons/BmpLists.h"
#include "toolkit/scrolling/QuickScroller.h"

namespace meshlo {

/// A piano keyboard of any length, made from a strip of two images: one octave with all keys up, and the same with all
/// keys down. Low notes are on the left, or with trVertical at the bottom. Lengths are in pixels of the strip.
class TKbDIBmpList : public TDIBmpList {
  MESHLO_CLASS(TKbDIBmpList, TDIBmpList)
 public:
  /// Set it before the keys.
  TTrackBarOrientation Orientation = trHorizontal;

  // Where the keys of the octave are, once the strip is there: C is 0, B is 11
  /// As if the keyboard was horizontal. A bottom below 0 makes the key as long as the image.
  void SetKeyRect(int key, const TRect& rect);
  void BuildKeyRects(int whiteWidth, int blackWidth, int blackLength, const std::array<int, 5>& blackLefts);
  /// Black keys stand `offset` to the right of the gaps that they cover, and the outer ones `shift` further out.
  void SetStandardLayout(int whiteWidth, int blackWidth, int blackLength, int offset, int shift);

  /// Fills the target's clip rectangle along the keyboard. `offset` is the place of the target's edge on a horizontal
  /// keyboard and that of the lower end of a vertical one in the target, `pos` the place across.
  void DrawKeyboard(TDIB& target, int offset, int pos, std::span<const int> heldNotes);
  TRect GetKeyRect(int note, int offset, int pos) const;
  /// The note at a point that counts from the keyboard's beginning, to the right or (below 0) upwards; -1 before it.
  /// The velocity, up to 127, grows towards the front of the key. Beside all keys it is 0.
  int KeyAtPoint(int x, int y, int& velocity) const;

 private:
  bool Horizontal() const { return Orientation == trHorizontal; }
  TPoint OctaveOrigin(int octave, int offset, int pos) const;
  void DrawKey(TDIB& target, int note, int offset, int pos, bool down);

  std::array<TRect, 12> keyRects_;
};

}  // namespace meshlo
