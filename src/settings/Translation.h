#pragma once

#include <functional>

#include "runtime/Text.h"

namespace meshlo {

/// Any thread. The text in the user's language, the text itself when there is no translation. A title and a message
/// joined by a vertical bar are looked up as one, and formats before they are filled in. Lines of the answer are parted
/// by CR LF.
String TranslateText(StringView text);

/// Takes the place of the identity, which nullptr brings back. Any thread may ask it; lines are parted by LF, both
/// ways.
using Translator = std::function<String(StringView)>;
void SetTranslator(Translator translator);

}  // namespace meshlo
