#include "raster/GraphicsObjects.h"
#include "runtime/Exceptions.h"
#include "runtime/Scope.h"
#include "window/Action.h"
#include "window/Application.h"
#include "window/Control.h"
#include "window/Menu.h"
#include "window/Screen.h"

namespace meshlo {

void TControl::SetParentComponent(TComponent* value) {
  auto* parent = dynamic_cast<TWinControl*>(value);
  if (parent && parent != parent_) SetParent(parent);
}

void TControl::SetParent(TWinControl* value) {
  if (value == this) throw EInvalidOperation("Control parent set to Self");
  if (value == parent_) return;
  const TControlWatch self(this), parent(value);
  mouseInControl_ = false;
  if (parent_) parent_->RemoveControl(this);
  if (!self || !parent) return;
  value->InsertControl(this);
  if (!self || parent_ != value) return;
  UpdateAnchorRules();
  if (parentControlSize_) SetControlSize(value->ControlSize());
}

void TControl::SetVisible(bool value) {
  if (Visible() == value) return;
  VisibleChanging();
  visible_ = value;
  const TControlWatch self(this);
  Perform(CM_VISIBLECHANGED, value);
  if (self && hostDockSite_) hostDockSite_->DockClientVisibleChanged(this);
  if (self) RequestAlign();
}

void TControl::Show() {
  if (parent_) parent_->ShowControl(this);
  SetVisible(true);
}

void TControl::SetEnabled(bool value) {
  if (enabled_ == value) return;
  enabled_ = value;
  Perform(CM_ENABLEDCHANGED);
}

void TControl::SetInherited(bool& inherited, bool value, std::uint32_t message) {
  if (inherited == value) return;
  inherited = value;
  if (parent_ && !IsReading()) Perform(message);
}

void TControl::SetColor(TColor value) { SetOwnValue(color_, value, parentColor_, CM_COLORCHANGED); }
void TControl::SetParentColor(bool value) { SetInherited(parentColor_, value, CM_PARENTCOLORCHANGED); }

void TControl::SetFont(TFont* value) { font_->Assign(value); }

void TControl::FontChanged(TObject*) {
  parentFont_ = false;
  if (font_->Height() != scaledFontHeight_) {
    scalingFlags_ |= sfFont;
    scaledFontHeight_ = font_->Height();
  }
  Perform(CM_FONTCHANGED);
}

void TControl::CMFontChanged() {
  Invalidate();
  if (!handle_) return;
  const TBridgeText name = StringToCFString(font_->Name());
  BridgeFont record;
  record.Name = name.get();
  record.Size = font_->Size();
  record.Color = font_->Color();
  record.Bold = font_->Style() & fsBold ? -1 : 0;
  Cocoa.QNObjectSetProp(handle_, ViewProp::Font, 0, &record, sizeof record);
}

void TControl::SetParentFont(bool value) {
  if (parentFont_ == value) return;
  if (value && parent_) font_->Assign(parent_->Font());
  parentFont_ = value;
}

void TControl::SetControlSize(int value) {
  if (controlSize_ == value) return;
  controlSize_ = value;
  if (parentControlSize_ && parent_ && parent_->ControlSize() != value) parentControlSize_ = false;
  Perform(CM_CONTROLSIZECHANGED);
  if (Screen) font_->Assign(Screen->GetSystemFont(value));
}

void TControl::SetCaption(const String& value) {
  if (text_ == value) return;
  text_ = value;
  Perform(CM_TEXTCHANGED);
}

void TControl::SetHint(const String& value) {
  if (hint_ == value) return;
  hint_ = value;
  if (showHint_) Perform(CM_SHOWHINTCHANGED);
}

String TControl::GetToolTip() {
  String text = GetShortHint(hint_);
  if (!action_ || !action_->DoHint(text) || text.empty()) return text;
  const bool showsShortCut = action_->ShortCut() && Application && Application->HintShortCuts;
  return showsShortCut ? text + u" (" + ShortCutToText(action_->ShortCut()) + u")" : text;
}

void TControl::SetShowHint(bool value) { SetOwnValue(showHint_, value, parentShowHint_, CM_SHOWHINTCHANGED); }
void TControl::SetParentShowHint(bool value) { SetInherited(parentShowHint_, value, CM_PARENTSHOWHINTCHANGED); }

void TControl::SetCursor(TCursor value) {
  if (cursor_ == value) return;
  cursor_ = value;
  Perform(CM_CURSORCHANGED);
}

void TControl::SetBiDiMode(TBiDiMode value) { SetOwnValue(biDiMode_, value, parentBiDiMode_, CM_BIDIMODECHANGED); }
void TControl::SetParentBiDiMode(bool value) { SetInherited(parentBiDiMode_, value, CM_PARENTBIDIMODECHANGED); }

void TControl::SetAction(TCustomAction* value) {
  if (action_) {
    action_->RemoveClient(this);
    RemoveFreeNotification(action_);
  }
  action_ = value;
  if (!value) {
    ControlStyle &= ~csActionClient;
    return;
  }
  ControlStyle |= csActionClient;
  value->AddClient(this, On<&TControl::ActionExecuteChanged>(this));
  FreeNotification(value);
  ActionChange(value, value->IsLoading());
  if (showHint_) Perform(CM_SHOWHINTCHANGED);
}

void TControl::ActionChange(TCustomAction* sender, bool checkDefaults) {
  if (!checkDefaults || text_.empty() || text_ == Name) SetCaption(sender->Caption());
  if (!checkDefaults || enabled_) SetEnabled(sender->Enabled());
  if (!checkDefaults || hint_.empty()) SetHint(sender->Hint());
  if (!checkDefaults || Visible()) SetVisible(sender->Visible());
  if (!checkDefaults || !OnClick) OnClick = sender->OnExecute();
}

void TControl::ActionExecuteChanged(const TNotifyEvent& execute) {
  if (OnClick.SameCode(action_->OnExecute())) OnClick = execute;
}

void TControl::InitiateAction() {
  if (action_) action_->Update();
}

void TControl::SetPopupMenu(TPopupMenu* value) {
  if (popupMenu_ == value) return;
  if (popupMenu_) RemoveFreeNotification(popupMenu_);
  popupMenu_ = value;
  FreeNotification(value);
}

void TControl::ReadState(FormReader& reader) {
  {
    const auto reading = HoldState(csReadingState);
    Super::ReadState(reader);
  }
  if (!parent_) return;
  for (const std::uint32_t message :
       {CM_PARENTCOLORCHANGED, CM_PARENTFONTCHANGED, CM_PARENTSHOWHINTCHANGED, CM_PARENTBIDIMODECHANGED,
        CM_PARENTDOUBLEBUFFEREDCHANGED, CM_PARENTTABLETOPTIONSCHANGED}) {
    Perform(message);
  }
}

void TControl::Loaded() {
  Super::Loaded();
  UpdateAnchorRules();
}

void TControl::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation != ComponentOperation::Remove) return;
  if (component == action_) SetAction(nullptr);
  if (component == popupMenu_) popupMenu_ = nullptr;
}

}  // namespace meshlo
