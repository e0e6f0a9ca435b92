#pragma once

#include <string>
#include <vector>

#include "vst/Vst2Abi.h"

/// Shared by the probe plug-in and the tests that load it: how it behaves, and what it was asked.
struct Vst2Probe {
  // Set before a plug-in is created.
  bool Chunks = false;
  bool TakesMidi = true;
  int Programs = 2;
  int Pins = 4;
  std::int32_t PinArrangement = -1;  // that they tell, if any
  bool CrashInChunk = false;         // that it gives
  bool CrashInSetChunk = false;
  bool CrashInProcess = false;
  int Latency = 0;
  bool IsShell = false;            // of one plug-in, "Only"
  bool ForgetsEdits = false;       // whenever a program is selected
  bool ChunkSelectsFirst = false;  // of the programs, when it is set
  bool CrashWhenActivated = false;
  bool CrashWhenIdle = false;    // while its editor is open
  bool Careless = false;         // with buffers: it writes beyond their ends, and counts up the pointers to them
  bool HasEditor = false;        // an empty one, which uses all keys
  bool StaysAfterClose = false;  // its memory, for threads that it left behind
  float FirstValue = 0;          // of the first parameter

  // What happened since Clear.
  std::vector<std::string> Calls;  // "opcode index value text"
  std::vector<meshlo::vst2::VstMidiEvent> Events;
  int LongestBlock = 0;
  std::string Chunk = "abc";
  std::intptr_t HostVersionFromEntry = 0;
  std::intptr_t IdFromEntry = 0;  // which plug-in of a shell is wanted

  // The last plug-in that was created.
  meshlo::vst2::AEffect* Effect = nullptr;
  meshlo::vst2::HostCallback Host = nullptr;
};

/// Exported by the library as "GetProbe".
using GetVst2Probe = Vst2Probe*();
