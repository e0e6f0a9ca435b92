/*
 * Tells for which processors a plug-in was built from the first bytes of its files, without
 * loading it. GetExecutableArchitecture sends a folder to BundleBits, which joins the bits of the
 * files in the bundle's library folders, and any other path to FileBits, which knows ELF and both
 * kinds of Mach-O. Both answer a set of bits, 0 for what they cannot read or recognise.
 */
#include "platform/Executables.h"

#include <array>
#include <cstring>
#include <filesystem>
#include <span>

#include "platform/Files.h"
#include "platform/Numbers.h"
#include "runtime/DiskName.h"
#include "runtime/Streams.h"

namespace fs = std::filesystem;

namespace meshlo {
namespace {

constexpr StringView Names[] = {u"", u"Intel", u"Apple", u"Apple + Intel"};

// Bits of a set; the set's value is the TArchitecture.
constexpr unsigned Intel = archIntel, Arm = archARM;

// Mach-O: a file for one processor, or one for several with a big-endian table of them.
constexpr std::array<unsigned char, 4> ThinMagic = {0xCF, 0xFA, 0xED, 0xFE}, FatMagic = {0xCA, 0xFE, 0xBA, 0xBE};
constexpr std::uint32_t Is64Bit = 0x01000000, MachIntel = 7, MachArm = 12;
constexpr std::size_t FatRecordSize = 20;
constexpr std::uint32_t MostFatRecords = 64;

// ELF.
constexpr std::array<unsigned char, 5> ElfMagic = {0x7F, 'E', 'L', 'F', 2 /* 64 bits */};
constexpr std::size_t ElfMachineOffset = 18;
constexpr std::uint16_t ElfIntel = 62, ElfArm = 183;

/// Where bundles keep their libraries.
constexpr const char* BundleFolders[] = {"Contents/MacOS", "Contents/x86_64-linux", "Contents/aarch64-linux"};

unsigned MachBits(std::uint32_t cpuType) {
  if (!(cpuType & Is64Bit)) return 0;
  // With the 64-bit flag, Intel is 0x01000007 and ARM 0x0100000C. 7 and 12 share only the bit 4,
  // so neither passes the other's test.
  if ((cpuType & MachArm) == MachArm) return Arm;
  return (cpuType & MachIntel) == MachIntel ? Intel : 0;
}

template <std::size_t Size>
bool StartsWith(std::span<const std::byte> bytes, const std::array<unsigned char, Size>& magic) {
  return bytes.size() >= Size && std::memcmp(bytes.data(), magic.data(), Size) == 0;
}

unsigned FileBits(const std::string& path) {
  std::error_code error;
  if (!fs::is_regular_file(path, error)) return 0;  // a pipe would not answer
  std::array<std::byte, 8 + FatRecordSize * MostFatRecords> header{};
  // Covers only the bytes really read, so that a short file is not judged by the zeros behind
  // them.
  std::span<const std::byte> bytes;
  try {
    TFileStream file(ToUtf16(path), FileMode::Read);
    bytes = std::span(header).first(static_cast<std::size_t>(file.Read(header.data(), header.size())));
  } catch (const Exception&) {
    return 0;
  }
  ByteReader reader(bytes);
  if (StartsWith(bytes, ElfMagic)) {
    reader.Skip(ElfMachineOffset);
    const auto machine = reader.Get<std::uint16_t>();
    return machine == ElfIntel ? Intel : machine == ElfArm ? Arm : 0;
  }
  reader.Skip(ThinMagic.size());
  if (StartsWith(bytes, ThinMagic)) return MachBits(reader.Get<std::uint32_t>());
  if (!StartsWith(bytes, FatMagic)) return 0;
  unsigned bits = 0;
  // The table is big-endian, hence the swaps. Each record of 20 bytes begins with its processor
  // type; the other 16 are skipped.
  for (auto left = reader.BoundedCount(SwapBytes32(reader.Get<std::uint32_t>()), FatRecordSize); left > 0; --left) {
    bits |= MachBits(SwapBytes32(reader.Get<std::uint32_t>()));
    reader.Skip(FatRecordSize - sizeof(std::uint32_t));
  }
  return bits;
}

unsigned BundleBits(const std::string& path) {
  unsigned bits = 0;
  std::error_code error;
  for (const char* folder : BundleFolders) {
    // A folder that the bundle lacks sets the error and ends only this loop; opening the next one
    // sets the error afresh.
    for (fs::directory_iterator at(fs::path(path) / folder, error), end; !error && at != end; at.increment(error)) {
      bits |= FileBits(at->path().native());
    }
  }
  return bits;
}

}  // namespace

TArchitecture GetExecutableArchitecture(StringView path) {
  const std::string disk = DiskName(path);
  const unsigned bits = DirectoryExists(path) ? BundleBits(disk) : FileBits(disk);
  // Intel is 1 and ARM 2, which join to 3, archUniversal, also when they come from different files
  // of a bundle.
  return static_cast<TArchitecture>(bits);
}

// FileBits gives bits for 64-bit code only, so whatever is recognised at all is 64-bit.
TBitSize GetExecutableBitSize(StringView path) { return IsMacExecutable(path) ? bit64 : bitUnknown; }

StringView ArchitectureName(TArchitecture architecture) { return Names[architecture]; }

TArchitecture ArchitectureFromName(StringView name) {
  // The empty name of archUnknown is not tried, since what matches nothing ends there anyway.
  for (const TArchitecture architecture : {archIntel, archARM, archUniversal}) {
    if (SameText(Names[architecture], name)) return architecture;
  }
  return archUnknown;
}

}  // namespace meshlo
