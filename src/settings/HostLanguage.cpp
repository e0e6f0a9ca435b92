#include "settings/HostLanguage.h"

#include <array>

#include "platform/abi/Translator.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

// The host's dispatcher requests.
constexpr std::int64_t PathManagerRequest = 71;
constexpr std::int64_t TranslatorRequest = 86;

String AskTranslator(ITranslator& host, StringView text) {
  const std::string utf8 = ToUtf8(text);
  if (utf8.size() == 1 || utf8.size() >= std::size_t(TranslatorBufferSize)) return String(text);
  std::array<char, TranslatorBufferSize + 1> buffer{};
  host.Translate(utf8.c_str(), buffer.data(), TranslatorBufferSize);
  return ToUtf16(buffer.data());
}

}  // namespace

void SetupHostLanguage(const std::function<std::int64_t(std::int64_t)>& ask) {
  ask(PathManagerRequest);  // hosts expect it first; catalogues of our own would be looked up through it
  auto* const host = reinterpret_cast<ITranslator*>(ask(TranslatorRequest));
  SetTranslator(host ? Translator([host](StringView text) { return AskTranslator(*host, text); }) : nullptr);
}

}  // namespace meshlo
