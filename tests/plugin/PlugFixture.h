/*
 * Gives each test a plug-in instance in a recording host, and passes states and audio through it.
 * States travel as byte strings that are wrapped in memory streams, so tests can compare or edit
 * them.
 */
#pragma once

#include <gmock/gmock.h>

#include <span>
#include <string>
#include <vector>

#include "platform/StreamAdapter.h"
#include "plugin/MeshloPlug.h"
#include "plugin/Units.h"
#include "support/RecordingHost.h"

/// An instance in a host that records all calls.
class PlugTest : public testing::Test {
 public:
  static void SetUpTestSuite() { meshlo::StartUnits(); }

  PlugTest() : Owner(new meshlo::TMeshloPlug(Host, 7)), Plug(*Owner) {}
  // The plug-in destroys itself here, while Host, a member, still exists.
  ~PlugTest() override { Plug.DestroySelf(); }

  static void LoadInto(meshlo::TMeshloPlug& plug, std::string_view state) {
    meshlo::TMemoryStream bytes(std::as_bytes(std::span(state)));
    meshlo::TStreamAdapter stream(bytes);
    // 0 loads, while the -1 in Save writes the state.
    plug.SaveOrLoadState(&stream, 0);
    EXPECT_EQ(stream.Release(), 0u) << "the plug-in kept the stream";
  }
  void Load(std::string_view state) { LoadInto(Plug, state); }
  std::string Save() {
    meshlo::TMemoryStream state;
    meshlo::TStreamAdapter stream(state);
    Plug.SaveOrLoadState(&stream, -1);
    return {reinterpret_cast<const char*>(state.Bytes().data()), state.Bytes().size()};
  }
  /// Renders a ramp of that many frames and returns source and destination.
  std::pair<std::vector<float>, std::vector<float>> Render(int frames) {
    std::vector<float> source(2 * std::size_t(frames));
    for (std::size_t i = 0; i < source.size(); ++i) source[i] = static_cast<float>(i + 1) / 1024;
    // The source stays at or below 1 for up to 512 frames, so a 99 left in the result shows a
    // sample that was not written.
    std::vector<float> destination(source.size(), 99);
    Plug.RenderEffect(source.data(), destination.data(), frames);
    return {source, destination};
  }

  RecordingHost Host;

 private:
  // Declared between Host and Plug because members are initialized in this order: the instance
  // needs the host, and the reference needs the instance.
  meshlo::TMeshloPlug* Owner;

 public:
  meshlo::TMeshloPlug& Plug;
};
