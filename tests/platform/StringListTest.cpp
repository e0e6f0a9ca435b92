/*
 * Tests for string lists, their sorted variant and text replacement. Most tests fill a list,
 * change it and compare all of its lines, so a wrong order, a lost line or an extra empty line
 * shows up at once. Errors are compared by their message, events are counted by a listener, and
 * file contents are compared byte by byte, including the mark at the start.
 */
#include "platform/StringList.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/AbcStringList.h"
#include "platform/WideText.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;
using testing::ElementsAre;

namespace {

// The constructor arguments say nothing about List, so a plain Filled list{...} falls back to
// TStringList. The call goes through this->Add because the base class depends on the template
// parameter, and names in such a base are not found without it.
template <class List = TStringList>
struct Filled : List {
  explicit Filled(std::initializer_list<StringView> texts) {
    for (const StringView text : texts) this->Add(text);
  }
};

struct Listener {
  int Changing = 0, Changed = 0;
  void OnChanging(TStringList&) { ++Changing; }
  void OnChange(TStringList&) { ++Changed; }
  void Fail(TStringList&) { throw EInvalidOperation("no"); }
};

// Returns the message of a list error, or an empty string if the action threw nothing. Exceptions
// of other types pass through and fail the test.
std::string ErrorOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const EStringListError& error) {
    return error.what();
  }
  return {};
}

