/*
 * Runs the platform's open and save panels and its alerts. Execute turns a dialog's fields into a
 * BridgePanel, lets the virtual RunPanel pick the panel, and writes the answer back into the same
 * fields. Folders are remembered per filter text while the program runs, so dialogs with equal
 * filters share them. Alerts take a message in one piece, split it into a headline and details,
 * and attach to a form if a suitable one exists.
 */
#include "window/Dialogs.h"

#include <algorithm>
#include <map>

#include "bindings/BridgeObjects.h"
#include "runtime/DiskName.h"
#include "window/Application.h"
#include "window/MouseOwner.h"
#include "window/Screen.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCommonDialog)
MESHLO_DEFINE_CLASS(TOpenDialog)
MESHLO_DEFINE_CLASS(TSaveDialog)

namespace {

/// The folder that was last used with each filter.
std::map<String, String>& RememberedFolders() {
  static std::map<String, String> folders;
  return folders;
}

bool IsDelimiter(char16_t c) { return c == u'/' || c == u'\\'; }

/// Returns the folder without its delimiter, and the name.
std::pair<String, String> SplitPath(const String& path) {
  // Only "/" separates here. The max keeps the root: "/a.wav" gives "/" and "a.wav", while
  // "/x/a.wav" gives "/x" and "a.wav".
  const auto at = path.find_last_of(u'/');
  if (at == String::npos) return {{}, path};
  return {path.substr(0, std::max<std::size_t>(at, 1)), path.substr(at + 1)};
}

TBridgeList ToBridgeList(const std::vector<String>& texts) {
  TBridgeList list(NewBridgeArray(static_cast<std::int32_t>(texts.size()), true));
  for (std::size_t i = 0; i < texts.size(); ++i) list->Items()[i] = NewBridgeString(texts[i]);
  return list;
}

/// Replaces single line breaks by spaces. Double ones stay.
String FlowingText(StringView message) {
  String text;
  for (std::size_t i = 0; i < message.size(); ++i) {
    // A break is "\r", or "\r\n" taken as one; a lone "\n" is copied like a letter. "a\rb" becomes
    // "a b", but "a \rb" gets no second space, and a single break at the start vanishes.
    if (message[i] != u'\r') {
      text += message[i];
      continue;
    }
    std::size_t end = i + 1;
    if (end < message.size() && message[end] == u'\n') ++end;
    if (end < message.size() && message[end] == u'\r') {
      text += message.substr(i, end + 1 - i);
      i = end;
      continue;
    }
    if (!text.empty() && text.back() != u' ') text += u' ';
    i = end - 1;
  }
  return text;
}

}  // namespace

void TOpenDialog::SetInitialDir(const String& value) {
  initialDir_ = value;
  const std::size_t size = value.size();
  // The delimiter stays if it is the whole path or follows a colon: "/Music/" becomes "/Music",
  // but "/" and "C:\" are kept.
  if (size > 1 && IsDelimiter(value.back()) && value[size - 2] != u':') initialDir_.pop_back();
}

std::vector<TFileType> ParseFilter(StringView filter) {
  std::vector<TFileType> types;
  String description;
  for (const String& part : Split(filter, u'|')) {
    // Descriptions and pattern lists alternate, and an empty description means that one is
    // expected next. "Audio|*.wav;*.aif|All|*.*" gives wav and aif, both shown as Audio; "*.*" is
    // cut to "*" and adds no type.
    if (description.empty()) {
      description = part;
      continue;
    }
    const String shown = ReplaceAll(description, u"*", u"");
    for (const String& pattern : Split(part, u';')) {
      String extension = Trim(pattern);
      if (extension.starts_with(u"*.")) extension.erase(0, 2);
      if (extension != u"*") types.push_back({extension, shown});
    }
    description.clear();
  }
  return types;
}

