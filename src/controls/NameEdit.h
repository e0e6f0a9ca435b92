#pragma once

#include "controls/BaseVectorForm.h"
#include "controls/PickedColor.h"
#include "toolkit/buttons/CustomSelector.h"
#include "toolkit/text/QuickMemo.h"

// Small dialogs in which the user types a line of text. Places are those of the screen; -1 for x stands for the
// pointer. All answer whether the user accepted, and change nothing otherwise.

namespace meshlo {

bool EditNameDialog(int x, int y, const String& caption, String& name);
/// The colour can be changed, too, unless it is NoNameColor.
bool EditNameColorDialog(int x, int y, const String& caption, String& name, TColor& color);
constexpr TColor NoNameColor = MaxInt;
/// For a value in the unit of its kind, or as a plain number. `kind` comes back as the user left it, 0 for the plain
/// number.
bool TypeInValueDialog(int x, int y, std::uint32_t context, const String& caption, String& text, int& kind,
                       TTypeInConvertProc convert);

class TNameEditForm : public TOVBaseVectorForm {
  MESHLO_CLASS(TNameEditForm, TOVBaseVectorForm)
 public:
  /// What the dialog edits.
  struct TRequest {
    String Caption, Text;
    TColor Color = NoNameColor;
    int Kind = 0;  // of a value
    std::uint32_t Context = 0;
    TTypeInConvertProc Convert = nullptr;
  };

  TQuickEdit* NameEdit = nullptr;
  TQuickBtn* Color1Btn = nullptr;
  TSysBtn* OkBtn = nullptr;
  TVectorPanel* TypeInOptionsPanel = nullptr;
  TQuickBtn *DefaultEventTypeBtn = nullptr, *CustomEventTypeBtn = nullptr;  // the plain number and the unit

  static void Form(FormReader& f);
  using Super::Create;
  void Create(TComponent* owner) override;

  /// Runs the dialog; the request takes what the user made of it.
  bool Edit(int x, int y, TRequest& request);
  void SetNameColor(TColor value);

 private:
  void KeyPressed(TObject*, std::uint16_t& key, TShiftState);
  void ColorPressed(TObject*, TMouseButton button, TShiftState, int, int);
  void UnitClicked(TObject* sender);

  void ShowUnits();
  void Arrange();
  void Place(int x, int y);
  void PickColor();
  void TakeRandomColor();

  TRequest request_;
};

}  // namespace meshlo
