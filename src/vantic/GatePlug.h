/*
 * Puts one adapter on each side of a table-layout plug-in, so that the host and the plug-in each
 * see the interface they expect. The plug-in is given the host adapter and calls the host through
 * it, while the host holds the plug-in adapter and calls the plug-in through that. Method calls
 * are forwarded one to one, whereas data fields are copied, since reading a field cannot be
 * intercepted. The host adapter has to exist before the plug-in adapter, which takes it over at
 * construction and keeps it until DestroySelf.
 */
#pragma once

#include <memory>

#include "vantic/VanticPlug.h"

// Libraries that were built with other tools implement both interfaces as objects whose first word points to a table of
// functions, which take the object as their first argument. Our classes have exactly this layout, so such an object can
// be called through them. The two adapters handle the remaining differences.

namespace meshlo {

/// Passes the calls of a table-layout plug-in on to a host. Catches exceptions, which such a plug-in could not handle.
class TGateWrapperHost_AbiToNative final : public TVanticPlugHost {
 public:
  // Version is a field that the plug-in can read straight from this object, so it is copied. That
  // happens once; a later change in the host would not show here.
  explicit TGateWrapperHost_AbiToNative(TVanticPlugHost& host) : host_(host) { Version = host.Version; }

  // The position of each function in the table follows from the declarations in the base class,
  // not from the order of these overrides. Rearranging them here is harmless, but rearranging the
  // base would make a library call the wrong function. With override, a signature that drifts from
  // the base fails to compile.
  std::int64_t HandleMessage(std::int64_t tag, std::int64_t request, std::int64_t index, std::int64_t value) override;
  void NotifyParamChanged(std::int64_t tag, std::int32_t index, std::int32_t value) override;
  void ShowHint(std::int64_t tag, const char* text) override;
  void PanVolumeToLevelsInt(std::int32_t pan, float volume, float* left, float* right) override;
  void ReleaseVoice(std::int64_t voice) override;
  void DeleteVoice(std::int64_t voice, std::int64_t flags) override;
  std::int64_t HostVoiceEvent(std::int64_t voice, std::int64_t event, std::int64_t value, std::int64_t flags) override;
  void LockProcessing() override;
  void UnlockProcessing() override;
  void SendMIDIOut(std::int64_t tag, std::uint32_t message) override;
  void HostCall23(std::int64_t tag, std::uint32_t message) override;
  void AddMonoToStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                             float targetRight, float* currentLeft, float* currentRight) override;
  void AddStereoRamped(const float* source, float* destination, std::int32_t frames, float targetLeft,
                       float targetRight, float* currentLeft, float* currentRight) override;
  std::int64_t PromptText(std::int64_t tag, char* text, std::int64_t value, std::int64_t flags) override;
  std::int64_t HostCall27(std::int64_t index, std::int64_t value) override;
  std::int64_t HostCall28(std::int64_t index, std::int64_t value) override;
  std::int64_t GetSongTimeInt() override;
  double GetSongTime(std::int64_t value) override;
  std::int64_t HostCall31(std::int64_t value) override;
  void SendParamValueOut(std::int64_t tag, std::int32_t index, std::int32_t value) override;
  float* HostCall33(std::int32_t index) override;
  void HostCall34() override;
  void HostCall35() override;
  std::int64_t HostCall36(std::int64_t buffer, void* record) override;
  void RenderFromWaveTable(std::int32_t group, std::int32_t curve, float* destination, std::int32_t count, float a,
                           float b, float c) override;
  float* GetOutputBufferPtr(std::int32_t index) override;
  float* GetOutputBufferPtrEx(std::int64_t tag, std::int32_t index) override;
  std::int32_t ShowRenameDialog(std::int32_t x, std::int32_t y, const char* caption, char* name,
                                std::uint32_t* color) override;
  void HostCall41() override;
  void HostCall42() override;
  std::int64_t HostCall43(std::int64_t index, std::int64_t value, void* record) override;
  void PanVolumeToLevels(float pan, float volume, float* left, float* right) override;
  void LockVoices(std::int64_t tag) override;
  void UnlockVoices(std::int64_t tag) override;
  std::int64_t LockStatic(std::int64_t value) override;
  std::int64_t UnlockStatic(std::int64_t value) override;
  void GetInputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) override;
  void GetOutputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) override;
  std::int64_t CreateOutputVoice(TVoiceParams* params, std::int32_t output, std::int64_t plugVoice) override;
  void SendOutputNoteOff(std::int64_t voice) override;
  void ReleaseOutputVoice(std::int64_t voice) override;
  std::int64_t HostCall54() override;
  std::int64_t HostCall55(std::int64_t code, std::int64_t index, const char* text, char* buffer, std::int64_t a,
                          std::int64_t b, std::int64_t c, std::int64_t d, std::int64_t e) override;
  void SuspendProcessing() override;
  void ResumeProcessing() override;

 private:
  // Not owned. The host must outlive this adapter, as each call goes through this reference.
  TVanticPlugHost& host_;
};

