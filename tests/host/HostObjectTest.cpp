/*
 * Checks how HostObject turns the raw hints and messages of a plug-in into the text that its
 * callbacks receive.
 */
#include "host/HostObject.h"

#include <gtest/gtest.h>

using namespace meshlo::host;

TEST(HostObject, ShowsHintsWithoutTheirMarks) {
  HostObject host;
  std::string shown;
  host.Hint = [&](const std::string& text) { shown = text; };
  // All cases share one host, and their order matters: the 50% of the second case is shown again
  // behind Scanning in the third.
  const std::pair<const char*, const char*> cases[] = {
      {"Main Output", "Main Output"},       {"^b^a50%", "50%"},     {"^.kScanning", "Scanning (50%)"},
      {"^^Escape^Close", "Close (Escape)"}, {"^^Escape", "Escape"}, {nullptr, ""},
  };
  for (const auto& [hint, text] : cases) {
    host.ShowHint(0, hint);
    EXPECT_EQ(shown, text);
  }
}

TEST(HostObject, RemovesSendersFromMessages) {
  HostObject host;
  std::string shown;
  host.Message = [&](const std::string& text) { shown = text; };
  // The repeated senders in front are removed, but Reverb, the last one, stays.
  const char* const text = "Meshlo says: Meshlo says: Vantic Wrapper says: Reverb says: No disk.";
  host.HandleMessage(0, meshlo::HostRequest::PluginMessage, 0, reinterpret_cast<std::intptr_t>(text));
  EXPECT_EQ(shown, "Reverb says: No disk.");
  host.HandleMessage(0, meshlo::HostRequest::PluginMessage, 0,
                     reinterpret_cast<std::intptr_t>("Meshlo says: SetCurrentPreset(2)"));
  EXPECT_EQ(shown, "Reverb says: No disk.") << "names of calls are only logged";
}
