#pragma once

#include "raster/QuickFont.h"

// The folders that are searched for fonts, and the table of faces that controls refer to by name. Main thread only.

namespace meshlo {

/// A function of the font-cache library. It is null before InitQuickFonts, and if the library is missing: then text has
/// no size and is not drawn.
extern FontCacheAcquireFontFunction* FontCache_AcquireFont;

/// Returns the system's font folder, with a "/" at the end.
String FirstFontFolder();
/// Returns the path of a font file. A missing extension becomes ".ttf". If no folder is given, or the file is not
/// there, the font folders are searched: the system's first, then the others, beginning with the last.
String ResolveFontFile(StringView file);

}  // namespace meshlo
