#pragma once

#include "window/Dialogs.h"

namespace meshlo {

/// Keeps favourite folders and files for a panel that offers them; the platform's does not.
class TFavOpenDialog : public TOpenDialog {
  MESHLO_CLASS(TFavOpenDialog, TOpenDialog)
 public:
  int MaxCount = 16;
  std::vector<String> Favorites;
  TFavOpenDialog* Associated = nullptr;  // borrowed; has the same favourites
  bool ShowFullPath = false;
  bool SetInitDirFrom1st = false;
};

/// Asks for the name of a file to write, and gives it the extension of the chosen type when it has none.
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
