#pragma once

#include "hosting/Guid.h"
#include "platform/StringList.h"

namespace meshlo {

/// A text file of "key=value" lines that describes a plug-in. Keys are found in any letter case; of several lines with
/// one key the first that has a value counts. Values that cannot be read give the default.
class TNFOFile {
 public:
  String FileName;

  TNFOFile() = default;
  explicit TNFOFile(StringView fileName) : FileName(fileName) {}

  /// Raises as a file does.
  void Load() { lines_.LoadFromFile(FileName); }
  /// Raises when the file cannot be written.
  void Save() const;
  TStringList& Lines() { return lines_; }

  /// The key of one of several records.
  static String IndexedKey(StringView key, int index) { return String(key) + u"_" + IntToText(index); }

  String ReadString(StringView key) const;
  std::int32_t ReadInteger(StringView key, std::int32_t fallback) const;
  std::int64_t ReadInt64(StringView key, std::int64_t fallback) const;
  TGuid ReadGUID(StringView key) const;
  /// PluginBits. A missing key means 32 bits.
  std::uint8_t ReadBitSize(StringView key) const;
  std::uint8_t ReadArch(StringView key) const;
  double ReadDate(StringView key) const;
  /// ScanFlag; new plug-ins are not marked in files.
  std::uint8_t ReadScanFlags(StringView key) const;

  // Nothing is written for a value that equals the default.
  void WriteString(StringView key, StringView value, StringView fallback = {});
  void WriteInteger(StringView key, std::int64_t value, std::int64_t fallback);
  void WriteGUID(StringView key, const TGuid& value);
  void WriteBitSize(StringView key, std::uint8_t value);
  void WriteArch(StringView key, std::uint8_t value);
  void WriteDate(StringView key, double value);
  void WriteScanFlags(StringView key, std::uint8_t value);

 private:
  void Write(StringView key, StringView value);

  TStringList lines_;
};

}  // namespace meshlo
