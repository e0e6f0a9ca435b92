#pragma once

#include <functional>

#include "runtime/Text.h"

namespace meshlo {

/// The text in the user's language, the text itself when there is no translation. A title and a message joined by a
/// vertical bar are looked up as one, and formats before they are filled in.
String TranslateText(StringView text);

/// Takes the place of the identity. Main thread, before other threads translate.
using Translator = std::function<String(StringView)>;
void SetTranslator(Translator translator);

}  // namespace meshlo
