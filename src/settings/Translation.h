#pragma once

#include "runtime/Text.h"

namespace meshlo {

class TComponent;

/// Any thread. The text in the user's language, the text itself when there is no translation. A title and a message
/// joined by a vertical bar are looked up as one, and formats before they are filled in. Lines of the answer are parted
/// by CR LF.
String TranslateText(StringView text);
/// The translated format with a number for its "%d" and a percent sign for "%%".
String TranslateWithNumber(StringView format, std::int64_t number);
/// Main thread. The same for the texts of a form or data module and of all that it owns; called when it was created.
void TranslateComponent(TComponent& component);

}  // namespace meshlo
