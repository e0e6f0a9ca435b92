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
  ofOverwritePrompt = 1u << 1,
  ofHideReadOnly = 1u << 2,
  ofAllowMultiSelect = 1u << 6,
  ofPathMustExist = 1u << 8,
  ofEnableSizing = 1u << 19,
  ofFoldersOnly = 1u << 22
};

/// Asks the user for files to open, with the platform's panel. That one minds ofAllowMultiSelect and ofFoldersOnly.
class TOpenDialog : public TCommonDialog {
  MESHLO_CLASS(TOpenDialog, TCommonDialog)
 public:
  String Title;
  String FileName;  // the first of the chosen files
  String DefaultExt;
  String Filter;        // "Audio|*.wav;*.aif|All|*.*"
  int FilterIndex = 1;  // from 1 up, counting extensions
  TOpenOptions Options = ofHideReadOnly | ofEnableSizing;
  std::vector<String> Files;

  const String& InitialDir() const { return initialDir_; }
  void SetInitialDir(const String& value);
  /// True when the user chose. On cancel only Files changes: it is empty.
  bool Execute() override;

 protected:
  virtual bool RunPanel(BridgePanel& panel);

 private:
  String initialDir_;
};

/// Asks for the name of a file to write, and gives it the extension of the chosen type when it has none.
class TSaveDialog : public TOpenDialog {
  MESHLO_CLASS(TSaveDialog, TOpenDialog)
 public:
  bool Execute() override;

 protected:
  bool RunPanel(BridgePanel& panel) override;

 private:
  void AddExtension();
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
