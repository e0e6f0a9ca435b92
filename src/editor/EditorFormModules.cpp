/*
 * Carries out what the user does with modules: renaming, deleting, opening and closing editors,
 * saving presets and dropping files. A preset can be saved through a dialog or dragged out of the
 * editor; in a drag, the file is written at the moment of the drop. For incoming files, FilesOver
 * gives feedback during the drag and FilesDropped decides between loading a preset into the
 * plug-in under the pointer and adding a new module. Code that continues after a dialog or a drag
 * first checks with the scene that the module is still there.
 */
#include "controls/DropSourceEx.h"
#include "controls/FavDialogs.h"
#include "editor/EditorForm.h"
#include "editor/EditorResources.h"
#include "graph/ModularMap.h"
#include "hosting/StateFile.h"
#include "modules/ModularPlugin.h"
#include "platform/Files.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"
#include "vantic/MakerPlugins.h"
#include "vantic/PathManagerWrapper.h"
#include "vantic/VanticPlug.h"
#include "window/Application.h"

// The editor's commands for modules, for their presets, and for dropped files.

namespace meshlo {
namespace {

// Parameter ports are left out when a dropped module looks for a port to connect to.
constexpr TViewOptions DropPortTypes = voAudio | voEvents;

bool MakesModule(StringView fileName) {
  const String extension = WideExtractFileExt(fileName);
  const String& sampler = MakerPlugins().SamplerExtension;
  // Without the test for an empty sampler extension, a file that has no extension would match it.
  return SameText(extension, StateFileExtension) || (!sampler.empty() && SameText(extension, sampler));
}

/// Returns the formats as part of a dialog's filter, such as "VST program (*.fxp)|*.fxp|".
String PresetFilter(TPresetFormats formats) {
  String filter;
  for (const TPresetFormat& format : AllPresetFormats()) {
    const String extension(format.Extension);
    // Each entry ends with a bar so that another entry can follow it directly.
    if (formats & format.Flag) filter += TranslateText(format.Name) + u" (*" + extension + u")|*" + extension + u"|";
  }
  return filter;
}

}  // namespace

// --- Events of the scene

/// Returns the port that the user pressed last, to which a plug-in that is added at `port` is also connected. Returns
/// nullptr if the plug-in would not be between the two ports, or if the connection would create a loop.
TModularIO* TSynthEditorForm::OtherActivePort(const TModularIO& port) const {
  TModularIO* const active = Scene->ActiveIO();
  if (!active || active->IsInput == port.IsInput) return nullptr;
  return port.IsReachableFrom(active->Module) ? nullptr : active;
}

void TSynthEditorForm::InsertPlugin(TQuickMenuItem& item, TModularIO& port, TPluginKindMask kinds, TScenePoint place) {
  pluginMenu_->Build(item, {&port, place}, kinds, OtherActivePort(port));
}

void TSynthEditorForm::RenameModule(TModularModule& module) {
  const TDispMetrics& metrics = DispMetrics();
  const TPoint at = ClientToScreen({Width() / 2 - metrics.ScaleFloor(20), Height() / 2 - metrics.ScaleFloor(8)});
  String caption = module.Caption;
  // The module may be deleted while the dialog is open. The scene is asked by address first, and
  // the module is not used unless its box is found.
  if (!main_->ShowRenameDialog(at.X, at.Y, TranslateText(u"Caption"), caption) || !Scene->FindBox(&module)) return;
  const auto* const plugin = dynamic_cast<const TModularPlugin*>(&module);
  // A blank caption such as three spaces restores the default name. Any other caption is taken as
  // typed, including spaces at its ends.
  module.SetCaption(!Trim(caption).empty() ? caption : plugin ? plugin->PluginName() : module.Name);
}

void TSynthEditorForm::DeleteModule(TModularModule& module) {
  const std::ptrdiff_t index = main_->GetMap().IndexOfModule(&module);
  // A module outside the map has a negative index, which the cast would turn into a huge one.
  if (index >= 0) main_->DeleteModule(static_cast<std::size_t>(index), true, true);
}

void TSynthEditorForm::OpenModule(TModularPlugin& module) {
  // A module that has its own tab is shown there and gets no separate window.
  if (TQuickSheetProps* sheet = SheetOf(module)) return MainSelector->SetActiveSheet(sheet);
  module.ShowEditor(EditorMode::Show, 0, {.Anchor = reinterpret_cast<TViewHandle>(GetNSView())});
}

void TSynthEditorForm::CloseModuleEditor(TModularPlugin& module, bool keepWindow) {
  // An editor in a tab stays open; closing applies to separate windows.
  if (SheetOf(module)) return;
  if (keepWindow) {
    module.FormCallback().HideWindow();
  } else {
    module.ShowEditor(EditorMode::Hide);
  }
}

void TSynthEditorForm::HidePluginWindows() {
  OpeningEditors.clear();
  const auto& modules = main_->GetMap().Modules();
  for (std::size_t i = 0; i < modules.size(); ++i) {
    auto* const module = dynamic_cast<TModularPlugin*>(modules[i].get());
    if (!module) continue;
    module->HideAllWindows();
    // Other windows of the module are hidden in any case, but an editor in a tab stays.
    if (!SheetOf(*module)) module->ShowEditor(EditorMode::Hide);
  }
}

TDIBmp* TSynthEditorForm::FindThumbnail(TModularModule& module) {
  const TModularMap& map = main_->GetMap();
  const auto* const plugin = dynamic_cast<const TModularPlugin*>(&module);
  // The two host nodes are recognized by address and have fixed pictures. Other modules are looked
  // up by their info text, for plug-ins together with the library's base name.
  const String name = &module == map.FromNode.get() ? String(TEditorResources::HostInPicture)
                      : &module == map.ToNode.get() ? String(TEditorResources::HostOutPicture)
                                                    : module.GetInfoText();
  return EditorResources().GetPluginThumbnail(name, plugin ? plugin->LibraryBaseName : String(),
                                              main_->GetPathManager());
}

// --- Presets

void TSynthEditorForm::SceneSavesPreset(TModularPlugin& module, bool dragged) {
  dragged ? DragModulePreset(module, ScenePopupMenu()) : SaveModulePreset(module);
}

void TSynthEditorForm::DragModulePreset(TModularPlugin& module, TQuickPopupMenu& menu) {
  String name = ValidateFileName(module.PluginName(), {});
  if (name.empty()) name = ValidateFileName(module.GetInfoText(), TranslateText(u"Forbidden filename"));
  // Reserves a name without creating the file. This must be set before the drag starts, because
  // PresetDropped takes the module and the name from it. DragFolder has to end with a separator,
  // since the name is appended directly.
  presetDrag_ = {&module, MakeUniqueFileName(main_->DragFolder() + name + String(StateFileExtension))};
  DropFileSource->Files = {presetDrag_.FileName};
  main_->ShowHint(TranslateText(u"Dragging ") + ExtractFileName(presetDrag_.FileName));
  {
    // Controls under the pointer would replace the hint with their own.
    const During muted(Application->OnHint, TNotifyEvent());
    DragFromPopupMenu(menu, *DropFileSource);
  }
  // The handler is back in place once the block above has ended; calling it earlier would call an
  // empty event.
  Application->OnHint(Application);
  // Forgets a drag that ended without a drop.
  presetDrag_ = {};
}

void TSynthEditorForm::SaveModulePreset(TModularPlugin& module) {
  const Owned<TFavSaveDialog> dialog(New<TFavSaveDialog>(nullptr));
  dialog->Options |= ofOverwritePrompt | ofPathMustExist;
  dialog->DefaultExt = StateFileExtension;
  const String otherTypes = PresetFilter(module.PresetFormats());
  // Puts the plug-in's formats between the state files and "All files": "|*.ovs|" becomes
  // "|*.ovs|VST program (*.fxp)|*.fxp|". A translation must keep "|*.ovs|" unchanged, or the
  // formats are not inserted.
  dialog->Filter = ReplaceAll(TranslateText(u"Orvane state file (*.ovs)|*.ovs|All files (*.*)|*.*"), u"|*.ovs|",
                              u"|*.ovs|" + otherTypes);
  // If there are several types, the one that the user chooses determines the extension.
  dialog->FileName = main_->GetPathManager().GetPath(PathId::PluginPresets, module.PresetFolder(), 0,
                                                     PathFlag::CreateFolder | PathFlag::CreateFolderOfSubPath) +
                     u"untitled" + String(otherTypes.empty() ? StateFileExtension : u"");
  if (!dialog->Execute() || !Scene->FindBox(&module)) return;
  try {
    // A failure is shown to the user and does not leave this method.
    module.SavePreset(dialog->Files.front());
  } catch (...) {
    module.Callback.MessageBox(TranslateText(u"Error|The preset was not saved.") + u" " + CurrentExceptionMessage(),
                               MessageStyle::Warning);
  }
}

/// Creates the preset file that is being dragged. It does not exist before the drop.
void TSynthEditorForm::PresetDropped(TObject*, std::int32_t, bool& continueDrop) {
  // Taking the record out first clears it even if the drop is refused below.
  const TPresetDrag drag = std::exchange(presetDrag_, {});
  // The module may have been removed during the drag, so the drop is cancelled if the scene has no
  // box for it.
  continueDrop = Scene->FindBox(drag.Module) != nullptr;
  if (!continueDrop) return;
  main_->AskHost(HostRequest::FileDraggedOut);
  drag.Module->SavePreset(drag.FileName);
}

// --- Dropped files. Only the first file is used.

/// Returns the plug-in under the pointer if the file may be one of its presets.
TModularPlugin* TSynthEditorForm::PresetTarget(TPoint point) const {
  // The point refers to the scene just when the scene is the drop target. The file list must not
  // be empty here; both callers check for a file first.
  TModularPlugin* const plugin = DropFileTarget->Target == Scene ? Scene->PluginAt(point) : nullptr;
  return plugin && plugin->AcceptsDroppedPreset(DropFileTarget->Files.front()) ? plugin : nullptr;
}

void TSynthEditorForm::FilesOver(TObject*, TShiftState, TPoint point, std::int32_t& effect) {
  const auto& files = DropFileTarget->Files;
  // A file that is being moved here may not exist before the drop.
  const bool exists = !files.empty() && (effect == DropEffect::Move || FileExistsNotDir(files.front()));
  // A preset for the plug-in under the pointer takes precedence over adding a module, so no port
  // is highlighted. With a dashboard active, a preset is the one thing that can be dropped.
  if (exists && PresetTarget(point)) {
    Scene->SetHover({});
  } else if (!exists || !MakesModule(files.front()) || ActiveDashboard()) {
    effect = DropEffect::None;
  } else if (DropFileTarget->Target == Scene) {
    Scene->UpdateDropHover(point, DropPortTypes);
  }
}

void TSynthEditorForm::ChooseDropEffect(TObject*, TShiftState, TPoint, std::int32_t& effect) {
  // Prefers Link when the source offers it. The editor's own drags offer just Move and pass
  // unchanged.
  if (effect & DropEffect::Link) effect = DropEffect::Link;
}

void TSynthEditorForm::FilesDropped(TObject*, TShiftState shift, TPoint point, std::int32_t& effect) {
  const String file = DropFileTarget->Files.empty() ? String() : DropFileTarget->Files.front();
  const bool exists = FileExistsNotDir(file), makesModule = exists && MakesModule(file);
  // The editor's own drags allow only moving. The folder may also contain files of the user.
  const bool isTemporary = effect == DropEffect::Move && ExtractFilePath(file) == main_->DragFolder();
  TModularPlugin* const plugin = exists ? PresetTarget(point) : nullptr;
  // Presets that cannot make a module go to the plug-in. A state file goes there if it is the
  // plug-in's own; otherwise it adds a new module, even when dropped on a plug-in. If loading
  // fails, no module is added instead.
  const bool taken = plugin && (!makesModule || plugin->IsOwnStateFile(file))
                         ? plugin->LoadDroppedPreset(file)
                         : makesModule && AddModuleFromFile(file, isTemporary, shift, point);
  if (!taken) {
    effect = DropEffect::None;
  } else if (!makesModule || !isTemporary) {
    // Reporting Copy tells the source to keep its file, even if it offered a move.
    effect = DropEffect::Copy;
  } else {
    // Reached for a temporary file of the editor's own that has been taken. The effect stays Move,
    // and the file is removed here.
    MoveToTrash(file);
  }
}

bool TSynthEditorForm::AddModuleFromFile(const String& file, bool isTemporary, TShiftState shift, TPoint point) {
  TPluginLoadParams params;
  params.FileName = file;
  // The name of a temporary file was generated for the drag, so it does not become the caption.
  params.CaptionFromFileName = !isTemporary;
  // Holding Alt during the drop turns off automatic connection.
  params.NoAutoConnect = (shift & ssAlt) != 0;
  // For a drop elsewhere in the editor, the ports and the place keep their defaults.
  if (DropFileTarget->Target == Scene) {
    const bool onPort = Scene->HitTest(0, static_cast<float>(point.X), static_cast<float>(point.Y)).Part == PortPart;
    const auto target = Scene->FindDropIO(point, DropPortTypes, true, true);
    params.ConnectPort = target.Port;
    // Directly on a port, the second connection goes to the port pressed last, if OtherActivePort
    // accepts it. Away from a port, the scene's own search supplies both ends.
    params.SecondPort = onPort && target.Port ? OtherActivePort(*target.Port) : target.SecondPort;
    params.Place = Scene->PlaceAt(point);
    // Removes the highlight that FilesOver left on the scene.
    Scene->SetHover({});
  }
  return main_->AddModuleWithParams(params);
}

}  // namespace meshlo
