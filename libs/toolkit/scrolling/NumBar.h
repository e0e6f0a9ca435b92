#pragma once

#include "platform/Numbers.h"
#include "toolkit/scrolling/QuickScroller.h"

namespace meshlo {

/// A scroll bar with whole-number positions and without a selection.
class TNumBar : public TQuickScroller {
  MESHLO_CLASS(TNumBar, TQuickScroller)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
  void SetOptions(TNumBarOptions value) override { Super::SetOptions((value | nbInteger) & ~nbCanSelect); }

  int Min() const { return RoundToInt(Super::Min()); }
  int Max() const { return RoundToInt(Super::Max()); }
  int MoveMin() const { return RoundToInt(Super::MoveMin()); }
  int MoveMax() const { return RoundToInt(Super::MoveMax()); }
  int Position() const { return RoundToInt(Super::Position()); }
  int GetElasticPosition() const { return RoundToInt(Super::GetElasticPosition()); }
};

/// The scroll bars that panels create for themselves. The right mouse button drags them, and there is no context menu.
class TQuickScrollBoxScroller : public TNumBar {
  MESHLO_CLASS(TQuickScrollBoxScroller, TNumBar)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
};

}  // namespace meshlo
