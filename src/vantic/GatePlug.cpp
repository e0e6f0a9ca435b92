/*
 * Carries calls in both directions between a host and a plug-in that follows the table layout.
 * What the plug-in asks of its host enters a TGateWrapperHost_AbiToNative method, which runs the
 * method of the same name on the real host inside Guarded, so that no exception travels back into
 * the library. What the host asks of the plug-in enters TGateWrapperPlug_NativeToAbi, whose plain
 * forwards are inline in the class; only the parts that also mirror fields or end lifetimes are
 * here. Neither adapter queues or locks anything itself: a call runs on the caller's thread and is
 * over when control returns.
 */
#include "vantic/GatePlug.h"

namespace meshlo {
namespace {

/// Calls our code for a library that cannot handle exceptions. Returns 0 if an exception was thrown.
template <class Function>
auto Guarded(Function function) noexcept -> decltype(function()) {
  try {
    // This also compiles for functions without a result, because C++ lets a void function return a
    // void expression. One template therefore serves both kinds of call.
    return function();
  } catch (...) {
    // Value-initialisation picks the fallback by return type: 0 for integers, 0.0 for double, a
    // null pointer for float*, and nothing for void. The handler must stay a catch-all, since
    // whatever passed it would hit the noexcept and end the program through std::terminate.
    return decltype(function())();
  }
}

}  // namespace

// The lambda may capture by reference, here and in the methods below, because Guarded runs it
// before the parameters go out of scope. A 0 that comes from a caught exception looks the same to
// the plug-in as a 0 that the host answered.
std::int64_t TGateWrapperHost_AbiToNative::HandleMessage(std::int64_t tag, std::int64_t request, std::int64_t index,
                                                         std::int64_t value) {
  return Guarded([&] { return host_.HandleMessage(tag, request, index, value); });
}

void TGateWrapperHost_AbiToNative::NotifyParamChanged(std::int64_t tag, std::int32_t index, std::int32_t value) {
  Guarded([&] { host_.NotifyParamChanged(tag, index, value); });
}

void TGateWrapperHost_AbiToNative::ShowHint(std::int64_t tag, const char* text) {
  Guarded([&] { host_.ShowHint(tag, text); });
}

// The levels come back through the two pointers, not as a result. After a caught exception they
// hold whatever the host had written up to then, possibly nothing new.
void TGateWrapperHost_AbiToNative::PanVolumeToLevelsInt(std::int32_t pan, float volume, float* left, float* right) {
  Guarded([&] { host_.PanVolumeToLevelsInt(pan, volume, left, right); });
}

void TGateWrapperHost_AbiToNative::ReleaseVoice(std::int64_t voice) {
  Guarded([&] { host_.ReleaseVoice(voice); });
}

void TGateWrapperHost_AbiToNative::DeleteVoice(std::int64_t voice, std::int64_t flags) {
  Guarded([&] { host_.DeleteVoice(voice, flags); });
}

std::int64_t TGateWrapperHost_AbiToNative::HostVoiceEvent(std::int64_t voice, std::int64_t event, std::int64_t value,
                                                          std::int64_t flags) {
  return Guarded([&] { return host_.HostVoiceEvent(voice, event, value, flags); });
}

// The adapter keeps no count of locks. Each call reaches the host directly, so matching it with
// UnlockProcessing stays the plug-in's duty.
void TGateWrapperHost_AbiToNative::LockProcessing() {
  Guarded([&] { host_.LockProcessing(); });
}

void TGateWrapperHost_AbiToNative::UnlockProcessing() {
  Guarded([&] { host_.UnlockProcessing(); });
}

void TGateWrapperHost_AbiToNative::SendMIDIOut(std::int64_t tag, std::uint32_t message) {
  Guarded([&] { host_.SendMIDIOut(tag, message); });
}

void TGateWrapperHost_AbiToNative::HostCall23(std::int64_t tag, std::uint32_t message) {
  Guarded([&] { host_.HostCall23(tag, message); });
}

// The two current levels travel as pointers, so anything the host stores there lands in the
// plug-in's own variables and is there for its next block. Copying them into locals here would cut
// that link.
void TGateWrapperHost_AbiToNative::AddMonoToStereoRamped(const float* source, float* destination, std::int32_t frames,
                                                         float targetLeft, float targetRight, float* currentLeft,
                                                         float* currentRight) {
  Guarded([&] {
    host_.AddMonoToStereoRamped(source, destination, frames, targetLeft, targetRight, currentLeft, currentRight);
  });
}

void TGateWrapperHost_AbiToNative::AddStereoRamped(const float* source, float* destination, std::int32_t frames,
                                                   float targetLeft, float targetRight, float* currentLeft,
                                                   float* currentRight) {
  Guarded(
      [&] { host_.AddStereoRamped(source, destination, frames, targetLeft, targetRight, currentLeft, currentRight); });
}

// The text pointer is not const, so the host can write into the plug-in's buffer. No size is
// passed as such, and the adapter checks none.
std::int64_t TGateWrapperHost_AbiToNative::PromptText(std::int64_t tag, char* text, std::int64_t value,
                                                      std::int64_t flags) {
  return Guarded([&] { return host_.PromptText(tag, text, value, flags); });
}

std::int64_t TGateWrapperHost_AbiToNative::HostCall27(std::int64_t index, std::int64_t value) {
  return Guarded([&] { return host_.HostCall27(index, value); });
}

std::int64_t TGateWrapperHost_AbiToNative::HostCall28(std::int64_t index, std::int64_t value) {
  return Guarded([&] { return host_.HostCall28(index, value); });
}

std::int64_t TGateWrapperHost_AbiToNative::GetSongTimeInt() {
  return Guarded([&] { return host_.GetSongTimeInt(); });
}

// The fallback after an exception is 0.0 here, as the return type is double.
double TGateWrapperHost_AbiToNative::GetSongTime(std::int64_t value) {
  return Guarded([&] { return host_.GetSongTime(value); });
}

std::int64_t TGateWrapperHost_AbiToNative::HostCall31(std::int64_t value) {
  return Guarded([&] { return host_.HostCall31(value); });
}

void TGateWrapperHost_AbiToNative::SendParamValueOut(std::int64_t tag, std::int32_t index, std::int32_t value) {
  Guarded([&] { host_.SendParamValueOut(tag, index, value); });
}

// A caught exception gives a null pointer, as in the two GetOutputBufferPtr methods, so a caller
// has to expect null from all three.
float* TGateWrapperHost_AbiToNative::HostCall33(std::int32_t index) {
  return Guarded([&] { return host_.HostCall33(index); });
}

void TGateWrapperHost_AbiToNative::HostCall34() {
  Guarded([&] { host_.HostCall34(); });
}

void TGateWrapperHost_AbiToNative::HostCall35() {
  Guarded([&] { host_.HostCall35(); });
}

std::int64_t TGateWrapperHost_AbiToNative::HostCall36(std::int64_t buffer, void* record) {
  return Guarded([&] { return host_.HostCall36(buffer, record); });
}

void TGateWrapperHost_AbiToNative::RenderFromWaveTable(std::int32_t group, std::int32_t curve, float* destination,
                                                       std::int32_t count, float a, float b, float c) {
  Guarded([&] { host_.RenderFromWaveTable(group, curve, destination, count, a, b, c); });
}

float* TGateWrapperHost_AbiToNative::GetOutputBufferPtr(std::int32_t index) {
  return Guarded([&] { return host_.GetOutputBufferPtr(index); });
}

float* TGateWrapperHost_AbiToNative::GetOutputBufferPtrEx(std::int64_t tag, std::int32_t index) {
  return Guarded([&] { return host_.GetOutputBufferPtrEx(tag, index); });
}

// Caption, name and color are handed on as the plug-in gave them, so changes that the host makes
// to the name or the color appear directly in the plug-in's memory.
std::int32_t TGateWrapperHost_AbiToNative::ShowRenameDialog(std::int32_t x, std::int32_t y, const char* caption,
                                                            char* name, std::uint32_t* color) {
  // Reduces the answer to exactly 0 or 1: an answer of 5 or -1 becomes 1, and 0 stays 0. A caught
  // exception also gives 0, so it reads like a plain no.
  return Guarded([&] { return std::int32_t(host_.ShowRenameDialog(x, y, caption, name, color) != 0); });
}

void TGateWrapperHost_AbiToNative::HostCall41() {
  Guarded([&] { host_.HostCall41(); });
}

void TGateWrapperHost_AbiToNative::HostCall42() {
  Guarded([&] { host_.HostCall42(); });
}

std::int64_t TGateWrapperHost_AbiToNative::HostCall43(std::int64_t index, std::int64_t value, void* record) {
  return Guarded([&] { return host_.HostCall43(index, value, record); });
}

void TGateWrapperHost_AbiToNative::PanVolumeToLevels(float pan, float volume, float* left, float* right) {
  Guarded([&] { host_.PanVolumeToLevels(pan, volume, left, right); });
}

void TGateWrapperHost_AbiToNative::LockVoices(std::int64_t tag) {
  Guarded([&] { host_.LockVoices(tag); });
}

void TGateWrapperHost_AbiToNative::UnlockVoices(std::int64_t tag) {
  Guarded([&] { host_.UnlockVoices(tag); });
}

std::int64_t TGateWrapperHost_AbiToNative::LockStatic(std::int64_t value) {
  return Guarded([&] { return host_.LockStatic(value); });
}

std::int64_t TGateWrapperHost_AbiToNative::UnlockStatic(std::int64_t value) {
  return Guarded([&] { return host_.UnlockStatic(value); });
}

// The record belongs to the plug-in and is passed on without being cleared first. Its contents
// after a caught exception are therefore those from before the call, plus anything the host had
// already stored.
void TGateWrapperHost_AbiToNative::GetInputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) {
  Guarded([&] { host_.GetInputBufferInfo(tag, index, record); });
}

