#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Files and folders that a process has for a short time, until they take the place of others.

namespace meshlo {

/// A name for one of them, with ".tmp" at its end. No other process makes the same, on any machine that shares the
/// drive.
std::string TemporaryName(std::string_view prefix);

/// Removes those that were left behind by processes that were ended. Only of its own system a process can be known to
/// have ended: what others made has to be a day old.
void RemoveLeftovers(const std::string& folder, std::string_view prefix,
                     std::filesystem::file_type type = std::filesystem::file_type::regular);

}  // namespace meshlo
