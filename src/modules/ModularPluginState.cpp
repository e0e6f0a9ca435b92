#include <algorithm>

#include "hosting/OldPluginAdapter.h"
#include "modules/ModularPlugin.h"
#include "runtime/Scope.h"
#include "runtime/SpanStream.h"
#include "settings/Translation.h"

// The state of the plug-in, and states that it refused when the project was opened: a sampler may do so while the disk
// with its samples is missing. The project keeps both, so that neither the old settings nor later changes are lost.

namespace meshlo {

bool TModularPlugin::SaveRestorePluginState(TStream& stream, bool save) {
  if (!plugin_) return false;
  flagsChangedWhileRestoring_ = false;
  const During restoring(restoringState_, true);
  return plugin_->SaveRestoreState(stream, save);
}

void TModularPlugin::UpdatePluginState() {
  const During restoring(restoringState_, true);
  if (!plugin_) return;
  try {
    plugin_->UpdateState();
  } catch (const EForeignCode&) {
    HandleCrash();
    // The host may save the project while it shows the message. That has then rescued the settings.
    if (needsRescue_ && !RescueState()) throw;
  }
  if (plugin_->HasFailed()) HandleCrash();  // crashes while a preset is saved are reported only to the caller
  RescueState();
}

/// Reads the settings of a plug-in that has just crashed. HandleCrash queues the same work, but the host may save the
/// project before, and then exit. Returns false if there was nothing to rescue, or if that failed.
bool TModularPlugin::RescueState() {
  if (!needsRescue_ || !plugin_->RescueState()) return false;
  needsRescue_ = false;
  return true;
}

std::vector<TSharedBytes> TModularPlugin::GetPluginStates() const {
  if (!plugin_) return {};
  std::vector<TSharedBytes> states = refusedStates_;
  if (!stateAfterRefusal_ || *plugin_->State() != *stateAfterRefusal_) states.push_back(plugin_->State());
  return states;
}

/// Returns false if the state is not from a plug-in that this one replaces.
bool TModularPlugin::ApplyPredecessorState(const LoadInProgress& load, std::span<const std::byte> bytes) {
  TSpanStream state(bytes);
  TOldPluginAdapter adapter;
  TPluginID identity;
  if (load.LegacyName.empty() || !adapter.AdaptWrapperState(load.LegacyKind, load.LegacyName, state, identity, false) ||
      adapter.Params.empty()) {
    return false;
  }
  const int count = std::min<int>(plugin_->ParamCount, static_cast<int>(adapter.Params.size()));
  for (int i = 0; i < count; ++i) plugin_->SetParamValue(i, adapter.Params[static_cast<std::size_t>(i)], true, false);
  return true;
}

/// Returns whether the plug-in took the state. If it crashes, its module stays in the graph, but is silent.
bool TModularPlugin::ApplyState(const LoadInProgress& load, const TSharedBytes& state) {
  try {
    if (state->empty() || ApplyPredecessorState(load, *state)) return true;
    const During restoring(restoringState_, true);
    return !plugin_->HasFailed() && plugin_->RestoreState(state);
  } catch (const Exception& error) {
    if (quiet_) return false;
    Callback.LogMessage(FormatText(TranslateText(u"The state of \"%s\" could not be restored: %s"),
                                   {plugin_->DisplayName, error.Message()}));
    return false;
  }
}

/// Returns the button of the message box.
std::int64_t TModularPlugin::AskToRestoreState() {
  return Callback.MessageBox(
      FormatText(TranslateText(u"\"%s\" now accepts settings that it rejected before. Do you want to restore them, in "
                               u"place of the current settings? \"Cancel\" keeps both until the next time."),
                 {plugin_->DisplayName}),
      MessageStyle::ReplaceOrCancel);
}

/// Some plug-ins refuse every state. The oldest and the newest refused state are enough.
void TModularPlugin::KeepRefusedState(const TSharedBytes& state) {
  if (refusedStates_.size() > 1) refusedStates_.pop_back();
  refusedStates_.push_back(state);
}

/// The last state is the plug-in's own. The states before it were refused, and are tried again without repeating the
/// error messages.
void TModularPlugin::RestoreStates(const LoadInProgress& load) {
  if (load.States.empty()) return;
  const TSharedBytes& newest = load.States.back();
  for (const TSharedBytes& state : std::span(load.States).first(load.States.size() - 1)) {
    const During quiet(quiet_, true);
    const std::int64_t answer = ApplyState(load, state) ? AskToRestoreState() : 0;
    if (answer == MessageStyle::YesButton) return;
    if (answer != MessageStyle::NoButton) KeepRefusedState(state);
  }
  if (ApplyState(load, newest)) return;
  KeepRefusedState(newest);

  // The state that the plug-in has now is saved only after it has changed.
  const During quiet(quiet_, true);
  try {
    UpdatePluginState();
  } catch (const Exception&) {  // the plug-in provides no state
  }
  stateAfterRefusal_ = plugin_->State();
  if (*stateAfterRefusal_ == *newest) return;
  Callback.LogMessage(
      FormatText(TranslateText(u"\"%s\" rejected its saved settings. The project keeps them in addition to the new "
                               u"ones, and tries them again the next time it is opened."),
                 {plugin_->DisplayName}));
}

}  // namespace meshlo
