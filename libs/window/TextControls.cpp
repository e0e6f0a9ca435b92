/*
 * Keeps the caption, the native text view and, for a memo, the line list equal. Text set by the
 * program arrives as CM_TEXTCHANGED and is pushed to the view, while typed text arrives as a view
 * event and is stored in the caption. Both paths set modified_ before they call Change, so an
 * OnChange handler can tell them apart with Modified.
 */
#include "window/TextControls.h"

#include "runtime/Scope.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomEdit)
MESHLO_DEFINE_CLASS(TCustomMemo)

namespace {
constexpr int ViewTextChanged = 1002;
}

void TCustomEdit::Create(TComponent* owner) {
  Super::Create(owner);
  SetBounds(Left(), Top(), 96, 22);
  SetCursor(crIBeam);
  SetParentColor(false);
  SetColor(clWindow);
  SetTabStop(true);
}

void TCustomEdit::CreateWnd() {
  const TControlWatch self(this);
  Super::CreateWnd();
  if (self) PushText();
}

void TCustomEdit::PushText() {
  if (HandleAllocated()) ObjectSetPropString(Handle(), ViewProp::Text, Caption());
}

void TCustomEdit::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case CM_TEXTCHANGED:
      PushText();
      modified_ = false;
      return Change();
    case CM_CONTROLSIZECHANGED:
      Super::Dispatch(message);
      // The base class handles the new size first, then the height follows from it: 22 for size 0,
      // 19 for 1 and 16 for the rest. A memo keeps its height.
      return SetHeight(HeightOfSize(ControlSize()));
    default:
      return Super::Dispatch(message);
  }
}

int TCustomEdit::HeightOfSize(int controlSize) const { return controlSize == 0 ? 22 : controlSize == 1 ? 19 : 16; }

void TCustomEdit::HandleViewEvent(TEventData& event) {
  if (event.Kind != ViewTextChanged) return Super::HandleViewEvent(event);
  StoreCaption(ObjectGetPropString(Handle(), ViewProp::Text));
  modified_ = true;
  Change();
}

void TCustomMemo::Create(TComponent* owner) {
  Super::Create(owner);
  ControlStyle |= csNoOwnView;
  SetBounds(Left(), Top(), 185, 89);
  Lines.OnChange = On<&TCustomMemo::LinesChanged>(this);
}

void TCustomMemo::Change() {
  if (Lines.Text() != Caption()) {
    // LinesChanged is detached while the lines are filled; otherwise it would set the caption
    // again from inside this change.
    const During silent(Lines.OnChange, decltype(Lines.OnChange)());
    Lines.SetText(Caption());
  }
  Super::Change();
}

void TCustomMemo::LinesChanged(TStringList&) { SetCaption(Lines.Text()); }

}  // namespace meshlo
