/*
 * Checks settings that hold single values, lists or lists of records, first on their own and then
 * through stores that keep them in an INI file or in the registry. A store works with the settings
 * declared to it, so Declare runs on each new store before Load. ExpectRoundTrip saves through one
 * store and reads back through a second one, which shows that the values came from storage. The
 * two store tests then add the cases special to their formats.
 */
#include "settings/AppSettings.h"

#include <gtest/gtest.h>

#include <fstream>

#include "bindings/Registry.h"
#include "support/HomeFolder.h"

using namespace meshlo;

TEST(Setting, ReturnsDefaultsOutsideOfLists) {
  TSetting list(TSetting::IntList);
  list.SetCount(2);
  list.SetDefault({}, 7);
  list.SetCount(3);
  // Index 5 is past the three items, so the write has no effect and the list does not grow. Items
  // 0 and 1 keep the 0 they got before the default was set; item 2, added afterwards, starts as 7.
  list.SetInt(5, {}, 1);
  EXPECT_EQ(list.GetCount(), 3);
  EXPECT_EQ(list.GetInt(1), 0);
  EXPECT_EQ(list.GetInt(2), 7);
  EXPECT_EQ(list.GetInt(5), 7);
  list.SetString(0, {}, u"text");
  EXPECT_EQ(list.GetString(0), u"");
  // The items 0, 0, 7 become 0, 7, so index 1 now holds the former item 2.
  list.DeleteItem(0);
  EXPECT_EQ(list.GetInt(1), 7);
  list.SetCount(70000);
  EXPECT_EQ(list.GetCount(), 65536);
  list.SetCount(-1);
  EXPECT_EQ(list.GetCount(), 0);
}

namespace {

void Declare(TCustomSettings& store) {
  store.FindOrCreateSetting(u"General\\Gain", u"Old\\Gain", TSetting::Float)->SetDefault({}, 0.5f);
  store.FindOrCreateSetting(u"General\\On", {}, TSetting::Bool)->SetDefault({}, true);
  store.FindOrCreateSetting(u"Names\\List", {}, TSetting::TextList);
  EXPECT_TRUE(store.AddRecordListSetting(u"List"));
  EXPECT_TRUE(store.AddRecordStringField(u"List", u"Path", u"none"));
  EXPECT_TRUE(store.AddRecordIntField(u"List", u"Flags", 3, u"Options"));
}

/// Each call of `open` returns a new store for the same file or key.
template <class Open>
void ExpectRoundTrip(Open open) {
  auto store = open();
  Declare(*store);
  EXPECT_EQ(store->FindOrCreateSetting(u"List", {}, TSetting::Int), nullptr);
  store->Load();
  EXPECT_EQ(store->FindSetting(u"General\\Gain")->GetFloat(), 0.5f);
  store->FindSetting(u"General\\Gain")->SetFloat(0, {}, 0.1f);
  store->FindSetting(u"General\\On")->SetBool(0, {}, false);
  store->FindSetting(u"Names\\List")->SetCount(2);
  store->FindSetting(u"Names\\List")->SetString(1, {}, u"Größe = 1");
  store->FindSetting(u"List")->SetCount(2);
  store->FindSetting(u"List")->SetString(1, u"Path", u"/plug-ins/");
  store->Save();

  store = open();
  Declare(*store);
  store->Load();
  EXPECT_EQ(store->FindSetting(u"General\\Gain")->GetFloat(), 0.1f);
  EXPECT_FALSE(store->GetBoolItem(u"General\\On", {}, 0));
  EXPECT_EQ(store->GetStringItem(u"Names\\List", {}, 1), u"Größe = 1");
  ASSERT_EQ(store->GetItemCount(u"List"), 2);
  // Path of record 0 was never set, so its default has to survive saving and loading.
  EXPECT_EQ(store->GetStringItem(u"List", u"Path", 0), u"none");
  EXPECT_EQ(store->GetStringItem(u"List", u"Path", 1), u"/plug-ins/");
  EXPECT_EQ(store->GetIntItem(u"List", u"Flags", 1), 3);
  store->SetIgnoreCase(true);
  EXPECT_EQ(store->GetStringItem(u"LIST", u"path", 1), u"/plug-ins/");
}

}  // namespace

TEST(IniSettings, KeepsDeclaredSettings) {
  const TemporaryFolder folder;
  ExpectRoundTrip([&] { return std::make_unique<TIniSettings>(folder.File(u"settings.ini")); });

  const String path = folder.File(u"old.ini");
  // Gain and Flags are stored here under their alternative names Old\Gain and Options. Load
  // accepts these, and Save writes Flags under its own name and drops the undeclared section.
  std::ofstream(ToUtf8(path)) << "[Old]\nGain=2.5\n[List]\ncount=1\n[List_0]\nOptions=9\n[Strange]\nx=1\n";
  TIniSettings store(path);
  Declare(store);
  store.Load();
  EXPECT_EQ(store.FindSetting(u"General\\Gain")->GetFloat(), 2.5f);
  EXPECT_EQ(store.GetIntItem(u"List", u"Flags", 0), 9);
  store.Save();
  const TMemIniFile saved(path);
  EXPECT_FALSE(saved.SectionExists(u"Strange"));
  EXPECT_EQ(saved.ReadInteger(u"List_0", u"Flags", 0), 9);
}

TEST(RegSettings, KeepsDeclaredSettings) {
  const HomeFolder home;
  constexpr StringView base = u"Software\\Corvalis\\Test";
  ExpectRoundTrip([&] { return std::make_unique<TRegSettings>(CurrentUserRoot, base); });

  TRegistry key;
  // Record 1 has a key of its own, named List/1. The checks on item 1 need the count of 2 that the
  // round trip saved.
  ASSERT_TRUE(key.OpenKey(u"Software\\Corvalis\\Test\\List/1", true));
  key.WriteInteger(u"Path", 5);  // not a string
  ASSERT_TRUE(key.OpenKey(u"Software\\Corvalis\\Elsewhere", true));
  key.WriteInteger(u"Volume", 11);
  TRegSettings store(CurrentUserRoot, base);
  Declare(store);
  // The leading backslash makes the path start at the root key and not at base.
  TSetting* volume = store.FindOrCreateSetting(u"\\Software\\Corvalis\\Elsewhere\\Volume", {}, TSetting::Int);
  store.Load();
  EXPECT_EQ(volume->GetInt(), 11);
  EXPECT_EQ(store.GetStringItem(u"List", u"Path", 1), u"none");

  ASSERT_TRUE(key.OpenKey(u"Software\\Corvalis\\Test\\List/1", false));
  key.DeleteValue(u"Path");
  key.DeleteValue(u"Flags");
  store.Load();
  EXPECT_EQ(store.GetStringItem(u"List", u"Path", 1), u"") << "a missing text is empty";
  EXPECT_EQ(store.GetIntItem(u"List", u"Flags", 1), 3);
}
