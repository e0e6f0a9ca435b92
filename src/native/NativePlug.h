#pragma once

#include "dsp/RenderRate.h"
#include "native/RegisteredSideIO.h"
#include "platform/LockFreeQueue.h"
#include "platform/Progress.h"
#include "vantic/HostText.h"
#include "vantic/PathManagerWrapper.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

class TControl;

/// The base of our own native plug-ins. It handles their communication with the host. Main thread, unless stated
/// otherwise.
class TNativeVanticPlug : public TVanticPlug {
 public:
  TVanticPlugHost& Host;
  TRenderRate RenderRate;
  TPathManagerWrapper PathManager{nullptr};
  String PluginFolder;  // the host's main folder
  TRegisteredSideIOList SideInputs{*this, SideIOKind::Inputs};
  TRegisteredSideIOList SideOutputs{*this, SideIOKind::Outputs};
  /// Messages that any thread may post for the editor. The next UI tick passes them to HandleEditorMessage.
  TMessageQueue EditorMessages{4};
  /// UITick continues while the editor is hidden.
  bool KeepsTicking = false;

  TNativeVanticPlug(TVanticPlugHost& host, std::int64_t tag);
  virtual ~TNativeVanticPlug();
  TNativeVanticPlug(const TNativeVanticPlug&) = delete;
  TNativeVanticPlug& operator=(const TNativeVanticPlug&) = delete;

  /// Sends a request to the host, with the tag of this plug-in. Any thread.
  std::int64_t Request(std::int64_t request, std::int64_t index = 0, std::int64_t value = 0) {
    return Host.HandleMessage(HostTag, request, index, value);
  }
  /// Like Request, for requests that return a string.
  String RequestText(std::int64_t request, std::int64_t index = 0, std::int64_t value = 0) {
    return TextAt(Request(request, index, value));
  }

  /// Shows a hint in the host's hint bar. Prefixes are control codes of the host, such as "^b^a".
  void ShowHint(StringView text, StringView prefix = {});
  void SendHostText(StringView text, StringView prefix = {});
  void ShowProgress(StringView text, int position, int total);
  /// Shows the last progress text of this thread, with the progress `value` of `total`. If `total` is 0, shows only the
  /// text.
  void SendProgress(std::int32_t value, std::int32_t total);
  /// Reports the progress of long operations on this thread to the host, as long as the returned object exists.
  [[nodiscard]] ProgressScope PassProgressOn();
  /// Writes a line that begins with the plug-in's name to the host's log.
  void ReportPluginMessage(StringView message);

  /// Does periodic work while the editor is shown, between StartUITicks and EndUITicks, or always with KeepsTicking.
  virtual void UITick() {}
  void GuardedUITick();
  virtual void HandleEditorMessage(const TQueuedMessage&) {}

  /// Returns the parameter that a selector in the editor controls, or -1 for none. By default, that is the control's
  /// tag.
  virtual std::int32_t GetControlledParam(const TControl& control) const;
  /// Called when another instance of the library is deleted. isFirst: this one is now the first instance.
  virtual void OtherInstanceDestroyed(const TNativeVanticPlug&, bool /*isFirst*/) {}
  /// Returns "Name/", the prefix of names that belong to this plug-in.
  String GetNamePath() const { return ToUtf16(Info->LongName) + u"/"; }

  void DestroySelf() override { delete this; }
  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override;
  void IdleTick() override {}
  std::int32_t HandleHostEvent(std::int32_t, std::int32_t, std::int32_t) override { return 0; }
  std::int64_t PlugSlot26(std::int64_t, std::int64_t, std::int64_t) override { return 0; }
  std::int64_t OutputVoiceEvent(std::int64_t, std::int64_t, std::int64_t, std::int64_t) override { return 0; }
  void KillOutputVoice(std::int64_t) override {}

 protected:
  void StartUITicks();
  void EndUITicks();

 private:
  bool inUITick_ = false;
};

}  // namespace meshlo
