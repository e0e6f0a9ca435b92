#include <dlfcn.h>
#include <gtest/gtest.h>

#include <vector>

#include "support/AudioThread.h"
#include "support/Paths.h"
#include "support/RecordingHost.h"

using namespace meshlo;

/// Nothing of it stays behind in the host: no thread, no timer, no variable of a thread.
TEST(Library, CanBeUnloadedAfterItsLastInstance) {
  const std::string path = PluginsDir() + "/Effects/Meshlo/Meshlo_x64.dylib";
  for (int round = 0; round < 2; ++round) {
    void* const library = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    ASSERT_NE(library, nullptr) << ::dlerror();
    auto* const create = reinterpret_cast<CreatePlugInstanceFunction*>(::dlsym(library, CreatePlugInstanceName));
    RecordingHost hosts[2];
    TVanticPlug* const first = create(&hosts[0], 1);
    TVanticPlug* const second = create(&hosts[1], 2);
    {
      AudioThread audio([second, buffer = std::vector<float>(2 * 64)]() mutable {
        second->RenderEffect(buffer.data(), buffer.data(), 64);
      });
      first->DestroySelf();
      audio.Await(3);
    }
    second->DestroySelf();
    EXPECT_EQ(::dlclose(library), 0);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which keep every library
    EXPECT_EQ(::dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr) << "still loaded";
#endif
  }
}
