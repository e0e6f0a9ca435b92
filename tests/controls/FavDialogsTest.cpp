/*
 * Checks which name the save dialog returns for a chosen name and file type. The panel's answer is
 * scripted before each Execute, and the result is read from both FileName and Files.
 */
#include "controls/FavDialogs.h"

#include "support/ToolkitFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

using FileDialogs = ToolkitTest;

TEST_F(FileDialogs, AddsTheExtensionOfTheSelectedType) {
  constexpr StringView themes = u"Theme (*.xml;*.xtheme)|*.xml;*.xtheme|Zipped theme (*.zip)|*.zip|All files (*.*)|*.*";
  struct Case {
    int FilterIndex;
    StringView DefaultExt, Chosen, Result;
  };
  // Each pattern counts as a type of its own, so index 2 is *.xtheme and 3 is *.zip. A dot alone
  // makes no extension: "dark 2.0" still gets .zip, and the dot in "home.d" is ignored. For all
  // files DefaultExt decides, with or without its own dot.
  const Case cases[] = {
      {1, u"", u"/home/dark", u"/home/dark.xml"},
      {2, u"", u"/home/dark", u"/home/dark.xtheme"},
      {3, u"", u"/home/dark", u"/home/dark.zip"},
      {3, u"", u"/home/dark 2.0", u"/home/dark 2.0.zip"},
      {3, u"", u"/home/dark.XML", u"/home/dark.XML"},
      {4, u"xml", u"/home/dark.txt", u"/home/dark.txt"},
      {4, u"", u"/home/dark", u"/home/dark"},
      {4, u"xml", u"/home/dark", u"/home/dark.xml"},
      {4, u".xml", u"/home.d/dark", u"/home.d/dark.xml"},
  };
  for (const Case& c : cases) {
    const Owned<TFavSaveDialog> dialog(New<TFavSaveDialog>(nullptr));
    dialog->Filter = themes;
    dialog->FilterIndex = c.FilterIndex;
    dialog->DefaultExt = c.DefaultExt;
    dialog->FileName = u"/usr/share/untitled";
    const TBridgeList chosen(NewBridgeArray(1, true));
    chosen->Items()[0] = NewBridgeString(String(c.Chosen));
    // The panel counts types from 0, FilterIndex from 1.
    Cocoa.QNPreparePanel(chosen.get(), c.FilterIndex - 1);
    ASSERT_TRUE(dialog->Execute());
    EXPECT_EQ(dialog->FileName, c.Result);
    EXPECT_EQ(dialog->Files.front(), c.Result);
  }
  const Owned<TFavSaveDialog> dialog(New<TFavSaveDialog>(nullptr));
  dialog->Filter = themes;
  dialog->FileName = u"/usr/share/untitled";
  EXPECT_FALSE(dialog->Execute()) << "the user cannot choose without a display";
  EXPECT_EQ(dialog->FileName, u"/usr/share/untitled");
}
