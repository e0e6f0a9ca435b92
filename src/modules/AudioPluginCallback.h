/*
 * Declares the object through which a hosted plug-in reaches its module, independent of the
 * plug-in's format. The host code sees only the TAudioPluginHostIf interface, and each call is
 * answered from the module's state, as the object keeps none of its own.
 */
#pragma once

#include "hosting/AudioPluginHost.h"

namespace meshlo {

class TModularPlugin;

/// Handles the calls that a hosted plug-in of any format makes to its module.
class TAudioPluginCallback final : public TAudioPluginHostIf {
 public:
  explicit TAudioPluginCallback(TModularPlugin& module) : module_(module) {}

  void ParamChanged(int index, float value) override;
  void EditorResized() override;
  void ShowHint(StringView text, int direct) override;
  void OutputMidiMessage(std::uint32_t message) override;
  bool OutputNoteOn(const TOutputNoteOn& note) override;
  void OutputNoteOff(int output, std::int64_t tag, std::uint8_t velocity, std::uint8_t channel, bool isLive,
                     float key) override;
  void OutputNoteKill(int output, std::int64_t tag, std::uint8_t channel, float key) override;
  void ShowProgress(int percent) override;
  void PluginLoaded() override;
  void PluginFailed(StringView message) override;
  int ConvertTime(bool toSamples, int amount) override;
  void LockProcessing(bool lock) override;
  void LatencyChanged() override;
  void PluginChanged(std::uint8_t flags) override;
  bool IsBusConnected(int index, bool input) override;
  void IOChanged() override;
  int MessageBox(StringView text, int flags) override;
  void OutputParamValue(int index, std::int32_t value) override;
  void ParamsAdded(int first, int count) override;
  bool GetParamMenu(int index, int item, TParamMenuLine& line) override;
  void ParamMenuCommand(int index, int item) override;

 private:
  // Not owned. The module must outlive this object, and this object must outlive the updates it
  // queues in LatencyChanged, because they use `this`.
  TModularPlugin& module_;
};

}  // namespace meshlo
