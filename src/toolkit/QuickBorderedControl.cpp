#include "toolkit/QuickBorderedControl.h"

#include <utility>

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickBorderedControl)

void TQuickBorderedControl::SetBorderStyle(TQuickBorderStyle value) {
  if (std::exchange(borderStyle_, value) != value) Invalidate();
}

}  // namespace meshlo
