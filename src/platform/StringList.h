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

/// Lines of text, each with an object or a number of the caller's. One leading "-" does not count when lines are
/// compared ("-Gain" equals "Gain"), nor does letter case unless CaseSensitive is set.
///
/// A plain C++ value that controls can also publish. It has no lock.
class TStringList : public TPersistent {
  MESHLO_CLASS(TStringList, TPersistent)
 public:
  struct Item {
    String Text;
    void* Object = nullptr;
  };

  TDuplicates Duplicates = dupIgnore;  // asked by a sorted list only
  char16_t Delimiter = u',';
  char16_t QuoteChar = u'"';
  char16_t NameValueSeparator = u'=';
  bool StrictDelimiter = false;  // true: blanks do not separate items
  String LineBreak = u"\n";
  bool WriteBOM = true;
  TextEncoding DefaultEncoding = TextEncoding::Utf8;
  std::optional<TextEncoding> Encoding;  // of the last load; saving keeps to it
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

  /// The new index; on a sorted list the place where the text belongs, or where it already was.
  int Add(StringView text) { return AddObject(text, nullptr); }
  virtual int AddObject(StringView text, void* object);
  void AddStrings(const TStringList& source);
  /// These two and Put raise on a sorted list.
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
  /// Binary search of a sorted list. `index` becomes the text's place, also when it is not there.
  bool Find(StringView text, int& index) const;
  int CompareStrings(StringView a, StringView b) const;

  bool Sorted() const { return sorted_; }
  void SetSorted(bool sorted);
  bool CaseSensitive() const { return caseSensitive_; }
  void SetCaseSensitive(bool caseSensitive);
  void Sort();
  using Comparison = FunctionRef<int(const TStringList& list, int first, int second)>;
  void CustomSort(Comparison compare);

  /// From here on the list frees the objects of lines that are removed, all of them T.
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

  /// The part before the first separator; empty when there is none.
  String Name(int index) const;
  String ValueFromIndex(int index) const;
  int IndexOfName(StringView name) const;
  String Value(StringView name) const;
  /// An empty value removes the line.
  void SetValue(StringView name, StringView value);

  /// Every line followed by LineBreak. Setting takes any of CR, LF and CR LF while LineBreak is the single LF.
  String Text() const;
  void SetText(StringView text);
  void SetDelimitedText(StringView text);
  std::vector<String> ToStringArray() const;
  /// Same lines in the same order, letter case included.
  bool Equals(const TStringList& other) const;
  /// Lines, objects and settings, but neither ownership nor events.
  void Assign(TPersistent* source) override;

  /// A byte-order mark tells the encoding, else DefaultEncoding holds. A failed load changes nothing.
  void LoadFromStream(TStream& stream, std::optional<TextEncoding> encoding = {});
  void LoadFromFile(StringView path, std::optional<TextEncoding> encoding = {});
  void SaveToStream(TStream& stream, std::optional<TextEncoding> encoding = {}) const;
  void SaveToFile(StringView path, std::optional<TextEncoding> encoding = {}) const;

  /// Between the outermost two, all changes together fire one OnChanging and one OnChange.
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

/// BeginUpdate and EndUpdate by scope.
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

/// Sorts "Item 2" before "Item 10"; for CustomSort.
int StringListCompareItems(const TStringList& list, int first, int second);

}  // namespace meshlo
