/*
 * Passes each call to the one default instance, so callers in the whole program share its
 * language, current domain and open catalogues.
 */
#include "settings/Translation.h"

#include "settings/TranslationInstance.h"

namespace meshlo {

String TranslateText(StringView text) { return DefaultInstance().gettext(text); }

String TranslateWithNumber(StringView format, std::int64_t number) {
  return ReplaceAll(ReplaceAll(TranslateText(format), u"%d", IntToText(number)), u"%%", u"%");
}

void TranslateComponent(TComponent& component) { DefaultInstance().TranslateComponent(component); }

}  // namespace meshlo
