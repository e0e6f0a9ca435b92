#pragma once

#include <cstdint>

namespace meshlo {

/// The indices for QNScreenGetMetric. The comments describe its results.
namespace ScreenMetric {
constexpr std::int64_t ScrollBarWidth = 0;
constexpr std::int64_t Composites = 1;  // 0 if windows cannot be translucent, because there is no compositor
constexpr std::int64_t CanShow = 2;     // 0 if there is no screen, and windows exist only in memory
constexpr std::int64_t IdleTime = 3;    // milliseconds since the last input; negative while a mouse button is down
/// The socket of the connection to the display, or a negative number. It fails when the display is lost.
constexpr std::int64_t Connection = 4;
}  // namespace ScreenMetric

}  // namespace meshlo
