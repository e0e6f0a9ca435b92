#include "platform/Executables.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "runtime/Streams.h"
#include "support/Fuzz.h"
#include "support/Hex.h"
#include "support/Paths.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;

namespace {

String Write(const TemporaryFolder& folder, StringView name, std::string_view digits) {
  const String path = folder.File(name);
  ReplaceFile(path, FromHex(digits));
  return path;
}

}  // namespace

TEST(Executables, DetectsTheArchitecture) {
  const std::string record(32, '0');  // the rest of one processor's record
  const std::string elf =
      "7f454c46020101000000000000000000"
      "0300";
  const struct {
    const char* Name;
    std::string Bytes;
    TArchitecture Expected;
  } cases[] = {
      {"Mach-O, Intel", "cffaedfe07000001", archIntel},
      {"Mach-O, ARM", "cffaedfe0c000001", archARM},
      {"Mach-O, 32 bits", "cefaedfe07000000", archUnknown},
      {"Mach-O, both",
       "cafebabe00000002"
       "01000007" +
           record + "0100000c" + record,
       archUniversal},
      {"Mach-O, both with 32 bits",
       "cafebabe00000002"
       "00000007" +
           record + "0000000c" + record,
       archUnknown},
      {"Mach-O, more records than bytes",
       "cafebabe7fffffff"
       "01000007" +
           record,
       archUnknown},
      {"ELF, Intel", elf + "3e00", archIntel},
      {"ELF, ARM", elf + "b700", archARM},
      {"ELF, 32 bits",
       "7f454c46010101000000000000000000"
       "03000300",
       archUnknown},
      {"nothing", "", archUnknown},
  };
  const TemporaryFolder folder;
  for (const auto& test : cases)
    EXPECT_EQ(GetExecutableArchitecture(Write(folder, u"file", test.Bytes)), test.Expected) << test.Name;
  EXPECT_FALSE(IsMacExecutable(folder.File(u"missing")));

  std::filesystem::create_directories(folder.Path() / "A.vst3/Contents/x86_64-linux");
  EXPECT_FALSE(IsMacExecutable(folder.File(u"A.vst3")));
  Write(folder, u"A.vst3/Contents/x86_64-linux/A.so", elf + "3e00");
  EXPECT_EQ(GetExecutableArchitecture(folder.File(u"A.vst3/")), archIntel);
}

TEST(Executables, DetectsExportedFunctions) {
  const auto mayExport = [](StringView library, std::string_view function) {
    const std::string_view functions[] = {"none", function};
    return MayExport(library, functions);
  };
  const String probe = ToUtf16(TestPluginsDir() + "/Vst2Probe.so");
  EXPECT_TRUE(mayExport(probe, "VSTPluginMain"));
  EXPECT_FALSE(mayExport(probe, "VSTPlugin"));
  EXPECT_FALSE(mayExport(probe, "memcpy")) << "only imported";

  const TemporaryFolder folder;
  EXPECT_TRUE(mayExport(Write(folder, u"a", "cffaedfe07000001"), "main"))
      << "libraries of other systems are not checked";
  Fuzz({ReadFile(probe)}, [&](const Bytes& bytes) {
    std::ofstream(ToUtf8(folder.File(u"b"))).write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    mayExport(folder.File(u"b"), "VSTPluginMain");
  });
}

TEST(Executables, NamesRoundTrip) {
  for (const TArchitecture architecture : {archUnknown, archIntel, archARM, archUniversal})
    EXPECT_EQ(ArchitectureFromName(LowerCase(ArchitectureName(architecture))), architecture);
  EXPECT_EQ(ArchitectureFromName(u"PowerPC"), archUnknown);
}
