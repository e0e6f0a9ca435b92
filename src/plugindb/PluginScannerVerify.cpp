#include <algorithm>
#include <future>
#include <set>

#include "platform/Processor.h"
#include "plugindb/PluginScanner.h"

// Selects the plug-ins that a scan loads, and updates the database with the results.

namespace meshlo {
namespace {

using Plugins = std::vector<TPluginFileInfo>;

void MarkNew(TPluginFileInfo& file, bool isNew) {
  if (isNew) {
    file.ScanFlags |= ScanFlag::New;
  } else {
    file.ScanFlags &= static_cast<std::uint8_t>(~ScanFlag::New);
  }
}

/// This program can only load 64-bit plug-ins.
bool CanLoad(const TPluginFileInfo& file) { return file.BitSize == PluginBits::Bits64; }

bool IsKnownFile(const TPluginFormat* format, const TPluginFileInfo& file, const Plugins& known) {
  return format && std::ranges::any_of(known, [&](const auto& other) { return format->IsSameFile(other, file); });
}

/// Returns whether `now` can replace `old` in the database. Both must be the same plug-in. If only one of them has
/// failed, the plug-in gets a new entry, apart from its other files.
bool CanReplace(const TPluginFileInfo& now, const TPluginFileInfo& old) {
  return now.UniqueId == old.UniqueId && (now.UniqueId != 0 || now.GUID == old.GUID) &&
         (now.ScanFlags & ScanFlag::Failed) == (old.ScanFlags & ScanFlag::Failed);
}

/// Loads several plug-ins at the same time, each in a process of its own.
class LoadingPlugins {
 public:
  LoadingPlugins(const TVerifyProgram& program, const Plugins& files)
      : program_(program), files_(files), answers_(files.size()) {
    const std::size_t count =
        std::min<std::size_t>(files_.size(), std::max<std::size_t>(1, static_cast<std::size_t>(ProcessorCount()) / 2));
    while (workers_.size() < count) workers_.emplace_back([this] { Work(); });
  }

  /// Waits until the file has been loaded. If that threw an exception, throws it again.
  Plugins Get(std::size_t index) { return answers_[index].get_future().get(); }

 private:
  void Work() {
    for (std::size_t i; (i = next_++) < files_.size();) {
      try {
        answers_[i].set_value(program_.Verify(files_[i]));
      } catch (...) {
        answers_[i].set_exception(std::current_exception());
      }
    }
  }

