#include "settings/HostLanguage.h"

#include <array>

#include "bindings/Registry.h"
#include "bindings/abi/PathManager.h"
#include "settings/TranslationInstance.h"

namespace meshlo {
namespace {

// The numbers of requests to the host.
constexpr std::int64_t PathManagerRequest = 71;
constexpr std::int64_t TranslatorRequest = 86;

/// Returns the folder of the host's message catalogues, or an empty string if the host does not report one.
String GetLanguagesFolder(IPathManager* paths) {
  std::array<char, PathBufferSize + 1> buffer{};
  return paths && paths->GetPath(PathId::Languages, "", 0, 0, buffer.data()) ? ToUtf16(buffer.data()) : String();
}

/// Returns the code of the language that the user has chosen.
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
