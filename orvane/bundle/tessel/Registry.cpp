/*
 * Keeps a tree of keys and values in memory and describes each modification as a line of text for
 * a log. The public methods check a request against keys_ and append a change to log_, but do not
 * modify keys_ themselves; Replay does that from the text. Keys and values are found by their
 * lower-case names, while the spelling is stored beside them. A key's parents exist as long as it
 * does, which MakeKey and DeleteKey ensure together.
 */
#include "bundle/tessel/Registry.h"

#include <initializer_list>

using namespace meshlo;

namespace {

// Changes are fields with tabs between them.
constexpr StringView KeyChange = u"key";      // path
constexpr StringView DropChange = u"drop";    // path
constexpr StringView SetChange = u"set";      // path, name, type, "text" or "bytes", data
constexpr StringView UnsetChange = u"unset";  // path, name
constexpr StringView TextData = u"text", ByteData = u"bytes";

// Begins an escaped control character or percent sign. Two hexadecimal digits follow.
constexpr char16_t Escape = u'%';

// Keeps tabs and line breaks out of the fields, since tabs separate them. The percent sign is
// escaped as well, so that the text can be restored exactly: "50%" becomes "50%25" and a tab
// "%09".
String Escaped(StringView text) {
  String escaped;
  for (const char16_t c : text) {
    if (c < u' ' || c == Escape)
      escaped.append({Escape}).append(IntToHex(c, 2));
    else
      escaped += c;
  }
  return escaped;
}

String Unescaped(StringView text) {
  String plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // A percent sign with fewer than two characters after it is kept as it is.
    if (text[i] == Escape && i + 2 < text.size()) {
      plain += static_cast<char16_t>(HexDigitValue(text[i + 1]) << 4 | HexDigitValue(text[i + 2]));
      i += 2;
    } else {
      plain += text[i];
    }
  }
  return plain;
}

std::string ToBytes(StringView text) {
  return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

/// Returns whether the value is a valid string whose only zero is at its end, and stores the string without the zero.
bool IsText(const RegistryValue& value, String& text) {
  if (value.Type != RegistryString || value.Data.size() % 2 != 0 || value.Data.empty()) return false;
  text.assign(reinterpret_cast<const char16_t*>(value.Data.data()), value.Data.size() / 2);
  if (text.find(u'\0') != text.size() - 1) return false;
  text.pop_back();
  // Unpaired surrogates do not survive the conversion to UTF-8 and back. Such strings are stored
  // as bytes, so nothing is lost.
  return ToUtf16(ToUtf8(text)) == text;
}

std::string Change(std::initializer_list<StringView> fields) {
  String line;
  for (const StringView field : fields) line.append(line.empty() ? u"" : u"\t").append(field);
  return ToUtf8(line);
}

std::string SetChangeOf(StringView path, const RegistryValue& value) {
  String data;
  const bool text = IsText(value, data);
  if (!text) {
    // IsText may have filled this before it found that the value is not valid text.
    data.clear();
    for (const char byte : value.Data) data += IntToHex(static_cast<unsigned char>(byte), 2);
  }
  return Change({SetChange, Escaped(path), Escaped(value.Name), IntToText(value.Type), text ? TextData : ByteData,
                 text ? Escaped(data) : data});
}

}  // namespace

// Gives the log three functions: one resets the tree to its two roots, one applies a change, and
// one describes the whole tree as changes. In the last, a key comes before its values.
Registry::Registry()
    : log_({[this] {
              keys_.clear();
              for (const RegistryRoot root : {CurrentUserRoot, MachineRoot}) MakeKey(IntToText(root));
            },
            [this](std::string_view change) { Replay(change); },
            [this](const auto& add) {
              for (const auto& [id, key] : keys_) {
                add(Change({KeyChange, Escaped(key.Path)}));
                for (const auto& [name, value] : key.Values) add(SetChangeOf(key.Path, value));
              }
            }}) {}

