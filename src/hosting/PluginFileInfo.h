#pragma once

#include <cstdint>

#include "hosting/Guid.h"
#include "runtime/Text.h"

namespace meshlo {

namespace ScanFlag {
enum : std::uint8_t {
  Verified = 1,
  Failed = 2,
  FromInfoFile = 4,
  New = 8,
  NoPlugin = 16,
};
}

namespace PluginType {
enum : std::uint16_t { Unknown = 0, Effect = 1, Generator = 2 };
}

/// Criteria of MatchFileInfos.
namespace MatchFlag {
enum : unsigned { Family = 1, FileName = 2, Identity = 4, BitSize = 8, Arch = 16, Name = 32 };
}

/// One plug-in file on disk, or one plug-in class inside a file.
class TPluginFileInfo {
 public:
  String Name;
  String FileName;             // full path
  std::int32_t Kind = 0;       // PluginKind
  std::uint16_t PlugType = 0;  // PluginType
  std::uint8_t BitSize = 0;    // PluginBits
  std::uint8_t Arch = 0;       // 0 unknown, 1 Intel, 2 ARM, 3 both
  std::uint32_t UniqueId = 0;  // only for VST2
  TGuid GUID = {};             // VST3 class identifier
  double Date = 0;             // modification time, in days since 30 December 1899
  std::int64_t Size = 0;       // bytes
  String FileKey;              // base name in lower case, to match files across formats
  std::uint8_t ScanFlags = 0;  // ScanFlag
  String Vendor;
  String Category;

  /// Returns GUID. For a VST2 plug-in without one, it is made of the name and UniqueId first.
  const TGuid& GetGUID();
  void SetFileName(StringView fileName);

  static bool MatchFileInfos(const TPluginFileInfo& a, const TPluginFileInfo& b, unsigned criteria);
};

}  // namespace meshlo
