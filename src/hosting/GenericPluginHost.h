/*
 * Gives a plug-in the host interface it calls, and forwards these calls to the TGenericPlugin that
 * hosts it. Calls pass through Serve, either directly or by way of ServeOnMainThread, while a few
 * with fixed answers or no effect are completed right here. The object can outlive its
 * TGenericPlugin: Orphan clears the shared pointer, and Serve checks it on each call.
 */
#pragma once

#include <functional>

#include "hosting/GenericInterface.h"
#include "hosting/GenericPlugin.h"

namespace meshlo {

/// The host object of a generic plug-in. It catches the exceptions of our own code, which the plug-in could not handle.
class TGenericPluginHost final : public generic::IHost {
 public:
  // Keeps a pointer to the plug-in without owning it, so Orphan must be called before the
  // TGenericPlugin is deleted.
  explicit TGenericPluginHost(TGenericPlugin& plugin);
  ~TGenericPluginHost();
  /// Detaches the object from its TGenericPlugin, which is deleted before the plug-in itself. All further calls do
  /// nothing.
  void Orphan() { plugin_ = nullptr; }

  // The answer is fixed at construction and stays the same after Orphan.
  std::uint32_t GetFlags() override { return flags_; }
  std::uint16_t GetVersion() override { return 64; }
  void PluginLoaded() override;
  void ParamAutomated(std::int32_t index, float value) override;
  void EditorResized(generic::Bool flag) override;
  void LatencyChanged() override;
  void PluginChanged(std::uint8_t changes, generic::Bool flag) override;
  // The interface requires these two methods, but their calls have no effect here.
  void Ignored8(std::int64_t, std::int64_t, std::int64_t) override {}
  void Ignored9(std::int64_t, std::int64_t, std::int64_t) override {}
  void OutputParamValue(std::int32_t index, std::int32_t value) override;
  void ParamsAdded(std::int32_t first, std::int32_t count) override;
  void ShowHint(const char* text, generic::Bool flag) override;
  std::uint32_t MessageBox(const char* text, std::uint32_t flags) override;
  void Log(const char* text, generic::Bool flag, std::int32_t indentStep, generic::Bool flag2) override;
  void ShowProgress(std::int32_t percent) override;
  void RequestIdle() override {}
  generic::Bool ResizesEditorAtOnce() override;
  generic::Bool CanAutomate() override { return true; }
  generic::Bool IsBusConnected(std::int32_t index, generic::Bool input) override;
  void GetTimeInfo(std::uint32_t request, TTimeInfo* info) override;
  std::int32_t ConvertTime(generic::Bool toSamples, std::int32_t amount) override;
  void OutputMidiMessage(std::uint32_t message, generic::Bool flag) override;
  void OutputSysex(std::uint8_t port, const void* data, std::uint32_t count) override;
  generic::Bool OutputNoteOn(std::int32_t output, std::int64_t tag, std::uint8_t velocity, std::uint8_t channel,
                             std::int32_t length, generic::Bool isLive, std::uint32_t note) override;
  void OutputNoteOff(std::int32_t output, std::int64_t tag, std::uint8_t velocity, std::uint8_t channel,
                     generic::Bool isLive, std::int32_t note) override;
  void OutputNoteKill(std::int32_t output, std::int64_t tag, std::uint8_t channel) override;
  generic::IHost* GetSelf() override { return this; }

 private:
  // Runs the function with the plug-in and passes on its result, with ServeForeign around it to
  // stop exceptions. After Orphan, the function is not run and the result is a value-initialized
  // one, such as 0 or false. The function's return type must therefore be void or have a default
  // value.
  template <class Function>
  std::invoke_result_t<Function&, TGenericPlugin&> Serve(Function&& function) {
    // Reads the atomic once, so that the test and the call use the same pointer even if another
    // thread calls Orphan in between.
    TGenericPlugin* plugin = plugin_;
    if (!plugin) return std::invoke_result_t<Function&, TGenericPlugin&>();
    return ServeForeign([&] { return function(*plugin); });
  }

  void ServeOnMainThread(std::function<void(TGenericPlugin&)> function);

  // Null after Orphan. Atomic because the plug-in may call from any thread.
  std::atomic<TGenericPlugin*> plugin_;
  std::uint32_t flags_ = 0;
};

}  // namespace meshlo
