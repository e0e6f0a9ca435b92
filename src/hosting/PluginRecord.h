#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "hosting/Guid.h"
#include "runtime/Text.h"

// Records that are exchanged between the plug-in database, the hosting code and the wrapper plug-in.

namespace meshlo {

inline constexpr std::size_t MaxRecordText = 260;

namespace PluginRecordFlag {
enum : std::uint32_t {
  SubPlugin = 2,  // SubPluginId selects one plug-in of a shell library
  ShellList = 4,  // ShellList refers to the caller's TShellPluginInfoList
};
}

#pragma pack(push, 1)
/// One plug-in to be hosted.
struct TPluginRecord {
  std::int32_t Kind = 0;  // PluginKind
  char16_t Name[MaxRecordText + 1] = {};
  char16_t Path[MaxRecordText + 1] = {};
  TGuid ClassId = {};
  std::uint32_t Flags = 0;  // PluginRecordFlag
  std::uint32_t Reserved1 = 0;
  std::uint64_t ShellList = 0;
  std::int32_t SubPluginId = 0;  // a VST2 plug-in's unique identifier
  std::uint32_t Reserved2 = 0;
};

struct THostSettings {
  std::int32_t SampleRate = 44100;
  std::int32_t BlockSize = 1024;
  double Tempo = 120.0;  // beats per minute
  std::int32_t StepsPerBar = 4;
  std::int32_t StepsPerBeat = 4;
  std::int32_t PPQ = 96;  // ticks per quarter note
};

inline constexpr int ClocksPerQuarter = 24;  // MIDI clocks

/// The musical time, as reported to plug-ins. Positions are in quarter notes.
struct TTimeInfo {
  std::uint8_t Reserved1[8] = {};
  double Position = 0;
  std::uint32_t SamplesPerClock = 0;  // MIDI clocks; rounded
  std::uint8_t Reserved2[8] = {};
  double CycleStart = 0;
  double CycleEnd = 0;
};
#pragma pack(pop)

static_assert(sizeof(TPluginRecord) == 1088 && offsetof(TPluginRecord, Path) == 526);
static_assert(offsetof(TPluginRecord, ClassId) == 1048 && offsetof(TPluginRecord, ShellList) == 1072);
static_assert(sizeof(THostSettings) == 28 && sizeof(TTimeInfo) == 44 && offsetof(TTimeInfo, CycleStart) == 28);

/// Offset of the part that the wrapper receives with PlugMessage::CreateModule: the last 40 bytes of a record.
inline constexpr std::size_t PluginIdentityOffset = offsetof(TPluginRecord, ClassId);

inline void SetRecordText(char16_t (&field)[MaxRecordText + 1], StringView text) {
  const std::size_t count = std::min(text.size(), MaxRecordText);
  std::fill(std::copy_n(text.data(), count, field), std::end(field), u'\0');
}

/// Returns the text of a field, which may lack its terminating zero.
inline String GetRecordText(const char16_t (&field)[MaxRecordText + 1]) {
  return String(field, std::find(field, field + MaxRecordText, u'\0'));
}

TPluginRecord MakePluginRecord(std::int32_t kind, StringView name, StringView path);

}  // namespace meshlo
