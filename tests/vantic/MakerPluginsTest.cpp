/*
 * Checks that ReadMakerPlugins takes the controller's name from the shared settings, and puts the
 * global settings back at the end for other tests.
 */
#include "vantic/MakerPlugins.h"

#include <gtest/gtest.h>

#include "bindings/Registry.h"
#include "support/HomeFolder.h"

using namespace meshlo;

TEST(MakerPlugins, AreReadFromTheHostsSettings) {
  const HomeFolder home;
  const TMakerPlugins before = MakerPlugins();
  ReadMakerPlugins();
  EXPECT_EQ(MakerPlugins().Controller, u"");
  TRegIniFile(u"Software\\Corvalis\\Shared").WriteString(u"Maker Plugins", u"Controller", u"Pads");
  ReadMakerPlugins();
  EXPECT_EQ(MakerPlugins().Controller, u"Pads");
  MakerPlugins() = before;
}
