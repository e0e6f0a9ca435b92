#pragma once

#include "runtime/Component.h"

namespace meshlo {

class TCustomForm;

/// How far a form wants its window's frame to reach into the client area. It never does here: the settings are kept,
/// and the form hears of their changes.
class TGlassFrame : public TPersistent {
  MESHLO_CLASS(TGlassFrame, TPersistent)
 public:
  /// The value of a margin that stands for the whole window.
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
  /// Stays on while a margin is WholeWindow.
  void SetSheetOfGlass(bool value);

 private:
  void Change();

  TCustomForm* client_ = nullptr;
  int margins_[4] = {};
  bool enabled_ = false;
  bool sheetOfGlass_ = false;
};

}  // namespace meshlo
