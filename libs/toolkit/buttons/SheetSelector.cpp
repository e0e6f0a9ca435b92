#include "toolkit/buttons/SheetSelector.h"

#include <algorithm>

#include "raster/SystemColors.h"
#include "runtime/Scope.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickSheetSelector)
MESHLO_DEFINE_CLASS(TQuickSheet)

// --- Pages

void TQuickSheetProps::SetSelector(TQuickSheetSelector* value) {
  if (value == selector_) return;
  TQuickSheetSelector* const old = std::exchange(selector_, value);
  if (old) old->RemoveSheet(*this);
  if (value) value->AddSheet(*this);
}

void TQuickSheetProps::SetSheetIndex(int value) {
  sheetIndex_ = value;
  if (selector_) selector_->SortSheets();
}

void TQuickSheetProps::SetBtnHint(const String& value) {
  btnHint_ = value;
  if (tab_) tab_->SetHint(value);
}

void TQuickSheetProps::SheetMessage(const TMessage& message) {
  if (!tab_) return;
  if (message.Msg == CM_TEXTCHANGED) {
    tab_->SetCaption(EscapeHotkeys(Sheet().Caption()));
    selector_->Arrange();
  } else if (message.Msg == CM_ENABLEDCHANGED) {
    tab_->SetVisible(Sheet().Enabled());
    selector_->ChooseSheet();
  }
}

void TQuickSheetProps::Appear(TQuickWinControl*, int) { Sheet().SetVisible(true); }

void TQuickSheet::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  image.FillRectAlpha(image.ClipRect(), PixelOf(Color()));
  Super::PaintBackground();
}

// --- The selector

void TQuickSheetSelector::Destroy() {
  activeSheet_ = nullptr;
  for (TQuickSheetProps* sheet : std::exchange(sheets_, {})) {
    sheet->selector_ = nullptr;
    sheet->tab_ = nullptr;
  }
  Super::Destroy();
}

void TQuickSheetSelector::Loaded() {
  Super::Loaded();
  for (TQuickSheetProps* sheet : sheets_) sheet->Sheet().SetVisible(sheet == activeSheet_);
  ChooseSheet();
}

TQuickSheetProps* TQuickSheetSelector::SheetAt(int index) const {
  return index >= 0 && index < TabCount() ? sheets_[static_cast<std::size_t>(index)] : nullptr;
}

int TQuickSheetSelector::IndexOf(const TQuickSheetProps* sheet) const {
  const auto found = std::ranges::find(sheets_, sheet);
  return found == sheets_.end() ? -1 : static_cast<int>(found - sheets_.begin());
}

TQuickBtn* TQuickSheetSelector::GetTab(int index) const {
  const TQuickSheetProps* sheet = SheetAt(index);
  return sheet ? sheet->tab_ : nullptr;
}

void TQuickSheetSelector::AddSheet(TQuickSheetProps& sheet) {
  sheet.tab_ = New<TQuickBtn>(this);
  sheet.tab_->SetParent(this);
  sheet.tab_->SetHint(sheet.btnHint_);
  sheet.tab_->SetCaption(EscapeHotkeys(sheet.Sheet().Caption()));
  sheet.tab_->SetVisible(sheet.Sheet().Enabled());
  sheet.tab_->OnClick = On<&TQuickSheetSelector::TabClick>(this);
  sheets_.insert(std::ranges::lower_bound(sheets_, sheet.sheetIndex_, {}, &TQuickSheetProps::sheetIndex_), &sheet);
  if (IsLoading()) return;
  sheet.Sheet().SetVisible(false);
  ChooseSheet();
}

void TQuickSheetSelector::RemoveSheet(TQuickSheetProps& sheet) {
  std::erase(sheets_, &sheet);
  FreeAndNil(sheet.tab_);
  if (activeSheet_ == &sheet) activeSheet_ = nullptr;
  ChooseSheet();
}

void TQuickSheetSelector::SortSheets() {
  std::ranges::stable_sort(sheets_, {}, &TQuickSheetProps::sheetIndex_);
  Arrange();
}

/// Activates the first enabled page if the active page is missing or disabled.
void TQuickSheetSelector::ChooseSheet() {
  if (IsLoading() || IsDestroying()) return;
  const TControlWatch self(this);
  const auto usable = [](TQuickSheetProps* sheet) { return sheet->Sheet().Enabled(); };
  if (!activeSheet_ || !usable(activeSheet_)) {
    const auto first = std::ranges::find_if(sheets_, usable);
    SetActiveSheet(first == sheets_.end() ? nullptr : *first);
  }
  if (self) Arrange();
}

void TQuickSheetSelector::SetActiveSheet(TQuickSheetProps* value) {
  if (IsLoading()) {
    activeSheet_ = value;
    return;
  }
  if (value == activeSheet_) return;
  const TControlWatch self(this);
  OnChanging(this, value);
  if (!self || value == activeSheet_) return;
  const int from = GetActiveIndex(), to = IndexOf(value);
  if (value && to < 0) return;
  TQuickSheetProps* const old = std::exchange(activeSheet_, value);
  if (value) value->Appear(old ? &old->Sheet() : nullptr, to > from ? 1 : -1);
  if (self && IndexOf(old) >= 0) old->Sheet().SetVisible(false);
  if (!self) return;
  UpdateTabs();
  OnChange(this);
}

void TQuickSheetSelector::SetActiveIndex(int index) { SetActiveSheet(SheetAt(index)); }

void TQuickSheetSelector::TabClick(TObject* tab) {
  const TControlWatch self(this);
  const AtExit updated([&] {
    if (self) UpdateTabs();  // the click has pressed the tab, even if the page stays the same
  });
  const auto clicked = std::ranges::find(sheets_, tab, &TQuickSheetProps::tab_);
  if (clicked != sheets_.end()) SetActiveSheet(*clicked);
}

}  // namespace meshlo
