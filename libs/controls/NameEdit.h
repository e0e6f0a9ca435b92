#pragma once

#include "controls/BaseVectorForm.h"
#include "toolkit/buttons/CustomSelector.h"
#include "toolkit/text/QuickMemo.h"

// Small dialogs for typing a line of text. Positions are screen coordinates; if x is -1, the dialog appears at the
// pointer. All functions return whether the user accepted. Otherwise text and color stay as they were.

namespace meshlo {

bool EditNameDialog(int x, int y, const String& caption, String& name);
/// The user can also change the color, unless it is NoNameColor.
bool EditNameColorDialog(int x, int y, const String& caption, String& name, TColor& color);
constexpr TColor NoNameColor = MaxInt;
/// Asks for a value in the unit of its kind, or as a plain number. `kind` receives the user's choice even if the dialog
/// is canceled, with 0 for a plain number.
bool TypeInValueDialog(int x, int y, std::uint32_t context, const String& caption, String& text, int& kind,
                       TTypeInConvertProc convert);

class TNameEditForm : public TOVBaseVectorForm {
  MESHLO_CLASS(TNameEditForm, TOVBaseVectorForm)
 public:
  /// The data that the dialog edits.
  struct TRequest {
    String Caption, Text;
    TColor Color = NoNameColor;
    int Kind = 0;  // dB, Hz and so on; 0 for a plain number
    std::uint32_t Context = 0;
    TTypeInConvertProc Convert = nullptr;
  };

  TQuickEdit* NameEdit = nullptr;
  TQuickBtn* ColorBtn = nullptr;
  TSysBtn* OkBtn = nullptr;
  TVectorPanel* UnitPanel = nullptr;
  TQuickBtn *PlainNumberBtn = nullptr, *UnitBtn = nullptr;

  static void Form(FormReader& f);
  using Super::Create;
  void Create(TComponent* owner) override;

  /// Runs the dialog and stores the results in the request. Returns whether the user accepted.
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
  void SelectRandomColor();

  TRequest request_;
};

}  // namespace meshlo