  const TVerifyProgram& program_;
  const Plugins& files_;
  std::vector<std::promise<Plugins>> answers_;
  std::atomic<std::size_t> next_{0};
  std::vector<std::jthread> workers_;  // declared last, because the workers use the other members
};

}  // namespace

/// Returns the plug-ins that the database lacks, and updates those that it has.
std::vector<TPluginFileInfo> TPluginScanner::VerifyPlugins(const std::vector<TPluginFileInfo>& found,
                                                           const std::vector<TPluginFileInfo>& known,
                                                           unsigned options) {
  Log(u"Verify plugins");
  Plugins added, toLoad;  // toLoad has copies, marked as new if the database lacks them
  std::set<const TInstalledPlugin*> again;
  for (TPluginFileInfo file : found) {
    if (const TInstalledPlugin* plugin = Installed.FindPluginWithFile(file)) {
      Log(u"Skipped - " + file.FileName);
      if (!NeedsVerifying(*plugin, file, options) || !again.insert(plugin).second) continue;
      for (const auto& [slot, own] : plugin->Files()) {
        if (CanLoad(*own)) toLoad.push_back(*own);
      }
      continue;
    }
    const TPluginFormat* format = PluginFormats().FindFormatForKind(file.Kind);
    if (format && !format->Has(FormatFlag::NeedsLoading)) {
      file.ScanFlags |= ScanFlag::Verified;
    } else if (options & ScanOption::Verify && CanLoad(file)) {
      MarkNew(file, true);
      toLoad.push_back(std::move(file));
      continue;
    }
    MarkNew(file, !IsKnownFile(format, file, known));
    if (OnFileVerified) OnFileVerified(file);
    added.push_back(std::move(file));
  }

  std::vector<std::optional<Plugins>> loaded = LoadPlugins(toLoad);
  if (!Scanning) return {};
  UpdateKnownPlugins(toLoad, loaded, options);
  for (std::size_t i = 0; i < toLoad.size(); ++i) {
    const bool isNew = toLoad[i].ScanFlags & ScanFlag::New;
    if (!loaded[i] && isNew) loaded[i] = {toLoad[i]};
    for (TPluginFileInfo& file : loaded[i].value_or(Plugins())) {
      MarkNew(file, isNew || !IsKnownFile(PluginFormats().FindFormatForKind(file.Kind), file, known));
      added.push_back(std::move(file));
    }
  }
  return added;
}

/// Updates the plug-ins in the database from the loaded files. Plug-ins that the database lacks stay in `loaded`.
void TPluginScanner::UpdateKnownPlugins(const Plugins& files, std::vector<std::optional<Plugins>>& loaded,
                                        unsigned options) {
  Installed.RemoveFiles([&](TInstalledPlugin& plugin, TPluginFileInfo& old) {
    const auto file = std::ranges::find_if(
        files, [&old](const auto& one) { return TPluginFileInfo::MatchFileInfos(one, old, SameFile); });
    if (file == files.end()) return false;
    std::optional<Plugins>& now = loaded[static_cast<std::size_t>(file - files.begin())];
    if (!now) return false;
    // A library lists all its plug-ins. If a plug-in is not in the list, it no longer exists.
    const auto own = std::ranges::find_if(*now, [&old](const auto& one) { return CanReplace(one, old); });
    if (own == now->end()) return true;
    const bool renames = options & ScanOption::Reload || plugin.Name == MakeSafeFileName(old.Name);
    if (renames && &old == &plugin.BestFile()) plugin.Name = own->Name;
    old = std::move(*own);
    now->erase(own);
    return false;
  });
}

/// Returns whether to load a plug-in of the database again, because its file has changed or the options require it.
bool TPluginScanner::NeedsVerifying(const TInstalledPlugin& plugin, const TPluginFileInfo& found,
                                    unsigned options) const {
  const TPluginFormat* format = PluginFormats().FindFormatForKind(found.Kind);
  if (!(options & ScanOption::Verify) || !format || !format->Has(FormatFlag::NeedsLoading)) return false;
  const std::uint8_t flags = plugin.BestScanFlags();
  if (!(flags & (ScanFlag::Verified | ScanFlag::Failed))) return true;
  if (flags & ScanFlag::Failed ? options & ScanOption::RetryFailures : options & ScanOption::Reload) return true;
  const TPluginFileInfo* own = plugin.FindFile(found.Kind, found.BitSize);
  return own && (own->Date != format->GetPluginFileDate(found) || own->Size != format->GetPluginFileSize(found));
}

/// Returns the plug-ins of each file, or nothing for a file that could not be checked.
std::vector<std::optional<std::vector<TPluginFileInfo>>> TPluginScanner::LoadPlugins(
    const std::vector<TPluginFileInfo>& files) {
  std::vector<std::optional<Plugins>> loaded(files.size());
  std::optional<LoadingPlugins> loading;
  if (VerifyProgram.Exists()) loading.emplace(VerifyProgram, files);
  for (std::size_t i = 0; i < files.size() && Scanning; ++i) {
    const TPluginFileInfo& file = files[i];
    ReportProgress(file.FileName, file.Kind, static_cast<std::int64_t>(i), std::ssize(files));
    Log(u"Verify plugin - " + file.FileName);
    String problem;
    try {
      loaded[i] = loading ? loading->Get(i) : VerifyPlugin(file);
    } catch (const EForeignCode& error) {
      problem = error.Message();
      loaded[i] = {file};
      loaded[i]->front().ScanFlags = ScanFlag::Failed;
    } catch (const Exception& error) {
      problem = error.Message();
    }
    if (!Scanning) break;
    if (!problem.empty()) Log(u"EXCEPTION (VerifyPlugin): " + problem);
    if (loaded[i]) Complete(*loaded[i]);
    const bool failed = !loaded[i] || loaded[i]->front().ScanFlags & ScanFlag::Failed;
    if (failed && OnVerifyFailed) OnVerifyFailed(file, problem);
    if (OnFileVerified) OnFileVerified(loaded[i] ? loaded[i]->front() : file);
  }
  return loaded;
}

/// Adds identifiers, dates and sizes, and logs the results.
void TPluginScanner::Complete(std::vector<TPluginFileInfo>& plugins) const {
  for (std::size_t i = 0; i < plugins.size(); ++i) {
    TPluginFileInfo& one = plugins[i];
    one.GetGUID();
    if (const TPluginFormat* format = PluginFormats().FindFormatForKind(one.Kind)) {
      one.Date = format->GetPluginFileDate(one);
      one.Size = format->GetPluginFileSize(one);
    }
    const bool failed = one.ScanFlags & ScanFlag::Failed;
    Log(u"[verified] \"" + one.Name + u"\"" +
        (plugins.size() > 1 ? u" idx=" + IntToText(static_cast<std::int64_t>(i)) : String()) +
        (failed ? u" error" : u""));
    if (failed) Log(u"Failed to load plugin (!plugin.IsValid)");
  }
}

}  // namespace meshlo
