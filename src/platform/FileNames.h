#pragma once

#include "runtime/Text.h"

// Paths are taken apart at "/" only. Folders end with "/".

namespace meshlo {

/// With its dot: "a/b.txt" gives ".txt", ".hidden" gives itself, "dir.old/file" gives nothing.
String WideExtractFileExt(StringView path);
/// `extension` comes with its dot, or is empty.
String WideChangeFileExt(StringView path, StringView extension);

String ExtractFileName(StringView path);
String ExtractFileNameNoExt(StringView path);
/// The folder with its "/"; empty when there is none.
String ExtractFilePath(StringView path);
/// The name of the folder that holds the file.
String ExtractFolderName(StringView path);

void IncludeTrailingSlash(String& path);
void ExcludeTrailingSlash(String& path);

/// Characters that cannot stand in a file name become "_".
String CleanFileName(StringView name);
/// One path element that every system accepts: cleaned, never "." or ".." or the name of a device, at most 255 bytes.
/// `forbidden` takes the place of a name that cannot be kept.
String ValidateFileName(StringView name, StringView forbidden = u"Forbidden filename");

}  // namespace meshlo
