#pragma once

#include <cstdint>
#include <mutex>

#include "editor/GraphEditor.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

class TModularIO;
class TModularMap;
class TPathManagerWrapper;

/// How a module is added from a file.
struct TPluginLoadParams {
  String FileName;  // a state file, or a program file of the maker's sampler
  TScenePoint Place;
  TModularIO* ConnectPortA = nullptr;  // the new module is joined to it
  TModularIO* ConnectPortB = nullptr;  // the other end of the wire into which it goes
  bool SkipOwnPresets = false;         // refuses states of this plug-in itself
  bool CaptionFromFileName = true;
  bool NoAutoConnect = false;
};

/// Which of two kind codes a plug-in gets that both know: the host's list does not always tell.
enum class RequestedKinds { Generators, Effects, AsNamed };

/// What the next plug-in that the host hands over is for. The editor sets it before it asks the host for one.
struct TModuleRequest {
  TModularIO* ConnectPort = nullptr;
  TScenePoint Place;
  RequestedKinds Kinds = RequestedKinds::AsNamed;
  bool InChain = false;  // in front of the port, with all that it hears going through, also for an instrument
  /// In whose name the host was asked, nullptr for the editor itself: the plug-in goes to it. It may be an instance of
  /// this one, with a graph of its own.
  TModularPlugin* Module = nullptr;
};

/// What the editor asks of the main plug-in object. Main thread only, unless stated.
class TEditorOwner {
 public:
  TModuleRequest ModuleRequest;

  virtual ~TEditorOwner() = default;

  virtual TModularMap& GetMap() = 0;
  virtual TPathManagerWrapper& GetPathManager() = 0;
  /// The host's dispatcher, called in the name of this instance.
  virtual std::int64_t AskHost(std::int64_t request, std::int64_t index = 0, std::int64_t value = 0) = 0;
  virtual bool ShowRenameDialog(int x, int y, StringView caption, String& name) = 0;
  virtual void ShowHint(StringView text, StringView prefix = {}) = 0;
  /// Where files stand that are dragged out of the editor.
  virtual String DragFolder() const = 0;

  virtual bool IsHostActive() const = 0;
  virtual bool IsEditorHidden() const = 0;
  virtual std::int32_t GetTickRate() const = 0;
  virtual bool GetLinkVelocity() const = 0;
  virtual void SetLinkVelocity(bool link) = 0;

  /// Guards the hosted modules and the parameter links against changes, and against the host's calls for them.
  virtual std::recursive_mutex& LinkLock() = 0;
  /// -1 when the port is not linked to a host parameter.
  virtual std::int32_t IndexOfParamLink(const TModularIO* port) const = 0;
  virtual void FlushParamNotifications() = 0;

  /// False when the file names no plug-in that can be hosted here.
  virtual bool AddModuleWithParams(const TPluginLoadParams& params) = 0;
  virtual void DeleteModule(std::size_t index, bool notify, bool clearPending) = 0;
  /// The port that carries a MIDI port of the host, shown and enabled when it is not.
  virtual TModularIO* EnableHostEventPort(bool isInput, std::int32_t hostIndex) = 0;
};

}  // namespace meshlo
