/*
 * Checks how the graph behaves under real-time conditions: blocks must not allocate once warmed
 * up, edits from another thread must leave unrelated audio intact, and work must move to worker
 * threads when it pays off. The tests either call Process themselves or let an audio thread run it
 * while the main thread edits. Values shared with modules are atomic, guarded by the graph's lock,
 * or changed between blocks while no module runs.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>

#include "support/AllocationCounter.h"
#include "support/AudioThread.h"
#include "support/GraphModules.h"
#include "support/Sanitizer.h"

// Blocks run on an audio thread while the main thread edits the graph.

using namespace meshlo;

namespace {

/// Builds two layers of modules, some with a latency, that exchange audio and events.
void BuildBusyGraph(TestGraph& graph) {
  std::vector<TestModule*> sources;
  for (int i = 0; i < 8; ++i) {
    TestModule& module = graph.Add();
    module.AddIO(CreateModularEventIO(&module, u"Events", false));
    // Gives latencies of 0, 50 and 100 frames in turn. Every module of the second layer reads all
    // eight sources, so its inputs mix connections with different delays.
    module.SetOwnLatency(i % 3 * 50);
    graph.HostIn().ConnectTo(&module.In());
    module.Work = [](TestModule& self, std::uint32_t frames) {
      std::copy_n(self.In().Buffer(), 2 * frames, self.Out().Buffer());
      self.Out().FramesWritten = frames;
      // Each event input receives 8 * 20 = 160 messages per block, so event buffers have to grow
      // in the first blocks and not later.
      for (int event = 0; event < 20; ++event) self.Out(1).Events.AddMIDIMessage(0, 0x90, 60, 100);
    };
    sources.push_back(&module);
  }
  for (int i = 0; i < 8; ++i) {
    TestModule& module = graph.Add();
    module.AddIO(CreateModularEventIO(&module, u"Events", true));
    for (TestModule* source : sources) {
      source->Out(0).ConnectTo(&module.In(0));
      source->Out(1).ConnectTo(&module.In(1));
    }
    module.Out().ConnectTo(&graph.HostOut());
  }
}

void BusyFor(std::chrono::microseconds time) {
  const auto end = std::chrono::steady_clock::now() + time;
  while (std::chrono::steady_clock::now() < end) {
  }
}

}  // namespace

TEST(RealTime, AllocatesNothingAfterTheFirstBlocks) {
  TestGraph graph(512);
  BuildBusyGraph(graph);
  graph.Map.SetMeasuring(true);
  const auto blocks = [&] {
    for (int i = 0; i < 50; ++i) {
      graph.Map.Process(i % 2 ? 512 : 100);
      graph.Map.Tick();
      graph.Map.ComputeCPUFigures(1);
    }
  };
  // The uncounted first run lets buffers reach their final size. It alternates between both block
  // lengths, just like the counted run.
  blocks();
  EXPECT_EQ(CountAllocations(blocks), 0u);
}

TEST(RealTime, LongerDelaysAllocateNothingInTheNextBlock) {
  TestGraph graph(512);
  BuildBusyGraph(graph);
  const auto block = [&] { graph.Map.Process(512); };
  for (int i = 0; i < 50; ++i) block();
  for (int edit = 1; edit < 4; ++edit) {
    // A module with a long latency joins the sources of an input. The connections of all other sources now need delays.
    TestModule& late = graph.Add();
    late.SetOwnLatency(5000 * edit);
    graph.HostIn().ConnectTo(&late.In());
    // Modules 0 to 7 are the sources, so index 8 is the first module that mixes them.
    late.Out().ConnectTo(&static_cast<TestModule&>(*graph.Map.Modules()[8]).In());
    // Memory for the longer delays must be obtained during the edit, on the editing thread,
    // because the block that follows may not allocate.
    EXPECT_EQ(CountAllocations(block), 0u) << "a new connection";
    late.SetOwnLatency(8000 * edit);
    graph.Map.ApplyChanges();
    EXPECT_EQ(CountAllocations(block), 0u) << "a longer latency";
    graph.HostIn().DisconnectAt(0);
    EXPECT_EQ(CountAllocations(block), 0u) << "a removed connection";
  }
}

TEST(RealTime, EditsDoNotDisturbOtherConnections) {
  // A ramp passes through a delayed connection that is never edited, while everything else changes all the time. Some
  // of the other modules read the ramp, too, with ever longer delays.
  TestGraph graph(64);
  TestModule& late = graph.Add(u"Late");
  late.SetOwnLatency(100);
  TestModule& ramp = graph.Add(u"Ramp", 0);
  TestModule& witness = graph.Add(u"Witness", 2, 0);
  late.Out().ConnectTo(&witness.In(0));
  ramp.Out().ConnectTo(&witness.In(1));
  float next = 1;
  ramp.Work = [&](TestModule& self, std::uint32_t frames) {
    // Counts from 1 to 1000000 and then starts again at 1. Floats hold all these whole numbers
    // exactly, so the witness can compare them without a tolerance.
    for (std::uint32_t i = 0; i < 2 * frames; i += 2) self.Out().Buffer()[i] = next, next += next < 1e6f ? 1 : 1 - 1e6f;
    self.Out().FramesWritten = frames;
  };
  std::atomic<int> gaps{0};
  float last = 0;
  witness.Work = [&](TestModule& self, std::uint32_t frames) {
    for (std::uint32_t i = 0; i < 2 * frames; i += 2) {
      const float value = self.In(1).Buffer()[i];
      // Each value must be one more than the last, except at the restart from 1000000 to 1. Zeros
      // before the first value are the silent start of the delay. Once the ramp has arrived, a
      // zero or a repeated value counts as a gap.
      if (last != 0 && value != last + 1 && !(last == 1e6f && value == 1)) ++gaps;
      last = value;
    }
  };

  AudioThread audio([&] { graph.Process(std::vector<float>(64, 0.5f)); });
  for (int i = 0; i < 300; ++i) {
    TestModule& added = graph.Add(u"Added", 2, 2);
    added.SetOwnLatency(i % 7);
    graph.HostIn().ConnectTo(&added.In());
    if (i % 20 == 0) {
      TestModule& later = graph.Add(u"Later");
      later.SetOwnLatency(100 * i);
      later.Out().ConnectTo(&added.In(1));
      ramp.Out().ConnectTo(&added.In(1));
    }
    TModularConnection* connection = added.Out().ConnectTo(&graph.HostOut());
    connection->Gain = 0.25f;
    connection->Muted = i % 2;
    added.AddIO(CreateModularEventIO(&added, u"Event", true));
    if (i % 10 == 0) audio.Await(1);
    added.In(0).SetEnabled(false);
    added.UpdateIOActive(&added.In(0));
    added.DeleteIO(&added.Out(1));
    added.SetThreaded(i % 3);
    graph.Map.SetThreadingEnabled(i % 5);
    if (i % 50 == 0) graph.Map.SetBlockSize(64 + i);
    graph.Map.SetMeasuring(i % 2);
    // Every third module stays, so the graph also keeps growing during the test.
    if (i % 3) graph.Map.RemoveModule(&added);
  }
  audio.Await(2);
  EXPECT_EQ(gaps, 0);
}

TEST(RealTime, WorkersMayLockTheGraph) {
  // Modules lock the graph inside the block while the main thread tries to lock it, too.
  TestGraph graph;
  std::atomic<int> calls{0};
  int inside = 0;
  for (int i = 0; i < 6; ++i) {
    graph.Add().Work = [&](TestModule& self, std::uint32_t) {
      BusyFor(std::chrono::microseconds(100));
      const std::scoped_lock hold(self.Map->Lock());
      // Locks a second time on the same thread, which would hang if the lock were not recursive.
      const std::scoped_lock again(self.Map->Lock());
      // The counter is a plain integer because the lock guards it. A value above 1 would mean that
      // two threads held the lock at once.
      EXPECT_EQ(++inside, 1);
      ++calls;
      --inside;
    };
  }
  AudioThread audio([&] { graph.Map.Process(64); });
  for (int i = 0; i < 1000; ++i) graph.Map.RemoveModule(&graph.Add());
  audio.Await(2);
  EXPECT_GT(calls, 6);
}

TEST(RealTime, KeepsManySmallModulesOnOneThread) {
  if (IsSanitized) GTEST_SKIP() << "sanitizers make all modules slow";
  // Moving small modules to workers takes longer than the modules themselves, and makes them look slow enough for
  // workers.
  TestGraph graph(512);
  const auto caller = std::this_thread::get_id();
  std::atomic<int> elsewhere{0};
  for (int i = 0; i < 256; ++i) {
    graph.Add().Work = [&](TestModule& self, std::uint32_t frames) {
      self.Out().FramesWritten = frames;
      if (std::this_thread::get_id() != caller) ++elsewhere;
    };
  }
  int quietBlocks = 0;
  for (int block = 0; block < 20000 && quietBlocks < 10; ++block) {
    elsewhere = 0;
    graph.Map.Process(512);
    // Modules may go to workers at first, while the graph still learns how long they take. What
    // counts is that ten blocks in a row eventually stay on the calling thread.
    quietBlocks = elsewhere ? 0 : quietBlocks + 1;
  }
  EXPECT_EQ(quietBlocks, 10);
}

TEST(RealTime, MovesSlowModulesToWorkers) {
  if (std::thread::hardware_concurrency() < 2) GTEST_SKIP() << "needs a second core";
  TestGraph graph;
  const auto caller = std::this_thread::get_id();
  std::atomic<int> elsewhere{0};
  std::chrono::microseconds work{0};
  for (int i = 0; i < 4; ++i) {
    graph.Add().Work = [&](TestModule&, std::uint32_t) {
      std::this_thread::sleep_for(work);  // a sleeping thread lets the workers run even on a busy machine
      if (std::this_thread::get_id() != caller) ++elsewhere;
    };
  }
  for (int block = 0; block < 100; ++block) graph.Map.Process(64);
  elsewhere = 0;
  // The modules were instant for 100 blocks, so the graph has to notice that they have become
  // slow. Changing the duration here needs no lock, as no block is running.
  work = std::chrono::microseconds(200);
  for (int block = 0; block < 1000 && elsewhere == 0; ++block) graph.Map.Process(64);
  EXPECT_GT(elsewhere, 0);
}

TEST(RealTime, RethrowsWorkerExceptionsInTheCaller) {
  TestGraph graph;
  std::atomic<int> running{0};
  bool fail = true;
  for (int i = 0; i < 4; ++i) {
    graph.Add().Work = [&, i](TestModule&, std::uint32_t) {
      ++running;
      BusyFor(std::chrono::microseconds(200));
      --running;
      // Modules 1 and 3 both throw, but the caller can receive just one exception. The counter
      // drops before the throw, so a value above 0 after the block means that Process returned
      // while a module was still working.
      if (fail && i % 2) throw std::runtime_error("module");
    };
  }
  for (int block = 0; block < 20; ++block) {
    EXPECT_THROW(graph.Map.Process(64), std::runtime_error);
    EXPECT_EQ(running, 0) << "a worker still runs";
  }
  fail = false;
  // The earlier failures must leave the graph and its workers usable.
  EXPECT_NO_THROW(graph.Map.Process(64));
}
