#pragma once

#include <cstdint>

#include "bindings/abi/CocoaBridge.h"

// The cursors are glyphs of our own font. Main thread only.

namespace meshlo {

constexpr std::uint32_t CursorWhite = 0xFFFFFFFF;

/// Creates all cursors that have a glyph and registers them with the screen. Further calls do nothing.
void InitCursors();
void DoneCursors();
void PreloadCursors();
/// Creates a cursor and registers it with the screen as `id`, unless `id` is MaxInt.
BridgeHandle CreateFontCursor(char16_t glyph, std::int32_t id, std::uint32_t color);

}  // namespace meshlo
