/*
 * Keeps the name of a sample file and its settings, and calls OnProcessed, if set, after each
 * change; a missing file changes nothing.
 */
#include "audio/ChannelSample.h"

#include "platform/Files.h"

namespace meshlo {

bool TChannelSample::LoadSample(StringView fileName) {
  if (!FileExistsNotDir(fileName)) return false;
  fileName_ = fileName;
  Changed();
  return true;
}

bool TChannelSample::RemoveSample() {
  fileName_.clear();
  Changed();
  return true;
}

void TChannelSample::LoadFromRecord(const TSave_ChannelSampleParams& params) {
  params_ = params;
  Changed();
}

void TChannelSample::Changed() {
  if (OnProcessed) OnProcessed();
}

}  // namespace meshlo
