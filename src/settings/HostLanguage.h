#pragma once

#include <cstdint>
#include <functional>

namespace meshlo {

/// Lets the host translate every text of the library. Called for each instance, the latest host wins.
/// `ask`: the host's dispatcher, called with a request number.
void SetupHostLanguage(const std::function<std::int64_t(std::int64_t request)>& ask);

}  // namespace meshlo
