#include <algorithm>
#include <future>
#include <map>
#include <optional>

#include "plugindb/PluginScanner.h"

// Which plug-ins a scan loads, and what becomes of what they tell.

namespace meshlo {
namespace {

using Answer = std::vector<TPluginFileInfo>;

void MarkNew(TPluginFileInfo& file, bool isNew) {
  if (isNew) {
    file.ScanFlags |= ScanFlag::New;
  } else {
    file.ScanFlags &= static_cast<std::uint8_t>(~ScanFlag::New);
  }
}

/// This program has 64 bits.
bool CanLoad(const TPluginFileInfo& file) { return file.BitSize == PluginBits::Bits64; }

bool IsKnownFile(const TPluginFormat* format, const TPluginFileInfo& file, const Answer& known) {
  return format && std::ranges::any_of(known, [&](const auto& other) { return format->IsSameFile(other, file); });
}

/// Lets several plug-ins load at once, as each has a process of its own.
class LoadingPlugins {
 public:
  LoadingPlugins(const TVerifyProgram& program, std::vector<const TPluginFileInfo*> files)
      : program_(program), files_(std::move(files)), answers_(files_.size()) {
    const std::size_t count =
        std::min<std::size_t>(files_.size(), std::max(1u, std::thread::hardware_concurrency() / 2));
    while (workers_.size() < count) workers_.emplace_back([this] { Work(); });
  }

  /// Waits for it. Raises what its loading raised.
  Answer Get(std::size_t index) { return answers_[index].get_future().get(); }

 private:
  void Work() {
    for (std::size_t i; (i = next_++) < files_.size();) {
      try {
        answers_[i].set_value(program_.Verify(*files_[i]));
      } catch (...) {
        answers_[i].set_exception(std::current_exception());
      }
    }
  }

