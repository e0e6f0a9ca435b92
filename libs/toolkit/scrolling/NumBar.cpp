/*
 * Sets up whole-number scroll bars and the variant for panels.
 */
#include "toolkit/scrolling/NumBar.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TNumBar)
MESHLO_DEFINE_CLASS(TQuickScrollBoxScroller)

void TNumBar::Create(TComponent* owner) {
  Super::Create(owner);
  // Passes the inherited options through the override, which adds nbInteger and removes
  // nbCanSelect.
  SetOptions(Options());
}

void TQuickScrollBoxScroller::Create(TComponent* owner) {
  Super::Create(owner);
  Touch.TabletOptions = toTouchUIForceOff | toFlickFallbackKeys;
}

void TQuickScrollBoxScroller::Dispatch(TMessage& message) {
  if (message.Msg != WM_CONTEXTMENU) Super::Dispatch(message);
}

}  // namespace meshlo
