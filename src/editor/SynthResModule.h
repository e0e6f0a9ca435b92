#pragma once

#include <map>
#include <optional>

#include "raster/DIBmp.h"

namespace meshlo {

class TPathManagerWrapper;

/// What all instances share: the pictures of plug-ins, and what the user chose for all of them. Main thread only.
class TSynthResModule {
 public:
  TSynthResModule();
  ~TSynthResModule();

  /// Folders of preset and plug-in menus become sub-menus, else titles.
  bool MenuAsTree() const { return menuAsTree_; }
  void SetMenuAsTree(bool value);

  // Pictures that the program has itself
  static constexpr StringView PluginPicture = u"plugin.png", HostInPicture = u"hostin.png",
                              HostOutPicture = u"hostout.png";

  /// One of the above, or that of a plug-in: from the host's folders, by the plug-in's name or else the fallback. The
  /// picture stays here, and fits the scale that the interface has now.
  TDIBmp* GetPluginThumbnail(StringView name, StringView fallback, const TPathManagerWrapper& paths);

 private:
  /// nullptr for another name.
  TDIBmp* GetGlyph(StringView name);
  /// The file with the picture of a plug-in; empty when there is none.
  String FindThumbnail(StringView name, const TPathManagerWrapper& paths);
  /// nullptr when it is damaged.
  TDIBmp* GetFile(const String& path);

  bool menuAsTree_;
  std::map<std::pair<String, int>, Owned<TDIBmp>> pictures_;  // by name or path, and pixels per inch
  std::optional<std::map<String, String>> thumbnails_;        // files by names of plug-ins
};

/// Made for the first who asks.
TSynthResModule& SynthResModule();
void FreeSynthResModule();

}  // namespace meshlo
