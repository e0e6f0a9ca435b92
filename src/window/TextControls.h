#pragma once

#include "platform/StringList.h"
#include "window/WinControl.h"

namespace meshlo {

/// The text of one line, kept in step with a native text view that a derived class brings.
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
  /// Its height follows the control size alone.
  void SetAutoSize(bool) override {}
  // Nothing is ever selected, unless a derived class knows the selection of its view
  int GetSelStart() const { return 0; }
  void SetSelStart(int) {}
  int GetSelLength() const { return 0; }
  void SetSelLength(int) {}
  String GetSelText() const { return {}; }
  /// The user changed the text since the program set it.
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
  /// The memo's text, whoever changes either.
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
