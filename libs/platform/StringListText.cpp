// Converts lists to a single string and back, in memory and in files.
#include <algorithm>

#include "platform/StringList.h"

namespace meshlo {
namespace {

struct ByteOrderMark {
  TextEncoding Encoding;
  std::string_view Bytes;
};
constexpr ByteOrderMark Marks[] = {
    {TextEncoding::Utf16LittleEndian, "\xFF\xFE"},
    {TextEncoding::Utf16BigEndian, "\xFE\xFF"},
    {TextEncoding::Utf8, "\xEF\xBB\xBF"},
};

std::string_view MarkOf(TextEncoding encoding) {
  return std::ranges::find(Marks, encoding, &ByteOrderMark::Encoding)->Bytes;
}

String Decode(std::string_view bytes, TextEncoding encoding) {
  if (encoding == TextEncoding::Utf8) return ToUtf16(bytes);
  const std::size_t low = encoding == TextEncoding::Utf16BigEndian ? 1 : 0;
  String text;
  text.reserve(bytes.size() / 2);
  for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
    const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(bytes[at]); };
    text += static_cast<char16_t>(byte(i + low) | byte(i + 1 - low) << 8);
  }
  return text;
}

std::string Encode(StringView text, TextEncoding encoding) {
  if (encoding == TextEncoding::Utf8) return ToUtf8(text);
  std::string bytes;
  bytes.reserve(text.size() * 2);
  for (const char16_t c : text) {
    const char low = static_cast<char>(c & 0xFF), high = static_cast<char>(c >> 8);
    bytes += encoding == TextEncoding::Utf16BigEndian ? high : low;
    bytes += encoding == TextEncoding::Utf16BigEndian ? low : high;
  }
  return bytes;
}

/// Reads the items of a delimited string one after the other.
class ItemReader {
 public:
  ItemReader(StringView text, const TStringList& list) : text_(text), list_(list) { SkipBlanks(); }

  bool AtEnd() const { return at_ >= text_.size(); }

  String Next() { return list_.QuoteChar && text_[at_] == list_.QuoteChar ? Quoted() : Plain(); }

  /// Skips a delimiter. Returns whether the text ends after it, which means that an empty item follows.
  bool SkipDelimiter() {
    SkipBlanks();
    if (AtEnd() || text_[at_] != list_.Delimiter) return false;
    ++at_;
    const bool last = AtEnd();
    SkipBlanks();
    return last;
  }

 private:
  void SkipBlanks() {
    while (!list_.StrictDelimiter && !AtEnd() && text_[at_] <= u' ') ++at_;
  }

  String Plain() {
    const std::size_t from = at_;
    while (!AtEnd() && text_[at_] != list_.Delimiter && (list_.StrictDelimiter || text_[at_] > u' ')) ++at_;
    return String(text_.substr(from, at_ - from));
  }

  String Quoted() {
    String item;
    for (++at_; !AtEnd(); ++at_) {
      if (text_[at_] == list_.QuoteChar && (++at_ >= text_.size() || text_[at_] != list_.QuoteChar)) break;
      item += text_[at_];
    }
    return item;
  }

  StringView text_;
  const TStringList& list_;
  std::size_t at_ = 0;
};

}  // namespace

String TStringList::Text() const {
  std::size_t length = 0;
  for (const Item& item : *this) length += item.Text.size() + LineBreak.size();
  String text;
  text.reserve(length);
  for (const Item& item : *this) text.append(item.Text).append(LineBreak);
  return text;
}

void TStringList::SetText(StringView text) {
  const String copy(text);  // the text may be one of the lines that are deleted
  text = copy;
  const StringListUpdate update(*this);
  Clear();
  if (LineBreak != u"\n") {
    while (!text.empty()) {
      const std::size_t at = LineBreak.empty() ? StringView::npos : text.find(LineBreak);
      Add(text.substr(0, at));
      text.remove_prefix(at == StringView::npos ? text.size() : at + LineBreak.size());
    }
    return;
  }
  text = text.substr(0, text.find(u'\0'));
  while (!text.empty()) {
    const std::size_t at = std::min(text.size(), text.find_first_of(u"\r\n"));
    Add(text.substr(0, at));
    text.remove_prefix(at);
    text.remove_prefix(text.starts_with(u"\r\n") ? 2 : text.empty() ? 0 : 1);
  }
}

void TStringList::SetDelimitedText(StringView text) {
  const String copy(text);
  const StringListUpdate update(*this);
  Clear();
  for (ItemReader reader(copy, *this); !reader.AtEnd();) {
    Add(reader.Next());
    if (reader.SkipDelimiter()) Add({});
  }
}

void TStringList::LoadFromStream(TStream& stream, std::optional<TextEncoding> encoding) {
  const std::vector<std::byte> content = stream.ReadRest();
  std::string_view bytes(reinterpret_cast<const char*>(content.data()), content.size());
  for (const ByteOrderMark& mark : Marks) {
    if (!bytes.starts_with(mark.Bytes) || (encoding && encoding != mark.Encoding)) continue;
    encoding = mark.Encoding;
    bytes.remove_prefix(mark.Bytes.size());
    break;
  }
  Encoding = encoding.value_or(DefaultEncoding);
  SetText(Decode(bytes, *Encoding));
}

void TStringList::LoadFromFile(StringView path, std::optional<TextEncoding> encoding) {
  TFileStream file(path, FileMode::Read);
  LoadFromStream(file, encoding);
}

void TStringList::SaveToStream(TStream& stream, std::optional<TextEncoding> encoding) const {
  const TextEncoding used = encoding ? *encoding : Encoding.value_or(DefaultEncoding);
  const std::string bytes = (WriteBOM ? std::string(MarkOf(used)) : std::string()) + Encode(Text(), used);
  stream.WriteBuffer(bytes.data(), static_cast<std::int64_t>(bytes.size()));
}

void TStringList::SaveToFile(StringView path, std::optional<TextEncoding> encoding) const {
  ReplaceFile(path, [&](TFileStream& file) { SaveToStream(file, encoding); });
}

}  // namespace meshlo
