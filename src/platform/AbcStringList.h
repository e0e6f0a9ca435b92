#pragma once

#include "platform/StringList.h"

namespace meshlo {

/// Names in plain code-unit order, found by binary search. It keeps itself in order; Sorted stays false.
class TAbcStringlist : public TStringList {
  MESHLO_CLASS(TAbcStringlist, TStringList)
 public:
  TAbcStringlist() = default;
  TAbcStringlist(bool ignoreCase, bool storeUpperCase) : ignoreCase_(ignoreCase), storeUpperCase_(storeUpperCase) {}

  /// These two also change and order what is stored already.
  void SetIgnoreCase(bool value);
  void SetStoreUpperCase(bool value);

  /// The new index, or -1 when the text is empty or there already (Duplicates decides).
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