std::string Bytes(const String& path) {
  const auto bytes = ReadFile(path);
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace

TEST(StringList, IgnoresOneLeadingDashAndLetterCase) {
  Filled list{u"b", u"-Gain", u"--x"};
  EXPECT_EQ(list.IndexOf(u"gain"), 1);
  // Only one dash is dropped, so "--x" is compared as "-x" and is not found as "x".
  EXPECT_EQ(list.IndexOf(u"x"), -1);
  list.SetSorted(true);
  EXPECT_EQ(list.Get(list.IndexOf(u"GAIN")), u"-Gain");
  // In a sorted list a duplicate is by default not added, and Add returns the index of the line
  // already there. The count therefore stays at 3 until dupError turns the same call into an
  // error.
  EXPECT_EQ(list.Add(u"Gain"), list.IndexOf(u"gain"));
  EXPECT_EQ(list.Count(), 3);
  list.Duplicates = dupError;
  EXPECT_EQ(ErrorOf([&] { list.Add(u"Gain"); }), "SDuplicateString");
  EXPECT_EQ(Filled{u"Ärger"}.IndexOf(u"ärger"), 0);
}

TEST(StringList, KeepsASortedListUnchangedAfterErrors) {
  Filled list{u"b=1", u"a=1"};
  list.SetSorted(true);
  // Changing an existing value keeps the names in place, but a new name would have to be appended,
  // which could break the sort order. Move and Put are refused because they too would let the
  // caller choose a position.
  EXPECT_EQ(ErrorOf([&] { list.SetValue(u"new", u"1"); }), "SSortedListError");
  EXPECT_EQ(ErrorOf([&] { list.Move(0, 1); }), "SSortedListError");
  EXPECT_EQ(ErrorOf([&] { list.Put(0, u"x"); }), "SSortedListError");
  EXPECT_EQ(ErrorOf([&] { list.Delete(2); }), "SListIndexError");
  EXPECT_EQ(ErrorOf([&] { list.Exchange(0, -1); }), "ListIndexError");
  EXPECT_EQ(ErrorOf([&] { list.SetCapacity(1); }), "ListCapacityError");
  EXPECT_THAT(list.ToStringArray(), ElementsAre(u"a=1", u"b=1"));
}

TEST(StringList, CombinesTheEventsOfAnUpdate) {
  Listener listener;
  Filled list{u"b", u"a"};
  list.OnChanging = On<&Listener::OnChanging>(&listener);
  list.OnChange = On<&Listener::OnChange>(&listener);
  list.SetSorted(true);
  EXPECT_EQ(listener.Changed, 1);
  {
    const StringListUpdate outer(list);
    list.Add(u"c");
    const StringListUpdate inner(list);
    list.Clear();
  }
  // One event of each kind came from SetSorted and one from the outer update. The Add, the nested
  // update and the Clear inside it raise none of their own.
  EXPECT_EQ(listener.Changing, 2);
  EXPECT_EQ(listener.Changed, 2);

  list.OnChange = On<&Listener::Fail>(&listener);
  EXPECT_THROW(list.SetText(u"d"), EInvalidOperation) << "the exception reaches the caller";
  list.OnChange = On<&Listener::OnChange>(&listener);
  // If the failed SetText had left its update open, this Add would be taken as part of it, and
  // Changed would stay at 2.
  list.Add(u"e");
  EXPECT_EQ(listener.Changed, 3) << "no update is left open";
}

TEST(StringList, GrowsInFixedSteps) {
  TStringList list;
  std::vector<int> capacities;
  for (int i = 0; i < 77; ++i) {
    list.Add(u"x");
    if (capacities.empty() || capacities.back() != list.Capacity()) capacities.push_back(list.Capacity());
  }
  // The step is 4 for the small capacities, 16 from 12 onwards, and a quarter above 64: the 77th
  // line no longer fits into 76, and 76 + 19 = 95.
  EXPECT_THAT(capacities, ElementsAre(4, 8, 12, 28, 44, 60, 76, 95));
}

TEST(StringList, DeletesOwnedObjectsWithTheirLines) {
  // Static because a local class cannot use the automatic variables of the function around it.
  static int alive;
  struct Counted {
    Counted() { ++alive; }
    ~Counted() { --alive; }
  };
  {
    TStringList list;
    list.OwnObjects<Counted>();
    for (const StringView text : {u"a", u"b", u"c"}) list.AddObject(text, new Counted);
    // Moving a line takes its object along without deleting it. Delete then frees one object, and
    // the destructor of the list frees the other two at the end of the block.
    list.Move(0, 2);
    EXPECT_EQ(alive, 3);
    list.Delete(1);
    EXPECT_EQ(alive, 2);
  }
  EXPECT_EQ(alive, 0);
}

TEST(StringList, ReadsNamesAndValues) {
  Filled list{u"-k=v=w", u"plain", u"e="};
  // The name ends at the first "=", so later ones belong to the value, and the leading dash is
  // ignored here too.
  EXPECT_EQ(list.Value(u"k"), u"v=w");
  EXPECT_EQ(list.IndexOfName(u"plain"), -1);
  EXPECT_EQ(list.Value(u"none"), u"");
  // Setting an empty value removes the whole line, whereas "e=", which was added as it is, stays.
  // A name that is not found is appended as a new line.
  list.SetValue(u"k", u"");
  list.SetValue(u"n", u"1");
  EXPECT_THAT(list.ToStringArray(), ElementsAre(u"plain", u"e=", u"n=1"));
}

TEST(StringList, SplitsTextAtAnyLineBreak) {
  TStringList list;
  // "\r\n" counts as one break. The break at the end closes the last line and does not start an
  // empty one, so Text() and SetText can be repeated without adding lines.
  list.SetText(u"a\r\nb\rc\n");
  EXPECT_THAT(list.ToStringArray(), ElementsAre(u"a", u"b", u"c"));
  EXPECT_EQ(list.Text(), u"a\nb\nc\n");
  list.SetText(u"\n");
  EXPECT_THAT(list.ToStringArray(), ElementsAre(u""));
  // In this order the two characters are two breaks, with an empty line between them.
  list.SetText(u"a\n\rb");
  EXPECT_THAT(list.ToStringArray(), ElementsAre(u"a", u"", u"b"));
  // With a line break of its own the list splits at nothing else, and "\n" becomes an ordinary
  // character.
  list.LineBreak = u"||";
  list.SetText(u"a\nb||c");
  EXPECT_THAT(list.ToStringArray(), ElementsAre(u"a\nb", u"c"));
}

TEST(StringList, SplitsDelimitedText) {
  // Quotes protect delimiters, a doubled quote inside them stands for one, and a missing closing
  // quote takes the rest of the text. A comma at either end yields an empty item, but text made
  // only of spaces yields none. Spaces separate items unless Strict is set.
  const struct {
    StringView Text;
    bool Strict;
    std::vector<String> Items;
  } cases[] = {
      {u"\"a,b\",c", false, {u"a,b", u"c"}}, {u"\"say \"\"hi\"\"\"", false, {u"say \"hi\""}},
      {u"a,", false, {u"a", u""}},           {u"a, b c", false, {u"a", u"b", u"c"}},
      {u"a b,c", true, {u"a b", u"c"}},      {u"\"open, end", false, {u"open, end"}},
      {u",a", false, {u"", u"a"}},           {u"  ", false, {}},
  };
  for (const auto& test : cases) {
    TStringList list;
    list.StrictDelimiter = test.Strict;
    list.SetDelimitedText(test.Text);
    EXPECT_EQ(list.ToStringArray(), test.Items) << ToUtf8(test.Text);
  }
}

TEST(StringList, KeepsTheEncodingOfAFile) {
  const TemporaryFolder folder;
  const String path = folder.File(u"list.txt");
  // The literal is split because "\xFE" followed directly by "a" would be read as one longer
  // hexadecimal escape. The length is passed since the text contains zero bytes, at the first of
  // which the string would otherwise end.
  const std::string wide(
      "\xFF\xFE"
      "a\0\n\0",
      6);
  ReplaceFile(path, std::as_bytes(std::span(wide)));
  TStringList list;
  list.LoadFromFile(path);
  EXPECT_THAT(list.ToStringArray(), ElementsAre(u"a"));
  // The list remembers the encoding it was loaded with, here UTF-16 with the low byte first, and
  // writes it back with its mark. A list that was never loaded writes UTF-8, with a mark unless
  // WriteBOM is off.
  list.SaveToFile(path);
  EXPECT_EQ(Bytes(path), wide);

  Filled plain{u"é"};
  plain.SaveToFile(path);
  EXPECT_EQ(Bytes(path), "\xEF\xBB\xBF\xC3\xA9\n");
  plain.WriteBOM = false;
  plain.SaveToFile(path);
  EXPECT_EQ(Bytes(path), "\xC3\xA9\n");
  EXPECT_THROW(plain.LoadFromFile(folder.File(u"missing")), EFileNotFound);
  // A failed load leaves the old lines in place.
  EXPECT_EQ(plain.Count(), 1);
}

TEST(StringList, SortsEqualLinesInAFixedOrder) {
  TStringList list;
  int tag = 0;
  // The numbers 1 to 5 stored as object pointers only tell equal lines apart and are never
  // dereferenced.
  for (const StringView text : {u"b", u"a", u"B", u"A", u"b"}) list.AddObject(text, reinterpret_cast<void*>(++tag));
  list.Sort();
  EXPECT_THAT(list.ToStringArray(), ElementsAre(u"A", u"a", u"b", u"b", u"B"));
  // Index 2 holds the "b" that was added last, so equal lines do not keep the order in which they
  // were added. The test pins the order that Sort does give them.
  EXPECT_EQ(list.GetObject(2), reinterpret_cast<void*>(5));

  Filled takes{u"Take 10", u"take 9", u"Take 009b"};
  // This comparison reads digits as numbers, so 9 and 009 come before 10, where comparing
  // characters would put "10" before "9".
  takes.CustomSort(StringListCompareItems);
  EXPECT_THAT(takes.ToStringArray(), ElementsAre(u"take 9", u"Take 009b", u"Take 10"));
}

TEST(AbcStringList, StaysSorted) {
  TAbcStringlist list(true, false);
  for (const StringView text : {u"beta", u"Alpha", u"gamma"}) list.Add(text);
  EXPECT_THAT(list.ToStringArray(), ElementsAre(u"Alpha", u"beta", u"gamma"));
  EXPECT_EQ(list.IndexOf(u"BETA"), 1);
  int object = 0;
  // The text differs from "Alpha" only in case, so nothing is added and the result is -1. The line
  // already there does not take over the new object. Empty text is refused in the same way.
  EXPECT_EQ(list.AddObject(u"ALPHA", &object), -1);
  EXPECT_EQ(list.GetObject(0), nullptr);
  EXPECT_EQ(list.Add(u""), -1);
  list.SetStoreUpperCase(true);
  EXPECT_EQ(list.Get(list.Add(u"delta")), u"DELTA");

  TAbcStringlist exact;
  exact.Add(u"a");
  exact.Add(u"B");
  // Comparing exactly puts capital letters first, as "B" has the code 66 and "a" the code 97.
  // SetIgnoreCase has to sort the lines again, otherwise the search for "b" could miss it.
  EXPECT_THAT(exact.ToStringArray(), ElementsAre(u"B", u"a"));
  EXPECT_EQ(exact.IndexOf(u"b"), -1);
  exact.SetIgnoreCase(true);
  EXPECT_EQ(exact.IndexOf(u"b"), 1);
  exact.SetText(u"z\ny\nZ");
  // "Z" is dropped as a duplicate of "z", which came first.
  EXPECT_THAT(exact.ToStringArray(), ElementsAre(u"y", u"z"));
}

TEST(WideText, ReplacesFromLeftToRight) {
  // The search goes on behind each match, so the first two letters become "b" and the third stays.
  // Working from the right would give "ab".
  EXPECT_EQ(WideStringReplace(u"aaa", u"aa", u"b", ReplaceEvery), u"ba");
  EXPECT_EQ(WideStringReplace(u"Foo foo", u"FOO", u"x", ReplaceEvery | ReplaceAnyCase), u"x x");
  EXPECT_EQ(WideStringReplace(u"a a", u"a", u"b", ReplaceFirst), u"b a");
}
