#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// A folder in the plug-in database for what others see only when it is complete and has been moved to its place. What
/// is left in it goes with this object.
class TDraftFolder {
 public:
  const String Path;  // ends with "/"; not made yet

  explicit TDraftFolder(const String& database);
  ~TDraftFolder();
  TDraftFolder(const TDraftFolder&) = delete;
  TDraftFolder& operator=(const TDraftFolder&) = delete;
};

}  // namespace meshlo
