#pragma once

#include <cstdint>

#include "bindings/abi/CocoaBridge.h"

// The cursors are glyphs of a font of our own. Main thread only.

namespace meshlo {

constexpr std::uint32_t CursorWhite = 0xFFFFFFFF;

/// Makes all cursors that have a glyph and hands them to the screen, once.
void InitCursors();
void DoneCursors();
void PreloadCursors();
/// Installs the cursor under the id, unless that is MaxInt.
BridgeHandle CreateFontCursor(char16_t glyph, std::int32_t id, std::uint32_t color);

}  // namespace meshlo
