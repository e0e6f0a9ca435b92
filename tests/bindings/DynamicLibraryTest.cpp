/*
 * Opens two test plugins in turn and checks that CallOwnName, looked up in each, answers with that
 * library's own name.
 */
#include "bindings/DynamicLibrary.h"

#include <gtest/gtest.h>

#include "support/Paths.h"

using namespace meshlo;

TEST(DynamicLibrary, KeepsSymbolsOfLibrariesSeparate) {
  for (const char* name : {"First", "Second"}) {
    const LibraryHandle library = LoadLibrary(ToUtf16(TestPluginsDir() + "/" + name + ".so"));
    ASSERT_TRUE(library);
    EXPECT_STREQ(Entry<const char*()>(library, "CallOwnName")(), name);  // the first one stays open
  }
}
