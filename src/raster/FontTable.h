#pragma once

#include "raster/QuickFont.h"

// The folders that fonts are looked for in, and the faces that controls name. Main thread only.

namespace meshlo {

/// The font-cache library's entry; nullptr before InitQuickFonts and when the library is missing. Text then has no size
/// and draws nothing.
extern FontCacheAcquireFontFunction* FontCache_AcquireFont;

/// The system's fonts. Ends with "/".
String FirstFontFolder();
/// The path of a font file: a missing extension becomes ".ttf", a missing folder the first one that has the file,
/// searched from the last to the first.
String ResolveFontFile(StringView file);

}  // namespace meshlo
