#pragma once

#include "platform/StringList.h"

namespace meshlo {

/// A list of names that is always sorted by code units and searched with a binary search, although Sorted() returns
/// false.
class TAbcStringlist : public TStringList {
  MESHLO_CLASS(TAbcStringlist, TStringList)
 public:
  TAbcStringlist() = default;
  TAbcStringlist(bool ignoreCase, bool storeUpperCase) : ignoreCase_(ignoreCase), storeUpperCase_(storeUpperCase) {}

  // These two also apply to the names that are already in the list.
  void SetIgnoreCase(bool value);
  void SetStoreUpperCase(bool value);

  /// Returns the new index. Returns -1 for an empty string, and for one that is already there if Duplicates is
  /// dupIgnore.
  int AddObject(StringView text, void* object) override;
  int IndexOf(StringView text) const override;

 private:
  void Reorder();
  bool Search(StringView key, int& index) const;
  String Key(StringView text) const { return ignoreCase_ ? UpperCase(text) : String(text); }

  bool ignoreCase_ = false;
  bool storeUpperCase_ = false;
};

}  // namespace meshlo
