/*
 * Fills a popup menu with items that act on the value of one control. Each item holds the control
 * and a plain function, which a click runs. Pasting and typing end in ChangeByUser, which sets the
 * value and then raises the events for a change and a release. The control may be deleted at any
 * point in between, so running commands guard it with TControlWatch, and waiting items rely on
 * component notifications.
 */
#include "controls/ValueMenu.h"

#include <cmath>

#include "bindings/Clipboard.h"
#include "controls/NameEdit.h"
#include "platform/TextFormats.h"
#include "settings/Translation.h"

namespace meshlo {

namespace {

// A handler may delete the control, so each event is raised only if the control has survived the
// step before.
void ChangeByUser(TCustomSelector* selector, double value) {
  const TControlWatch alive(selector);
  selector->SetNormalizedValue(value);
  if (alive) selector->OnChange(selector);
  if (alive) selector->OnRelease(selector);
}

void PasteValue(TCustomSelector* selector) {
  double value = 0;
  if (PasteUnitValueFromClipboard(value)) ChangeByUser(selector, value);
}

void TypeInValue(TCustomSelector* selector) {
  const TTypeInConvertProc convert = selector->ValueTextHook;
  const std::uint32_t context = selector->ValueTextKind;
  double value = selector->GetNormalizedValue();
  int kind = selector->ValueTextMode;
  String text = FloatToText(value);
  if (convert) convert(context, kind, value, text);
  const String caption = TranslateText(u"Value for ") + StripCaptionCodes(GetLongHint(selector->Hint()));
  const TControlWatch alive(selector);
  if (!TypeInValueDialog(-1, -1, context, caption, text, kind, convert) || !alive) return;
  // With kind 0, the hook converts in the other direction, from text to value. ParseValueText is
  // the fallback, and if that fails too, the value stays as it is.
  const bool read = (kind > 0 && convert && convert(context, 0, value, text)) || ParseValueText(text, value);
  if (read) ChangeByUser(selector, value);
}

/// A menu item for the value of a control. It does nothing after the control has been deleted.
class TValueMenuItem : public TQuickMenuItem {
  MESHLO_CLASS(TValueMenuItem, TQuickMenuItem)
 public:
  using TCommand = void (*)(TCustomSelector* selector);

  void Bind(TCustomSelector* selector, TCommand command) {
    selector_ = selector;
    command_ = command;
    // Without this request, selector_ would keep pointing to a deleted control, because
    // Notification is what resets it.
    FreeNotification(selector);
  }
  void Notification(TComponent* component, ComponentOperation operation) override {
    Super::Notification(component, operation);
    if (component == selector_ && operation == ComponentOperation::Remove) selector_ = nullptr;
  }
  void Click() override {
    if (selector_ && Enabled()) command_(selector_);
  }

 private:
  TCustomSelector* selector_ = nullptr;  // borrowed
  TCommand command_ = nullptr;
};
MESHLO_DEFINE_CLASS(TValueMenuItem)

}  // namespace

void AddValueMenuItems(TCustomSelector* selector, TQuickPopupMenu* menu, int index) {
  TMenuItem* items = menu->Items();
  while (items->Count() > index) items->Items(items->Count() - 1)->Free();

  const auto add = [&](const String& caption, TValueMenuItem::TCommand command, bool enabled = true) {
    auto* item = New<TValueMenuItem>(nullptr);
    item->SetCaption(caption);
    item->SetEnabled(enabled);
    item->Bind(selector, command);
    items->Add(item);
  };
  add(
      TranslateText(u"&Reset"), [](TCustomSelector* s) { s->ResetToDefault(); },
      selector->DefaultValue() != TCustomSelector::NoDefaultValue);
  add(TranslateText(u"&Copy value"), [](TCustomSelector* s) { CopyFloatToClipboard(s->GetNormalizedValue()); });
  double value = 0;
  // This reading only serves the caption and the enabled state, so 0.42 shows as 42%. PasteValue
  // reads the clipboard again on the click.
  const bool canPaste = PasteUnitValueFromClipboard(value);
  const String percent = canPaste ? TranslateWithNumber(u" (%d%%)", std::llrint(value * 100)) : String();
  add(TranslateText(u"Paste &value") + percent, PasteValue, canPaste);
  add(TranslateText(u"&Type in value..."), TypeInValue);
}

}  // namespace meshlo
