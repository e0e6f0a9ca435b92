#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "vst/Vst2Abi.h"

/// Returns a line that describes a call of the host.
inline std::string Vst2Call(std::int32_t opcode, std::int32_t index, std::intptr_t value,
                            const std::string& text = {}) {
  const std::string call = std::to_string(opcode) + " " + std::to_string(index) + " " + std::to_string(value);
  return text.empty() ? call : call + " " + text;
}

/// Controls how the probe plug-in behaves, and records what its host does. Shared with the tests that load it.
struct Vst2Probe {
  // Set before a plug-in is created.
  bool Chunks = false;
  bool TakesMidi = true;
  bool SendsMidi = false;
  int Programs = 2;
  int Params = 3;
  int Pins = 4;
  std::vector<std::int32_t> PinArrangements;  // of the first pins; the others have no description
  bool CrashInChunk = false;                  // when the host saves a chunk
  bool CrashInSetChunk = false;
  bool CrashInProcess = false;
  int Latency = 0;
  bool IsShell = false;            // contains one plug-in, "Only"
  bool ForgetsEdits = false;       // resets the settings when a program is selected
  bool ChunkSelectsFirst = false;  // selects the first program when a chunk is restored
  bool CrashWhenActivated = false;
  bool CrashWhenIdle = false;    // while its editor is open
  bool OverrunsBuffers = false;  // writes beyond the ends of buffers, and increments the pointers to them
  bool HasEditor = false;        // an empty editor, which handles all keys
  int SizeRequests = 0;          // made while its editor opens
  bool StaysAfterClose = false;  // keeps its memory, for threads that are still running
  float FirstValue = 0;          // the initial value of the first parameter
  std::string Vendor = "Maker VST";
  std::string ParamNames[3] = {"Param 0", "Param 1", "Param 2"};
  std::function<void()> OnLoad;              // called while a plug-in is being loaded
  std::function<void()> OnSetChunk;          // called while a chunk is being restored
  std::array<std::uint8_t, 16> Vst3Class{};  // the identifier of its VST 3 version, if it reports one

  // What the host has done.
  std::vector<std::string> Calls;  // as returned by Vst2Call
  std::vector<meshlo::vst2::VstMidiEvent> Events;
  int LongestBlock = 0;
  std::vector<std::intptr_t> SizeAnswers;  // the host's answers to the size requests
  std::string Chunk = "abc";
  std::intptr_t HostVersionFromEntry = 0;
  std::intptr_t IdFromEntry = 0;  // the plug-in of a shell that the host requests

  // The last plug-in that was created.
  meshlo::vst2::AEffect* Effect = nullptr;
  meshlo::vst2::HostCallback Host = nullptr;
};

/// Exported by the library as "GetProbe".
using GetVst2Probe = Vst2Probe*();
