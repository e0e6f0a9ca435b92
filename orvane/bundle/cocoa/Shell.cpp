#include <dlfcn.h>

#include <QDesktopServices>
#include <QDir>
#include <QFileInfo>
#include <QProcess>
#include <QUrl>

#include "bundle/cocoa/Application.h"
#include "platform/Executables.h"

// Opening documents and programs, and loading plug-in bundles.

namespace meshlo {

struct VstBundleObject {
  void* Library;
};

using namespace cocoa;

namespace {

/// Results of QNShellExecute. Callers treat values above 32 as success.
constexpr std::int64_t ShellDone = 42, ShellNotFound = 2, ShellFailed = 31;

/// Returns the library of a plug-in. The path may already be that library, or a folder that contains it, perhaps next
/// to libraries for other processors.
QString LibraryIn(const QString& path) {
  const QFileInfo info(path);
  if (!info.isDir()) return path;
  for (const QDir& folder : {QDir(path + "/" MESHLO_BUNDLE_FOLDER), QDir(path)}) {
    const QString usual = folder.filePath(info.completeBaseName() + ".so");
    if (QFileInfo::exists(usual)) return usual;
  }
  return path;
}

}  // namespace

std::int64_t QNShellExecute(BridgeString*, BridgeString* file, BridgeString*, BridgeString* folder,
                            BridgeArray* arguments, std::int64_t) {
  StartApplication();
  const QString target = FromBridge(file);
  const QUrl address(target);
  if (address.scheme().size() > 1) return QDesktopServices::openUrl(address) ? ShellDone : ShellFailed;
  const QFileInfo info(target);
  if (!info.exists()) return ShellNotFound;
  if (info.isFile() && info.isExecutable()) {
    QStringList list;
    for (std::int32_t i = 0; arguments && i < arguments->Count; ++i) list += FromBridge(arguments->StringAt(i));
    if (QProcess::startDetached(info.absoluteFilePath(), list, FromBridge(folder))) return ShellDone;
    // It may still be a document: some disks mark every file as executable.
  }
  return QDesktopServices::openUrl(QUrl::fromLocalFile(info.absoluteFilePath())) ? ShellDone : ShellFailed;
}

VstBundle QNLoadVst(BridgeString* path) {
  const QByteArray file = QFile::encodeName(LibraryIn(FromBridge(path)));
  // Plug-ins and their toolkits leave threads and handlers behind, so their code must stay in memory.
  void* library = dlopen(file.constData(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  return library ? new VstBundleObject{library} : nullptr;
}

void QNUnloadVst(VstBundle bundle) {
  if (!bundle) return;
  dlclose(bundle->Library);
  delete bundle;
}

void* QNBundleGetFunction(VstBundle bundle, const char* name) {
  return bundle ? dlsym(bundle->Library, name) : nullptr;
}

}  // namespace meshlo
