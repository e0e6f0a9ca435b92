#pragma once

#include "runtime/Text.h"

namespace meshlo {

class TModularConnection;
class TModularIO;
class TModularModule;

/// Learns of every change of a graph, on the thread that made it. That can be the audio thread or a worker, inside a
/// block: a listener takes no lock there and hands work to the main thread.
class TModularMapListener {
 public:
  virtual ~TModularMapListener() = default;

  /// The modules, ports and connections are gone.
  virtual void MapDestroying() {}
  /// Audio thread, after the block. The graph's owner may hold the graph lock.
  virtual void MapLatencyChanged() {}
  virtual void ModuleAdded(TModularModule*) {}
  virtual void ModulePluginChanged(TModularModule*) {}
  virtual void ModuleIOsChanged(TModularModule*) {}
  virtual void IONameChanged(TModularIO*) {}
  virtual void ModuleNameChanged(TModularModule*) {}
  virtual void ModuleLatencyChanged(TModularModule*) {}
  virtual void ModuleRemoving(TModularModule*) {}
  virtual void Connected(TModularConnection*) {}
  /// The connection is in no list any more and is freed afterwards.
  virtual void Disconnecting(TModularConnection*) {}
  virtual void ModuleEditorChanged(TModularModule*) {}
};

/// What a graph asks of its owner.
class TModularMapCallbackIf {
 public:
  virtual ~TModularMapCallbackIf() = default;

  /// The processing order was computed anew. Audio thread, at the start of the next block, under the graph lock.
  virtual void OrderChanged() = 0;
};

}  // namespace meshlo