void TGateWrapperHost_AbiToNative::GetOutputBufferInfo(std::int64_t tag, std::int32_t index, TBufferInfo* record) {
  Guarded([&] { host_.GetOutputBufferInfo(tag, index, record); });
}

// The plug-in's own voice value and the host's answer both pass unchanged, so the adapter needs no
// table that maps one to the other.
std::int64_t TGateWrapperHost_AbiToNative::CreateOutputVoice(TVoiceParams* params, std::int32_t output,
                                                             std::int64_t plugVoice) {
  return Guarded([&] { return host_.CreateOutputVoice(params, output, plugVoice); });
}

void TGateWrapperHost_AbiToNative::SendOutputNoteOff(std::int64_t voice) {
  Guarded([&] { host_.SendOutputNoteOff(voice); });
}

void TGateWrapperHost_AbiToNative::ReleaseOutputVoice(std::int64_t voice) {
  Guarded([&] { host_.ReleaseOutputVoice(voice); });
}

std::int64_t TGateWrapperHost_AbiToNative::HostCall54() {
  return Guarded([&] { return host_.HostCall54(); });
}

std::int64_t TGateWrapperHost_AbiToNative::HostCall55(std::int64_t code, std::int64_t index, const char* text,
                                                      char* buffer, std::int64_t a, std::int64_t b, std::int64_t c,
                                                      std::int64_t d, std::int64_t e) {
  return Guarded([&] { return host_.HostCall55(code, index, text, buffer, a, b, c, d, e); });
}

