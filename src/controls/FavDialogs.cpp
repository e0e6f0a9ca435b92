/*
 * Runs the save panel and completes the name it gives: a folder in FileName becomes the initial
 * one, and an accepted name without an extension gets that of the chosen filter.
 */
#include "controls/FavDialogs.h"

#include "platform/FileNames.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TFavOpenDialog)
MESHLO_DEFINE_CLASS(TFavSaveDialog)

/// With its point; DefaultExt where the user chose among all files.
String TFavSaveDialog::DefaultExtForFilter() const {
  const std::vector<TFileType> types = ParseFilter(Filter);
  // FilterIndex counts from 1; 0 wraps round to a huge index and so falls back to DefaultExt.
  const auto index = static_cast<std::size_t>(FilterIndex - 1);
  const String& extension = index < types.size() ? types[index].Extension : DefaultExt;
  return extension.empty() || extension.front() == u'.' ? extension : u'.' + extension;
}

bool TFavSaveDialog::Execute() {
  if (const String folder = ExtractFilePath(FileName); !folder.empty()) SetInitialDir(folder);
  if (!Super::Execute()) return false;
  if (WideExtractFileExt(FileName).empty()) FileName += DefaultExtForFilter();
  return true;
}

bool TFavSaveDialog::RunPanel(BridgePanel& panel) { return Cocoa.QNRunSavePanel(&panel) != 0; }

}  // namespace meshlo
