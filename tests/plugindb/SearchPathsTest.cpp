/*
 * Checks which folders are searched for each format, given the defaults, the user's settings file
 * and the settings of older hosts. The fixture starts with the default paths for the host folder
 * /Host/, the tests change or load settings, and Selected returns the folders that remain for one
 * format and role. The order of the folders is part of most expectations.
 */
#include "plugindb/SearchPaths.h"

#include <gmock/gmock.h>

#include <fstream>

#include "platform/ShellFolders.h"
#include "support/HomeFolder.h"

using namespace meshlo;
using testing::Contains;
using testing::ElementsAre;
using testing::IsSupersetOf;
using testing::Not;

namespace {

class SearchPathsTest : public testing::Test {
 protected:
  // The host folder is set in both places before the defaults are made, because the folders of
  // native plug-ins are derived from it.
  SearchPathsTest() {
    paths_.HostPath = u"/Host/";
    PluginFormats().SetBasePathForAll(u"/Host/");
    paths_.ResetToDefaults();
  }
  std::vector<String> Selected(std::int32_t format, unsigned filter = SearchFilter::Effects) const {
    return paths_.GetFormatPaths(*PluginFormats().FindFormatById(format), filter);
  }

  // Declared before paths_, so that the temporary home folder is in place when the list is
  // constructed.
  const HomeFolder home_;
  TPluginSearchPathList paths_;
};

}  // namespace

TEST_F(SearchPathsTest, BeginWithTheDefaultFolders) {
  EXPECT_THAT(Selected(0),
              ElementsAre(GetHomeFolder() + u"/.vst/", u"/usr/lib/vst/", u"/usr/local/lib/vst/", u"/usr/lib/lxvst/"));
  EXPECT_THAT(Selected(7), ElementsAre(GetHomeFolder() + u"/.vst3/", u"/usr/lib/vst3/", u"/usr/local/lib/vst3/"));
  EXPECT_THAT(Selected(2), ElementsAre(u"/Host/Plugins/Vantic/Effects/"));
  EXPECT_THAT(Selected(2, SearchFilter::Generators), ElementsAre(u"/Host/Plugins/Vantic/Generators/"));
  // The default VST folders are listed as effects, so asking for generators alone gives nothing.
  EXPECT_THAT(Selected(0, SearchFilter::Generators), ElementsAre());
}

// Entry 0 differs from a default folder in case and role, but still deselects it. Entry 1 cannot
// deselect a VST 3 folder. Entry 2 has its variable replaced by the host folder. Entry 4, the home
// folder itself, is left out, and entry 5 joins the VST 3 folders although its kind is 8.
TEST_F(SearchPathsTest, IncludeTheUsersSettings) {
  paths_.Load();  // creates the folder
  std::ofstream(home_.Path() / "Library/Preferences/Corvalis/OV Plugin Scanner/searchpaths.ini")
      << "[List]\nCount=7\n"
         "[List_0]\npath=/usr/lib/VST\nplugclass=4\nselected=0\n"
         "[List_1]\npath=/usr/lib/vst3\nplugclass=7\nselected=0\n"
         "[List_2]\npath=%ovpath%/Plugins/VST\nplugclass=0\ncustom=1\n"
         "[List_3]\npath=/elsewhere\nplugclass=2\n"
         "[List_4]\npath="
      << home_.Path().string()
      << "\nplugclass=0\n"
         "[List_5]\npath=/More\nplugclass=8\n"
         "[List_6]\npath=/Units\nplugclass=9\n";
  // Loads twice to show that the entries are merged and not added again.
  for (int i = 0; i < 2; ++i) paths_.Load();
  EXPECT_THAT(Selected(0), ElementsAre(GetHomeFolder() + u"/.vst/", u"/usr/local/lib/vst/", u"/usr/lib/lxvst/",
                                       u"/Host/Plugins/VST/"));
  EXPECT_THAT(Selected(0, SearchFilter::Effects | SearchFilter::Unselected), Contains(u"/usr/lib/vst/"));
  EXPECT_THAT(Selected(7),
              ElementsAre(GetHomeFolder() + u"/.vst3/", u"/usr/lib/vst3/", u"/usr/local/lib/vst3/", u"/More/"));
  EXPECT_THAT(Selected(2), ElementsAre(u"/Host/Plugins/Vantic/Effects/"))
      << "native plug-ins are only in the host's folders";
  EXPECT_GE(paths_.IndexOfKind(PluginKind::AudioUnitEffect), 0);
  // Deleting one role of a format deletes the other too.
  paths_.DeleteKind(PluginKind::Vst2Generator);
  EXPECT_EQ(paths_.IndexOfKind(PluginKind::Vst2Effect), -1);
}

// The list contains the folder in lower case. The other spelling counts as the same folder while
// at most one of them exists. As soon as both exist they are different folders, and the second can
// be added.
TEST_F(SearchPathsTest, DifferInCaseIfBothFoldersExist) {
  const String lower = home_.File(u".vst/"), upper = home_.File(u".VST/");
  const auto isKnown = [&] { return paths_.IndexOfPath(PluginKind::Vst2Effect, upper) >= 0; };
  EXPECT_TRUE(isKnown()) << "neither exists";
  std::filesystem::create_directory(home_.Path() / ".VST");
  EXPECT_TRUE(isKnown());
  std::filesystem::create_directory(home_.Path() / ".vst");
  EXPECT_FALSE(isKnown());
  paths_.AddPath({upper, PluginKind::Vst2Effect});
  EXPECT_THAT(Selected(0), IsSupersetOf({lower, upper}));
}

// Older hosts keep the list under another key and name. Load has to add these entries to the
// current ones.
TEST_F(SearchPathsTest, IncludeTheSettingsOfOlderHosts) {
  TRegSettings old(CurrentUserRoot, u"Software\\Corvalis\\OV Plugin Scanner");
  old.AddRecordListSetting(u"Search paths");
  old.AddRecordStringField(u"Search paths", u"path", u"/Old");
  old.AddRecordIntField(u"Search paths", u"plugclass", 0);
  old.FindSetting(u"Search paths")->SetCount(1);
  old.Save();
  paths_.Load();
  EXPECT_THAT(Selected(0), Contains(u"/Old/"));
}
