#pragma once

#include "toolkit/buttons/TabSelector.h"
#include "toolkit/scrolling/VectorPanel.h"

namespace meshlo {

class TQuickSheetSelector;

/// What makes a control a page of a selector. Its caption stands on the tab; a disabled page has none.
class TQuickSheetProps {
 public:
  TQuickSheetSelector* Selector() const { return selector_; }
  void SetSelector(TQuickSheetSelector* value);
  /// Its place among the tabs: pages are ordered by it.
  int SheetIndex() const { return sheetIndex_; }
  void SetSheetIndex(int value);
  /// The tab's.
  const String& BtnHint() const { return btnHint_; }
  void SetBtnHint(const String& value);
  virtual TQuickWinControl& Sheet() = 0;

 protected:
  ~TQuickSheetProps() = default;
  void SheetMessage(const TMessage& message);
  /// Shows the page in the place of another one, if there was one. `direction` is 1 when its tab stands further right,
  /// else -1.
  virtual void Appear(TQuickWinControl* previous, int direction);

 private:
  friend class TQuickSheetSelector;

  TQuickSheetSelector* selector_ = nullptr;
  TQuickBtn* tab_ = nullptr;  // the selector's
  String btnHint_;
  int sheetIndex_ = 0;
};

/// Switches between pages, which lie anywhere in the form.
class TQuickSheetSelector : public TQuickCustomTabSelector {
  MESHLO_CLASS(TQuickSheetSelector, TQuickCustomTabSelector)
 public:
  /// The handler may choose another page, also the old one.
  Event<void(TObject* sender, TQuickSheetProps*& sheet)> OnChanging;

  void Destroy() override;
  void Loaded() override;

  const std::vector<TQuickSheetProps*>& Sheets() const { return sheets_; }
  TQuickSheetProps* ActiveSheet() const { return activeSheet_; }
  void SetActiveSheet(TQuickSheetProps* value);

  int TabCount() const override { return static_cast<int>(sheets_.size()); }
  TQuickBtn* GetTab(int index) const override;
  int GetActiveIndex() const override { return IndexOf(activeSheet_); }
  void SetActiveIndex(int index) override;

 private:
  friend class TQuickSheetProps;

  TQuickSheetProps* SheetAt(int index) const;
  int IndexOf(const TQuickSheetProps* sheet) const;
  void AddSheet(TQuickSheetProps& sheet);
  void RemoveSheet(TQuickSheetProps& sheet);
  void SortSheets();
  void ChooseSheet();
  void TabClick(TObject* tab);

  std::vector<TQuickSheetProps*> sheets_;  // borrowed
  TQuickSheetProps* activeSheet_ = nullptr;
};

/// A control as a page.
template <class Base>
class TSheet : public Base, public TQuickSheetProps {
 public:
  static std::span<const Property> Published() {
    static constexpr Property list[] = {
        {"BtnHint", [](TObject& o) -> PropertyValue { return static_cast<TSheet&>(o).BtnHint(); },
         [](TObject& o, const PropertyValue& value) { static_cast<TSheet&>(o).SetBtnHint(std::get<String>(value)); }}};
    return list;
  }

  using Base::Create;
  void Create(TComponent* owner) override {
    Base::Create(owner);
    this->ControlStyle |= csAcceptsControls;
    this->SetBorderStyle(TQuickBorderStyle::bsDouble);
  }
  void Destroy() override {
    SetSelector(nullptr);
    Base::Destroy();
  }
  void Dispatch(TMessage& message) override {
    const TControlWatch self(this);
    Base::Dispatch(message);
    if (self) SheetMessage(message);
  }
  TQuickWinControl& Sheet() override { return *this; }
};

/// A plain page.
class TQuickSheet : public TSheet<TQuickBorderedControl> {
  MESHLO_CLASS(TQuickSheet, TSheet<TQuickBorderedControl>)
 public:
  void PaintBackground() override;
};

/// A page that scrolls, and with tsFadeAnim slides in while the old one fades.
class TVectorSheet : public TSheet<TVectorPanel> {
  MESHLO_CLASS(TVectorSheet, TSheet<TVectorPanel>)
 public:
  TNotifyEvent OnVisibleChanged;

  void Destroy() override;
  void Dispatch(TMessage& message) override;
  void AdjustClientRect(TRect& rect) override;
  void PaintBackground() override;

 protected:
  void Appear(TQuickWinControl* previous, int direction) override;
  void UpdateTextMetrics() override {}  // the caption stands on the tab

 private:
  void SlideTo(int offset);
  void SlideStep();
  void EndSlide();
  static void Animate(void* self) { static_cast<TVectorSheet*>(self)->SlideStep(); }

  Owned<TDIB> before_;  // the page that this one replaces, while it fades
  float slide_ = 0;     // 1 or -1 when it comes from the right or the left, then towards 0
  int offset_ = 0;      // by which the content is moved now
};

}  // namespace meshlo
