#pragma once

#include <cstdint>

namespace meshlo {

/// The side of a control at which its menu opens.
enum TPopupAlign : std::uint8_t { Popup_Right, Popup_Bottom, Popup_Normal, Popup_Left, Popup_Top };

}  // namespace meshlo
