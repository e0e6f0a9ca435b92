#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Temporary files and folders, such as those that replace an existing file once they are complete.

namespace meshlo {

/// Returns a name for a temporary file or folder. It ends in ".tmp" and is unique, even among all machines that share
/// the drive.
std::string TemporaryName(std::string_view prefix);

/// Removes temporary files or folders, depending on `type`, that were left behind by processes that have ended.
/// Processes on other machines cannot be checked, so everything that was last changed more than a day ago is removed as
/// well.
void RemoveLeftovers(const std::string& folder, std::string_view prefix,
                     std::filesystem::file_type type = std::filesystem::file_type::regular);

}  // namespace meshlo
