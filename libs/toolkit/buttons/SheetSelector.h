#pragma once

#include "toolkit/buttons/TabSelector.h"
#include "toolkit/scrolling/VectorPanel.h"

namespace meshlo {

class TQuickSheetSelector;

/// Makes a control a page of a TQuickSheetSelector. Its caption is shown on the tab. A disabled page has no tab.
class TQuickSheetProps {
 public:
  TQuickSheetSelector* Selector() const { return selector_; }
  void SetSelector(TQuickSheetSelector* value);
  /// Pages are sorted by this number.
  int SheetIndex() const { return sheetIndex_; }
  void SetSheetIndex(int value);
  /// The hint of the tab.
  const String& BtnHint() const { return btnHint_; }
  void SetBtnHint(const String& value);
  virtual TQuickWinControl& Sheet() = 0;

 protected:
  ~TQuickSheetProps() = default;
  void SheetMessage(const TMessage& message);
  /// Shows the page in place of `previous`, which may be nullptr. `direction` is 1 if the tab of this page is further
  /// right, otherwise -1.
  virtual void Appear(TQuickWinControl* previous, int direction);

 private:
  friend class TQuickSheetSelector;

  TQuickSheetSelector* selector_ = nullptr;
  TQuickBtn* tab_ = nullptr;  // owned by the selector
  String btnHint_;
  int sheetIndex_ = 0;
};

/// Switches between pages, which can be anywhere in the form.
class TQuickSheetSelector : public TQuickCustomTabSelector {
  MESHLO_CLASS(TQuickSheetSelector, TQuickCustomTabSelector)
 public:
  /// Called before the active page changes. The handler may choose another page, or keep the old one.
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

/// Turns a control class into a page.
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

/// A page that scrolls. With tsFadeAnim, it slides in while the old page fades.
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
  void UpdateTextMetrics() override {}  // the caption is on the tab

 private:
  void SlideTo(int offset);
  void SlideStep();
  void EndSlide();
  static void Animate(void* self) { static_cast<TVectorSheet*>(self)->SlideStep(); }

  Owned<TDIB> oldPage_;  // image of the old page while it fades
  float slide_ = 0;      // 1 or -1 when the page begins to slide in from the right or the left, then approaches 0
  int offset_ = 0;       // current shift of the content
};

}  // namespace meshlo
