#pragma once

#include "toolkit/buttons/SysBtn.h"
#include "toolkit/forms/VectorForm.h"

namespace meshlo {

class TNewCaption;

/// The base of small dialogs, with a fixed size and a title bar whose buttons each dialog shows as needed. Its layout
/// is made for 96 pixels per inch; UseDefaultDispMetrics scales it to the interface.
class TOVBaseVectorForm : public TVectorForm {
  MESHLO_CLASS(TOVBaseVectorForm, TVectorForm)
 public:
  TNewCaption* NewCaption = nullptr;
  TSysBtn *CloseBtn = nullptr, *MaxBtn = nullptr, *MinBtn = nullptr, *RollUpBtn = nullptr;
  TSysBtn* MenuBtn = nullptr;  // opens its PopupMenu

  static void Form(FormReader& f);
  void CreateNew(TComponent* owner) override;
  using Super::Create;
  void Create(TComponent* owner) override;

 protected:
  /// Sets the look of icon buttons that a dialog adds to its title bar.
  static void SetTitleButtonLook(TQuickBtn& button);

 private:
  // Controls with alCustom are aligned in the order of their Tag. Those with a Tag of 100 to 130 start one line above
  // the remaining area: 100 at its left edge, the others at its right edge.
  bool HasSmallerTag(TWinControl* sender, TControl* first, TControl* second);
  void PlaceByTag(TWinControl* sender, TControl* control, int& newLeft, int& newTop, int& newWidth, int& newHeight,
                  TRect& alignRect, const TAlignInfo& info);
};

}  // namespace meshlo
