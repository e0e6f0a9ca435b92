/*
 * Tests how the plug-in finds the host's libraries while it is being loaded. The first test builds
 * an application folder of links that lacks one library, and expects a message, a null instance
 * and a clean unload. The second puts the plug-in outside such a folder and leads it to the host
 * through the settings. Both capture stdout around dlopen(), because the search reports its
 * failures there.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <cstdio>
#include <fstream>

#include "bindings/abi/Registry.h"
#include "support/HomeFolder.h"
#include "support/Paths.h"
#include "support/TemporaryFolder.h"

namespace fs = std::filesystem;

/// Loads the plug-in from an application folder in which one of the host's libraries is missing.
class MissingLibrary : public testing::TestWithParam<const char*> {};

TEST_P(MissingLibrary, DisablesThePluginWithoutCrashingTheHost) {
  const TemporaryFolder folder;
  const fs::path engine = folder.Path() / "Orvane.app/Contents/Resources/OV";
  const fs::path plugin = engine / "Plugins/Vantic/Effects/Meshlo/Meshlo_x64.dylib";
  fs::create_directories(engine / "Shared");
  fs::create_directories(plugin.parent_path());
  // A real copy is a file of its own. Through a symbolic link, dlopen() could return an image that
  // is already loaded from the build folder.
  fs::copy(PluginsDir() + "/Effects/Meshlo/Meshlo_x64.dylib", plugin);
  for (const auto& entry : fs::directory_iterator(SharedDir())) {
    if (entry.path().filename() != GetParam()) {
      fs::create_symlink(entry.path(), engine / "Shared" / entry.path().filename());
    }
  }
  ::setenv("HOME", folder.Path().c_str(), 1);  // without settings, which could contain another path

  testing::internal::CaptureStdout();
  void* library = ::dlopen(plugin.c_str(), RTLD_NOW | RTLD_LOCAL);
  ASSERT_NE(library, nullptr) << ::dlerror();
  // The text may still be in the buffer of stdio, and would then be missing from the captured
  // output.
  std::fflush(stdout);
  using namespace testing;
  // The message must name the library without its extension, such as "libtessel_x64" for
  // "libtessel_x64.dylib".
  EXPECT_THAT(testing::internal::GetCapturedStdout(),
              AllOf(AnyOf(StartsWith("Could not locate: "), StartsWith("LocateCVLibrary returns false: ")),
                    HasSubstr(fs::path(GetParam()).stem())));

  const auto create = reinterpret_cast<void* (*)(void* host, std::int64_t tag)>(::dlsym(library, "CreatePlugInstance"));
  ASSERT_NE(create, nullptr);
  int host = 0;
  // The host is a mere int, so creation has to fail before anything is called through this
  // pointer.
  EXPECT_EQ(create(&host, 1), nullptr);
  EXPECT_EQ(::dlclose(library), 0);
}

INSTANTIATE_TEST_SUITE_P(Libraries, MissingLibrary,
                         testing::Values("QuenloCocoa_x64.framework", "libtessel_x64.dylib",
                                         "libGlyphvaultv2_x64.dylib"));

/// Outside the host's application folder, the plug-in can find that folder only through the settings.
TEST(LibrarySearch, FindsTheHostThroughTheSettings) {
  using namespace meshlo;
  const HomeFolder home;
  const std::string engine = AppDir() + "/Contents/Libs/OVEngine_x64.dylib";
  fs::create_directories(home.Path() / "Library/Preferences");
  // The temporary stream is destroyed at the end of the statement, which writes and closes the
  // file before the plug-in is loaded.
  std::ofstream(home.Path() / "Library/Preferences/com.corvalis.shared.ini") << "[Paths]\nOrvane engine=" << engine;

  void* store = ::dlopen((SharedDir() + "/libtessel_x64.dylib").c_str(), RTLD_NOW | RTLD_LOCAL);
  ASSERT_NE(store, nullptr) << ::dlerror();
// Declares a local function pointer for each registry entry, named like the function itself, so
// that the calls below look like ordinary ones but go to the library just loaded.
#define MESHLO_ENTRY(name, arguments)                                                   \
  const auto name = reinterpret_cast<std::int32_t(*) arguments>(::dlsym(store, #name)); \
  ASSERT_NE(name, nullptr);
  MESHLO_REGISTRY_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
  RegistryKey key = 0;
  const String path = ToUtf16(engine);
  RegCreateKeyExW(CurrentUserRoot, u"Software\\Corvalis\\Shared\\Paths", 0, nullptr, 0, 0, nullptr, &key, nullptr);
  // The size is in bytes and includes the terminating null: a path of 10 characters takes 2 * (10
  // + 1) = 22.
  EXPECT_EQ(RegSetValueExW(key, u"Orvane engine", 0, RegistryString, path.c_str(), 2 * (path.size() + 1)), 0);

  const fs::path plugin = home.Path() / "Meshlo_x64.dylib";
  fs::copy(PluginsDir() + "/Effects/Meshlo/Meshlo_x64.dylib", plugin);
  testing::internal::CaptureStdout();
  void* library = ::dlopen(plugin.c_str(), RTLD_NOW | RTLD_LOCAL);
  std::fflush(stdout);
  // Loading succeeds even if a library is missing, as the first test shows, so the handle alone
  // proves little. Silence shows that the search reported no failure.
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
  ASSERT_NE(library, nullptr) << ::dlerror();
  ::dlclose(library);
}
