#include "settings/Translation.h"

#include "settings/TranslationInstance.h"

namespace meshlo {

String TranslateText(StringView text) { return DefaultInstance().gettext(text); }

void TranslateComponent(TComponent& component) { DefaultInstance().TranslateComponent(component); }

}  // namespace meshlo
