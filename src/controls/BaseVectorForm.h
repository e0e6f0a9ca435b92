#pragma once

#include "toolkit/buttons/SysBtn.h"
#include "toolkit/forms/VectorForm.h"

namespace meshlo {

class TNewCaption;

/// The base of small dialogs: a fixed size, and a title bar whose buttons a dialog shows as it needs them. It is built
/// for 96 pixels per inch; UseDefaultDispMetrics brings it to the scale of the interface.
class TOVBaseVectorForm : public TVectorForm {
  MESHLO_CLASS(TOVBaseVectorForm, TVectorForm)
 public:
  TNewCaption* NewCaption = nullptr;
  TSysBtn *CloseBtn = nullptr, *MaxBtn = nullptr, *MinBtn = nullptr, *CaptionizeBtn = nullptr;
  TSysBtn* MenuBtn = nullptr;  // opens its PopupMenu

  static void Form(FormReader& f);
  void CreateNew(TComponent* owner) override;
  using Super::Create;
  void Create(TComponent* owner) override;

 protected:
  /// For buttons with an icon that a dialog adds to its title bar.
  static void SetTitleButtonLook(TQuickBtn& button);

 private:
  // Controls that are aligned by alCustom stand in the order of their Tag. From 100 to 130 they stand just above what
  // is left of the form, the first one at its left, the others at its right.
  bool StandsBefore(TWinControl* sender, TControl* first, TControl* second);
  void PlaceByTag(TWinControl* sender, TControl* control, int& newLeft, int& newTop, int& newWidth, int& newHeight,
                  TRect& alignRect, const TAlignInfo& info);
};

}  // namespace meshlo
