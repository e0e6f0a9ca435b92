#include "host/HostObject.h"

#include <gmock/gmock.h>

using namespace meshlo::host;

TEST(HostObject, ShowsHintsWithoutTheirMarks) {
  HostObject host;
  std::string shown;
  host.Hint = [&](const std::string& text) { shown = text; };
  const std::pair<const char*, const char*> cases[] = {
      {"Main Output", "Main Output"},       {"^b^a50%", "50%"},     {"^.kScanning", "Scanning (50%)"},
      {"^^Escape^Close", "Close (Escape)"}, {"^^Escape", "Escape"}, {nullptr, ""},
  };
  for (const auto& [hint, text] : cases) {
    host.ShowHint(0, hint);
    EXPECT_EQ(shown, text);
  }
}