  const TVerifyProgram& program_;
  const std::vector<const TPluginFileInfo*> files_;
  std::vector<std::promise<Answer>> answers_;
  std::atomic<std::size_t> next_{0};
  std::vector<std::jthread> workers_;  // last: they use the others
};

}  // namespace

/// Files that the database has already leave the list; new ones stay in it, with what is learnt of them.
void TPluginScanner::VerifyPlugins(std::vector<TPluginFileInfo>& files, const std::vector<TPluginFileInfo>& known,
                                   unsigned options) {
  Log(u"Verify plugins");
  std::vector<TVerification> verifications;
  std::map<TPluginPresetInfo*, String> changed;  // with the names that their plug-ins gave themselves
  std::erase_if(files, [&](const TPluginFileInfo& file) {
    TPluginPresetInfo* const preset = PresetList.FindPresetWithFile(file);
    if (!preset) return false;
    const bool again = NeedsVerifying(*preset, file, options);
    const bool isFirst = again && changed.emplace(preset, preset->BestFile().Name).second;
    Log(u"Skipped - " + file.FileName);
    preset->ForEachFile([&](int, TPluginFileInfo& own) {
      MarkNew(own, false);
      if (isFirst && CanLoad(own)) verifications.push_back({&own, false});
      return true;
    });
    return true;
  });
  for (TPluginFileInfo& file : files) {
    const TPluginFormat* format = PluginFormats().FindFormatForKind(file.PlugClass);
    if (format && !format->Has(FormatFlag::NeedsLoading)) {
      file.ScanFlags |= ScanFlag::Verified;
    } else if (options & ScanOption::Verify && CanLoad(file)) {
      verifications.push_back({&file, true});
      continue;
    }
    MarkNew(file, !IsKnownFile(format, file, known));
    if (OnFileVerified) OnFileVerified(file);
  }

  std::vector<TPluginFileInfo> further = LoadPlugins(verifications);
  for (const auto& [preset, oldName] : changed) {
    preset->UpdateBestKind();
    if (preset->Name == MakeSafeFileName(oldName)) preset->Name = preset->BestFile().Name;
    preset->UpdateKeyText();
  }
  // A library tells of all its plug-ins. What presets of others say of it is old, and some may be gone.
  PresetList.RemoveFiles([&verifications](TPluginPresetInfo&, const TPluginFileInfo& file) {
    const auto own = std::ranges::find(verifications, &file, &TVerification::File);
    if (own != verifications.end()) return own->IsGone;
    return std::ranges::any_of(verifications, [&file](const TVerification& one) {
      return one.HasAnswered && !one.MarkNew &&
             TPluginFileInfo::MatchFileInfos(*one.File, file, MatchFlag::Family | MatchFlag::FileName);
    });
  });
  for (TPluginFileInfo& file : further) {
    MarkNew(file, !IsKnownFile(PluginFormats().FindFormatForKind(file.PlugClass), file, known));
  }
  std::ranges::move(further, std::back_inserter(files));
}

/// A plug-in of the database is loaded again when its file has changed, and when the options ask for it.
bool TPluginScanner::NeedsVerifying(const TPluginPresetInfo& preset, const TPluginFileInfo& found,
                                    unsigned options) const {
  const TPluginFormat* format = PluginFormats().FindFormatForKind(found.PlugClass);
  if (!(options & ScanOption::Verify) || !format || !format->Has(FormatFlag::NeedsLoading)) return false;
  const std::uint8_t flags = preset.BestScanFlags();
  if (!(flags & (ScanFlag::Verified | ScanFlag::Failed))) return true;
  if (flags & ScanFlag::Failed ? options & ScanOption::RetryFailures : options & ScanOption::Afresh) return true;
  const TPluginFileInfo* own = preset.FindFile(found.PlugClass, found.BitSize);
  return own && (own->Date != format->GetPluginFileDate(found) || own->Size != format->GetPluginFileSize(found));
}

std::vector<TPluginFileInfo> TPluginScanner::LoadPlugins(std::vector<TVerification>& verifications) {
  std::vector<TPluginFileInfo> further;
  std::vector<const TPluginFileInfo*> files;
  for (const TVerification& verification : verifications) files.push_back(verification.File);
  std::optional<LoadingPlugins> loading;
  if (VerifyProgram.Exists()) loading.emplace(VerifyProgram, std::move(files));
  for (std::size_t i = 0; i < verifications.size() && Scanning; ++i) {
    TPluginFileInfo& file = *verifications[i].File;
    ReportProgress(file.FileName, file.PlugClass, static_cast<std::int64_t>(i), std::ssize(verifications));
    Log(u"Verify plugin - " + file.FileName);
    try {
      TakeVerified(verifications[i], loading ? loading->Get(i) : VerifyPlugin(file), further);
      if (file.ScanFlags & ScanFlag::Failed && OnVerifyFailed) OnVerifyFailed(file, {});
    } catch (const Exception& error) {
      Log(u"EXCEPTION (VerifyPlugin): " + error.Message());
      if (OnVerifyFailed) OnVerifyFailed(file, error.Message());
    }
    if (OnFileVerified) OnFileVerified(file);
  }
  return further;
}

void TPluginScanner::TakeVerified(TVerification& verification, std::vector<TPluginFileInfo> found,
                                  std::vector<TPluginFileInfo>& further) {
  TPluginFileInfo& file = *verification.File;
  verification.HasAnswered = true;
  auto own = std::ranges::find_if(found, [&file](const TPluginFileInfo& one) {
    return one.Magic == file.Magic && (one.Magic != 0 || one.GUID == file.GUID);
  });
  const bool hasIdentity = file.Magic != 0 || !IsEmptyGuid(file.GUID);
  verification.IsGone = own == found.end() && hasIdentity;
  if (own != found.end()) std::iter_swap(found.begin(), own);
  const TPluginFormat* format = PluginFormats().FindFormatForKind(file.PlugClass);
  const bool several = found.size() > 1;
  for (std::size_t i = 0; i < found.size(); ++i) {
    TPluginFileInfo& one = found[i];
    MarkNew(one, verification.MarkNew);
    one.GetGUID();
    if (format) {
      one.Date = format->GetPluginFileDate(one);
      one.Size = format->GetPluginFileSize(one);
    }
    const bool failed = one.ScanFlags & ScanFlag::Failed;
    Log(u"[verified] \"" + one.Name + u"\"" +
        (several ? u" idx=" + IntToText(static_cast<std::int64_t>(i)) : String()) + (failed ? u" error" : u""));
    if (failed) Log(u"Failed to load plugin (!plugin.IsValid)");
  }
  std::move(found.begin() + !verification.IsGone, found.end(), std::back_inserter(further));
  if (!verification.IsGone) file = std::move(found.front());
}

}  // namespace meshlo
