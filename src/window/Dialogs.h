#pragma once

#include <vector>

#include "bindings/BridgeObjects.h"
#include "runtime/Component.h"
#include "window/ControlTypes.h"

namespace meshlo {

/// What the platform's panels do not know of is kept for those who read it.
class TCommonDialog : public TComponent {
  MESHLO_CLASS(TCommonDialog, TComponent)
 public:
  bool Ctl3D = true;
  int HelpContext = 0;
  TNotifyEvent OnShow, OnClose;

  virtual bool Execute() = 0;
};

using TOpenOptions = std::uint32_t;
enum TOpenOption : TOpenOptions {
  ofReadOnly = 1u << 0,
  ofOverwritePrompt = 1u << 1,
  ofHideReadOnly = 1u << 2,
  ofNoChangeDir = 1u << 3,
  ofShowHelp = 1u << 4,
  ofNoValidate = 1u << 5,
  ofAllowMultiSelect = 1u << 6,
  ofExtensionDifferent = 1u << 7,
  ofPathMustExist = 1u << 8,
  ofFileMustExist = 1u << 9,
  ofCreatePrompt = 1u << 10,
  ofShareAware = 1u << 11,
  ofNoReadOnlyReturn = 1u << 12,
  ofNoTestFileCreate = 1u << 13,
  ofNoNetworkButton = 1u << 14,
  ofNoLongNames = 1u << 15,
  ofOldStyleDialog = 1u << 16,
  ofNoDereferenceLinks = 1u << 17,
  ofEnableIncludeNotify = 1u << 18,
  ofEnableSizing = 1u << 19,
  ofDontAddToRecent = 1u << 20,
  ofForceShowHidden = 1u << 21,
  ofFoldersOnly = 1u << 22
};
using TOpenOptionsEx = std::uint8_t;
enum TOpenOptionEx : TOpenOptionsEx { ofExNoPlacesBar = 1 };

/// Asks the user for files to open, with the platform's panel. That one minds ofAllowMultiSelect and ofFoldersOnly,
/// and tells only how it ended: the events are for panels that tell more.
class TOpenDialog : public TCommonDialog {
  MESHLO_CLASS(TOpenDialog, TCommonDialog)
 public:
  String Title;
  String FileName;  // the first of the chosen files
  String DefaultExt;
  String Filter;        // "Audio|*.wav;*.aif|All|*.*"
  int FilterIndex = 1;  // from 1 up, counting extensions
  TOpenOptions Options = ofHideReadOnly | ofEnableSizing;
  TOpenOptionsEx OptionsEx = 0;
  std::vector<String> Files;
  std::vector<String> HistoryList;
  TCloseQueryEvent OnCanClose;
  TNotifyEvent OnSelectionChange, OnFolderChange, OnTypeChange;

  const String& InitialDir() const { return initialDir_; }
  void SetInitialDir(const String& value);
  /// True when the user chose. On cancel only Files changes: it is empty.
  bool Execute() override;

 protected:
  virtual bool RunPanel(BridgePanel& panel);

 private:
  String initialDir_;
};

/// Asks for the name of a file to write.
class TSaveDialog : public TOpenDialog {
  MESHLO_CLASS(TSaveDialog, TOpenDialog)
 protected:
  bool RunPanel(BridgePanel& panel) override;
};

/// The file types of a filter without their "*.", each with its description.
struct TFileType {
  String Extension;
  String Description;
  bool operator==(const TFileType&) const = default;
};
std::vector<TFileType> ParseFilter(StringView filter);

/// AlertType and AlertButton values; returns the AlertAnswer.
int MessageDlg(const String& message, std::uint8_t type, std::uint16_t buttons,
               const std::vector<String>& captions = {});
void ShowMessage(const String& message);
/// A message as an alert shows it: the first sentence, and the rest.
std::pair<String, String> SplitAlertText(StringView message);

}  // namespace meshlo
