#include "plugindb/NfoFile.h"

#include <algorithm>
#include <bit>

#include "hosting/PluginFileInfo.h"
#include "hosting/PluginKinds.h"
#include "platform/Executables.h"
#include "platform/TextFormats.h"

namespace meshlo {
namespace {

struct StoredFlag {
  std::uint8_t Flag;
  std::int64_t InFile;
};
constexpr StoredFlag StoredFlags[] = {
    {ScanFlag::Verified, 1}, {ScanFlag::Failed, 2}, {ScanFlag::FromInfoFile, 16}, {ScanFlag::NoPlugin, 32}};

}  // namespace

/// Does not wait until the file is safe on the disk. The database has hundreds of these files, and a scan can write
/// them again.
void TNFOFile::Save() const {
  TFileStream file(FileName, FileMode::Create);
  lines_.SaveToStream(file);
}

String TNFOFile::ReadString(StringView key) const {
  String value;
  for (const auto& line : lines_) {
    if (MatchNameValueLine(line.Text, key, value) && !value.empty()) return value;
  }
  return {};
}

std::int32_t TNFOFile::ReadInteger(StringView key, std::int32_t fallback) const {
  return static_cast<std::int32_t>(ReadInt64(key, fallback));
}

std::int64_t TNFOFile::ReadInt64(StringView key, std::int64_t fallback) const {
  return TextToInt(ReadString(key), fallback);
}

TGuid TNFOFile::ReadGUID(StringView key) const {
  TGuid guid;
  TextToGuid(ReadString(key), guid);
  return guid;
}

std::uint8_t TNFOFile::ReadBitSize(StringView key) const {
  const std::int32_t bits = ReadInteger(key, 32);
  return bits == 64 ? PluginBits::Bits64 : bits == 0 ? PluginBits::Unknown : PluginBits::Bits32;
}

std::uint8_t TNFOFile::ReadArch(StringView key) const { return ArchitectureFromName(ReadString(key)); }

double TNFOFile::ReadDate(StringView key) const { return std::bit_cast<double>(ReadInt64(key, 0)); }

std::uint8_t TNFOFile::ReadScanFlags(StringView key) const {
  const std::int64_t stored = ReadInt64(key, 0);
  std::uint8_t flags = 0;
  for (const StoredFlag& flag : StoredFlags) {
    if (stored & flag.InFile) flags |= flag.Flag;
  }
  return flags;
}

void TNFOFile::Write(StringView key, StringView value) {
  String line = String(key) + u"=" + String(value);
  std::ranges::replace_if(
      line, [](char16_t c) { return c < u' '; }, u' ');  // names of plug-ins may contain control characters
  lines_.Add(line);
}

void TNFOFile::WriteString(StringView key, StringView value, StringView fallback) {
  if (value != fallback) Write(key, value);
}

void TNFOFile::WriteInteger(StringView key, std::int64_t value, std::int64_t fallback) {
  if (value != fallback) Write(key, IntToText(value));
}

void TNFOFile::WriteGUID(StringView key, const TGuid& value) { Write(key, GuidToText(value)); }

void TNFOFile::WriteBitSize(StringView key, std::uint8_t value) {
  Write(key, value == PluginBits::Bits64 ? u"64" : value == PluginBits::Unknown ? u"0" : u"32");
}

void TNFOFile::WriteArch(StringView key, std::uint8_t value) {
  if (value > archUnknown && value <= archUniversal) Write(key, ArchitectureName(static_cast<TArchitecture>(value)));
}

void TNFOFile::WriteDate(StringView key, double value) { WriteInteger(key, std::bit_cast<std::int64_t>(value), 0); }

void TNFOFile::WriteScanFlags(StringView key, std::uint8_t value) {
  if (value == 0) return;
  std::int64_t stored = 0;
  for (const StoredFlag& flag : StoredFlags) {
    if (value & flag.Flag) stored |= flag.InFile;
  }
  Write(key, IntToText(stored));
}

}  // namespace meshlo
