/*
 * Keeps a VST3 plug-in's parameter list, gives each parameter ID a stable index, and carries value
 * changes to the plug-in. SetParamValue hands a change to QueueParamChange, which sends it two
 * ways: into pendingChanges_ for processing, and into the parameter's slot, from which
 * FlushEditorParams passes it to the edit controller. inputLock_ guards the pending changes,
 * paramLock_ the slots and index maps. The controller is called without paramLock_, after copying
 * what the call needs.
 */
#include <algorithm>
#include <cmath>

#include "vst/Vst3Plugin.h"

namespace meshlo {

using namespace vst3;

// Reads the list before taking the lock, so that other threads do not wait for plug-in code. A
// negative count becomes 0. Values still waiting in the old slots are lost with them.
void TVST3Plugin::UpdateParameterList() {
  std::vector<ParamSlot> params;
  if (controller_) {
    GuardedCall([&] {
      params.resize(static_cast<std::size_t>(std::clamp(controller_->getParameterCount(), 0, PluginLimit::Params)));
      std::int32_t index = 0;
      for (ParamSlot& slot : params) controller_->getParameterInfo(index++, slot.Info);
    });
  }
  const std::scoped_lock lock(paramLock_);
  params_.swap(params);
  editorParamsPending_ = false;
  RebuildParamIndexMap();
}

void TVST3Plugin::RebuildParamIndexMap() {
  // An ID keeps its index even when its parameter disappears. If IDs 10, 20, 30 have indexes 0, 1,
  // 2 and the new list is 30, 40, then 30 stays at 2, 40 gets 3, indexes 0 and 1 have no slot, and
  // ParamCount is 4. The caller must hold paramLock_.
  slotOfIndex_.assign(slotOfIndex_.size(), -1);
  for (std::size_t slot = 0; slot < params_.size(); ++slot) {
    const auto [known, isNew] = indexOfId_.try_emplace(params_[slot].Info.id, static_cast<int>(slotOfIndex_.size()));
    if (isNew) slotOfIndex_.push_back(-1);
    int& place = slotOfIndex_[static_cast<std::size_t>(known->second)];
    // If the list contains an ID twice, its first slot wins.
    if (place < 0) place = static_cast<int>(slot);
  }
  ParamCount = static_cast<std::int32_t>(slotOfIndex_.size());
}

void TVST3Plugin::KeepParamIndexes(const TBaseAudioPlugin& other) {
  const auto* old = dynamic_cast<const TVST3Plugin*>(&other);
  const auto isKnown = [old](const ParamSlot& slot) { return old->indexOfId_.contains(slot.Info.id); };
  // The null check must come first, because isKnown dereferences the old plug-in. If the two share
  // no ID, this plug-in keeps its own indexes.
  if (!old || old->Record.ClassId != Record.ClassId || std::ranges::none_of(params_, isKnown)) return;
  const std::scoped_lock lock(paramLock_);
  indexOfId_ = old->indexOfId_;
  // Only the size matters, because new IDs are numbered from there. The rebuild resets the entries
  // themselves.
  slotOfIndex_.resize(old->slotOfIndex_.size());
  indexesInUse_ = old->indexesInUse_;
  RebuildParamIndexMap();
}

// The pointer leads into params_, so use it only while holding paramLock_. Null means that the
// index is out of range or its parameter is no longer in the list.
TVST3Plugin::ParamSlot* TVST3Plugin::SlotOf(int index) {
  if (index < 0 || static_cast<std::size_t>(index) >= slotOfIndex_.size()) return nullptr;
  const int slot = slotOfIndex_[static_cast<std::size_t>(index)];
  return slot < 0 ? nullptr : &params_[static_cast<std::size_t>(slot)];
}

int TVST3Plugin::ParamIndexOf(ParamID id) {
  const std::scoped_lock lock(paramLock_);
  const auto found = indexOfId_.find(id);
  return found == indexOfId_.end() ? -1 : found->second;
}

bool TVST3Plugin::FindParam(int index, ParameterInfo& info) {
  const std::scoped_lock lock(paramLock_);
  const ParamSlot* slot = SlotOf(index);
  if (slot) info = slot->Info;
  return slot != nullptr;
}

String TVST3Plugin::GetParamName(int index) {
  ParameterInfo info;
  return FindParam(index, info) ? TextOf(info.title) : String();
}

String TVST3Plugin::GetParamLabel(int index) {
  ParameterInfo info;
  return FindParam(index, info) ? TextOf(info.units) : String();
}

float TVST3Plugin::GetParamValue(int index) {
  ParamID id;
  {
    const std::scoped_lock lock(paramLock_);
    const ParamSlot* slot = SlotOf(index);
    if (!slot) return 0;
    // The controller has the old value until FlushEditorParams runs, so the waiting one is
    // returned.
    if (slot->Pending) return static_cast<float>(slot->EditorValue);
    id = slot->Info.id;
  }
  return static_cast<float>(GuardedCall([&] { return controller_->getParamNormalized(id); }));
}

String TVST3Plugin::GetParamDisplayFor(int index, float value) {
  ParameterInfo info;
  if (!FindParam(index, info)) return {};
  TVST3Text answer;
  const tresult result = GuardedCall([&] { return controller_->getParamStringByValue(info.id, value, answer.Text); });
  return result == kResultOk ? TextOf(answer.Text) : String();
}

std::int32_t TVST3Plugin::GetParamFlags(int index) {
  ParameterInfo info;
  if (!FindParam(index, info)) return 0;
  std::int32_t flags = info.flags & kIsReadOnly ? ParamFlag::ReadOnly : 0;
  if (info.flags & kIsBypass) flags |= ParamFlag::Bypass;
  if (info.flags & kIsProgramChange) flags |= ParamFlag::SelectsProgram;
  const bool isOrdinary = info.flags & kCanAutomate && !(info.flags & kIsHidden);
  if (!isOrdinary && midiParamIds_.contains(info.id)) flags |= ParamFlag::FollowsMidi;
  if (info.flags & kCanAutomate) flags |= ParamFlag::Automatable | (info.flags & kIsBypass ? 0 : ParamFlag::Plain);
  return flags;
}

// An unknown ID gives index -1, for which the flags are 0, so the answer is false.
bool TVST3Plugin::FollowsMidi(ParamID id) { return GetParamFlags(ParamIndexOf(id)) & ParamFlag::FollowsMidi; }

void TVST3Plugin::SetParamValue(int index, float value, bool /*updateEditor*/, bool report) {
  ParameterInfo info;
  if (!std::isfinite(value) || !FindParam(index, info) || info.flags & kIsReadOnly) return;
  QueueParamChange(info.id, 0, value);
  if (report) Host().ParamChanged(index, value);
}

void TVST3Plugin::QueueParamChange(ParamID id, int frameOffset, double value, bool ownFrame) {
  {
    const std::scoped_lock lock(inputLock_);
    std::int32_t index;
    IParamValueQueue* queue = pendingChanges_->addParameterData(id, index);
    // A plug-in accepts one value per parameter and frame, and applies it before that frame's notes. It may apply the
    // parameters of a frame in the order in which they first changed in the block. Parameters that change again after a
    // change with its own frame therefore share the next frame.
    if (ownFrame || (isLastFrameTaken_ && queue->getPointCount() > 0)) {
      constexpr int maxDelay = 512;  // Further changes share a frame. Thousands would delay the next note audibly.
      // With frameOffset 0, a lastFrame_ of 0 becomes 1, then 2, and so on up to 512, where it
      // stays. With frameOffset 100 and a lastFrame_ of 5, it jumps to 100.
      lastFrame_ = std::max(frameOffset, lastFrame_ < frameOffset + maxDelay ? lastFrame_ + 1 : lastFrame_);
      isLastFrameTaken_ = ownFrame;
    }
    queue->addPoint(std::max(frameOffset, lastFrame_), value, index);
  }
  QueueEditorValue(id, value);
}

void TVST3Plugin::QueueEditorValue(ParamID id, double value) {
  const std::scoped_lock lock(paramLock_);
  const auto known = indexOfId_.find(id);
  if (known == indexOfId_.end()) return;
  if (ParamSlot* slot = SlotOf(known->second)) {
    slot->EditorValue = value;
    slot->Pending = true;
    editorParamsPending_ = true;
  }
}

void TVST3Plugin::FlushEditorParams() {
  // Clears the flag before reading the slots, so that a change arriving meanwhile sets it again
  // and is sent by the next call.
  if (!editorParamsPending_.exchange(false) || !controller_) return;
  std::vector<std::pair<ParamID, double>> changes;
  changes.reserve(static_cast<std::size_t>(ParamCount));
  {
    const std::scoped_lock lock(paramLock_);
    for (ParamSlot& slot : params_) {
      if (std::exchange(slot.Pending, false)) changes.emplace_back(slot.Info.id, slot.EditorValue);
    }
  }
  for (const auto& change : changes) GuardedCall([&] { controller_->setParamNormalized(change.first, change.second); });
}

/// Drops the changes that have not reached the plug-in yet, because a state is being loaded that replaces them. The
/// pitch wheel and pedals are not part of the state, so their last positions must still arrive.
void TVST3Plugin::DropParamChanges() {
  {
    // FollowsMidi takes paramLock_ while inputLock_ is held. Code that holds paramLock_ must
    // therefore not wait for inputLock_, or the two could deadlock.
    const std::scoped_lock lock(inputLock_);
    pendingChanges_->KeepIf([this](IParamValueQueue& queue) { return FollowsMidi(queue.getParameterId()); });
  }
  const std::scoped_lock lock(paramLock_);
  for (ParamSlot& slot : params_) slot.Pending = slot.Pending && FollowsMidi(slot.Info.id);
}

}  // namespace meshlo
