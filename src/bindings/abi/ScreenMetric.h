#pragma once

#include <cstdint>

namespace meshlo {

/// What QNScreenGetMetric answers.
namespace ScreenMetric {
constexpr std::int64_t ScrollBarWidth = 0;
constexpr std::int64_t Composites = 1;  // 0 when nobody mixes the pixels of windows, so that none is translucent
constexpr std::int64_t CanShow = 2;     // 0 when there is no screen, and windows are only thought
}  // namespace ScreenMetric

}  // namespace meshlo
