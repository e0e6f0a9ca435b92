#pragma once

#include <string>
#include <string_view>

namespace meshlo {

/// Removes the files and folders that processes had for a short time and left behind, since they were ended: what is
/// called `prefix`, followed by the number of a process that does not run any more.
void RemoveLeftovers(const std::string& folder, std::string_view prefix);

}  // namespace meshlo
