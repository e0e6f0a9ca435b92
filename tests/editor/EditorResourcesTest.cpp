/*
 * Checks which image file a plug-in gets as its thumbnail, and that a menu setting outlives the
 * object it was set on. The fixture maps two folder ids to subfolders of a test folder, writes
 * pictures of distinct widths there, and tells by the returned width which file was chosen. The
 * resources are shared between calls, so TearDown frees them before the next test.
 */
#include "editor/EditorResources.h"

#include "platform/Files.h"
#include "runtime/Streams.h"
#include "settings/PathManager.h"
#include "support/HomeFolder.h"
#include "support/ToolkitFixture.h"
#include "vantic/MakerPlugins.h"
#include "vantic/PathManagerWrapper.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class SharedResources : public ToolkitTest {
 protected:
  SharedResources() {
    manager_.AddRoot(0);
    const int set = manager_.NewRootSet();
    manager_.SetRootSetFolder(set, 0, ToUtf16(folder_.Path().string()) + u"/");
    for (const auto& [path, name] : Folders) {
      manager_.AddPath(path, set, 0);
      manager_.SetPathFolder(path, 0, name);
    }
  }
  void TearDown() override {
    FreeEditorResources();
    ToolkitTest::TearDown();
  }
  /// Writes an image of the given width.
  void AddPicture(StringView file, int width) {
    ForceDirectories(ExtractFilePath(folder_.File(file)));
    const auto image = TDIB::CreateDIB(width, 8);
    image->FillRectAlpha(image->BoundsRect(), 0xFFFFFFFF);
    image->SaveToFile(folder_.File(file));
  }
  /// Returns the width of a plug-in's image without the outline, or 0 for the generic image.
  int WidthOf(StringView name, StringView fallback = {}) {
    // The generic image is recognised by its address, so this relies on requests without a match
    // returning the same object. A picture 14 wide yields 14 - 4 = 10.
    TDIBmp* const picture = EditorResources().GetPluginThumbnail(name, fallback, paths_);
    const int outline = 2 * 2;
    return picture == EditorResources().GetPluginThumbnail(u"PLUGIN.png", {}, paths_) ? 0
                                                                                      : picture->GetWidth() - outline;
  }

  static constexpr std::pair<std::uint32_t, StringView> Folders[] = {{PathId::Thumbnails, u"Thumbnails/"},
                                                                     {PathId::PluginDatabase, u"Database/"}};
  HomeFolder folder_;
  TPathManager manager_;
  const TPathManagerWrapper paths_{manager_.Interface()};
};

}  // namespace

TEST_F(SharedResources, FindTheImageOfAPluginByItsName) {
  AddPicture(u"Thumbnails/Sub/foo.PNG", 10);
  // Loses to the picture in Thumbnails, though its name matches as well.
  AddPicture(u"Database/foo.png", 11);
  AddPicture(u"Database/Bar.png", 12);
  // Holds no picture, so the generic image must take its place.
  ReplaceFile(folder_.File(u"Database/Broken.png"), {});
  EXPECT_EQ(WidthOf(u"Foo"), 10);
  EXPECT_EQ(WidthOf(u"Foo 2"), 10);
  EXPECT_EQ(WidthOf(u"CV Foo"), 10);
  EXPECT_EQ(WidthOf(u"Vantic Wrapper - Foo"), 10);
  EXPECT_EQ(WidthOf(u"Foo 3"), 0);
  EXPECT_EQ(WidthOf(u"Foo 3", u"bar"), 12);
  EXPECT_EQ(WidthOf(u"Broken"), 0);
  MakerPlugins().ThumbnailAliases = {{u"foo 3", u"Bar"}};
  EXPECT_EQ(WidthOf(u"Foo 3"), 12);
  // The alias table is global and would otherwise leak into later tests.
  MakerPlugins().ThumbnailAliases.clear();
  DeleteFile(folder_.File(u"Thumbnails/Sub/foo.PNG"));
  AddPicture(u"Thumbnails/Sub/foo.PNG", 20);
  EXPECT_EQ(WidthOf(u"Foo"), 10) << "each file is loaded once";
}

TEST_F(SharedResources, KeepTheUsersSettings) {
  EXPECT_TRUE(EditorResources().MenuAsTree());
  EditorResources().SetMenuAsTree(false);
  // The next call has to build the resources again, so the value must have been stored outside
  // them.
  FreeEditorResources();
  EXPECT_FALSE(EditorResources().MenuAsTree());
  EditorResources().SetMenuAsTree(true);
}
