#pragma once

#include "runtime/Text.h"

namespace meshlo {

class TComponent;

/// Returns the text in the user's language, or the text itself if there is no translation. A title and a message that
/// are joined by "|" are translated together. Formats are translated before values are inserted. The lines of the
/// result are separated by CR LF. May be called on any thread.
String TranslateText(StringView text);
/// Translates a format, then replaces "%d" by the number and "%%" by a percent sign.
String TranslateWithNumber(StringView format, std::int64_t number);
/// Translates the text of a form or data module, and of everything that it owns. Called whenever one has been created.
/// Main thread only.
void TranslateComponent(TComponent& component);

}  // namespace meshlo
