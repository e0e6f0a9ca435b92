#include "settings/HostLanguage.h"

#include <array>

#include "bindings/Registry.h"
#include "bindings/abi/PathManager.h"
#include "settings/TranslationInstance.h"

namespace meshlo {
namespace {

// The host's dispatcher requests.
constexpr std::int64_t PathManagerRequest = 71;
constexpr std::int64_t TranslatorRequest = 86;

/// Where the host keeps its message catalogues; empty when it does not say.
String GetLanguagesFolder(IPathManager* paths) {
  std::array<char, PathBufferSize + 1> buffer{};
  return paths && paths->GetPath(PathId::Languages, "", 0, 0, buffer.data()) ? ToUtf16(buffer.data()) : String();
}

/// The code of the language that the user chose.
String ReadProgramLanguage() {
  return TRegIniFile(u"Software\\Corvalis\\Shared").ReadString(u"Language", u"Program Language", u"en");
}

}  // namespace

void SetupLanguage(const std::function<std::int64_t(std::int64_t)>& ask) {
  const String folder = GetLanguagesFolder(reinterpret_cast<IPathManager*>(ask(PathManagerRequest)));
  DefaultInstance().UseLanguage(folder, ReadProgramLanguage());
  DefaultInstance().SetHostTranslator(u"default", reinterpret_cast<ITranslator*>(ask(TranslatorRequest)));
}

}  // namespace meshlo
