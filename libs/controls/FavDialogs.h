#pragma once

#include "window/Dialogs.h"

namespace meshlo {

/// An open dialog with a list of favorite folders and files. The platform's panel does not show them.
class TFavOpenDialog : public TOpenDialog {
  MESHLO_CLASS(TFavOpenDialog, TOpenDialog)
 public:
  int MaxCount = 16;
  std::vector<String> Favorites;
  TFavOpenDialog* Associated = nullptr;  // borrowed; has the same favorites
  bool ShowFullPath = false;
  bool SetInitDirFrom1st = false;
};

/// Asks for the name of a file to save. A name without an extension gets that of the selected file type.
class TFavSaveDialog : public TFavOpenDialog {
  MESHLO_CLASS(TFavSaveDialog, TFavOpenDialog)
 public:
  bool Execute() override;

 protected:
  bool RunPanel(BridgePanel& panel) override;

 private:
  void AddExtension();
};

}  // namespace meshlo
