#pragma once

namespace meshlo {

class TModularConnection;
class TModularIO;
class TModularModule;

/// Receives all changes of a graph, on the thread that makes the change. This can be the audio thread or a worker
/// inside a block: there, a listener must not take locks and has to pass its work on to the main thread.
class TModularMapListener {
 public:
  virtual ~TModularMapListener() = default;

  /// The modules, ports and connections are already deleted.
  virtual void MapDestroying() {}
  /// Called on the audio thread after the block. The owner of the graph may still hold the graph lock.
  virtual void MapLatencyChanged() {}
  virtual void ModuleAdded(TModularModule*) {}
  virtual void ModulePluginChanged(TModularModule*) {}
  virtual void ModuleIOsChanged(TModularModule*) {}
  virtual void IONameChanged(TModularIO*) {}
  virtual void ModuleNameChanged(TModularModule*) {}
  virtual void ModuleLatencyChanged(TModularModule*) {}
  virtual void ModuleRemoving(TModularModule*) {}
  virtual void Connected(TModularConnection*) {}
  /// The connection is no longer in any list. It is deleted after this call.
  virtual void Disconnecting(TModularConnection*) {}
  virtual void ModuleRenameRequested(TModularModule*) {}
};

/// Notifies the owner of a graph.
class TModularMapCallbackIf {
 public:
  virtual ~TModularMapCallbackIf() = default;

  /// Called after the processing order was computed again: on the audio thread, at the start of the next block and
  /// under the graph lock.
  virtual void OrderChanged() = 0;
};

}  // namespace meshlo
