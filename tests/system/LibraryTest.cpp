/*
 * Tests the built plug-in as a host sees it, through dlopen(), dlsym() and dlclose(). The first
 * tests cover unloading after the last instance and the list of linked libraries. The
 * WrappingLibrary tests load a probe plug-in into an instance and check what must keep working
 * after that instance has been destroyed and its library closed.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <link.h>

#include <vector>

#include "plugins/Vst2Probe/Vst2Probe.h"
#include "support/AudioThread.h"
#include "support/Paths.h"
#include "support/RecordingHost.h"

using namespace meshlo;

namespace {

// Looks the factory up in the given handle, so that with two libraries loaded the instance comes
// from the intended one.
TVanticPlug* Create(void* library, TVanticPlugHost& host) {
  return reinterpret_cast<CreatePlugInstanceFunction*>(::dlsym(library, CreatePlugInstanceName))(&host, 1);
}

}  // namespace

/// The library must leave nothing behind in the host: no thread, no timer, no thread-local variable.
TEST(Library, CanBeUnloadedAfterItsLastInstance) {
  const std::string path = PluginsDir() + "/Effects/Meshlo/Meshlo_x64.dylib";
  // The second round loads the library again after it was unloaded, so that a fresh start in the
  // same process is tested, too.
  for (int round = 0; round < 2; ++round) {
    void* const library = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    ASSERT_NE(library, nullptr) << ::dlerror();
    auto* const create = reinterpret_cast<CreatePlugInstanceFunction*>(::dlsym(library, CreatePlugInstanceName));
    RecordingHost hosts[2];
    TVanticPlug* const first = create(&hosts[0], 1);
    TVanticPlug* const second = create(&hosts[1], 2);
    {
      // The second instance renders on another thread while the first is destroyed, so the end of
      // one must not disturb what both share. The block ends the lifetime of the audio thread
      // object before the second instance is destroyed.
      AudioThread audio([second, buffer = std::vector<float>(2 * 64)]() mutable {
        second->RenderEffect(buffer.data(), buffer.data(), 64);
      });
      first->DestroySelf();
      audio.Await(3);
    }
    second->DestroySelf();
    EXPECT_EQ(::dlclose(library), 0);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // sanitizers keep all libraries loaded
    // With RTLD_NOLOAD, dlopen() returns a handle just for a library that is still in memory, so
    // null proves the unloading.
    EXPECT_EQ(::dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr) << "still loaded";
#endif
  }
}

/// All other libraries are loaded by name: the host provides them, and the licenses of some forbid linking.
TEST(Library, LinksOnlySystemLibrariesAndLibpng) {
  void* const library = ::dlopen((PluginsDir() + "/Effects/Meshlo/Meshlo_x64.dylib").c_str(), RTLD_NOW | RTLD_LOCAL);
  ASSERT_NE(library, nullptr) << ::dlerror();
  link_map* map = nullptr;
  ASSERT_EQ(::dlinfo(library, RTLD_DI_LINKMAP, &map), 0);
  const char* names = nullptr;
  for (const auto* entry = map->l_ld; entry->d_tag != DT_NULL; ++entry) {
    // The names of needed libraries are offsets into this string table. It gets a pass of its own
    // because its entry may come after those that refer to it.
    if (entry->d_tag == DT_STRTAB) names = reinterpret_cast<const char*>(entry->d_un.d_ptr);
  }
  for (const auto* entry = map->l_ld; entry->d_tag != DT_NULL; ++entry) {
    if (entry->d_tag != DT_NEEDED) continue;
    // The character after the digits must be a dot or a hyphen: "libc.so.6" and "libpng16.so.16"
    // match, but "libcairo.so.2" does not, although it begins with "libc".
    EXPECT_THAT(names + entry->d_un.d_val,
                testing::ContainsRegex("^(ld-linux|lib(c|m|stdc\\+\\+|gcc_s|asan|ubsan|tsan|z|png))[0-9]*[.-]"));
  }
  ::dlclose(library);
}

class WrappingLibrary : public testing::Test {
 protected:
  WrappingLibrary() { Host.MainFolder = AppDir() + "/Contents/Resources/OV/"; }
  static void* Load(const std::string& name) {
    const std::string path = PluginsDir() + "/Effects/" + name + "/" + name + "_x64.dylib";
    return ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  }
  /// Creates an instance that hosts the probe.
  TVanticPlug* CreateWithProbe(void* library) {
    TVanticPlug* const plug = Create(library, Host);
    TWrapRequest request{0, "Probe", Probe.c_str(), nullptr};
    EXPECT_EQ(plug->HandleMessage(PlugMessage::CreateModule, 0, AddressOf(&request)), 0);
    return plug;
  }
  void Render(TVanticPlug* plug) { plug->RenderEffect(Buffer.data(), Buffer.data(), 64); }

  RecordingHost Host;
  const std::string Probe = TestPluginsDir() + "/Vst2Probe.so";
  std::vector<float> Buffer = std::vector<float>(2 * 64);
};

/// The host and the plug-in use the same wrapper library.
TEST_F(WrappingLibrary, DoesNotDisturbPluginsThatTheHostWraps) {
  void* const library = Load("Meshlo");
  void* const wrapper = Load("Vantic Wrapper");
  ASSERT_TRUE(library && wrapper) << ::dlerror();
  TVanticPlug* const wrapped = CreateWithProbe(wrapper);
  // A second instance hosts the same probe, then goes away together with its library. The wrapped
  // instance must still render afterwards.
  CreateWithProbe(library)->DestroySelf();
  ::dlclose(library);
  Render(wrapped);
  wrapped->DestroySelf();
  ::dlclose(wrapper);
}

TEST_F(WrappingLibrary, StaysLoadedForThreadsOfCrashedPlugins) {
  void* const library = Load("Meshlo");
  // The test opens the probe itself, before the plug-in does. Both then share one loaded image, so
  // the flag set here reaches the hosted effect, and the probe stays in memory after the plug-in
  // has let go of it.
  void* const probeLibrary = ::dlopen(Probe.c_str(), RTLD_NOW | RTLD_LOCAL);
  ASSERT_TRUE(library && probeLibrary) << ::dlerror();
  Vst2Probe& probe = *reinterpret_cast<GetVst2Probe*>(::dlsym(probeLibrary, "GetProbe"))();
  TVanticPlug* const plug = CreateWithProbe(library);
  probe.CrashInProcess = true;
  Render(plug);
  probe.CrashInProcess = false;
  plug->DestroySelf();
  ::dlclose(library);
  // Calls back into the plug-in after its library was closed, as a leftover thread of a crashed
  // plug-in might. This works only if the code behind the callback is still mapped.
  probe.Host(probe.Effect, vst2::audioMasterAutomate, 0, 0, nullptr, 0.5f);
  ::dlclose(probeLibrary);
}
