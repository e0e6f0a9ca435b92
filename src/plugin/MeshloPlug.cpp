#include "plugin/MeshloPlug.h"

#include "native/PlugHelper.h"
#include "plugindb/PluginScanner.h"
#include "runtime/MainQueue.h"
#include "vantic/MakerPlugins.h"
#include "vantic/NativePlugLibrary.h"

namespace meshlo {
namespace {

constexpr TPlugInfo PlugInfo{
    .Version = 1,
    .LongName = "Meshlo",
    .ShortName = "Meshlo",
    .Flags = PlugFlag::WantsTicks | PlugFlag::ChannelLevels | PlugFlag::WantsWindowMessages,
    .ParamCount = TParamLinkTable::Size,
    .DefaultPolyphony = 0,
    .OutputControllerCount = 0,
    .OutputVoiceCount = 0,
    .Reserved = {},
};
static_assert(PlugInfo.Flags == 0x404020);

constexpr std::uint32_t BlockSizeAtStart = 1024;  // until the host sets it

}  // namespace

TMeshloPlug::TMeshloPlug(TVanticPlugHost& host, std::int64_t tag)
    : TNativeVanticPlug(host, tag), hasWindows_(HostApplication() != nullptr) {
  Info = &PlugInfo;
  FindMakerPlugins();
  pluginCallback_ = std::make_unique<TPluginCallback>(*this);
  mapCallback_ = std::make_unique<TModularMapCallback>(*this);
  mapListener_ = std::make_unique<TPlugMapListener>(*this);
  Map = std::make_unique<TModularMap>(mapCallback_.get(), u"Orvane");
  Map->PathManager = &PathManager;
  Map->SetBlockSize(BlockSizeAtStart);
  Map->AddListener(mapListener_.get());
  hostPorts_ = std::make_unique<THostPorts>(*this, *Map);
  Map->ToNode->OnConnectionSilenced = [this](THostModule&, TModularConnection* connection) {
    EndOutputVoicesOf(connection);
  };
  Editor = CreateGraphEditor(*this);
  Request(HostRequest::ThreadingAllowed, 0, 1);
  hostPorts_->ReportNoteInput();
  AddDefaultModule();
  Editor->PlaceHostNodes();
  reportedLatency_ = Map->OutputLatency();
  Request(HostRequest::LatencyChanged, 0, reportedLatency_);
  // Hosted plug-ins need idle time even while all windows are closed. Without an application, IdleTick provides it.
  Request(HostRequest::IdleMode, 0, IdleWhen::Always);
  KeepsTicking = hasWindows_ && MainQueue::OnMainThread();
  if (KeepsTicking) PlugHelper().StartTicks(*this);
}

/// Finds the plug-ins of the host's maker that modules rely on. Only the first instance does this, for all others.
void TMeshloPlug::FindMakerPlugins() {
  if (PluginScanner()) return;
  InitPluginScanner(PluginFolder, true);
  const String effectWrapper = ResolvePluginFile(PluginKind::NativeEffect, WrapperPluginName);
  const String generatorWrapper = ResolvePluginFile(PluginKind::NativeGenerator, WrapperPluginName);
  SetVanticWrapperPaths(effectWrapper, generatorWrapper);
  ReadMakerPlugins();
  TMakerPlugins& maker = MakerPlugins();
  maker.ControllerFile = ResolvePluginFile(PluginKind::NativeEffect, maker.Controller);
}

TMeshloPlug::~TMeshloPlug() {
  destroying_ = true;
  KeepsTicking = false;
  EndUITicks();
  Reset();
  Editor.reset();
  Map.reset();
  MainQueue::Remove(this);
}

void TMeshloPlug::Reset() {
  Map->Reset();  // otherwise, deleted connections would be kept to fade out
  while (!Map->Modules().empty()) DeleteModule(0, false, false);
  pendingModules_.clear();
  links_.ClearAll();
  hostPorts_->Clear();
  ModuleRequest = {};  // its port was deleted, and a new one may have the same address
  Map->Reset();
  Map->NextID = TModularMap::FirstID;
  Editor->SetPendingEditors({});
}

bool TMeshloPlug::ShowRenameDialog(int x, int y, StringView caption, String& name) {
  char buffer[512];
  CopyUtf8(buffer, sizeof buffer, name);
  std::uint32_t color = UINT32_MAX;  // no color to edit
  if (Host.ShowRenameDialog(x, y, ToUtf8(caption).c_str(), buffer, &color) == 0) return false;
  buffer[sizeof buffer - 1] = 0;
  name = ToUtf16(buffer);
  return true;
}

}  // namespace meshlo
