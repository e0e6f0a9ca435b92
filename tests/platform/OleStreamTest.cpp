/*
 * Runs TOleStream against a host stream that pretends to hold five gigabytes. The fake stores only
 * a position, a reference count and the result code to return, so the tests can check large
 * offsets, ownership and error handling without any data.
 */
#include "platform/OleStream.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace meshlo;

namespace {

/// A large file without contents. Only its position is stored.
class Stream : public IHostStream {
 public:
  // The first reference belongs to the test. Release only counts and deletes nothing, because the
  // object lives on the stack.
  int References = 1;
  std::int32_t Result = 0;
  std::int64_t Position = 0;
  static constexpr std::int64_t End = std::int64_t(5) << 30;

  std::int32_t QueryInterface(const void*, void**) override { return -1; }
  std::uint32_t AddRef() override { return static_cast<std::uint32_t>(++References); }
  std::uint32_t Release() override { return static_cast<std::uint32_t>(--References); }
  std::int32_t Read(void*, std::uint32_t count, std::uint32_t* done) override {
    *done = static_cast<std::uint32_t>(std::min<std::int64_t>(count, End - Position));
    Position += *done;
    return Result;
  }
  // Reports success without touching the count of written bytes. WriteBuffer is expected to throw
  // even so.
  std::int32_t Write(const void*, std::uint32_t, std::uint32_t*) override { return Result; }
  std::int32_t Seek(std::int64_t move, std::uint32_t origin, std::uint64_t* position) override {
    // Origin 0 counts from the start, 1 from the current position and any other value from the
    // end.
    Position = move + (origin == 0 ? 0 : origin == 1 ? Position : End);
    *position = static_cast<std::uint64_t>(Position);
    return Result;
  }
  std::int32_t SetSize(std::uint64_t) override { return -1; }
  std::int32_t CopyTo(IHostStream*, std::uint64_t, std::uint64_t*, std::uint64_t*) override { return -1; }
  std::int32_t Commit(std::uint32_t) override { return -1; }
  std::int32_t Revert() override { return -1; }
  std::int32_t LockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return -1; }
  std::int32_t UnlockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return -1; }
  std::int32_t Stat(void*, std::uint32_t) override { return -1; }
  std::int32_t Clone(IHostStream**) override { return -1; }
};

}  // namespace

TEST(OleStream, SupportsMoreThanFourGigabytes) {
  Stream host;
  {
    TOleStream stream(host);
    EXPECT_EQ(host.References, 2);
    stream.SetPosition((std::int64_t(1) << 32) + 16);
    EXPECT_EQ(stream.Size(), Stream::End);
    // Cut to 32 bits, this position would be 16. Stat fails here, so the size has to come from
    // elsewhere, and asking for it must not move the stream.
    EXPECT_EQ(stream.Position(), (std::int64_t(1) << 32) + 16);
    stream.SetPosition(Stream::End - 3);
    char buffer[8];
    EXPECT_EQ(stream.Read(buffer, sizeof buffer), 3);
    EXPECT_EQ(stream.Read(buffer, sizeof buffer), 0);
    EXPECT_THROW(stream.WriteBuffer(buffer, 1), EWriteError);
  }
  EXPECT_EQ(host.References, 1);
}

TEST(OleStream, TreatsOnlyNegativeResultsAsErrors) {
  Stream host;
  TOleStream stream(host);
  char byte = 0;
  host.Result = 1;
  EXPECT_EQ(stream.Read(&byte, 1), 1);
  // The top bit is set, so the value is negative as a signed number, unlike the 1 above, which
  // counts as success.
  host.Result = static_cast<std::int32_t>(0x80030005);
  try {
    stream.Read(&byte, 1);
    FAIL();
  } catch (const EOleSysError& error) {
    EXPECT_NE(error.Message().find(u"80030005"), String::npos);
  }
}
