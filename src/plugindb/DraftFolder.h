#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// A temporary folder in the plug-in database. Content is written here and moved to its place when it is complete, so
/// that other processes never see half of it. The destructor deletes the folder and everything that is still in it.
class TDraftFolder {
 public:
  const String Path;  // ends with "/"; the caller creates the folder

  explicit TDraftFolder(const String& database);
  ~TDraftFolder();
  TDraftFolder(const TDraftFolder&) = delete;
  TDraftFolder& operator=(const TDraftFolder&) = delete;
};

}  // namespace meshlo
