#include "plugindb/PluginVerifier.h"

#include <signal.h>
#include <sys/prctl.h>

#include <cstdlib>

#include "bindings/CocoaBridge.h"
#include "platform/ChildProcess.h"
#include "platform/Clock.h"
#include "platform/Files.h"
#include "platform/FloatingPoint.h"
#include "platform/Processor.h"
#include "plugindb/GenericFormat.h"
#include "plugindb/PluginInfoFile.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"

namespace meshlo {
namespace {

// The keys of the program's answer. `Started` is written before the plug-in is loaded. A failure after that is the
// plug-in's fault.
constexpr StringView Started = u"started", FileCount = u"ps_files";

void SetIdentity(TPluginFileInfo& file, StringView name, std::int32_t kind, std::uint32_t uniqueId, const TGuid& guid) {
  file.Name = Trim(name);
  file.Kind = kind;
  file.PlugType = IsEffectKind(kind) ? PluginType::Effect : PluginType::Generator;
  file.UniqueId = uniqueId;
  file.GUID = guid;
  file.ScanFlags |= ScanFlag::Verified;
}

}  // namespace

std::unique_ptr<TBaseAudioPlugin> LoadToVerify(const TPluginFileInfo& file) {
  const TPluginFormat* format = PluginFormats().FindFormatForKind(file.Kind);
  if (!format) return nullptr;
  TPluginRecord record = MakePluginRecord(file.Kind, {}, file.FileName);
  // VST plug-ins are found by their file alone, because an update may change their identifiers.
  if (!IsVst2Kind(file.Kind) && !IsVst3Kind(file.Kind)) {
    record.ClassId = file.GUID;
    record.SubPluginId = static_cast<std::int32_t>(file.UniqueId);
  }
  return format->CreatePlugin(nullptr, record, THostSettings());
}

std::vector<TPluginFileInfo> DescribePlugin(const TPluginFileInfo& file, TBaseAudioPlugin& plugin) {
  TPluginFileInfo common = file;
  common.ScanFlags &= static_cast<std::uint8_t>(~(ScanFlag::Verified | ScanFlag::Failed | ScanFlag::NoPlugin));
  if (!plugin.Valid || plugin.HasFailed()) {
    common.ScanFlags |= ScanFlag::Failed;
    if (!plugin.HasEntryPoint) common.ScanFlags |= ScanFlag::NoPlugin;
    return {common};
  }
  common.Category = plugin.GetCategoryName();
  common.Vendor = plugin.Vendor;
  if (plugin.ShellPlugins.Count() == 0) {
    SetIdentity(common, plugin.Name, KindFor(!plugin.IsGenerator, plugin.Record.Kind),
                static_cast<std::uint32_t>(plugin.GetUniqueID()), plugin.Record.ClassId);
    return {common};
  }
  std::vector<TPluginFileInfo> files;
  for (int i = 0; i < plugin.ShellPlugins.Count(); ++i) {
    const TShellPluginInfo& info = *plugin.ShellPlugins.GetItem(i);
    SetIdentity(files.emplace_back(common), info.Name, info.Kind, info.UniqueId, info.ClassId);
  }
  return files;
}

std::vector<TPluginFileInfo> VerifyPlugin(const TPluginFileInfo& file) {
  const auto plugin = LoadToVerify(file);
  return plugin ? DescribePlugin(file, *plugin) : std::vector<TPluginFileInfo>{file};
}

/// The program is in Meshlo's own folder, so it finds the host's libraries in the same way as Meshlo.
String TVerifyProgram::Path() const { return HostFolder + u"Plugins/Vantic/Effects/Meshlo/plugin-check"; }

bool TVerifyProgram::Exists() const { return FileExistsNotDir(Path()); }

std::vector<TPluginFileInfo> TVerifyProgram::Verify(const TPluginFileInfo& file) const {
  if (Abort && Abort()) throw EForeignCode(u"It was stopped");
  const String folder = MakeTempFolder(u"plugin-check-"), exchange = folder + u"plugin";
  const AtExit tidy([&folder] { DeleteFolderTree(folder); });
  TNFOFile request(exchange), answer(exchange);
  WriteFileRecord(request, 0, file, {});
  const std::string arguments[] = {ToUtf8(HostFolder), ToUtf8(exchange)};
  String problem;
  // Windows must not appear during a scan, so there is no display. Plug-ins made with JUCE 5 exit without one. They are
  // loaded again, with the user's display.
  for (const bool withX11 : {false, true}) {
    request.Save();
    problem = RunInBackground(Path(), arguments, withX11, Seconds, Abort);
    answer.Load();
    if (!problem.empty() || answer.ReadInteger(FileCount, 0) > 0) break;
  }
  std::vector<TPluginFileInfo> files;
  for (int i = 0; i < answer.ReadInteger(FileCount, 0); ++i) {
    TPluginFileInfo& found = files.emplace_back(ReadFileRecord(answer, i, {}));
    found.SetFileName(String(found.FileName));
  }
  if (!files.empty()) return files;
  if (answer.ReadInteger(Started, 0) == 0) throw EInOutError(u"\"" + Path() + u"\" does not work. " + problem);
  throw EForeignCode(problem.empty() ? u"It ended the process" : problem);
}

int TVerifyProgram::Main(StringView hostFolder, StringView exchangeFile) {
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  MainQueue::SetMainThread();
  if (!DetectProcessor() || !StartFloatingPoint() || !StartClock() || !BindQuenloCocoa()) return EXIT_FAILURE;
  TNFOFile request(exchangeFile), answer(exchangeFile);
  request.Load();
  const TPluginFileInfo file = ReadFileRecord(request, 0, {});
  PluginFormats().SetBasePathForAll(hostFolder);
  if (!PluginFormats().FindFormatForKind(file.Kind)) InitGenericFormats(hostFolder);

  answer.WriteInteger(Started, 1, 0);
  answer.Save();
  const auto plugin = LoadToVerify(file);
  int count = 0;
  for (const TPluginFileInfo& found : plugin ? DescribePlugin(file, *plugin) : std::vector<TPluginFileInfo>{file}) {
    WriteFileRecord(answer, count++, found, {});
  }
  answer.WriteInteger(FileCount, count, 0);  // last, so that an incomplete file has no plug-ins
  answer.Save();
  std::_Exit(EXIT_SUCCESS);  // skips the clean-up code of the plug-in, which is not needed
}

}  // namespace meshlo
