#include "platform/Executables.h"

#include <elf.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <span>
#include <vector>

#include "platform/Files.h"
#include "platform/Numbers.h"
#include "runtime/DiskName.h"
#include "runtime/Streams.h"

namespace fs = std::filesystem;

namespace meshlo {
namespace {

constexpr StringView Names[] = {u"", u"Intel", u"Apple", u"Apple + Intel"};

// Bits whose combination is the TArchitecture.
constexpr unsigned Intel = archIntel, Arm = archARM;

// A Mach-O file has code for one processor, or begins with a big-endian table of the parts for several processors.
constexpr std::array<unsigned char, 4> ThinMagic = {0xCF, 0xFA, 0xED, 0xFE}, FatMagic = {0xCA, 0xFE, 0xBA, 0xBE};
constexpr std::uint32_t Is64Bit = 0x01000000, MachIntel = 7, MachArm = 12;
constexpr std::size_t FatRecordSize = 20;
constexpr std::uint32_t MaxFatRecords = 64;

// ELF.
constexpr std::array<unsigned char, 5> ElfMagic = {0x7F, 'E', 'L', 'F', 2 /* 64 bits */};
constexpr std::size_t ElfMachineOffset = 18;
constexpr std::uint16_t ElfIntel = 62, ElfArm = 183;

/// Where bundles keep their libraries.
constexpr const char* BundleFolders[] = {"Contents/MacOS", "Contents/x86_64-linux", "Contents/aarch64-linux"};
constexpr char16_t HostBundleFolder[] = u"" MESHLO_BUNDLE_FOLDER "/";

unsigned MachBits(std::uint32_t cpuType) {
  if (!(cpuType & Is64Bit)) return 0;
  if ((cpuType & MachArm) == MachArm) return Arm;
  return (cpuType & MachIntel) == MachIntel ? Intel : 0;
}

template <std::size_t Size>
bool StartsWith(std::span<const std::byte> bytes, const std::array<unsigned char, Size>& magic) {
  return bytes.size() >= Size && std::memcmp(bytes.data(), magic.data(), Size) == 0;
}

unsigned FileBits(const std::string& path) {
  std::array<std::byte, 8 + FatRecordSize * MaxFatRecords> header{};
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
  for (auto left = reader.BoundedCount(SwapBytes32(reader.Get<std::uint32_t>()), FatRecordSize); left > 0; --left) {
    bits |= MachBits(SwapBytes32(reader.Get<std::uint32_t>()));
    reader.Skip(FatRecordSize - sizeof(std::uint32_t));
  }
  return bits;
}

/// Reads a table from a library. Returns an empty one if it reaches past the end of the file.
template <class T>
std::vector<T> ReadTable(TFileStream& file, std::uint64_t offset, std::uint64_t bytes) {
  const auto size = static_cast<std::uint64_t>(file.Size());
  if (offset > size || bytes > size - offset) return {};
  std::vector<T> table(bytes / sizeof(T));
  file.SetPosition(static_cast<std::int64_t>(offset));
  file.ReadBuffer(table.data(), static_cast<std::int64_t>(table.size() * sizeof(T)));
  return table;
}

unsigned BundleBits(const std::string& path) {
  unsigned bits = 0;
  std::error_code error;
  for (const char* folder : BundleFolders) {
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
  return static_cast<TArchitecture>(bits);
}

String FindBundleLibrary(StringView path) {
  if (!DirectoryExists(path)) return FileExistsNotDir(path) ? String(path) : String();
  String folder(path);
  IncludeTrailingSlash(folder);
  const String usual = ExtractFileNameNoExt(folder.substr(0, folder.size() - 1)) + u".so";
  for (const StringView inside : {StringView(HostBundleFolder), StringView()}) {
    const String library = folder + String(inside) + usual;
    if (FileExistsNotDir(library)) return library;
  }
  return {};
}

bool IsFileOrBundle(StringView path) {
  return DirectoryExists(String(path) + u"/Contents") || !FindBundleLibrary(path).empty();
}

bool MayExport(StringView library, std::span<const std::string_view> functions) {
  try {
    TFileStream file(library, FileMode::Read);
    const auto headers = ReadTable<Elf64_Ehdr>(file, 0, sizeof(Elf64_Ehdr));
    if (headers.empty() || std::memcmp(headers[0].e_ident, ElfMagic.data(), ElfMagic.size()) != 0) return true;
    const auto sections =
        ReadTable<Elf64_Shdr>(file, headers[0].e_shoff, std::uint64_t{headers[0].e_shnum} * sizeof(Elf64_Shdr));
    for (const Elf64_Shdr& section : sections) {
      if (section.sh_type != SHT_DYNSYM || section.sh_link >= sections.size()) continue;
      const Elf64_Shdr& texts = sections[section.sh_link];
      std::vector<char> names = ReadTable<char>(file, texts.sh_offset, texts.sh_size);
      names.push_back(0);
      const auto symbols = ReadTable<Elf64_Sym>(file, section.sh_offset, section.sh_size);
      return std::ranges::any_of(symbols, [&](const Elf64_Sym& symbol) {
        return symbol.st_shndx != SHN_UNDEF && symbol.st_name < names.size() &&
               std::ranges::find(functions, std::string_view(&names[symbol.st_name])) != functions.end();
      });
    }
  } catch (const Exception&) {
  }
  return true;
}

StringView ArchitectureName(TArchitecture architecture) { return Names[architecture]; }

TArchitecture ArchitectureFromName(StringView name) {
  for (const TArchitecture architecture : {archIntel, archARM, archUniversal}) {
    if (SameText(Names[architecture], name)) return architecture;
  }
  return archUnknown;
}

}  // namespace meshlo
