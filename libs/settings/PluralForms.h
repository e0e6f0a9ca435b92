#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// Returns the index of the plural form that a count requires. In English it is 0 for 1 and -1, and 1 for all others.
/// The language is a code such as "de" or "pt_BR".
unsigned PluralForm(StringView language, int count);

}  // namespace meshlo
