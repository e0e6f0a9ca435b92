#pragma once

#include <map>
#include <optional>

#include "raster/DIBmp.h"

namespace meshlo {

class TPathManagerWrapper;

/// Data that all instances share: the images of plug-ins, and settings that apply to all instances. Main thread only.
class TEditorResources {
 public:
  TEditorResources();
  ~TEditorResources();

  /// Whether preset menus show folders as submenus. Otherwise, folders are titles.
  bool MenuAsTree() const { return menuAsTree_; }
  void SetMenuAsTree(bool value);

  // Built-in images
  static constexpr StringView PluginPicture = u"plugin.png", HostInPicture = u"hostin.png",
                              HostOutPicture = u"hostout.png";

  /// Returns a built-in image, or the image of a plug-in from the host's folders: by the plug-in's name, otherwise by
  /// the fallback. The image belongs to this object and fits the current scale of the interface.
  TDIBmp* GetPluginThumbnail(StringView name, StringView fallback, const TPathManagerWrapper& paths);

 private:
  /// Returns nullptr if there is no built-in image of this name.
  TDIBmp* GetGlyph(StringView name);
  /// Returns the image file of a plug-in, or an empty string if there is none.
  String FindThumbnail(StringView name, const TPathManagerWrapper& paths);
  /// Returns nullptr if the file is damaged.
  TDIBmp* GetFile(const String& path);

  bool menuAsTree_;
  std::map<std::pair<String, int>, Owned<TDIBmp>> pictures_;  // by name or path, and pixels per inch
  std::optional<std::map<String, String>> thumbnails_;        // image files by plug-in name
};

/// Creates the object on first use.
TEditorResources& EditorResources();
void FreeEditorResources();

}  // namespace meshlo
