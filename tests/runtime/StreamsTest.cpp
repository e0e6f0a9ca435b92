#include "runtime/Streams.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <csignal>
#include <fstream>

#include "runtime/TemporaryFiles.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;

TEST(Streams, OnlyReadAcceptsMissingBytes) {
  TMemoryStream stream;
  stream.Put<std::uint32_t>(0x01020304);
  stream.SetPosition(2);
  std::uint32_t value = 0;
  EXPECT_EQ(stream.Read(&value, 4), 2);
  EXPECT_EQ(value, 0x0102u);
  stream.SetPosition(2);
  EXPECT_THROW(stream.Get<std::uint32_t>(), EReadError);
}

TEST(Streams, FillGapsWithZeros) {
  TMemoryStream stream;
  stream.SetPosition(3);
  stream.Put<std::uint8_t>(7);
  ASSERT_EQ(stream.Size(), 4);
  EXPECT_EQ(stream.Bytes()[0], std::byte{0});
  EXPECT_EQ(stream.Bytes()[3], std::byte{7});
}

TEST(Streams, ReportWhichFileCannotBeWrittenAndWhy) {
  try {
    ReplaceFile(u"/dev/full", std::vector<std::byte>(1));
    FAIL();
  } catch (const EWriteError& error) {
    EXPECT_EQ(error.Message(), u"Cannot write file \"/dev/full\". No space left on device");
  }
}

TEST(Streams, FailToWriteToAClosedPipe) {
  const TemporaryFolder folder;
  const String pipe = folder.File(u"pipe");
  ASSERT_EQ(::mkfifo(ToUtf8(pipe).c_str(), 0600), 0);
  const int reader = ::open(ToUtf8(pipe).c_str(), O_RDONLY | O_NONBLOCK);
  const auto old = std::signal(SIGPIPE, SIG_IGN);
  const auto write = [&](TFileStream& file) {
    ::close(reader);
    file.Put<std::uint8_t>(1);
  };
  EXPECT_THROW(ReplaceFile(pipe, write), EWriteError);
  std::signal(SIGPIPE, old);
}

TEST(Streams, RefuseToReadPipes) {
  const TemporaryFolder folder;
  ASSERT_EQ(::mkfifo(ToUtf8(folder.File(u"pipe")).c_str(), 0600), 0);
  EXPECT_THROW(ReadFile(folder.File(u"pipe")), EFileOpenError);
}

TEST(Streams, KeepPrivateFilesPrivateWhileReplacingThem) {
  const TemporaryFolder folder;
  const String path = folder.File(u"state");
  const auto modeOf = [](const TFileStream& file) {
    struct stat info {};
    ::fstat(file.Handle(), &info);
    return info.st_mode & 0777;
  };
  const mode_t old = ::umask(022);
  ReplaceFile(path, [&](TFileStream& file) { EXPECT_EQ(modeOf(file), 0644u); });
  ::chmod(ToUtf8(path).c_str(), 0640);
  ReplaceFile(path, [&](TFileStream& file) { EXPECT_EQ(modeOf(file), 0600u); });
  EXPECT_EQ(modeOf(TFileStream(path, FileMode::Read)), 0640u);
  ::umask(old);
}

/// Other users who share the folder would otherwise lose access.
TEST(Streams, ReplaceFileKeepsOwnerAndAttributes) {
  if (::geteuid() != 0) GTEST_SKIP() << "needs an administrator";
  const TemporaryFolder folder;
  const String path = folder.File(u"state");
  const std::string name = ToUtf8(path);
  ReplaceFile(path, std::vector<std::byte>(1));
  ASSERT_EQ(::chown(name.c_str(), 1234, 2345), 0);
  ASSERT_EQ(::chmod(name.c_str(), 0664), 0);
  const bool hasAttributes = ::setxattr(name.c_str(), "user.note", "mine", 4, 0) == 0;
  ReplaceFile(path, std::vector<std::byte>(2));
  struct stat info {};
  ASSERT_EQ(::stat(name.c_str(), &info), 0);
  EXPECT_EQ(info.st_uid, 1234u);
  EXPECT_EQ(info.st_gid, 2345u);
  EXPECT_EQ(info.st_mode & 07777, 0664u);
  EXPECT_EQ(::getxattr(name.c_str(), "user.note", nullptr, 0), hasAttributes ? 4 : -1);
}

TEST(Streams, ReplaceFileRemovesLeftoversOfEndedProcesses) {
  const TemporaryFolder folder;
  const std::string running = TemporaryName(".replace-"), process = "-" + std::to_string(::getpid()) + "-";
  const auto with = [&](const std::string& part, const std::string& other) {
    return std::string(running).replace(running.find(part), part.size(), other);
  };
  const std::string ended = with(process, "-99999999-"), elsewhere = ".replace-0a.1-99999999-0.tmp",
                    old = ".replace-0a.1-99999999-1.tmp", own = ".replace-notes-99999999-0.tmp",
                    inside = with(process, "-99999998-");
  for (const std::string& name : {running, ended, elsewhere, old, own}) std::ofstream(folder.Path() / name) << "half";
  std::filesystem::create_directory(folder.Path() / inside);
  const auto now = std::filesystem::file_time_type::clock::now();
  for (const std::string& name : {old, own}) {
    std::filesystem::last_write_time(folder.Path() / name, now - std::chrono::hours(25));
  }
  ReplaceFile(folder.File(u"state"), std::vector<std::byte>(1));
  for (const std::string& name : {ended, old}) EXPECT_FALSE(std::filesystem::exists(folder.Path() / name)) << name;
  for (const std::string& name : {running, elsewhere, own, inside}) {
    EXPECT_TRUE(std::filesystem::exists(folder.Path() / name)) << name;
  }
}

TEST(Streams, ReplaceFileLeavesNoTemporaryFile) {
  TemporaryFolder folder;
  const String path = folder.File(String(255, u'n'));  // the longest name there is
  const std::byte old[] = {std::byte{1}};
  ReplaceFile(path, old);
  EXPECT_EQ(ReadFile(path).size(), 1u);
  EXPECT_EQ(folder.Count(), 1u);
  try {
    ReplaceFile(folder.File(u"missing/state"), old);
    ADD_FAILURE();
  } catch (const EFileCreateError& error) {
    EXPECT_NE(error.Message().find(u"missing/state\""), String::npos);
  }
  EXPECT_THROW(ReadFile(folder.File(u"missing")), EFileNotFound);
}

TEST(ByteReader, NeverReadsPastTheEnd) {
  const std::byte bytes[6] = {std::byte{1}, {}, {}, {}, std::byte{2}, {}};
  ByteReader reader(bytes);
  EXPECT_EQ(reader.Get<std::uint32_t>(), 1u);
  EXPECT_EQ(reader.BoundedCount(0xFFFFFFFF, 2), 0u);
  EXPECT_TRUE(reader.Failed());
  EXPECT_EQ(reader.Get<std::uint32_t>(), 0u);
  EXPECT_TRUE(reader.AtEnd());
}
