#pragma once

#include "platform/StringList.h"
#include "window/WinControl.h"

namespace meshlo {

/// A single line of text, which is kept in sync with a native text view. Derived classes create the view.
class TCustomEdit : public TWinControl {
  MESHLO_CLASS(TCustomEdit, TWinControl)
 public:
  TNotifyEvent OnChange;
  bool ReadOnly = false;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void HandleViewEvent(TEventData& event) override;

  virtual void Change() { OnChange(this); }
  void Clear() { SetCaption({}); }
  /// Does nothing, because the height depends on the control size only.
  void SetAutoSize(bool) override {}
  // There is no selection, unless a derived class provides that of its view
  int GetSelStart() const { return 0; }
  void SetSelStart(int) {}
  int GetSelLength() const { return 0; }
  void SetSelLength(int) {}
  String GetSelText() const { return {}; }
  /// Returns whether the user has changed the text since the program set it.
  bool Modified() const { return modified_; }

 protected:
  void CreateWnd() override;
  BridgeHandle CreateControlHandle() override { return nullptr; }
  virtual int HeightOfSize(int controlSize) const;

 private:
  void PushText();

  bool modified_ = false;
};

/// Several lines of text.
class TCustomMemo : public TCustomEdit {
  MESHLO_CLASS(TCustomMemo, TCustomEdit)
 public:
  /// The lines of the caption. A change of either one updates the other.
  TStringList Lines;

  using Super::Create;
  void Create(TComponent* owner) override;

  void Change() override;
  TPoint GetCaretPos() const { return {}; }

 protected:
  int HeightOfSize(int) const override { return Height(); }

 private:
  void LinesChanged(TStringList&);
};

}  // namespace meshlo
