#include "settings/Translation.h"

#include <memory>
#include <mutex>
#include <utility>

namespace meshlo {
namespace {

/// Translations that run keep the translator that they began with.
struct State {
  std::mutex Mutex;
  std::shared_ptr<const Translator> Current;
};

State& Shared() {
  static State& state = *new State;  // still asked while the process ends
  return state;
}

std::shared_ptr<const Translator> CurrentTranslator() {
  const std::scoped_lock lock(Shared().Mutex);
  return Shared().Current;
}

String WithSingleLineFeeds(StringView text) { return ReplaceAll(text, u"\r\n", u"\n"); }

}  // namespace

String TranslateText(StringView text) {
  if (text.empty()) return {};
  String result = WithSingleLineFeeds(text);
  if (const auto translate = CurrentTranslator()) result = WithSingleLineFeeds((*translate)(result));
  return ReplaceAll(result, u"\n", u"\r\n");
}

void SetTranslator(Translator translator) {
  auto next = translator ? std::make_shared<const Translator>(std::move(translator)) : nullptr;
  const std::scoped_lock lock(Shared().Mutex);
  Shared().Current.swap(next);
}

}  // namespace meshlo
