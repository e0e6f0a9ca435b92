#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include "vst/Vst2Abi.h"

// Behaves according to its file name. Crash, Hang, Exit and Abort fail that way while they are being loaded. Window
// exits if there is no display. Refuse creates no plug-in. Shell offers two plug-ins, whose output is their number.
// Synth is an instrument. Any other name is an effect. All of them print a lot of text, and log the displays that they
// find to a file next to the library.

using namespace meshlo::vst2;

namespace {

std::filesystem::path OwnPath() {
  Dl_info info{};
  ::dladdr(reinterpret_cast<const void*>(&OwnPath), &info);
  return info.dli_fname;
}
std::string OwnName() { return OwnPath().stem(); }

std::string Variable(const char* name) {
  const char* const value = std::getenv(name);
  return value ? value : "";
}

constexpr const char* ShellNames[] = {"One", "Two", "Three"};
/// Simulates another version of the library, which may contain other plug-ins.
int FirstOfShell() { return std::getenv("MESHLO_TEST_NEW_SHELL") ? 1 : 0; }
int listed = 0;
float chosen = 0;  // the plug-in of Shell that the host requests

std::intptr_t Dispatch(AEffect*, std::int32_t opcode, std::int32_t, std::intptr_t, void* ptr, float) {
  const std::string name = OwnName();
  auto* text = static_cast<char*>(ptr);
  switch (opcode) {
    case effGetEffectName:
      std::strcpy(text, ("The " + name).c_str());
      return 1;
    case effGetVendorString:
      std::strcpy(text, "Tester");
      return 1;
    case effGetPlugCategory:
      return name == "Shell" && chosen == 0 ? kPlugCategShell : kPlugCategEffect;
    case effShellGetNextPlugin:
      if (listed == 2) return 0;
      std::strcpy(text, ShellNames[FirstOfShell() + listed]);
      return 1 + FirstOfShell() + listed++;
    case effGetVstVersion:
      return 2400;
    default:
      return 0;
  }
}

}  // namespace

extern "C" __attribute__((visibility("default"))) [[gnu::no_sanitize("undefined")]] AEffect* VSTPluginMain(
    HostCallback host) {
  static AEffect effect{};
  const std::string name = OwnName();
  std::printf("%s\n", std::string(100000, '.').c_str());
  const std::string display = Variable("DISPLAY");
  std::ofstream(OwnPath().replace_extension("log"), std::ios::app)
      << display << " " << Variable("WAYLAND_DISPLAY") << "\n";
  if (name == "Crash") *static_cast<volatile int*>(nullptr) = 0;
  if (name == "Hang") ::pause();
  if (name == "Exit" || (name == "Window" && display == "none")) std::exit(0);
  if (name == "Abort") std::abort();
  if (name == "Refuse") return nullptr;
  effect.magic = kEffectMagic;
  effect.dispatcher = Dispatch;
  effect.setParameter = [](AEffect*, std::int32_t, float) {};
  effect.getParameter = [](AEffect*, std::int32_t) { return 0.0f; };
  if (name == "Shell") chosen = static_cast<float>(host(nullptr, audioMasterCurrentId, 0, 0, nullptr, 0));
  effect.processReplacing = [](AEffect*, float**, float** outputs, std::int32_t frames) {
    if (chosen != 0) std::fill_n(outputs[0], frames, chosen);
  };
  effect.numInputs = effect.numOutputs = 2;
  effect.flags = effFlagsCanReplacing | (name == "Synth" ? effFlagsIsSynth : 0);
  effect.uniqueID = static_cast<std::int32_t>(name.size());
  return &effect;
}

/// Some libraries contain VST 2 and VST 3 plug-ins.
extern "C" __attribute__((visibility("default"))) void* GetPluginFactory() { return nullptr; }
