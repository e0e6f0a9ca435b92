/*
 * Runs one plug-in instance against a recording host, and lets tests load and save its state and
 * render sound. The host is declared before the instance, and the destructor body ends the
 * instance while the host still exists.
 */
#pragma once

#include <gmock/gmock.h>

#include <span>
#include <string>
#include <vector>

#include "core/shell/TestPlug.h"
#include "core/shell/Units.h"
#include "host/HostServices.h"
#include "support/RecordingHost.h"

/// One instance in a host that records what it is asked.
class PlugTest : public testing::Test {
 public:
  static void SetUpTestSuite() { meshlo::StartUnits(); }

  PlugTest() : Owner(new meshlo::TTestPlug(Host, 7)), Plug(*Owner) {}
  ~PlugTest() override { Plug.DestroySelf(); }

  void Load(std::string_view state) {
    meshlo::host::HostStream stream(std::as_bytes(std::span(state)));
    Plug.SaveOrLoadState(&stream, 0);
    // One reference left shows that the instance kept none to this stream, which ends with the
    // function.
    EXPECT_EQ(stream.References(), 1u);
  }
  std::string Save() {
    meshlo::host::HostStream stream;
    Plug.SaveOrLoadState(&stream, -1);
    const auto bytes = stream.Bytes();
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }
  /// Renders a ramp of that many frames and returns source and destination.
  std::pair<std::vector<float>, std::vector<float>> Render(int frames) {
    std::vector<float> source(2 * std::size_t(frames));
    for (std::size_t i = 0; i < source.size(); ++i) source[i] = static_cast<float>(i + 1) / 1024;
    // The fill of 99 makes a value that RenderEffect leaves unwritten, or only adds to, stand out.
    std::vector<float> destination(source.size(), 99);
    Plug.RenderEffect(source.data(), destination.data(), frames);
    return {source, destination};
  }

  RecordingHost Host;

 private:
  meshlo::TTestPlug* Owner;

 public:
  meshlo::TTestPlug& Plug;
};
