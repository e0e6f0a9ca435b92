#pragma once

#include "runtime/Component.h"

namespace meshlo {

class TCustomForm;

/// How far the window's frame should extend into the form's client area. No window does this: the settings are only
/// stored, and OnChange is called when they change.
class TGlassFrame : public TPersistent {
  MESHLO_CLASS(TGlassFrame, TPersistent)
 public:
  /// A margin with this value stands for the whole window.
  static constexpr int WholeWindow = -1;

  TNotifyEvent OnChange;

  void Create(TCustomForm* client) { client_ = client; }
  void Assign(TPersistent* source) override;

  bool Enabled() const { return enabled_; }
  bool FrameExtended() const { return false; }
  int Left() const { return margins_[0]; }
  int Top() const { return margins_[1]; }
  int Right() const { return margins_[2]; }
  int Bottom() const { return margins_[3]; }
  /// 0 left, 1 top, 2 right, 3 bottom.
  void SetExtendedFrame(int index, int value);
  bool SheetOfGlass() const { return sheetOfGlass_; }
  /// Cannot be turned off while a margin is WholeWindow.
  void SetSheetOfGlass(bool value);

 private:
  void Change();

  TCustomForm* client_ = nullptr;
  int margins_[4] = {};
  bool enabled_ = false;
  bool sheetOfGlass_ = false;
};

}  // namespace meshlo
