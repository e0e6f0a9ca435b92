/*
 * Loads copies of a real plug-in library and checks whether the plug-in is called directly or
 * through adapters. Install copies the library into a temporary folder under a chosen name,
 * because the name and the settings influence that decision. UsesAdapters loads it, tries one
 * message and reports the type of object it got. The fixture keeps the library handle and releases
 * it in its destructor.
 */
#include "vantic/NativePlugLibrary.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "bindings/DynamicLibrary.h"
#include "host/HostObject.h"
#include "support/Paths.h"
#include "support/TemporaryFolder.h"
#include "vantic/GatePlug.h"
#include "vantic/MakerPlugins.h"

using namespace meshlo;

namespace {

/// Installs the "Gain" plug-in under other names.
class NativePlugLibraryTest : public testing::Test {
 public:
  TemporaryFolder Folder;
  host::HostObject Host;
  LibraryHandle Library = nullptr;

  ~NativePlugLibraryTest() override {
    if (Library) FreeLibrary(Library);
  }
  String Install(StringView name) {
    const String path = Folder.File(name);
    std::filesystem::copy_file(TestPluginsDir() + "/Gain/Gain_x64.dylib", ToUtf8(path));
    return path;
  }
  /// Loads the library, sends it a message, and returns whether it runs through the adapters.
  bool UsesAdapters(const String& path, bool useSdkLibrary = false, bool force = false) {
    TVanticPlug* const plug = LoadNativePlugLibrary(path, 7, Host, Library, useSdkLibrary, force);
    EXPECT_TRUE(plug);
    if (!plug) return false;
    EXPECT_EQ(plug->HostTag, 7);
    EXPECT_STREQ(plug->Info->LongName, "Gain");
    EXPECT_EQ(plug->HandleMessage(PlugMessage::WideScale, 0, 0), 1);
    // The type has to be read before DestroySelf, which ends the object's life.
    const bool adapted = dynamic_cast<TGateWrapperPlug_NativeToAbi*>(plug);
    plug->DestroySelf();
    return adapted;
  }
};

}  // namespace

TEST_F(NativePlugLibraryTest, UsesAdaptersForTableLayoutPlugins) {
  const String path = Install(u"Some_x64.dylib");
  EXPECT_FALSE(UsesAdapters(path));
  EXPECT_TRUE(UsesAdapters(path, false, true));
  const TMakerPlugins before = MakerPlugins();
  // The setting matches without regard to case and platform suffix: "some" fits Some_x64.dylib.
  MakerPlugins().Sampler = u"some";
  EXPECT_TRUE(UsesAdapters(path));
  MakerPlugins() = before;
}

TEST_F(NativePlugLibraryTest, PrefersTheSharedLibraryOfTheFolder) {
  const String path = Folder.File(u"Some.dylib");
  // Nothing is installed yet, so the load fails and leaves the handle null.
  EXPECT_EQ(LoadNativePlugLibrary(path, 7, Host, Library, true), nullptr);
  EXPECT_EQ(Library, nullptr);
  const String own = Install(u"Some_x64.dylib");
  EXPECT_EQ(SdkLibraryName(path), own);
  EXPECT_FALSE(UsesAdapters(path, true));
  // Both files are in the folder now, and the common name wins over the plug-in's own.
  const String family = Install(u"libVanticPlug_x64.dylib");
  EXPECT_EQ(SdkLibraryName(path), family);
}

TEST_F(NativePlugLibraryTest, RejectsRelativePaths) {
  const std::string path = std::filesystem::relative(ToUtf8(Install(u"Some_x64.dylib")));
  EXPECT_EQ(LoadNativePlugLibrary(ToUtf16(path), 7, Host, Library, false), nullptr);
  EXPECT_EQ(Library, nullptr);
}

TEST_F(NativePlugLibraryTest, HandsALibraryWithoutPluginsToTheCaller) {
  // The load gives no plug-in but keeps the library open; its handle then belongs to the caller,
  // here the fixture.
  EXPECT_EQ(LoadNativePlugLibrary(ToUtf16(SharedDir() + "/libtessel_x64.dylib"), 7, Host, Library, false), nullptr);
  EXPECT_NE(Library, nullptr);
}
