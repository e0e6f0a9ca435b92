#include "settings/Translation.h"

#include <utility>

namespace meshlo {
namespace {

Translator& CurrentTranslator() {
  static Translator translator;
  return translator;
}

}  // namespace

String TranslateText(StringView text) {
  const Translator& translate = CurrentTranslator();
  return translate && !text.empty() ? translate(text) : String(text);
}

void SetTranslator(Translator translator) { CurrentTranslator() = std::move(translator); }

}  // namespace meshlo
