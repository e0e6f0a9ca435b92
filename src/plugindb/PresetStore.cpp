/*
 * Writes the preset database to disk: an information file for a preset and, if it has a usable
 * plug-in file, a state file, sorted into folders by role and plug-in kind. StoreAllPresets clears
 * the old folders and hands the presets to StorePreset, which picks the roles and has
 * StorePresetAs name and write the files. PresetFileName is set on that path and StoreVerifiedIDs
 * derives its entries from it, so the presets have to be stored first. Exceptions while a state
 * file is written are logged, and the run goes on.
 */
#include "hosting/StateFile.h"
#include "hosting/WrapperState.h"
#include "platform/Files.h"
#include "plugindb/PluginFormat.h"
#include "plugindb/PresetList.h"
#include "settings/MakerPlugins.h"

// Writing the database.

namespace meshlo {
namespace {

constexpr StringView StateExtension = u".ovs", InfoExtension = u".nfo";

String RoleFolder(bool effect) { return effect ? u"Effects/" : u"Generators/"; }

bool IsKnown(const TPluginPresetInfo& preset) { return preset.EffectState() != KnownState::Unknown; }

/// A state file of the folder that does not exist yet, called like the preset or like one of its files.
String MakePresetFileName(const String& folder, const TPluginPresetInfo& preset) {
  const auto stateFile = [&folder](StringView name) {
    return folder + MakeSafeFileName(name) + String(StateExtension);
  };
  const String usual = stateFile(preset.Name);
  String path = usual;
  if (FileExistsNotDir(path)) {
    // Goes on while a name is taken. With "Delay.ovs" on disk and the files "DelayA.so" and
    // "DelayB.so", the result is "DelayA.ovs" if that is free, else "DelayB.ovs".
    preset.ForEachFile([&](int, TPluginFileInfo& file) {
      path = stateFile(ExtractFileNameNoExt(file.FileName));
      return FileExistsNotDir(path);
    });
  }
  // path holds the last name tried, so if that one exists, none was free.
  return FileExistsNotDir(path) ? MakeUniqueFileName(usual) : path;
}

/// What the wrapper needs to host the plug-in.
std::vector<std::byte> BuildWrapperState(const TPluginPresetInfo& preset) {
  TPluginFileInfo& file = preset.BestFile();
  const String name = file.FileName.empty() ? preset.Name : ExtractFileNameNoExt(file.FileName);
  // With several files the one that suits the machine is looked for.
  TPluginRecord record = MakePluginRecord(preset.BestKind, name, preset.FileCount() == 1 ? file.FileName : String());
  record.ClassId = file.GetGUID();
  if (file.Magic != 0) record.Flags = PluginRecordFlag::SubPlugin;
  record.SubPluginId = static_cast<std::int32_t>(file.Magic);

  bool has32 = false, has64 = false;
  preset.ForEachFile([&](int, TPluginFileInfo& one) {
    has32 |= one.BitSize == PluginBits::Bits32;
    has64 |= one.BitSize == PluginBits::Bits64;
    return true;
  });
  TMemoryStream state;
  // The two flags follow from the bit sizes of the files: only 64-bit gives true and true, only
  // 32-bit false and true, both sizes false and false.
  WriteWrapperStateData(state, record, has64 && !has32, !has64 || !has32, file.Vendor);
  return state.Take();
}

}  // namespace

void TPluginPresetList::StoreAllPresets() {
  Log(u"Store all presets - count=" + IntToText(std::ssize(presets_)) + u" dbpath=\"" + Folders.Database + u"\"", 1);
  // The folder with the plug-in IDs survives. The listed names lack the slash that the constant
  // ends with, so it is added for the comparison.
  for (const String& folder : ListSubfolders(InstalledFolder())) {
    if (!SameText(folder + u"/", PluginIDsFolder)) DeleteFolderTree(InstalledFolder() + folder);
  }
  ForceDirectories(InstalledFolder());
  // Names are tested against the disk, so the second of two presets with the same name in one
  // folder gets a different file.
  for (const auto& preset : presets_) StorePreset(*preset);
  Log(u"Finished (store all presets)", -1);
}

/// A plug-in that may be either stands in both folders.
void TPluginPresetList::StorePreset(TPluginPresetInfo& preset) {
  // With an unknown state both calls run, and PresetFileName is left naming the generator's file,
  // which is stored last.
  const bool isKnown = IsKnown(preset), isEffect = preset.EffectState() == KnownState::Yes;
  if (!isKnown || isEffect) StorePresetAs(preset, true);
  if (!isKnown || !isEffect) StorePresetAs(preset, false);
}

void TPluginPresetList::StorePresetAs(TPluginPresetInfo& preset, bool effect) {
  Log(u"Store preset \"" + preset.Name + u"\" - effect=" + IntToText(effect));
  const String role = InstalledFolder() + RoleFolder(effect);
  const String folder = role + KindFolder(preset.BestKind);
  ForceDirectories(folder);
  preset.PresetFileName = MakePresetFileName(folder, preset);
  if (preset.HasUsableFile()) SavePresetFile(preset, effect);
  const String info = WideChangeFileExt(preset.PresetFileName, InfoExtension);
  if (!WritePluginInfoFile(info, Folders, preset)) Log(u"Cannot write \"" + info + u"\"");
  // SavePresetFile returns no result, so the disk tells whether there is a state file to copy.
  if (!preset.HasNewFile() || !FileExistsNotDir(preset.PresetFileName)) return;
  const String newPresets = role + u"New/";
  ForceDirectories(newPresets);
  try {
    for (const String& file : {preset.PresetFileName, info}) {
      TFileStream source(file, FileMode::Read);
      TFileStream(newPresets + ExtractFileName(file), FileMode::Create).CopyFrom(source, 0);
    }
  } catch (const Exception& error) {
    Log(u"Cannot copy \"" + preset.Name + u"\": " + error.Message());
  }
}

void TPluginPresetList::SavePresetFile(const TPluginPresetInfo& preset, bool effect) const {
  const String ready = DefaultPresetsFolder + MakeSafeFileName(preset.Name) + String(StateExtension);
  // When the copy fails, the code below builds the preset instead.
  if (FileExistsNotDir(ready) && CopyFile(ready, preset.PresetFileName, false)) {
    return Log(u"Save \"" + preset.Name + u"\" - copied default preset");
  }
  TOVPluginInfo info;
  info.DisplayName = preset.Name;
  info.IsGenerator = !effect;
  // Declared outside the branch so that the bytes outlive it, as info is not read until the file
  // is written.
  std::vector<std::byte> state;
  if (IsNativeKind(preset.BestKind)) {
    info.PluginName = preset.BestFile().Name.empty() ? preset.Name : preset.BestFile().Name;
    info.Kind = KindFor(effect, preset.BestKind);
  } else {
    info.PluginName = WrapperPluginName;
    info.Kind = effect ? PluginKind::NativeEffect : PluginKind::NativeGenerator;
    state = BuildWrapperState(preset);
    info.State = state;
  }
  try {
    // The content is built in memory first, so an exception in the writer comes before the file on
    // disk is created or emptied.
    TMemoryStream bytes;
    WriteSinglePluginStateFile(bytes, StateFileFormat, info);
    TFileStream(preset.PresetFileName, FileMode::Create).Put(bytes.Bytes());
    Log(u"Save \"" + preset.Name + u"\": created preset file \"" + preset.PresetFileName + u"\"");
  } catch (const Exception& error) {
    Log(u"Exception while saving \"" + preset.Name + u"\" to \"" + preset.PresetFileName + u"\": \"" + error.Message() +
        u"\"");
  }
}

void TPluginPresetList::StoreVerifiedIDs() const {
  TNFOFile ids(InstalledFolder() + String(VerifiedIDsFile));
  ids.KeepFirst = true;
  for (const auto& preset : presets_) {
    const String info = InstalledRelativePath(Folders.Database, WideChangeFileExt(preset->PresetFileName, u".NFO"));
    preset->ForEachFile([&](int, TPluginFileInfo& file) {
      const TPluginFormat* format = PluginFormats().FindFormatForKind(file.PlugClass);
      // A kind without a format, or a plug-in without an identifier, gives an empty text and
      // therefore no entry.
      const String id = format ? format->GetPluginIDText(file) : String();
      if (!id.empty()) ids.WriteString(VerifiedIDKey(id, file.PlugClass, file.BitSize), info);
      return true;
    });
  }
  ForceDirectories(InstalledFolder());
  try {
    ids.Save();
  } catch (const Exception& error) {
    Log(u"Cannot write \"" + ids.FileName + u"\": " + error.Message());
  }
}

}  // namespace meshlo
