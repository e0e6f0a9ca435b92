#include "controls/FavDialogs.h"

#include <algorithm>

#include "bindings/CocoaBridge.h"
#include "platform/FileNames.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TFavOpenDialog)
MESHLO_DEFINE_CLASS(TFavSaveDialog)

/// Adds an extension if the name has none. The text after the last dot may be part of the name, so it only counts as an
/// extension if it belongs to one of the offered types. If the user selected all files, any extension counts, and a
/// missing one becomes DefaultExt.
void TFavSaveDialog::AddExtension() {
  const std::vector<TFileType> types = ParseFilter(Filter);
  const auto index = static_cast<std::size_t>(FilterIndex - 1);
  const auto withPoint = [](const String& extension) {
    return extension.empty() || extension.front() == u'.' ? extension : u'.' + extension;
  };
  const bool hasOne = index >= types.size()
                          ? !WideExtractFileExt(FileName).empty()
                          : std::ranges::any_of(types, [&](const TFileType& type) {
                              return !type.Extension.empty() && EndsWithText(FileName, withPoint(type.Extension));
                            });
  if (hasOne) return;
  const String extension = withPoint(index < types.size() ? types[index].Extension : DefaultExt);
  FileName += extension;
  Files.front() += extension;
}

bool TFavSaveDialog::Execute() {
  if (const String folder = ExtractFilePath(FileName); !folder.empty()) SetInitialDir(folder);
  if (!Super::Execute()) return false;
  AddExtension();
  return true;
}

bool TFavSaveDialog::RunPanel(BridgePanel& panel) { return Cocoa.QNRunSavePanel(&panel) != 0; }

}  // namespace meshlo
