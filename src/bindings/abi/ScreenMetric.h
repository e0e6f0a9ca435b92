#pragma once

#include <cstdint>

namespace meshlo {

/// What QNScreenGetMetric answers.
namespace ScreenMetric {
constexpr std::int64_t ScrollBarWidth = 0;
constexpr std::int64_t Composites = 1;  // 0 when nobody mixes the pixels of windows, so that none is translucent
constexpr std::int64_t CanShow = 2;     // 0 when there is no screen, and windows are only thought
constexpr std::int64_t IdleTime = 3;    // in milliseconds, since the user did anything; negative while a button is held
constexpr std::int64_t Connection = 4;  // the socket to the screen, which breaks when that goes; negative for none
}  // namespace ScreenMetric

}  // namespace meshlo
