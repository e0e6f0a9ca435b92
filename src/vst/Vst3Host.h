#pragma once

#include "vst/Vst3Menus.h"
#include "vst/Vst3Objects.h"

namespace meshlo {

class TVST3Plugin;
class TVST3RunLoop;

/// The host object of a VST 3 plug-in, with all host interfaces that the plug-in may request. It exists as long as the
/// module keeps references to it, which may be longer than the TVST3Plugin. Without a TVST3Plugin, only the run loop
/// works.
class TVST3Host final : public Vst3Object<vst3::IHostApplication, vst3::IComponentHandler, vst3::IComponentHandler3,
                                          vst3::IUnitHandler, vst3::IHostCommandHandler, vst3::IContextInfoProvider2> {
 public:
  TVST3Host(TVST3Plugin* plugin, TVST3RunLoop& runLoop) : plugin_(plugin), runLoop_(runLoop) {}

  /// If false, edits and restart requests are accepted, but ignored.
  std::atomic<bool> Enabled{false};
  /// Called when the TVST3Plugin is deleted.
  void Detach();
  TVST3Plugin* Plugin() const { return plugin_; }

  vst3::tresult queryInterface(const std::uint8_t* iid, void** obj) override;

  vst3::tresult getName(vst3::TChar* name) override;
  vst3::tresult createInstance(std::uint8_t* cid, std::uint8_t* iid, void** obj) override;

  vst3::tresult beginEdit(vst3::ParamID) override { return vst3::kResultOk; }
  vst3::tresult performEdit(vst3::ParamID id, vst3::ParamValue value) override;
  vst3::tresult endEdit(vst3::ParamID) override { return vst3::kResultOk; }
  vst3::tresult restartComponent(std::int32_t flags) override;

  vst3::IContextMenu* createContextMenu(vst3::IPlugView* plugView, const vst3::ParamID* paramID) override;

  vst3::tresult notifyUnitSelection(std::int32_t) override { return vst3::kResultOk; }
  vst3::tresult notifyProgramListChange(std::int32_t listId, std::int32_t programIndex) override;

  vst3::ICommandList* createParamCommands(vst3::ParamID tag) override;
  vst3::tresult popupCommandMenu(vst3::ICommandList* commandList, std::int32_t x, std::int32_t y,
                                 vst3::IPlugView* view) override;

  // The mixer channel, whose properties the plug-in may read and change.
  vst3::tresult getContextInfoValue(std::int32_t& value, const char* id) override;
  vst3::tresult getContextInfoString(vst3::TChar* string, std::int32_t maxCharCount, const char* id) override;
  vst3::tresult getContextInfoValue(double& value, const char* id) override;
  vst3::tresult setContextInfoValue(const char* id, double value) override;
  vst3::tresult setContextInfoValue(const char* id, std::int32_t value) override;
  vst3::tresult setContextInfoString(const char* id, vst3::TChar* string) override;

 private:
  TVST3Plugin* plugin_;
  TVST3RunLoop& runLoop_;
  std::vector<HostRef<TVST3ContextMenu>> menus_;  // one per parameter for which a menu was requested
  std::vector<HostRef<TVST3CommandList>> commands_;
};

}  // namespace meshlo
