/*
 * Renders and saves a project with one plug-in, links a parameter port to that plug-in in the
 * saved state, then renders the edited project with a value for that parameter and checks the
 * sound.
 */
#include "host/Render.h"

#include <gtest/gtest.h>

#include "plugin/SavedState.h"
#include "runtime/Streams.h"
#include "support/Paths.h"
#include "support/TemporaryFolder.h"
#include "support/WavSamples.h"

using namespace meshlo;

/// Some plug-ins finish restoring their state in a thread of their own, which replaces all values that were set before.
TEST(Render, SetsParametersAfterPluginsHaveRestoredTheirState) {
  const TemporaryFolder folder;
  const String project = folder.File(u"a.state"), sound = folder.File(u"a.wav");
  host::Options options;
  options.Out = ToUtf8(sound);
  options.Save = ToUtf8(project);
  options.Frames = 1;
  options.Add = {TestPluginFile("Loader")};
  ASSERT_TRUE(host::Render(options));

  TMemoryStream stream(ReadFile(project));
  TSavedState state = ReadSavedState(stream).value();
  state.Modules.at(0).Ports.Inputs.push_back({.Type = PortType::Param, .ID = 4711});
  state.Links = {{0, 4711}};
  TMemoryStream linked;
  WriteSavedState(linked, state);
  ReplaceFile(project, linked.Take());
  // The exchange makes the saved file the input and empties Save, so the second run does not write
  // the project again.
  options.State = std::exchange(options.Save, {});
  options.Add.clear();
  options.Params = {{.Frame = 0, .Index = 0, .Value = 1}};
  ASSERT_TRUE(host::Render(options));
  // The single frame gives two samples, one for each channel.
  EXPECT_EQ(ReadSamples(sound), std::vector<float>(2, 8));
}
