#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// Which of a word's forms stands with this count, from 0 on: English has one for 1 and -1 and one for the others.
/// The language is a code such as "de" or "pt_BR".
unsigned PluralForm(StringView language, int count);

}  // namespace meshlo
