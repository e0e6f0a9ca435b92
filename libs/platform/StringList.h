#pragma once

#include <optional>
#include <vector>

#include "runtime/Component.h"
#include "runtime/Event.h"
#include "runtime/Exceptions.h"
#include "runtime/Scope.h"
#include "runtime/Streams.h"

namespace meshlo {

MESHLO_EXCEPTION(EStringListError, Exception);

enum TDuplicates { dupIgnore, dupAccept, dupError };

enum class TextEncoding { Utf8, Utf16LittleEndian, Utf16BigEndian };

/// A list of lines, each with a pointer or a number for the caller's own use. Comparisons ignore one leading "-"
/// ("-Gain" equals "Gain"). They also ignore letter case, unless CaseSensitive is set.
///
/// A list can be an ordinary variable, without New and Free. Controls can publish it. It is not thread-safe.
class TStringList : public TPersistent {
  MESHLO_CLASS(TStringList, TPersistent)
 public:
  struct Item {
    String Text;
    void* Object = nullptr;
  };

  TDuplicates Duplicates = dupIgnore;  // used by sorted lists only
  char16_t Delimiter = u',';
  char16_t QuoteChar = u'"';
  char16_t NameValueSeparator = u'=';
  bool StrictDelimiter = false;  // if true, blanks do not separate items
  String LineBreak = u"\n";
  bool WriteBOM = true;
  TextEncoding DefaultEncoding = TextEncoding::Utf8;
  std::optional<TextEncoding> Encoding;  // encoding of the text that was last loaded, also used for saving
  Event<void(TStringList&)> OnChanging, OnChange;

  TStringList() = default;
  ~TStringList() override;

  int Count() const { return static_cast<int>(items_.size()); }
  const String& Get(int index) const;
  const String& operator[](int index) const { return Get(index); }
  void* GetObject(int index) const;
  template <class T>
  T* ObjectAs(int index) const {
    return static_cast<T*>(GetObject(index));
  }
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }

  /// Returns the new index. In a sorted list that is the place where the text belongs, or where it already was.
  int Add(StringView text) { return AddObject(text, nullptr); }
  virtual int AddObject(StringView text, void* object);
  void AddStrings(const TStringList& source);
  /// Insert, InsertObject and Put throw an exception if the list is sorted.
  void Insert(int index, StringView text) { InsertObject(index, text, nullptr); }
  void InsertObject(int index, StringView text, void* object);
  void Put(int index, StringView text);
  void PutObject(int index, void* object);
  void Exchange(int first, int second);
  void Move(int from, int to);
  void Delete(int index);
  void Clear();

  virtual int IndexOf(StringView text) const;
  int IndexOfObject(const void* object) const;
  /// Searches a sorted list. `index` becomes the index of the text, or the one where it would be inserted.
  bool Find(StringView text, int& index) const;
  int CompareStrings(StringView a, StringView b) const;

  bool Sorted() const { return sorted_; }
  void SetSorted(bool sorted);
  bool CaseSensitive() const { return caseSensitive_; }
  void SetCaseSensitive(bool caseSensitive);
  void Sort();
  using Comparison = FunctionRef<int(const TStringList& list, int first, int second)>;
  void CustomSort(Comparison compare);

  /// Makes the list own its objects, which must all be of type T. They are deleted together with their lines.
  template <class T>
  void OwnObjects() {
    freeObject_ = [](void* object) {
      if constexpr (std::derived_from<T, TObject>)
        static_cast<T*>(object)->Free();
      else
        delete static_cast<T*>(object);
    };
  }
  bool OwnsObjects() const { return freeObject_ != nullptr; }

  /// Returns the part before the first separator, or an empty string if there is none.
  String Name(int index) const;
  String ValueFromIndex(int index) const;
  int IndexOfName(StringView name) const;
  String Value(StringView name) const;
  /// An empty value removes the line.
  void SetValue(StringView name, StringView value);

  /// Returns all lines, each followed by LineBreak. While LineBreak is LF, SetText also accepts CR and CR LF.
  String Text() const;
  void SetText(StringView text);
  void SetDelimitedText(StringView text);
  std::vector<String> ToStringArray() const;
  /// Returns whether both lists have the same lines in the same order. Letter case matters.
  bool Equals(const TStringList& other) const;
  /// Copies lines, objects and settings, but not the ownership of the objects, nor the events.
  void Assign(TPersistent* source) override;

  /// Without `encoding`, the byte-order mark determines the encoding, or DefaultEncoding if there is none. If loading
  /// fails, the list does not change.
  void LoadFromStream(TStream& stream, std::optional<TextEncoding> encoding = {});
  void LoadFromFile(StringView path, std::optional<TextEncoding> encoding = {});
  void SaveToStream(TStream& stream, std::optional<TextEncoding> encoding = {}) const;
  void SaveToFile(StringView path, std::optional<TextEncoding> encoding = {}) const;

  /// All changes between these two calls together cause one OnChanging and one OnChange. Calls can be nested.
  void BeginUpdate();
  void EndUpdate();

  int Capacity() const { return static_cast<int>(items_.capacity()); }
  void SetCapacity(int capacity);

 private:
  void CheckIndex(int index, int count) const;
  void CheckUnsorted() const;
  void InsertItem(int index, StringView text, void* object);
  void FreeObjects(const std::vector<Item>& items) const;
  void QuickSort(int left, int right, Comparison compare);
  void Changing();
  void Changed();

  std::vector<Item> items_;
  void (*freeObject_)(void*) = nullptr;
  int updateCount_ = 0;
  bool sorted_ = false;
  bool caseSensitive_ = false;
};

using TStrings = TStringList;

/// Calls BeginUpdate, and EndUpdate when the block ends.
class StringListUpdate {
 public:
  explicit StringListUpdate(TStringList& list) : end_((list.BeginUpdate(), End{list})) {}

 private:
  struct End {
    TStringList& List;
    void operator()() const { List.EndUpdate(); }
  };
  const AtExit<End> end_;
};

/// Compares lines in natural order for CustomSort: "Item 2" comes before "Item 10".
int StringListCompareItems(const TStringList& list, int first, int second);

}  // namespace meshlo