/// Passes the calls of a host on to a table-layout plug-in. Owns the plug-in's host adapter; DestroySelf deletes the
/// plug-in and both adapters.
class TGateWrapperPlug_NativeToAbi final : public TVanticPlug {
 public:
  // Takes over the host adapter but only refers to the plug-in. The object must be created with
  // new, because DestroySelf ends with delete this.
  TGateWrapperPlug_NativeToAbi(TVanticPlug& plug, std::unique_ptr<TGateWrapperHost_AbiToNative> host);

  // The one call that ends the plug-in as well. Destroying the adapter in another way would free
  // the host adapter and leave the plug-in without it.
  void DestroySelf() override;
  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override;
  // This forward and those below run the plug-in directly, without an exception barrier and
  // without refreshing the copied fields. Only HandleMessage updates EditorHandle.
  void IdleTick() override { plug_.IdleTick(); }
  // The stream goes to the plug-in as it is, with no adapter around it, so the plug-in calls the
  // host's stream object directly.
  void SaveOrLoadState(IHostStream* stream, std::int32_t save) override { plug_.SaveOrLoadState(stream, save); }
  // The buffer is the host's, and the plug-in writes into it directly. No size goes along, so both
  // sides have to agree on one.
  std::int64_t GetItemName(std::int32_t section, std::int32_t index, std::int32_t value, char* buffer) override {
    return plug_.GetItemName(section, index, value, buffer);
  }
  std::int32_t HandleHostEvent(std::int32_t event, std::int32_t value, std::int32_t third) override {
    return plug_.HandleHostEvent(event, value, third);
  }
  std::int32_t AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) override {
    return plug_.AccessParam(index, value, flags);
  }
  void RenderEffect(const float* source, float* destination, std::int32_t frames) override {
    plug_.RenderEffect(source, destination, frames);
  }
  // The count is a reference to the host's own variable. If the plug-in lowers it from 512 to 300,
  // the host finds 300 there after the call; a copy made here would lose that.
  void RenderGenerator(float* destination, std::int32_t& frames) override {
    plug_.RenderGenerator(destination, frames);
  }
  // Hands the host's voice value to the plug-in and the plug-in's handle back to the host.
  // ReleaseVoice, KillVoice and VoiceSlot25 later pass that handle on untouched, so nothing about
  // voices is stored here.
  std::int64_t StartVoice(TVoiceParams* params, std::int64_t hostVoice) override {
    return plug_.StartVoice(params, hostVoice);
  }
  void ReleaseVoice(std::int64_t handle) override { plug_.ReleaseVoice(handle); }
  void KillVoice(std::int64_t handle) override { plug_.KillVoice(handle); }
  std::int64_t VoiceSlot25(std::int64_t handle, std::int64_t event, std::int64_t value, std::int64_t flags) override {
    return plug_.VoiceSlot25(handle, event, value, flags);
  }
  std::int64_t PlugSlot26(std::int64_t a, std::int64_t b, std::int64_t c) override { return plug_.PlugSlot26(a, b, c); }
  void OnTick() override { plug_.OnTick(); }
  void PlugSlot28() override { plug_.PlugSlot28(); }
  // Only the pointer is passed on, so the message has to stay valid until the plug-in returns.
  void ReceiveMIDI(const TMidiMessage* message) override { plug_.ReceiveMIDI(message); }
  void PlugSlot30(std::int64_t value) override { plug_.PlugSlot30(value); }
  std::int64_t OutputVoiceEvent(std::int64_t handle, std::int64_t event, std::int64_t value,
                                std::int64_t flags) override {
    return plug_.OutputVoiceEvent(handle, event, value, flags);
  }
  void KillOutputVoice(std::int64_t handle) override { plug_.KillOutputVoice(handle); }

 private:
  // A plain reference, which dangles once DestroySelf has ended the plug-in. Nothing may be
  // forwarded after that.
  TVanticPlug& plug_;
  // Never called from this class. It is held only to keep the adapter alive for as long as the
  // plug-in may use it.
  std::unique_ptr<TGateWrapperHost_AbiToNative> host_;
};

}  // namespace meshlo
