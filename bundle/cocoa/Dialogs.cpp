/*
 * Asks the user through message and file dialogs, or answers for them. An entry point first takes
 * an answer queued by one of the QNPrepare calls, which needs no application. Without one it
 * starts the application and runs a modal Qt dialog, tied to an owner window by AttachTo, and then
 * gives the keyboard back to the key window. When nobody can see a dialog, an alert is printed and
 * given a harmless answer, and a panel counts as cancelled.
 */
#include "bundle/cocoa/Dialogs.h"

#include <QFileDialog>
#include <QMessageBox>
#include <QPushButton>
#include <cstdio>

#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/KeyWindow.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/Window.h"

namespace meshlo::cocoa {

namespace {

// Ties one bit of the caller's button mask to Qt's button and to the number that is returned for
// it.
struct ButtonKind {
  std::uint16_t Bit;
  QMessageBox::StandardButton Button;
  std::int64_t Answer;
};

/// In the order in which captions are given. Without anybody to ask, the first offered one of the last is taken.
constexpr ButtonKind ButtonKinds[] = {
    {AlertButton::Yes, QMessageBox::Yes, AlertAnswer::Yes},
    {AlertButton::No, QMessageBox::No, AlertAnswer::No},
    {AlertButton::Ok, QMessageBox::Ok, AlertAnswer::Ok},
    {AlertButton::Cancel, QMessageBox::Cancel, AlertAnswer::Cancel},
    {AlertButton::Abort, QMessageBox::Abort, AlertAnswer::Abort},
    {AlertButton::Retry, QMessageBox::Retry, AlertAnswer::Retry},
    {AlertButton::Ignore, QMessageBox::Ignore, AlertAnswer::Ignore},
};
constexpr std::uint16_t HarmlessButtons[] = {AlertButton::Cancel, AlertButton::No, AlertButton::Abort, AlertButton::Ok};

// What a file panel yields, whether prepared or chosen; RunPanel treats an empty list of files as
// cancelled.
struct PanelAnswer {
  QStringList Files;
  std::int64_t TypeIndex;
};

// Made at the first use and not destroyed at exit, so the order of static destructors does not
// matter.
PreparedAnswers<std::int64_t>& AlertAnswers() {
  static auto* answers = new PreparedAnswers<std::int64_t>;
  return *answers;
}
PreparedAnswers<PanelAnswer>& PanelAnswers() {
  static auto* answers = new PreparedAnswers<PanelAnswer>;
  return *answers;
}

// The order of HarmlessButtons decides, not that of the mask: Yes with No gives No, and Yes, No
// and Cancel give Cancel. A mask without any of them, such as Retry alone, gives Cancel although
// it was not offered.
std::int64_t HarmlessAnswer(std::uint16_t buttons) {
  for (const std::uint16_t harmless : HarmlessButtons) {
    if (!(buttons & harmless)) continue;
    return std::find_if(std::begin(ButtonKinds), std::end(ButtonKinds),
                        [harmless](const ButtonKind& kind) { return kind.Bit == harmless; })
        ->Answer;
  }
  return AlertAnswer::Cancel;
}

QMessageBox::Icon IconOf(std::uint8_t type) {
  switch (type) {
    case AlertType::Warning:
      return QMessageBox::Warning;
    case AlertType::Error:
      return QMessageBox::Critical;
    case AlertType::Confirmation:
      return QMessageBox::Question;
    default:
      return QMessageBox::Information;
  }
}

std::int64_t AskUser(BridgeHandle window, const QString& text, const QString& information, std::uint8_t type,
                     std::uint16_t buttons, BridgeArray* captions) {
  QMessageBox box(IconOf(type), QString(), text);
  box.setInformativeText(information);
  std::int32_t caption = 0;
  for (const ButtonKind& kind : ButtonKinds) {
    if (!(buttons & kind.Bit)) continue;
    QPushButton* button = box.addButton(kind.Button);
    // Captions count only the buttons that are offered: for Yes and Cancel, the first caption goes
    // to Yes and the second to Cancel. Buttons beyond the end of the list keep Qt's text.
    if (captions && caption < captions->Count) button->setText(FromBridge(captions->StringAt(caption++)));
  }
  AttachTo(box, window);
  const int pressed = box.exec();
  // The key window may have changed while exec() ran its own loop, so this goes by the present one
  // and not by the handle passed in.
  ReclaimKeyboard();
  for (const ButtonKind& kind : ButtonKinds) {
    if (kind.Button == pressed) return kind.Answer;
  }
  return AlertAnswer::Cancel;
}

// FirstType is an index into the caller's list of types. It translates between that list and the
// shorter one of filters.
struct TypeFilter {
  QString Text;
  std::int64_t FirstType;
};

/// One filter for each run of types with the same description.
std::vector<TypeFilter> FiltersOf(BridgePanel& panel) {
  // Types wav, aif and txt with the descriptions "Audio (*.wav)", "Audio" and "Text" give "Audio
  // (*.wav *.aif)" with first type 0 and "Text (*.txt)" with first type 2. Empty types are skipped
  // but still counted, so the indices stay those of the caller.
  std::vector<TypeFilter> filters;
  QString group, patterns;
  const std::int32_t types = panel.FileTypes ? panel.FileTypes->Count : 0;
  for (std::int32_t i = 0; i < types; ++i) {
    const QString type = FromBridge(panel.FileTypes->StringAt(i));
    if (type.isEmpty()) continue;
    const bool described = panel.Descriptions && i < panel.Descriptions->Count;
    // The patterns that a description names in brackets are written anew.
    const QString description =
        described ? FromBridge(panel.Descriptions->StringAt(i)).section('(', 0, 0).trimmed() : "";
    // A first type without a description equals the initial empty group; the test for an empty
    // list still gives it a filter, which back() below relies on.
    if (filters.empty() || description != group) {
      filters.push_back({{}, i});
      patterns.clear();
    }
    group = description;
    patterns += (patterns.isEmpty() ? "*." : " *.") + type;
    filters.back().Text = QStringLiteral("%1 (%2)").arg(description, patterns).trimmed();
  }
  return filters;
}

std::optional<PanelAnswer> AskForFiles(BridgePanel& panel, bool save) {
  QFileDialog dialog(nullptr, FromBridge(panel.Title), FromBridge(panel.Folder));
  // With Qt's own dialog, the widget that AttachTo ties to the owner is the window that the user
  // sees.
  dialog.setOption(QFileDialog::DontUseNativeDialog);
  dialog.setAcceptMode(save ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  // Earlier cases win: a panel for folders stays one when saving, and AllowMultiple counts only
  // for opening files.
  dialog.setFileMode(panel.FoldersOnly     ? QFileDialog::Directory
                     : save                ? QFileDialog::AnyFile
                     : panel.AllowMultiple ? QFileDialog::ExistingFiles
                                           : QFileDialog::ExistingFile);
  const std::vector<TypeFilter> types = FiltersOf(panel);
  QStringList filters;
  for (const TypeFilter& type : types) filters += type.Text;
  if (!filters.isEmpty()) dialog.setNameFilters(filters);
  // The last match stays selected, which is the run that holds TypeIndex: with runs that start at
  // 0 and 2, index 1 selects the first and index 3 the second.
  for (const TypeFilter& type : types) {
    if (type.FirstType <= panel.TypeIndex) dialog.selectNameFilter(type.Text);
  }
  if (const QString name = FromBridge(panel.FileName); !name.isEmpty()) dialog.selectFile(name);
  // Takes the first pattern of a filter: "Audio (*.wav *.aif)" gives "wav". The bracket is removed
  // for filters with a single pattern, where "wav)" is left.
  const auto useSuffix = [&](const QString& filter) {
    dialog.setDefaultSuffix(filter.section("*.", 1, 1).section(' ', 0, 0).remove(')'));
  };
  if (save && !filters.isEmpty()) {
    // The signal reports only later choices of the user, so the initial filter is applied by hand.
    useSuffix(dialog.selectedNameFilter());
    QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog, useSuffix);
  }
  AttachTo(dialog, nullptr);
  const bool accepted = dialog.exec() == QDialog::Accepted;
  ReclaimKeyboard();
  if (!accepted) return std::nullopt;
  // Gives the first type of the chosen run, so an index of 1 within a run from 0 comes back as 0.
  // Without filters nothing is found, and the index is 0.
  const auto chosen = filters.indexOf(dialog.selectedNameFilter());
  return PanelAnswer{dialog.selectedFiles(), chosen < 0 ? 0 : types[static_cast<std::size_t>(chosen)].FirstType};
}

// Returns -1 when files were chosen and 0 otherwise; in that case TypeIndex and Result of the
// panel stay as they were.
std::int32_t RunPanel(BridgePanel& panel, bool save) {
  std::optional<PanelAnswer> answer = PanelAnswers().Take();
  if (!answer) {
    if (!StartApplication() || IsOffscreen()) return 0;
    answer = AskForFiles(panel, save);
  }
  if (!answer || answer->Files.isEmpty()) return 0;
  panel.TypeIndex = answer->TypeIndex;
  panel.Result = NewBridgeArray(static_cast<std::int32_t>(answer->Files.size()), true);
  for (int i = 0; i < answer->Files.size(); ++i) panel.Result->Items()[i] = ToBridge(answer->Files[i]);
  return -1;
}

}  // namespace

void AttachTo(QWidget& dialog, BridgeHandle window) {
  Window* owner = FindAs<Window>(window);
  if (!owner) owner = KeyWindow();
  dialog.winId();  // makes the native window
  // An owner that is hidden is not used, and the dialog then stands on its own.
  if (owner && owner->Visible()) dialog.windowHandle()->setTransientParent(&owner->Surface().Native());
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

std::int64_t QNRunAlert(BridgeHandle window, BridgeString* text, BridgeString* information, std::uint8_t type,
                        std::uint16_t buttons, BridgeArray* captions) {
  if (const auto answer = AlertAnswers().Take()) return *answer;
  const QString message = FromBridge(text), more = FromBridge(information);
  if (StartApplication() && !IsOffscreen()) return AskUser(window, message, more, type, buttons, captions);
  std::printf("%s\n", qUtf8Printable(more.isEmpty() ? message : message + ' ' + more));
  return HarmlessAnswer(buttons);
}

std::int32_t QNRunOpenPanel(BridgePanel* panel) { return RunPanel(*panel, false); }
std::int32_t QNRunSavePanel(BridgePanel* panel) { return RunPanel(*panel, true); }

void QNPrepareAlert(std::int64_t answer) { AlertAnswers().Add(answer); }

// A null or empty list of files prepares a cancelled panel.
void QNPreparePanel(BridgeArray* files, std::int64_t typeIndex) {
  PanelAnswer answer{{}, typeIndex};
  for (std::int32_t i = 0; files && i < files->Count; ++i) answer.Files += FromBridge(files->StringAt(i));
  PanelAnswers().Add(std::move(answer));
}

}  // namespace meshlo
