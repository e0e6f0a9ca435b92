#pragma once

#include "runtime/Text.h"

// The elements of a path are separated by "/" only. The paths of folders end with "/".

namespace meshlo {

/// Returns the extension with its dot: ".txt" for "a/b.txt", ".hidden" for ".hidden", nothing for "dir.old/file".
String WideExtractFileExt(StringView path);
/// `extension` includes the dot, or is empty.
String WideChangeFileExt(StringView path, StringView extension);

String ExtractFileName(StringView path);
String ExtractFileNameNoExt(StringView path);
/// Returns the path of the folder with its "/", or an empty string if there is none.
String ExtractFilePath(StringView path);
/// Returns the name of the folder that contains the file, without its path.
String ExtractFolderName(StringView path);

void IncludeTrailingSlash(String& path);
void ExcludeTrailingSlash(String& path);

/// Replaces characters that are not allowed in file names by "_".
String CleanFileName(StringView name);
/// Returns a file name that all systems accept: cleaned, and at most 255 bytes long. Names that cannot be used at all
/// (".", ".." and those of devices) are replaced by `forbidden`.
String ValidateFileName(StringView name, StringView forbidden = u"Forbidden filename");

}  // namespace meshlo