bool TOpenDialog::Execute() {
  MouseOwner::Cancel();
  const auto [folder, name] = SplitPath(FileName);
  // The start folder is InitialDir, else the folder of FileName, else the one remembered for this
  // filter.
  if (initialDir_.empty()) SetInitialDir(folder);
  if (initialDir_.empty()) {
    if (const auto found = RememberedFolders().find(Filter); found != RememberedFolders().end())
      initialDir_ = found->second;
  }
  std::vector<TFileType> types = ParseFilter(Filter);
  if (Filter.empty()) types.push_back({DefaultExt, {}});
  std::vector<String> extensions, descriptions;
  for (const TFileType& type : types) {
    extensions.push_back(type.Extension);
    descriptions.push_back(type.Description);
  }
  // The panel gets bare pointers to these objects, so the locals must live until RunPanel returns.
  const TBridgeText title = StringToCFString(Title), start = StringToCFString(ToUtf16(DiskName(initialDir_))),
                    proposed = StringToCFString(name);
  const TBridgeList fileTypes = ToBridgeList(extensions), typeNames = ToBridgeList(descriptions);
  BridgePanel panel;
  panel.Title = title.get();
  panel.FileTypes = fileTypes.get();
  panel.Descriptions = typeNames.get();
  panel.Folder = start.get();
  panel.FileName = proposed.get();
  panel.AllowMultiple = Options & ofAllowMultiSelect ? -1 : 0;
  panel.FoldersOnly = Options & ofFoldersOnly ? -1 : 0;
  panel.TypeIndex = FilterIndex - 1;

  const TWatch alive(this);  // its owner may free it while the panel is open
  const bool confirmed = RunPanel(panel);
  const TBridgeList result(panel.Result);
  // This test must come before the first access to a member, because the dialog may be gone.
  if (!alive) return false;
  Files.clear();
  if (!confirmed) return false;
  for (std::int32_t i = 0; result && i < result->Count; ++i) Files.push_back(CFStringToString(result->StringAt(i)));
  const String first = Files.empty() ? String() : Files.front();
  // Only FileName is normalized. Files and the folder keep the spelling that the panel returned,
  // so that they still match the disk.
  FileName = NormalizeStringNFC(first);
  FilterIndex = static_cast<int>(panel.TypeIndex) + 1;
  initialDir_ = SplitPath(first).first;
  if (!initialDir_.empty()) RememberedFolders()[Filter] = initialDir_;
  return true;
}

// Execute relies on this contract: the result tells whether the user confirmed, and the panel then
// holds the chosen files in Result and the zero-based type in TypeIndex.
bool TOpenDialog::RunPanel(BridgePanel& panel) { return Cocoa.QNRunOpenPanel(&panel) != 0; }
bool TSaveDialog::RunPanel(BridgePanel& panel) { return Cocoa.QNRunSavePanel(&panel) != 0; }

std::pair<String, String> SplitAlertText(StringView message) {
  static constexpr StringView separators[] = {u". ", u"? ", u"! ", u".\r\r", u"?\r\r", u"!\r\r"};
  const String text = FlowingText(message);
  std::size_t first = String::npos, length = 0;
  for (const StringView separator : separators) {
    // The earliest separator wins, whatever its place in the list; a missing one yields npos and
    // is skipped. "Save changes? They are lost." matches at 12, so the first part ends after the
    // question mark and the second starts at 14.
    const std::size_t at = text.find(separator);
    if (at >= first) continue;
    first = at;
    length = separator.size();
  }
  if (first == String::npos) return {text, {}};
  return {text.substr(0, first + 1), text.substr(first + length)};
}

int MessageDlg(const String& message, std::uint8_t type, std::uint16_t buttons, const std::vector<String>& captions) {
  MouseOwner::Cancel();
  // CloseQueryForm takes precedence over the active form, which must be showing. With neither, the
  // alert gets no parent window.
  TCustomForm* parent = Application ? Application->CloseQueryForm : nullptr;
  if (!parent && Screen && Screen->ActiveCustomForm && Screen->ActiveCustomForm->Showing())
    parent = Screen->ActiveCustomForm;
  const auto [text, information] = SplitAlertText(message);
  return static_cast<int>(Cocoa.QNRunAlert(parent ? parent->NativeWindow() : nullptr, StringToCFString(text).get(),
                                           StringToCFString(information).get(), type, buttons,
                                           ToBridgeList(captions).get()));
}

void ShowMessage(const String& message) { MessageDlg(message, AlertType::Information, AlertButton::Ok); }

}  // namespace meshlo
