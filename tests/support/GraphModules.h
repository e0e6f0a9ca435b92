#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

#include "graph/ModularMap.h"

/// A module with stereo audio ports, which calls `Work` for each block. Without `Work`, it copies its first input to
/// all outputs.
class TestModule : public meshlo::TModularModule {
 public:
  std::function<void(TestModule&, std::uint32_t frames)> Work;

  TestModule(meshlo::TModularMap* map, meshlo::StringView name, int inputs = 1, int outputs = 1)
      : TModularModule(map, name) {
    for (int i = 0; i < inputs; ++i) {
      AddIO(std::make_unique<meshlo::TModularInput>(this, u"In", meshlo::PortType::Audio, 2));
    }
    for (int i = 0; i < outputs; ++i) {
      AddIO(std::make_unique<meshlo::TModularOutput>(this, u"Out", meshlo::PortType::Audio, 2));
    }
  }

  void Process(std::uint32_t frames) override {
    if (Work) {
      Work(*this, frames);
      return;
    }
    for (meshlo::TModularOutput* output : ActiveOutputs) {
      if (!ActiveInputs.empty()) std::copy_n(ActiveInputs[0]->Buffer(), 2 * frames, output->Buffer());
      output->FramesWritten = ActiveInputs.empty() ? 0 : frames;
    }
  }

  meshlo::TModularInput& In(std::size_t index = 0) { return *AllInputs.at(index); }
  meshlo::TModularOutput& Out(std::size_t index = 0) { return *AllOutputs.at(index); }
};

/// A graph with one host input and one host output, which the test fills and reads.
class TestGraph {
 public:
  meshlo::TModularMap Map;

  explicit TestGraph(std::uint32_t blockSize = 64, meshlo::TModularMapCallbackIf* callback = nullptr)
      : Map(callback, u"Host") {
    Map.SetSampleRate(44100);
    Map.SetBlockSize(blockSize);
    Map.AddHostPort(std::make_unique<meshlo::TModularOutput>(Map.FromNode.get(), u"Input", meshlo::PortType::Audio, 2));
    Map.AddHostPort(std::make_unique<meshlo::TModularInput>(Map.ToNode.get(), u"Output", meshlo::PortType::Audio, 2));
  }

  meshlo::TModularOutput& HostIn() { return *Map.FromNode->AllOutputs.front(); }
  meshlo::TModularInput& HostOut() { return *Map.ToNode->AllInputs.front(); }

  TestModule& Add(meshlo::StringView name = u"Module", int inputs = 1, int outputs = 1) {
    auto module = std::make_unique<TestModule>(&Map, name, inputs, outputs);
    return static_cast<TestModule&>(*Map.AddModule(std::move(module)));
  }

  /// Processes one block in which both channels have the given samples. Returns the left channel of the host output.
  std::vector<float> Process(const std::vector<float>& samples) {
    const std::scoped_lock hold(Map.Lock());
    for (std::size_t i = 0; i < samples.size(); ++i) {
      HostIn().Buffer()[2 * i] = HostIn().Buffer()[2 * i + 1] = samples[i];
    }
    HostIn().FramesWritten = static_cast<std::uint32_t>(samples.size());
    Map.Process(static_cast<std::uint32_t>(samples.size()));
    std::vector<float> left(samples.size());
    for (std::size_t i = 0; i < left.size(); ++i) left[i] = HostOut().Buffer()[2 * i];
    return left;
  }
};
