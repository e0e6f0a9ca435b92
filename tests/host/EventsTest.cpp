#include "host/Events.h"

#include <gtest/gtest.h>

#include <string>

using namespace meshlo::host;

namespace {

/// Returns the frame, status and key of each message.
std::string Aligned(const std::vector<const char*>& events) {
  std::vector<const char*> words = {"render", "--out", "a.wav"};
  words.insert(words.end(), events.begin(), events.end());
  std::string text;
  for (const MidiEvent& event : AlignToBlocks(ParseOptions(words), 64, 1000).Midi) {
    char message[40];
    std::snprintf(message, sizeof message, "%d:%X,%d ", int(event.Frame), event.Message.Status, event.Message.Data1);
    text += message;
  }
  return text;
}

}  // namespace

TEST(Events, TakeEffectAtTheNearestStartOfABlock) {
  const struct {
    std::vector<const char*> Events;
    std::string Aligned;
  } cases[] = {
      {{"--note", "60,9,95,97"}, "64:90,60 192:80,60 "},
      // Drum notes can be this short. Each must sound, even if the next one follows immediately.
      {{"--note", "60,9,640,23"}, "640:90,60 704:80,60 "},
      {{"--midi", "640:993C0900", "--midi", "663:993C0000"}, "640:99,60 704:99,60 "},
      {{"--note", "60,9,640,23", "--note", "60,9,670,23"}, "640:90,60 704:80,60 704:90,60 768:80,60 "},
      // Playing a key again ends its previous note, whatever the order of the options. Raw messages are sent unchanged.
      {{"--note", "60,9,320,640", "--note", "60,9,64,512", "--note", "62,9,64,512"},
       "64:90,60 64:90,62 320:80,60 320:90,60 576:80,62 960:80,60 "},
      {{"--midi", "64:903C0900", "--midi", "320:903C0900", "--midi", "576:803C4000", "--midi", "960:803C4000"},
       "64:90,60 320:90,60 576:80,60 960:80,60 "},
      // No block starts at the end.
      {{"--note", "60,9,999,1"}, "960:90,60 "},
      {{"--note", "60,9,970,20", "--note", "62,9,995,2"}, "960:90,60 960:90,62 "},
      {{"--note", "60,9,900,99", "--midi", "1000:B0010000"}, "896:90,60 960:80,60 "},
      // A sampler must know which file to load before the sound starts.
      {{"--note", "60,9,0,64", "--midi", "9:C0050000"}, "-1:C0,5 0:90,60 64:80,60 "},
      // Notes and pedals are sent with the first block. The reset before it would release a pedal.
      {{"--midi", "0:B0407F00", "--midi", "0:B0077F00", "--midi", "0:A03C7F00"}, "-1:B0,7 0:B0,64 0:A0,60 "},
  };
  for (const auto& one : cases) EXPECT_EQ(Aligned(one.Events), one.Aligned);
}
