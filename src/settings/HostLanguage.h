#pragma once

#include <cstdint>
#include <functional>

namespace meshlo {

/// Translates every text of the library as the host and the user's preferences ask. Called for each instance, the
/// latest host wins. `ask`: the host's dispatcher, called with a request number.
void SetupLanguage(const std::function<std::int64_t(std::int64_t request)>& ask);

}  // namespace meshlo
