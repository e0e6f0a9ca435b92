#pragma once

#include "hosting/Guid.h"
#include "platform/StringList.h"

namespace meshlo {

/// A text file with lines of the form "key=value" that describes a plug-in. Keys are not case-sensitive. If a key
/// occurs more than once, the first value that is not empty is used. Invalid values are read as the default.
class TNFOFile {
 public:
  String FileName;

  TNFOFile() = default;
  explicit TNFOFile(StringView fileName) : FileName(fileName) {}

  /// Throws an exception if the file cannot be read.
  void Load() { lines_.LoadFromFile(FileName); }
  /// Throws an exception if the file cannot be written.
  void Save() const;
  TStringList& Lines() { return lines_; }

  /// Returns the key for one of several records.
  static String IndexedKey(StringView key, int index) { return String(key) + u"_" + IntToText(index); }

  String ReadString(StringView key) const;
  std::int32_t ReadInteger(StringView key, std::int32_t fallback) const;
  std::int64_t ReadInt64(StringView key, std::int64_t fallback) const;
  TGuid ReadGUID(StringView key) const;
  /// Returns a PluginBits value. A missing key means 32 bits.
  std::uint8_t ReadBitSize(StringView key) const;
  std::uint8_t ReadArch(StringView key) const;
  double ReadDate(StringView key) const;
  /// Returns ScanFlag values. The flag New is never stored.
  std::uint8_t ReadScanFlags(StringView key) const;

  // Values that equal the default are not written.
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
