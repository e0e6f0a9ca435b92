/*
 * Brings a plug-in database to a destination folder, or with onlyCheck reports whether anything is
 * missing there. Run copies absent subtrees whole, then imports new plug-ins one by one, then adds
 * absent folder descriptions. It returns true if it found something to do, and false also when a
 * subtree can't be copied.
 */
#include "plugindb/DatabaseCopy.h"

#include "hosting/StateFile.h"
#include "platform/Files.h"
#include "plugindb/DraftFolder.h"

namespace meshlo {
namespace {

// The final slash is required: FolderInfoFile cuts off the last character, so "Effects/" leads to
// "Effects.nfo".
constexpr StringView Subtrees[] = {u"Installed/", u"Effects/", u"Generators/"};

/// Returns the file that describes the folder. It is next to the folder.
String FolderInfoFile(const String& folder) { return folder.substr(0, folder.size() - 1) + u".nfo"; }

/// Copies the folder completely or not at all, because a folder that exists is not copied again.
bool CopySubtree(const String& from, const String& database, const String& to) {
  // The copy is made under a draft name and renamed when complete, so an interrupted copy doesn't
  // pass for a finished subtree.
  const TDraftFolder draft(database);
  if (!ForceDirectories(database) || !CopyFolder(from, draft.Path)) return false;
  return RenameFile(draft.Path, to) || DirectoryExists(to);  // another process may have copied it
}

}  // namespace

bool TDatabaseCopy::Run(bool onlyCheck) const {
  if (Destination.empty()) return false;
  bool found = false;
  for (const StringView name : Subtrees) {
    const String subtree(name), from = Source + subtree, to = Destination + subtree;
    if (!DirectoryExists(from)) continue;
    const bool isMissing = !DirectoryExists(to);
    if (isMissing && !onlyCheck && !CopySubtree(from, Destination, to)) {
      if (OnLog) OnLog(u"ERROR: can't copy plugin database to folder \"" + to + u"\"", 0);
      return false;
    }
    found |= isMissing;
    found |= ImportNewPlugins(subtree, isMissing, onlyCheck);
  }
  for (const StringView name : Subtrees) {
    const String from = FolderInfoFile(Source + String(name)), to = FolderInfoFile(Destination + String(name));
    if (!FileExistsNotDir(from) || FileExistsNotDir(to)) continue;
    found = true;
    if (onlyCheck) continue;
    ForceDirectories(Destination);
    CopyFile(from, to, true);
  }
  return found;
}

bool TDatabaseCopy::ImportNewPlugins(const String& subtree, bool subtreeCopied, bool onlyCheck) const {
  const String from = NewPlugins + subtree, to = Destination + subtree + u"New/";
  if (!DirectoryExists(from)) return false;
  TStringList plugins;
  const String extension[] = {UpperCase(StateFileExtension)};
  ScanFolderFiles(from, extension, plugins, ScanSubfolders | ScanWithoutExtension);
  bool found = false;
  for (const auto& plugin : plugins) {
    const String name = ExtractFileName(plugin.Text);
    // An .NFO in the archive marks a plug-in as imported. One that is later deleted from the
    // destination therefore doesn't come back.
    if (FileExistsNotDir(Archive + name + u".NFO")) continue;
    found = true;
    if (onlyCheck) continue;
    // After a whole subtree was copied, its new plug-ins just get their archive mark.
    if (!subtreeCopied) {
      ForceDirectories(to);
      for (const StringView part : {StateFileExtension, StringView(u".NFO"), StringView(u".PNG")}) {
        CopyFile(plugin.Text + String(part), to + name + String(part), true);
      }
      if (!FileExistsNotDir(to + name + String(StateFileExtension))) continue;  // the next scan tries again
    }
    ForceDirectories(Archive);
    CopyFile(plugin.Text + u".NFO", Archive + name + u".NFO", true);
  }
  return found;
}

}  // namespace meshlo
