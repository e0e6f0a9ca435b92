#pragma once

#include <vector>

#include "platform/BridgeObjects.h"
#include "runtime/Component.h"

namespace meshlo {

/// A set.
using TOpenOptions = std::uint32_t;
constexpr TOpenOptions ofHideReadOnly = 1u << 2, ofAllowMultiSelect = 1u << 6, ofEnableSizing = 1u << 19,
                       ofFoldersOnly = 1u << 22;

/// Asks the user for files to open, with the platform's panel.
class TOpenDialog : public TComponent {
  MESHLO_CLASS(TOpenDialog, TComponent)
 public:
  String Title;
  String FileName;  // the first of the chosen files
  String DefaultExt;
  String Filter;        // "Audio|*.wav;*.aif|All|*.*"
  int FilterIndex = 1;  // from 1 up
  TOpenOptions Options = ofHideReadOnly | ofEnableSizing;
  std::vector<String> Files;

  const String& InitialDir() const { return initialDir_; }
  void SetInitialDir(const String& value);
  /// True when the user chose. On cancel only Files changes: it is empty.
  virtual bool Execute();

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
