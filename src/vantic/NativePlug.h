#pragma once

#include "dsp/AudioRenderer.h"
#include "platform/LockFreeQueue.h"
#include "platform/Progress.h"
#include "vantic/HostText.h"
#include "vantic/PathManagerWrapper.h"
#include "vantic/RegisteredSideIO.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

class TControl;

/// The base of our own native plug-ins: what every one of them does with its host. Main thread, unless stated.
class TNativeVanticPlug : public TVanticPlug {
 public:
  TVanticPlugHost& Host;
  TAudioRenderer Renderer;
  TPathManagerWrapper PathManager{nullptr};
  String PluginFolder;  // the host's main folder
  TRegisteredSideIOList SideInputs{*this, SideIOKind::Inputs};
  TRegisteredSideIOList SideOutputs{*this, SideIOKind::Outputs};
  /// Any thread may post here. HandleEditorMessage gets what waits with the next UITick.
  TLFMsgHandler_MW EditorMessages{4};
  /// UITick goes on while the editor is hidden.
  bool KeepsTicking = false;

  TNativeVanticPlug(TVanticPlugHost& host, std::int64_t tag);
  virtual ~TNativeVanticPlug();
  TNativeVanticPlug(const TNativeVanticPlug&) = delete;
  TNativeVanticPlug& operator=(const TNativeVanticPlug&) = delete;

  /// Any thread. The host's dispatcher, in the name of this plug-in.
  std::int64_t Request(std::int64_t request, std::int64_t index = 0, std::int64_t value = 0) {
    return Host.HandleMessage(HostTag, request, index, value);
  }
  /// The same for requests that answer a text.
  String RequestText(std::int64_t request, std::int64_t index = 0, std::int64_t value = 0) {
    return TextAt(Request(request, index, value));
  }

  /// A hint for the host's hint bar. Prefixes are the host's own marks, as "^b^a".
  void ShowHint(StringView text, StringView prefix = {});
  void SendHostText(StringView text, StringView prefix = {});
  void ShowProgress(StringView text, int position, int total);
  /// The last progress text of this thread, with how far it is. A total of 0 leaves that out.
  void SendProgress(std::int32_t value, std::int32_t total);
  /// Tells the host how far long operations of this thread are, for as long as the answer lives.
  [[nodiscard]] ProgressScope PassProgressOn();
  /// A line for the host's log, in the name of this plug-in.
  void ReportPluginMessage(StringView message);

  /// Periodic work of the editor, while one is shown: between StartUITicks and EndUITicks.
  virtual void UITick() {}
  void GuardedUITick();
  virtual void HandleEditorMessage(const TLFFIFOMsg&) {}

  /// The parameter that a selector of the editor moves, -1 when it moves none. Controls say so by their tag.
  virtual std::int32_t AnswerIfTarget(const TControl& control) const;
  /// Another instance of the library goes. `isFirst`: this one is the first that stays.
  virtual void OtherInstanceDestroyed(const TNativeVanticPlug&, bool /*isFirst*/) {}
  /// "Name/", which stands before names that belong to this plug-in.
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
