#include "bundle/cocoa/Dialogs.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QEventLoop>
#include <QFileDialog>
#include <QFileInfo>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QMessageBox>
#include <QPushButton>
#include <QSplitter>
#include <QTimer>
#include <QTreeView>
#include <QValidator>
#include <cstdio>

#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/Input.h"
#include "bundle/cocoa/KeyWindow.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/Window.h"

namespace meshlo::cocoa {

namespace {

struct ButtonKind {
  std::uint16_t Bit;
  QMessageBox::StandardButton Button;
  std::int64_t Answer;
};

/// In the order of the captions that callers pass. If there is no user to ask, the answer is the first of
/// HarmlessButtons that the dialog offers.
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

struct PanelAnswer {
  QStringList Files;
  std::int64_t TypeIndex;
};

PreparedAnswers<std::int64_t>& AlertAnswers() {
  static auto* answers = new PreparedAnswers<std::int64_t>;
  return *answers;
}
PreparedAnswers<PanelAnswer>& PanelAnswers() {
  static auto* answers = new PreparedAnswers<PanelAnswer>;
  return *answers;
}

std::int64_t HarmlessAnswer(std::uint16_t buttons) {
  for (const std::uint16_t harmless : HarmlessButtons) {
    if (!(buttons & harmless)) continue;
    return std::ranges::find(ButtonKinds, harmless, &ButtonKind::Bit)->Answer;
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

/// Waits until the closed dialog has left the screen and the windows behind it are painted. Nothing would be painted
/// during long work on the main thread, which may follow.
void RepaintUncoveredWindows() {
  constexpr int settleMilliseconds = 50;
  if (QWidget* completions = QApplication::activePopupWidget()) completions->close();
  QEventLoop loop;
  QTimer::singleShot(settleMilliseconds, &loop, &QEventLoop::quit);
  loop.exec(QEventLoop::ExcludeUserInputEvents);
}

int RunDialog(QDialog& dialog, BridgeHandle window) {
  // Later, there may be no key window, because the user can visit another program while the dialog is open.
  BridgeHandle opener = KeyWindow() ? KeyWindow()->Handle() : nullptr;
  AttachTo(dialog, window);
  const int result = dialog.exec();
  // If the host has loaded a state in the meantime, a new window has replaced the plug-in's window and become key.
  if (opener && !Find(opener) && KeyWindow()) opener = KeyWindow()->Handle();
  RepaintUncoveredWindows();
  // Some window managers have now given the focus to another of our windows, such as that of a plug-in.
  if (Window* const key = FindAs<Window>(opener); key && key->Visible()) SetKeyWindow(key);
  UpdateMouseTarget();
  return result;
}

std::int64_t AskUser(BridgeHandle window, const QString& text, const QString& information, std::uint8_t type,
                     std::uint16_t buttons, BridgeArray* captions) {
  QMessageBox box(IconOf(type), QString(), text);
  box.setInformativeText(information);
  std::int32_t caption = 0;
  for (const ButtonKind& kind : ButtonKinds) {
    if (!(buttons & kind.Bit)) continue;
    QPushButton* button = box.addButton(kind.Button);
    if (captions && caption < captions->Count) button->setText(FromBridge(captions->StringAt(caption++)));
    if (type == AlertType::Warning && kind.Answer == HarmlessAnswer(buttons)) box.setDefaultButton(button);
  }
  // The text may contain file names that look like markup.
  for (QLabel* label : box.findChildren<QLabel*>()) label->setTextFormat(Qt::PlainText);
  const int pressed = RunDialog(box, window);
  for (const ButtonKind& kind : ButtonKinds) {
    if (kind.Button == pressed) return kind.Answer;
  }
  return AlertAnswer::Cancel;
}

/// File types with the same description, which the panel offers as one entry.
struct TypeGroup {
  QString Description;
  std::int64_t FirstType;
  QStringList Extensions;

  QString Filter() const { return QStringLiteral("%1 (*.%2)").arg(Description, Extensions.join(" *.")).trimmed(); }
  bool Contains(std::int64_t type) const { return type >= FirstType && type < FirstType + Extensions.size(); }
};

std::vector<TypeGroup> GroupsOf(BridgePanel& panel) {
  std::vector<TypeGroup> groups;
  const std::int32_t types = panel.FileTypes ? panel.FileTypes->Count : 0;
  for (std::int32_t i = 0; i < types; ++i) {
    const QString type = FromBridge(panel.FileTypes->StringAt(i));
    if (type.isEmpty()) continue;
    const bool described = panel.Descriptions && i < panel.Descriptions->Count;
    // Patterns in brackets are removed from the description, because Filter adds them again.
    const QString description =
        described ? FromBridge(panel.Descriptions->StringAt(i)).section('(', 0, 0).trimmed() : "";
    if (groups.empty() || description != groups.back().Description || !groups.back().Contains(i - 1)) {
      groups.push_back({description, i, {}});
    }
    groups.back().Extensions += type;
  }
  return groups;
}

/// Removes quotation marks from the name of a new file. Qt would read them as separators between several names.
class NameValidator : public QValidator {
 public:
  using QValidator::QValidator;

  State validate(QString& name, int& position) const override {
    position -= static_cast<int>(name.left(position).count('"'));
    name.remove('"');
    return Acceptable;
  }
};

/// Completes the name of a new file before Qt asks whether to replace an existing one.
class FileDialog : public QFileDialog {
 public:
  using QFileDialog::QFileDialog;

  std::function<QString()> Suffix;  // returns the extension of the chosen type
  QStringList Suffixes;             // all offered extensions; others are part of the name, as in "Hall 2.0"

 protected:
  void accept() override {
    const QString chosen = selectedFiles().value(0);
    if (chosen.isEmpty()) return;  // Without a name, Qt would return an empty path for "Computer".
    auto* edit = findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
    QString name = edit ? edit->text() : QString();
    if (name == "~" || name.startsWith("~/")) name.replace(0, 1, QDir::homePath());
    const QString suffix = Suffix ? Suffix() : QString();
    const bool hasSuffix = std::ranges::any_of(
        Suffixes, [&name](const QString& offered) { return name.endsWith('.' + offered, Qt::CaseInsensitive); });
    const bool isFolder = name.endsWith('/') || QFileInfo(directory(), name).isDir();
    if (!name.isEmpty() && !suffix.isEmpty() && !isFolder) {
      if (!hasSuffix) name += '.' + suffix;
      if (name.contains("./")) name = QDir::cleanPath(directory().filePath(name));
    }
    const QString path = PathOnDisk(name);
    const QDir typedFolder(directory().filePath(path));
    auto* files = findChild<QAbstractItemView*>(QStringLiteral("listView"));
    // If a folder is selected, Qt opens it, and the typed name stays for a file in it.
    if (edit && files && !QFileInfo(chosen).isDir() && (path != edit->text() || path.contains('/'))) {
      // With signals, Qt would select the file in the list, and replace the typed path by the file's name.
      const QSignalBlocker quiet(edit);
      edit->setText(path);
      files->selectionModel()->clearSelection();
    }
    QFileDialog::accept();
    if (!edit || !isVisible()) return;
    if (directory() == typedFolder) edit->clear();
    // The user may now type a name without clicking on its field. With the focus on a button, a blank or Return would
    // press that button. It may even be "Cancel", to which Qt moves the focus if opening a folder disables "Save".
    if (qobject_cast<QAbstractButton*>(focusWidget())) {
      edit->setFocus();
      edit->selectAll();
    }
  }

 private:
  /// Returns the path of an existing file or folder that differs from `path` only in letter case, or in whether letters
  /// and their accents are separate characters. Saving replaces that file, so Qt must ask about it. If there is no such
  /// file, returns `path` with the names of existing folders.
  QString PathOnDisk(const QString& path) const {
    if (path.isEmpty() || QFileInfo::exists(directory().filePath(path))) return path;
    const auto start = path.lastIndexOf('/') + 1;
    const QString folder = start > 1 ? PathOnDisk(path.left(start - 1)) + '/' : path.left(start);
    const QString name = path.mid(start).normalized(QString::NormalizationForm_C);
    for (const QString& entry : QDir(directory().filePath(folder)).entryList(QDir::AllEntries | QDir::Hidden)) {
      if (entry.normalized(QString::NormalizationForm_C).compare(name, Qt::CaseInsensitive) == 0) return folder + entry;
    }
    return folder + path.mid(start);
  }
};

/// Makes the places on the left and the columns for size, type and date as wide as their content. The names get the
/// remaining width.
void FitColumns(QFileDialog& dialog) {
  if (auto* files = dialog.findChild<QTreeView*>(QStringLiteral("treeView"))) {
    files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    files->header()->setSectionResizeMode(0, QHeaderView::Stretch);
  }
  const auto* places = dialog.findChild<QListView*>(QStringLiteral("sidebar"));
  auto* splitter = dialog.findChild<QSplitter*>(QStringLiteral("splitter"));
  if (!places || !splitter) return;
  const int width = places->sizeHintForColumn(0) + 2 * places->frameWidth();
  splitter->setSizes({width, dialog.width() - width});
}

std::optional<PanelAnswer> AskForFiles(BridgePanel& panel, bool save) {
  const QString folder = FromBridge(panel.Folder);
  FileDialog dialog(nullptr, FromBridge(panel.Title), folder.isEmpty() ? DialogFolder : folder);
  dialog.setOption(QFileDialog::DontUseNativeDialog);
  dialog.resize((QSizeF(720, 460) * PixelDensity()).toSize());
  dialog.setAcceptMode(save ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  auto* edit = dialog.findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
  if (save && edit) edit->setValidator(new NameValidator(edit));
  dialog.setFileMode(panel.FoldersOnly     ? QFileDialog::Directory
                     : save                ? QFileDialog::AnyFile
                     : panel.AllowMultiple ? QFileDialog::ExistingFiles
                                           : QFileDialog::ExistingFile);
  const std::vector<TypeGroup> groups = GroupsOf(panel);
  QStringList filters;
  for (const TypeGroup& group : groups) filters += group.Filter();
  if (!filters.isEmpty()) dialog.setNameFilters(filters);
  for (const TypeGroup& group : groups) {
    if (group.Contains(panel.TypeIndex)) dialog.selectNameFilter(group.Filter());
  }
  // The requested type if the chosen group contains it, otherwise the first type of that group.
  const auto selectedType = [&]() -> std::int64_t {
    const auto chosen = filters.indexOf(dialog.selectedNameFilter());
    if (chosen < 0) return 0;
    const TypeGroup& group = groups[static_cast<std::size_t>(chosen)];
    return group.Contains(panel.TypeIndex) ? panel.TypeIndex : group.FirstType;
  };
  if (const QString name = FromBridge(panel.FileName); !name.isEmpty()) dialog.selectFile(name);
  if (save && !groups.empty()) {
    for (const TypeGroup& group : groups) dialog.Suffixes += group.Extensions;
    dialog.Suffix = [&] { return FromBridge(panel.FileTypes->StringAt(static_cast<std::int32_t>(selectedType()))); };
  }
  FitColumns(dialog);
  if (RunDialog(dialog, nullptr) != QDialog::Accepted) return std::nullopt;
  if (folder.isEmpty()) DialogFolder = dialog.directory().path();
  PanelAnswer answer{dialog.selectedFiles(), selectedType()};
  // If the user has typed another extension of the same group, the file gets that type.
  const QString written = QFileInfo(answer.Files.value(0)).suffix().toLower();
  for (const TypeGroup& group : groups) {
    const auto named = group.Extensions.indexOf(written);
    if (group.Contains(answer.TypeIndex) && named >= 0) answer.TypeIndex = group.FirstType + named;
  }
  return answer;
}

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

QString DialogFolder;

void AttachTo(QWidget& dialog, BridgeHandle window) {
  Window* owner = FindAs<Window>(window);
  if (!owner) owner = KeyWindow();
  dialog.winId();  // creates the native window
  if (owner && owner->Visible()) dialog.windowHandle()->setTransientParent(&owner->Surface().Native());
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

std::int64_t QNRunAlert(BridgeHandle window, BridgeString* text, BridgeString* information, std::uint8_t type,
                        std::uint16_t buttons, BridgeArray* captions) {
  if (const auto answer = AlertAnswers().Take()) return *answer;
  const QString message = LinesFromBridge(text), more = LinesFromBridge(information);
  if (StartApplication() && !IsOffscreen()) return AskUser(window, message, more, type, buttons, captions);
  std::printf("%s\n", qUtf8Printable(more.isEmpty() ? message : message + ' ' + more));
  return HarmlessAnswer(buttons);
}

std::int32_t QNRunOpenPanel(BridgePanel* panel) { return RunPanel(*panel, false); }
std::int32_t QNRunSavePanel(BridgePanel* panel) { return RunPanel(*panel, true); }

void QNPrepareAlert(std::int64_t answer) { AlertAnswers().Add(answer); }

void QNPreparePanel(BridgeArray* files, std::int64_t typeIndex) {
  PanelAnswer answer{{}, typeIndex};
  for (std::int32_t i = 0; files && i < files->Count; ++i) answer.Files += FromBridge(files->StringAt(i));
  PanelAnswers().Add(std::move(answer));
}

}  // namespace meshlo
