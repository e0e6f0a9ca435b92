#include "bindings/Registry.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <functional>
#include <thread>

#include "bindings/DynamicLibrary.h"
#include "bindings/LibraryLocator.h"
#include "platform/MemIniFile.h"
#include "platform/Version.h"
#include "support/HomeFolder.h"

using namespace meshlo;
using testing::ElementsAre;

namespace {

constexpr StringView Key = u"Software\\Corvalis\\Test";

struct Store : HomeFolder {
  String File = TemporaryFolder::File(u"Library/Preferences/Corvalis/registry");

  void Write(StringView name, std::int32_t value) {
    TRegistry registry;
    ASSERT_TRUE(registry.OpenKey(Key, true));
    registry.WriteInteger(name, value);
  }
  std::int32_t Read(StringView name) { return TRegIniFile().ReadInteger(Key, name, -1); }
  /// Makes the library read its file again, as another process would. It does that if the name of the home folder
  /// changes.
  void Reopen() { ::setenv("HOME", (std::string(std::getenv("HOME")) + "/.").c_str(), 1); }
};

std::string ReadText(const String& path) {
  std::ifstream file(ToUtf8(path), std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

void WriteText(const String& path, std::string_view text) { std::ofstream(ToUtf8(path), std::ios::binary) << text; }

String LongText(int number) { return String(200, u'x') + IntToText(number); }

pid_t InAnotherProcess(const std::function<bool()>& job) {
  const pid_t child = ::fork();
  if (child == 0) ::_exit(job() ? 0 : 1);
  return child;
}

bool Succeeded(pid_t child) {
  int status = -1;
  return ::waitpid(child, &status, 0) == child && status == 0;
}

std::chrono::milliseconds diskTime{0};

}  // namespace

/// Replaces the function of the C library, also for the host's libraries, to simulate a slow disk.
extern "C" __attribute__((visibility("default"))) int fsync(int file) {
  std::this_thread::sleep_for(diskTime);
  return static_cast<int>(::syscall(SYS_fsync, file));
}

TEST(Registry, StoresAllTypesOfValues) {
  Store store;
  const unsigned char bytes[] = {0, 9, 10, 255};
  {
    TRegistry registry;
    EXPECT_FALSE(registry.OpenKeyReadOnly(Key));
    ASSERT_TRUE(registry.OpenKey(u"Software/Corvalis\\Test/", true));
    registry.WriteString(u"Text", u"a\tb\n%é\\");
    registry.WriteString(u"Empty", u"");
    registry.WriteInteger(u"Number", -7);
    registry.WriteFloat(u"Float", 0.1);
    registry.WriteBinaryData(u"Bytes", bytes, sizeof bytes);
  }
  store.Reopen();
  TRegistry registry;
  ASSERT_TRUE(registry.OpenKeyReadOnly(u"SOFTWARE\\corvalis\\test"));
  EXPECT_EQ(registry.ReadString(u"text"), u"a\tb\n%é\\");
  EXPECT_TRUE(registry.ValueExists(u"Empty"));
  EXPECT_EQ(registry.ReadInteger(u"Number"), -7);
  EXPECT_EQ(registry.ReadFloat(u"Float"), 0.1);
  EXPECT_EQ(registry.ReadBinaryData(u"Bytes")->size(), sizeof bytes);
  EXPECT_EQ(registry.ReadInteger(u"Text"), std::nullopt);
  EXPECT_THROW(registry.ReadString(u"Number"), ERegistryException);
  EXPECT_THAT(registry.GetValueNames(), ElementsAre(u"Bytes", u"Empty", u"Float", u"Number", u"Text"));
  EXPECT_FALSE(TRegistry(MachineRoot).KeyExists(Key));
}

TEST(Registry, DeletesAKeyWithItsSubkeys) {
  Store store;
  TRegistry registry;
  for (const StringView key : {u"A\\B\\C", u"A\\D", u"AB"}) ASSERT_TRUE(registry.OpenKey(key, true));
  ASSERT_TRUE(registry.OpenKeyReadOnly(u"A"));
  EXPECT_THAT(registry.GetKeyNames(), ElementsAre(u"B", u"D"));
  EXPECT_TRUE(registry.DeleteKey(u"A"));
  EXPECT_FALSE(registry.KeyExists(u"A\\B\\C"));
  EXPECT_TRUE(registry.KeyExists(u"AB"));
  EXPECT_THROW(registry.WriteInteger(u"x", 1), ERegistryException);
}

TEST(Registry, LosesNoValuesWhenItsFileIsDamaged) {
  const struct {
    const char* Name;
    void (*Damage)(std::string& text);
  } damages[] = {
      {"a torn last line", [](std::string& text) { text.resize(text.size() - 3); }},
      {"half of the file", [](std::string& text) { text.resize(text.size() / 2); }},
      {"zeros in the middle", [](std::string& text) { text.replace(text.size() / 2, 40, 40, '\0'); }},
      {"an empty file", [](std::string& text) { text.clear(); }},
      {"another file", [](std::string& text) { text = "<plist/>\n"; }},
  };
  for (const auto& damage : damages) {
    SCOPED_TRACE(damage.Name);
    Store store;
    for (int i = 0; i < 20; ++i) store.Write(u"v" + IntToText(i % 10), i);
    std::string text = ReadText(store.File);
    damage.Damage(text);
    WriteText(store.File, text);
    store.Reopen();
    for (int i = 0; i < 10; ++i) EXPECT_EQ(store.Read(u"v" + IntToText(i)), i + 10);
    store.Write(u"new", 1);
    store.Reopen();
    EXPECT_EQ(store.Read(u"new"), 1);
    EXPECT_EQ(store.Read(u"v9"), 19);
  }
}

TEST(Registry, LosesNoValuesWhenOneFileIsOutdated) {
  Store store;
  store.Write(u"value", 1);
  const std::string old = ReadText(store.File);
  // Enough text to make the library write both files again.
  for (int i = 0; i < 500; ++i) TRegIniFile().WriteString(Key, u"text", String(200, u'x') + IntToText(i));
  store.Write(u"value", 2);
  ASSERT_LT(ReadText(store.File).size(), 100'000u);
  WriteText(store.File, old);
  store.Reopen();
  EXPECT_EQ(store.Read(u"value"), 2);
}

TEST(Registry, AcceptsWritesFromSeveralProcesses) {
  Store store;
  constexpr int processes = 4, values = 300;
  std::vector<pid_t> children;
  for (int id = 0; id < processes; ++id) {
    // The long strings make the file grow beyond the size at which it is compacted.
    children.push_back(InAnotherProcess([id] {
      for (int i = 0; i < values; ++i) {
        const bool stored = TRegIniFile().WriteString(Key, u"shared" + IntToText(id), LongText(i)) &&
                            TRegIniFile().WriteInteger(Key, IntToText(id) + u"." + IntToText(i), i);
        if (!stored) return false;
      }
      return true;
    }));
  }
  for (const pid_t child : children) EXPECT_TRUE(Succeeded(child));
  for (int id = 0; id < processes; ++id) {
    for (int i = 0; i < values; ++i) ASSERT_EQ(store.Read(IntToText(id) + u"." + IntToText(i)), i) << id;
  }
  store.Write(u"last", 1);  // another opportunity to compact the file
  EXPECT_LT(ReadText(store.File).size(), 250'000u);
}

TEST(Registry, StaysSmallWhenEachProcessWritesLittle) {
  Store store;
  for (int i = 0; i < 1000; ++i) {
    if (i % 100 == 0) store.Reopen();
    TRegIniFile().WriteString(Key, u"text", LongText(i));
  }
  EXPECT_LT(ReadText(store.File).size(), 100'000u);
}

TEST(Registry, WritesWhileAnotherProcessWaitsForTheDisk) {
  Store store;
  const pid_t other = InAnotherProcess([] {
    diskTime = std::chrono::milliseconds(700);
    for (int i = 0; i < 400; ++i) {  // twice the size at which the file is compacted
      if (!TRegIniFile().WriteString(Key, u"text", LongText(i))) return false;
    }
    return true;
  });
  int written = 0, status = -1;
  for (; ::waitpid(other, &status, WNOHANG) == 0; ++written) {
    ASSERT_TRUE(TRegIniFile().WriteInteger(Key, IntToText(written), written));
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  EXPECT_EQ(status, 0);
  store.Reopen();
  for (int i = 0; i < written; ++i) ASSERT_EQ(store.Read(IntToText(i)), i);
  EXPECT_EQ(TRegIniFile().ReadString(Key, u"text", u""), LongText(399));
}

TEST(Registry, ReportsThatAnotherProcessLocksTheFile) {
  Store store;
  store.Write(u"old", 1);
  const int file = ::open(ToUtf8(store.File).c_str(), O_RDONLY | O_CLOEXEC);
  ASSERT_EQ(::flock(file, LOCK_EX), 0);
  EXPECT_EQ(store.Read(u"old"), 1);
  EXPECT_FALSE(TRegIniFile().WriteInteger(Key, u"new", 2));
  ::close(file);
  EXPECT_TRUE(TRegIniFile().WriteInteger(Key, u"new", 2));
  EXPECT_EQ(store.Read(u"old"), 1);
}

TEST(MemIniFile, ReadsAndWritesSections) {
  const TemporaryFolder folder;
  const String path = folder.File(u"settings.ini");
  WriteText(path, "; note\n[Main]\nName = A=B \nCount=3\nbad=x\n\n[Other]\n");
  TMemIniFile file(path);
  EXPECT_EQ(file.ReadString(u"main", u"NAME", u""), u"A=B");
  EXPECT_EQ(file.ReadInteger(u"Main", u"count", 0), 3);
  EXPECT_EQ(file.ReadInteger(u"Main", u"bad", 5), 5);
  EXPECT_EQ(file.ReadFloat(u"Main", u"none", 0.5), 0.5);
  file.WriteString(u"New", u"Text", u"two\nlines");
  file.WriteFloat(u"New", u"Float", 0.1f);
  file.EraseSection(u"Other");
  file.UpdateFile();
  const TMemIniFile again(path);
  EXPECT_EQ(again.ReadString(u"New", u"Text", u""), u"two lines");
  EXPECT_EQ(static_cast<float>(again.ReadFloat(u"New", u"Float", 0)), 0.1f);
  EXPECT_THAT(again.ReadSections(), ElementsAre(u"Main", u"New"));
}

TEST(LibraryLocator, FindsTheHostsLibraries) {
  Store store;
  EXPECT_TRUE(EndsWithText(GetSharedLibrariesFolder(), u"/Contents/Libs/../Resources/OV/Shared/"));
  String path;
  EXPECT_TRUE(LocateCVLibrary(path, u"libtessel"));
  EXPECT_TRUE(path.ends_with(u"/libtessel_x64.dylib"));
  EXPECT_FALSE(LocateCVLibrary(path, u"cvdsp.x", true, u"sub"));
  EXPECT_EQ(path, u"sub/cvdsp_x64.dylib");
  EXPECT_EQ(GetX64LibraryName(u"a/Foo_X64.dylib"), u"a/Foo_x64.dylib");
}

TEST(LibraryLocator, PutsTheVersionIntoTheSettingsFolder) {
  Store store;
  TRegIniFile().WriteString(u"Software\\Corvalis\\Shared\\Paths", u"Shared data", u"/data");
  EXPECT_EQ(GetHostSettingsFolder(u"", u"21.0", SettingsInSharedData), u"/data/Orvane/Settings/21/");
  EXPECT_EQ(GetHostSettingsFolder(u"", u"20.9.1", SettingsWithoutHostName | SettingsOfBeta), u"Settings/20.9 beta/");
  EXPECT_EQ(GetHostSettingsFolder(u"", u"", SettingsInSharedData | SettingsOfAllVersions), u"/data/Orvane/Settings/");
  EXPECT_EQ(GetHostSettingsFolder(u"", u"", SettingsInSharedData), u"");

  // An engine that contains its version. The text has two parts, because the search for this program's own version
  // below must not find it.
  WriteText(store.TemporaryFolder::File(u"OVEngine_x64.dylib"),
            std::string("..Product") + std::string("Version=21, 9, 3\0..", 19));
  EXPECT_EQ(GetHostSettingsFolder(store.TemporaryFolder::File(u""), u"", 0), u"Orvane/Settings/21.9/");
}

TEST(Version, NormalizesToAtLeastTwoNumbers) {
  EXPECT_EQ(NormalizeVersionText(u"5"), u"5.0");
  EXPECT_EQ(NormalizeVersionText(u"5.2.0.0"), u"5.2");
  EXPECT_EQ(NormalizeVersionText(u"5.2.0.7"), u"5.2.0.7");
  EXPECT_EQ(ParseVersionNumber(u"1.x.5.4.9"), (VersionNumber{1, 0, 5, 4}));
}

TEST(Version, IsReadFromTheLibrary) {
  EXPECT_NE(GetOwnProductVersion(), u"");
  EXPECT_EQ(GetFileProductVersion(GetModuleFileName()), GetOwnProductVersion());

  const TemporaryFolder bundle;
  WriteText(bundle.File(ToUtf16(bundle.Path().filename().string()) + u".so"),
            std::string("..Product") + std::string("Version=1.2\0..", 14));
  EXPECT_EQ(GetFileProductVersion(bundle.File(u"")), u"1.2");
}
