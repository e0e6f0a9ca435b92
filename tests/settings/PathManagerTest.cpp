/*
 * Checks how numbered paths, with folders for one or more roots, turn into real file names. The
 * fixture describes a small tree with a user folder as root 0 and an installed folder as root 1.
 * Lookups go mainly through the IPathManager interface, which writes its results into character
 * buffers; ReadPath wraps such calls and strips the test's own folder, so that expected values
 * stay short. The last test reads the folders that TOVPathManager sets up for a host.
 */
#include <gtest/gtest.h>

#include <array>

#include "platform/Files.h"
#include "runtime/Streams.h"
#include "settings/HostPaths.h"
#include "support/HomeFolder.h"

using namespace meshlo;

namespace {

using Buffer = std::array<char, PathBufferSize>;

class PathManager : public testing::Test {
 protected:
  enum : std::uint32_t { Presets = 7, Base = 8, Deep = 9, Unknown = 10 };

  const TemporaryFolder folder_;
  TPathManager paths_;
  IPathManager& interface_ = *paths_.Interface();
  const std::string top_ = folder_.Path().string();

  void SetUp() override {
    // Root 2 is registered between the others but gets no folder in this set, so searches must
    // pass over it.
    for (const std::uint8_t root : {0, 2, 1}) paths_.AddRoot(root);
    const int set = paths_.NewRootSet();
    paths_.SetRootSetFolder(set, 0, folder_.File(u"user\\"));
    paths_.SetRootSetFolder(set, 1, folder_.File(u"installed/"));
    paths_.AddPath(Presets, set, TPathManager::SeveralLocations);
    paths_.SetPathFolder(Presets, 0, u"Presets");
    paths_.SetPathFolder(Presets, 1, u"Data\\Presets");
    paths_.AddPath(Base, set, TPathManager::BaseFolderItself);
    paths_.SetPathFolder(Base, 0, u"");
    // Deep lies inside Presets, and Presets inside Base, so one file can belong to three paths.
    paths_.AddPath(Deep, set, 0);
    paths_.SetPathFolder(Deep, 0, u"Presets/Deep");
  }
  void Make(StringView file) {
    const String path = folder_.File(file);
    ForceDirectories(path.substr(0, path.rfind(u'/') + 1));
    ReplaceFile(path, std::span<const std::byte>());
  }
  /// Calls `call` with a buffer, and returns the path in it relative to the test's folder.
  template <class Call>
  std::string ReadPath(Call call) {
    // The buffer is zeroed, so a call that writes nothing reads as an empty path.
    Buffer buffer{};
    call(buffer.data());
    const std::string text = buffer.data();
    return text.starts_with(top_ + "/") ? text.substr(top_.size() + 1) : text;
  }
  std::string Find(std::uint32_t path, const char* below, std::uint32_t roots = 0, std::uint32_t flags = 0) {
    return ReadPath([&](char* buffer) { interface_.GetPath(path, below, roots, flags, buffer); });
  }
};

// Sort does nothing, so Found keeps the order in which the names were added.
struct Names final : IPathSearchOutput {
  std::vector<std::pair<std::string, std::int64_t>> Found;
  void Add(const char* name, std::int64_t value) override { Found.emplace_back(name, value); }
  void Sort() override {}
};

}  // namespace

TEST_F(PathManager, SearchesRootsInOrder) {
  EXPECT_EQ(paths_.GetPathByID(Presets, 1), folder_.File(u"installed/Data/Presets/"));
  EXPECT_EQ(paths_.GetPathByID(Presets, 2), u"");
  EXPECT_EQ(paths_.GetPathByID(Base, 0), folder_.File(u"user/"));
  EXPECT_EQ(paths_.GetPathByID(Unknown, 0), u"");
  Make(u"installed/Data/Presets/a.txt");
  EXPECT_EQ(Find(Presets, "a.txt"), "installed/Data/Presets/a.txt");
  EXPECT_EQ(Find(Presets, "a.txt", 1), "");
  // Without the check the first root wins, although the file exists only under root 1.
  EXPECT_EQ(Find(Presets, "a.txt", 0, PathFlag::WithoutCheck), "user/Presets/a.txt");
  EXPECT_EQ(Find(Presets, "New\\", 0, PathFlag::CreateFolder), "user/Presets/New/");
  EXPECT_TRUE(DirectoryExists(folder_.File(u"user/Presets/New")));
  EXPECT_EQ(ReadPath([&](char* buffer) { interface_.FindFileWithExtension(Presets, "a.wav", ".txt", 0, 0, buffer); }),
            "installed/Data/Presets/a.txt");
}

