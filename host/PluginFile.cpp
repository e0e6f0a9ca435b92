/*
 * Turns a path into a plug-in's kind, name and absolute path by the ending of its file name; the
 * file itself is never opened.
 */
#include "host/PluginFile.h"

#include <filesystem>

#include "runtime/Exceptions.h"
#include "runtime/Text.h"

namespace meshlo::host {
namespace {

struct Ending {
  StringView Text;
  std::int32_t Kind;
};
constexpr Ending endings[] = {{u"_x64.dylib", 2}, {u".vst3", 7}, {u".so", 0}, {u".vst", 0}, {u".dll", 0}};

}  // namespace

PluginFile FindPluginFile(const std::string& name) {
  namespace fs = std::filesystem;
  // A lookup that fails counts as a missing file instead of raising a filesystem error.
  std::error_code ignored;
  const fs::path path = fs::absolute(name, ignored);
  if (!fs::exists(path, ignored)) throw Exception("There is no plug-in \"" + name + "\".");
  const String file = ToUtf16(path.filename().string());
  for (const Ending& ending : endings) {
    if (!EndsWithText(file, ending.Text)) continue;
    PluginFile plugin{ending.Kind, ToUtf8(file.substr(0, file.size() - ending.Text.size())), path.string()};
    const bool native = plugin.Kind == 2;
    // "/a/Generators/Foo_x64.dylib" gives the name "Foo" and kind 3, not 2; for other endings the
    // folder does not count.
    if (native && path.string().find("/Generators/") != std::string::npos) plugin.Kind = 3;
    return plugin;
  }
  throw Exception("\"" + name + "\" is no plug-in of a known kind.");
}

}  // namespace meshlo::host
