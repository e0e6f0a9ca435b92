/*
 * Checks a buffered file stream in two ways. The first test fixes which bytes are on disk and
 * which still wait in memory. The second drives a file and a memory stream through the same random
 * calls and expects equal results after each one.
 */
#include "platform/BufferedFileStream.h"

#include <gtest/gtest.h>

#include <random>

#include "support/TemporaryFolder.h"

using namespace meshlo;

TEST(BufferedFileStream, CombinesBufferedAndDirectWrites) {
  const TemporaryFolder folder;
  const String path = folder.File(u"file");
  const std::vector<std::byte> old(100, std::byte(0xAA)), block(100, std::byte(0xBB));
  ReplaceFile(path, old);
  {
    TBufferedFileStream stream(path, FileMode::ReadWrite, 64);
    stream.Put(block);
    stream.SetPosition(10);
    stream.Put(std::byte(0xCC));
    stream.SetPosition(10);
    EXPECT_EQ(stream.Get<std::byte>(), std::byte(0xCC));
    // The 100-byte block exceeds the 64-byte buffer and is already on disk, but the single byte
    // waits in memory until the stream is destroyed.
    EXPECT_EQ(ReadFile(path)[10], std::byte(0xBB));
  }
  std::vector<std::byte> expected = block;
  expected[10] = std::byte(0xCC);
  EXPECT_EQ(ReadFile(path), expected);
}

TEST(BufferedFileStream, BehavesLikeAMemoryStream) {
  const TemporaryFolder folder;
  TBufferedFileStream file(folder.File(u"file"), FileMode::Create, 16);
  TMemoryStream memory;
  // The fixed seed makes a failing step repeatable.
  std::mt19937 random(1);
  std::byte written[40], read[2][40] = {};
  for (int step = 0; step < 20000; ++step) {
    const auto count = static_cast<std::int64_t>(random() % 40);
    switch (random() % 5) {
      case 0:
        for (std::byte& byte : written) byte = std::byte(random());
        EXPECT_EQ(file.Write(written, count), memory.Write(written, count));
        break;
      case 1:
        ASSERT_EQ(file.Read(read[0], count), memory.Read(read[1], count));
        ASSERT_EQ(std::memcmp(read[0], read[1], static_cast<std::size_t>(count)), 0) << step;
        break;
      case 2:
        EXPECT_EQ(file.Seek(-count, SeekOrigin::End), memory.Seek(-count, SeekOrigin::End));
        break;
      case 3:
        // The move ranges from -20 to 19, so it can also aim before the start.
        EXPECT_EQ(file.Seek(count - 20, SeekOrigin::Current), memory.Seek(count - 20, SeekOrigin::Current));
        break;
      default:
        file.SetPosition(count * 20);
        memory.SetPosition(count * 20);
    }
    ASSERT_EQ(file.Size(), memory.Size());
  }
}