TEST_F(PathManager, FindsThePathOfAFile) {
  // The capitals of USER differ from the folder's name and the file does not exist, but its path
  // must be recognised all the same.
  const std::string file = top_ + "/USER/Presets/Deep/x.txt";
  EXPECT_EQ(interface_.GetPathRoot(Presets, file.c_str()), 0);
  EXPECT_EQ(interface_.GetPathRoot(Presets, "/elsewhere"), 255);
  EXPECT_EQ(ReadPath([&](char* buffer) { interface_.MakeRelative(Presets, file.c_str(), buffer); }), "Deep/x.txt");
  std::uint32_t path = 1;
  std::uint8_t root = 1;
  const auto split = [&](const char* name, std::uint32_t only) {
    return ReadPath([&](char* buffer) { interface_.SplitPath(name, "", &path, &root, buffer, only); });
  };
  // With 0 the innermost path, Deep, wins; naming Base instead measures the rest of the name from
  // there.
  EXPECT_EQ(split(file.c_str(), 0), "x.txt");
  EXPECT_EQ(path, Deep);
  EXPECT_EQ(split(file.c_str(), Base), "Presets/Deep/x.txt");
  EXPECT_EQ(split("/elsewhere", 0), "/elsewhere");
  EXPECT_EQ(path, 0u);
  EXPECT_EQ(root, 255);
}

TEST_F(PathManager, ListsFilesOfAllRoots) {
  for (const StringView name : {u"user/Presets/b.fxp", u"user/Presets/Bass 10.fxp", u"user/Presets/bass 9.fxp",
                                u"user/Presets/c.txt", u"installed/Data/Presets/a.fxp"}) {
    Make(name);
  }
  Names names;
  constexpr std::uint32_t flags = ListFlag::Sorted | ListFlag::RelativeNames | ListFlag::NumberByRoot;
  EXPECT_EQ(interface_.ListFiles(Presets, "", ".fxp|.fxb", &names, flags, 0, nullptr), -1);
  // Sorting ignores case and compares numbers by value, so bass 9 comes before Bass 10. The number
  // with each name is the root it was found in, and c.txt is left out because of its extension.
  EXPECT_EQ(names.Found, (decltype(names.Found){{"a.fxp", 1}, {"b.fxp", 0}, {"bass 9.fxp", 0}, {"Bass 10.fxp", 0}}));
  EXPECT_EQ(interface_.ListFiles(Presets, "", ".wav", &names, flags, 0, nullptr), 0);
  const auto pick = [&](float position) {
    return ReadPath([&](char* buffer) { interface_.PickFile(Presets, "", "", flags, 0, position, buffer); });
  };
  // Position 0 picks the first file and 1 the last, with root 0 before root 1: b.fxp comes first
  // here, although a.fxp leads the sorted list above.
  EXPECT_EQ(pick(0), "b.fxp");
  EXPECT_EQ(pick(1), "a.fxp");
  EXPECT_NE(pick(-1), "");
  EXPECT_EQ(ReadPath([&](char* buffer) { interface_.FindFile(Presets, "a.fxp", "", 0, 0, buffer); }),
            "installed/Data/Presets/a.fxp");
}

TEST(HostPaths, AreInsideTheHostsFolders) {
  const HomeFolder home;
  const TOVPathManager paths(u"/host/", u"21");
  const String user = paths.UserDataRoot;
  EXPECT_TRUE(user.ends_with(u"/Corvalis/")) << ToUtf8(user);
  // For these paths root 0 lies in the user's data folder and root 1 below the host's folder; an
  // empty folder means that the path has no place in that root.
  struct {
    std::uint32_t Path;
    std::uint8_t Root;
    String Folder;
  } const cases[] = {
      {1019, 0, user},
      {1019, 1, u"/host/Plugins/Vantic/Effects/"},
      {1022, 0, user + u"Orvane/Presets/Plugin database/"},
      {1022, 1, u"/host/Data/Patches/Plugin database/"},
      {1039, 0, user + u"Orvane/Settings/Languages/"},
      {1048, 0, u""},
      {1048, 2, user + u"Downloads/Orvane Mobile Factory Data/"},
      {1004, 0, u""},
  };
  for (const auto& [path, root, folder] : cases) EXPECT_EQ(paths.GetPathByID(path, root), folder) << path;
  EXPECT_EQ(TOVPathManager(u"/host/", u"21", false).GetPathByID(1019, 1), u"/host/");
}
