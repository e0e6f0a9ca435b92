#pragma once

#include <cstdint>
#include <functional>

namespace meshlo {

/// Sets the language of all text in the library, as the host and the user's preferences require. Called for each
/// instance of the plug-in, so the latest host decides. `ask` sends the request with this number to the host.
void SetupLanguage(const std::function<std::int64_t(std::int64_t request)>& ask);

}  // namespace meshlo
