#pragma once

#include <vector>

#include "bindings/abi/CocoaBridge.h"
#include "runtime/Component.h"
#include "window/ControlTypes.h"

namespace meshlo {

/// The base class of dialogs. Settings that the platform's panels do not support are stored, but not used.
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

/// Asks the user for files to open, with the platform's panel. Of the options, the panel supports only
/// ofAllowMultiSelect and ofFoldersOnly. It triggers none of the events: they are for derived classes with other
/// panels.
class TOpenDialog : public TCommonDialog {
  MESHLO_CLASS(TOpenDialog, TCommonDialog)
 public:
  String Title;
  String FileName;  // the first of the chosen files, with letters and their accents combined
  String DefaultExt;
  String Filter;        // "Audio|*.wav;*.aif|All|*.*"
  int FilterIndex = 1;  // 1 for the first file extension in Filter
  TOpenOptions Options = ofHideReadOnly | ofEnableSizing;
  TOpenOptionsEx OptionsEx = 0;
  std::vector<String> Files;  // with their exact names on disk
  std::vector<String> HistoryList;
  TCloseQueryEvent OnCanClose;
  TNotifyEvent OnSelectionChange, OnFolderChange, OnTypeChange;

  const String& InitialDir() const { return initialDir_; }
  void SetInitialDir(const String& value);
  /// Returns whether the user confirmed the choice. If not, Files is empty, and FileName and FilterIndex do not change.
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

/// A file type of a filter: the extension without "*.", and the description.
struct TFileType {
  String Extension;
  String Description;
  bool operator==(const TFileType&) const = default;
};
std::vector<TFileType> ParseFilter(StringView filter);

/// Shows a message. Takes values of AlertType and AlertButton, and returns one of AlertAnswer.
int MessageDlg(const String& message, std::uint8_t type, std::uint16_t buttons,
               const std::vector<String>& captions = {});
void ShowMessage(const String& message);
/// Splits a message into the two parts that an alert shows: the first sentence, and the rest.
std::pair<String, String> SplitAlertText(StringView message);

}  // namespace meshlo
