#pragma once

#include <cstdint>
#include <mutex>

#include "editor/GraphEditor.h"
#include "runtime/Text.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

class TModularIO;
class TModularMap;
class TPathManagerWrapper;

/// Options for adding a module from a file.
struct TPluginLoadParams {
  String FileName;  // a state file, or a program file of the maker's sampler
  TScenePoint Place;
  TModularIO* ConnectPort = nullptr;  // connected to the new module
  TModularIO* SecondPort = nullptr;   // a second port, such as the other end of the wire that the module is put into
  bool SkipOwnPresets = false;        // refuse states of Meshlo itself
  bool CaptionFromFileName = true;
  bool NoAutoConnect = false;
};

/// Whether a requested VST plug-in is added as an effect or as a generator. AsNamed takes the kind that the host
/// reports, which is not always right.
enum class RequestedKinds { Generators, Effects, AsNamed };

/// What to do with the next plug-in that the host supplies. The editor sets this before it asks the host for a plug-in.
struct TModuleRequest {
  TModularIO* ConnectPort = nullptr;
  TScenePoint Place;
  RequestedKinds Kinds = RequestedKinds::AsNamed;
  bool InChain = false;  // insert the module into the connections that feed the port, even if it is an instrument
  /// The hosted plug-in that asked for the new one and receives it, such as a nested Meshlo with its own graph. nullptr
  /// if the editor asked.
  TModularPlugin* Module = nullptr;
};

/// The editor's interface to the main plug-in object. Main thread only.
class TEditorOwner {
 public:
  TModuleRequest ModuleRequest;

  virtual ~TEditorOwner() = default;

  virtual TModularMap& GetMap() = 0;
  virtual TPathManagerWrapper& GetPathManager() = 0;
  /// Sends a request to the host in the name of this instance.
  virtual std::int64_t AskHost(std::int64_t request, std::int64_t index = 0, std::int64_t value = 0) = 0;
  virtual bool ShowRenameDialog(int x, int y, StringView caption, String& name) = 0;
  virtual void ShowHint(StringView text, StringView prefix = {}) = 0;
  /// The folder for files that are dragged out of the editor.
  virtual String DragFolder() const = 0;

  virtual bool IsHostActive() const = 0;
  virtual bool IsEditorHidden() const = 0;
  virtual std::int32_t GetTickRate() const = 0;
  virtual bool GetLinkVelocity() const = 0;
  virtual void SetLinkVelocity(bool link) = 0;

  /// Held while the hosted modules or the parameter links change, and while a call of the host uses them.
  virtual std::recursive_mutex& LinkLock() = 0;
  /// Returns the index of the host parameter that is linked to the port, or -1.
  virtual std::int32_t IndexOfParamLink(const TModularIO* port) const = 0;
  virtual void FlushParamNotifications() = 0;

  /// Returns false if the file cannot be loaded or contains no plug-in that can be hosted here.
  virtual bool AddModuleWithParams(const TPluginLoadParams& params) = 0;
  virtual void DeleteModule(std::size_t index, bool notify, bool clearPending) = 0;
  /// Returns the graph's port for a MIDI port of the host. Shows and enables the port if necessary.
  virtual TModularIO* EnableHostEventPort(bool isInput, std::int32_t hostIndex) = 0;
};

}  // namespace meshlo