const RegistryKeyData* Registry::Find(StringView path) const {
  const auto at = keys_.find(LowerCase(path));
  return at == keys_.end() ? nullptr : &at->second;
}

// The keys are sorted, so all those below the path follow each other. For "1\A", the key "1\a\b"
// is returned as "b" in its stored spelling, but "1\a\b\c" is passed over because it lies deeper.
std::vector<String> Registry::SubKeys(StringView path) const {
  const String below = LowerCase(path) + u"\\";
  std::vector<String> names;
  for (auto at = keys_.lower_bound(below); at != keys_.end() && at->first.starts_with(below); ++at) {
    if (at->first.find(u'\\', below.size()) == String::npos) names.push_back(at->second.Path.substr(below.size()));
  }
  return names;
}

// Makes missing parents too, and stops at the first key that exists, because its parents exist as
// well. An existing key keeps its spelling.
RegistryKeyData& Registry::MakeKey(const String& path) {
  const auto [at, made] = keys_.try_emplace(LowerCase(path));
  if (made) {
    at->second.Path = path;
    if (const std::size_t parent = path.rfind(u'\\'); parent != String::npos) MakeKey(path.substr(0, parent));
  }
  return at->second;
}

// Ignores unknown changes and those with too few fields. A set change needs exactly six, and makes
// its key if necessary.
void Registry::Replay(std::string_view change) {
  const std::vector<String> fields = Split(ToUtf16(change), u'\t');
  if (fields.size() < 2) return;
  const String path = Unescaped(fields[1]);
  const String name = fields.size() > 2 ? Unescaped(fields[2]) : String();
  if (fields[0] == KeyChange) {
    MakeKey(path);
  } else if (fields[0] == DropChange) {
    keys_.erase(LowerCase(path));
  } else if (fields[0] == SetChange && fields.size() == 6) {
    RegistryValue value{name, static_cast<std::uint32_t>(TextToInt(fields[3], 0)), {}};
    if (fields[4] == TextData) {
      // Puts back the final zero that IsText removed.
      value.Data = ToBytes(Unescaped(fields[5]) + u'\0');
    } else {
      for (std::size_t i = 0; i + 1 < fields[5].size(); i += 2)
        value.Data += static_cast<char>(HexDigitValue(fields[5][i]) << 4 | HexDigitValue(fields[5][i + 1]));
    }
    MakeKey(path).Values[LowerCase(name)] = std::move(value);
  } else if (fields[0] == UnsetChange) {
    if (const auto key = keys_.find(LowerCase(path)); key != keys_.end()) key->second.Values.erase(LowerCase(name));
  }
}

RegistryStatus Registry::CreateKey(StringView path) {
  return Find(path) ? RegistrySuccess : log_.Append(Change({KeyChange, Escaped(path)}));
}

// Replay erases only the key itself, so a key with others below it is refused; otherwise these
// would remain without a parent.
RegistryStatus Registry::DeleteKey(StringView path) {
  if (!Find(path)) return RegistryNotFound;
  if (!SubKeys(path).empty()) return RegistryAccessDenied;
  return log_.Append(Change({DropChange, Escaped(path)}));
}

// Unlike Replay, this does not make a missing key. Setting the same type and data again adds
// nothing to the log, even if the name is spelled with different capitals.
RegistryStatus Registry::SetValue(StringView path, const RegistryValue& value) {
  const RegistryKeyData* key = Find(path);
  if (!key) return RegistryKeyDeleted;
  const auto old = key->Values.find(LowerCase(value.Name));
  const bool same = old != key->Values.end() && old->second.Type == value.Type && old->second.Data == value.Data;
  return same ? RegistrySuccess : log_.Append(SetChangeOf(path, value));
}

RegistryStatus Registry::DeleteValue(StringView path, StringView name) {
  const RegistryKeyData* key = Find(path);
  if (!key) return RegistryKeyDeleted;
  if (!key->Values.contains(LowerCase(name))) return RegistryNotFound;
  return log_.Append(Change({UnsetChange, Escaped(path), Escaped(name)}));
}
