#pragma once

namespace meshlo {

/// What the user set once for all instances.
struct TSharedOptions {
  bool MenuAsTree = true;  // folders of preset and plug-in menus become sub-menus
};

inline TSharedOptions& SharedOptions() {
  static TSharedOptions options;
  return options;
}

}  // namespace meshlo