void TGateWrapperHost_AbiToNative::SuspendProcessing() {
  Guarded([&] { host_.SuspendProcessing(); });
}

void TGateWrapperHost_AbiToNative::ResumeProcessing() {
  Guarded([&] { host_.ResumeProcessing(); });
}

// Moving the unique_ptr changes only the owner, not the address of the host adapter, so a
// reference that the plug-in already holds to it stays valid.
TGateWrapperPlug_NativeToAbi::TGateWrapperPlug_NativeToAbi(TVanticPlug& plug,
                                                           std::unique_ptr<TGateWrapperHost_AbiToNative> host)
    : plug_(plug), host_(std::move(host)) {
  // These are plain fields, which a host reads without a call that could be forwarded, so the
  // adapter needs its own copies. HostTag and Info are taken once, here; EditorHandle is taken
  // again after each message.
  HostTag = plug.HostTag;
  Info = plug.Info;
  EditorHandle = plug.EditorHandle;
}

void TGateWrapperPlug_NativeToAbi::DestroySelf() {
  // The plug-in goes first, while its host adapter still exists, because it may call its host
  // while it shuts down. Deleting this object then frees the adapter through host_. No member may
  // be touched after that.
  plug_.DestroySelf();
  delete this;
}

std::int64_t TGateWrapperPlug_NativeToAbi::HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) {
  const std::int64_t answer = plug_.HandleMessage(id, index, value);
  // A message can make the plug-in open or close its editor, which changes its field but not the
  // copy here. The copy has to follow the call: taken before it, the host would see the handle
  // from before the message.
  EditorHandle = plug_.EditorHandle;
  return answer;
}

}  // namespace meshlo
