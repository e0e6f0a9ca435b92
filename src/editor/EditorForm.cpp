/*
 * Builds the editor of an instance and keeps its tabs, sizes and tools in step with the scene and
 * the modules. Page 0 is the graph; each further page belongs to a dashboard module, whose pointer
 * lies in the Tag of its sheet, and tabSizes_ has one entry per page in the same order. A change
 * of page runs through SheetChanged, which applies the remembered size and then calls Arrange and
 * ShowDashboards. Scene stays null until Create has made it, and Resize and SheetChanged lay out
 * nothing before that.
 */
#include "editor/EditorForm.h"

#include <algorithm>

#include "editor/ModuleVisualObject.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"
#include "settings/Translation.h"
#include "vantic/VanticPlug.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TSynthEditorForm)

namespace {

constexpr int GraphPage = 0;
constexpr TColor HiddenMinimapColor = 0xD3CFC9;
constexpr TPoint MinRememberedSize{500, 400};  // pixels at 96 per inch

}  // namespace

void TSynthEditorForm::Create(TEditorOwner& main) {
  main_ = &main;
  pluginMenu_ = std::make_unique<TPluginMenu>(main);
  Super::Create(nullptr);
  SetControlDispMetrics(this, UnscaledDispMetrics);
  LoadForm(*this, TWPControlForm::Info);
  Translate();
  BuildMenus();

  Scene = New<TModularScene>(this);
  Scene->Name = u"MapScene";
  Scene->SetCaption({});
  Scene->SetParent(MapSheet);
  Scene->SetBounds(0, 0, MapSheet->Width(), MapSheet->Height());
  Scene->SetAlign(alClient);
  Scene->RootMenu = RootPopup;
  Scene->OnPress = On<&TSynthEditorForm::ScenePressed>(this);
  Scene->OnInsertPlugin = On<&TSynthEditorForm::InsertPlugin>(this);
  Scene->OnParameterMenu = On<&TSynthEditorForm::AddParamMenu>(this);
  Scene->OnRenameModule = On<&TSynthEditorForm::RenameModule>(this);
  Scene->OnDeleteModule = On<&TSynthEditorForm::DeleteModule>(this);
  Scene->OnOpenModule = On<&TSynthEditorForm::OpenModule>(this);
  Scene->OnCloseModuleEditor = On<&TSynthEditorForm::CloseModuleEditor>(this);
  Scene->OnSaveModulePreset = On<&TSynthEditorForm::SceneSavesPreset>(this);
  Scene->OnFindThumbnail = On<&TSynthEditorForm::FindThumbnail>(this);
  Scene->OnViewOptionsChanged = On<&TSynthEditorForm::ViewOptionsChanged>(this);
  Scene->OnModuleFailed = On<&TSynthEditorForm::ShowProblem>(this);
  Scene->Minimap()->OnChange = On<&TSynthEditorForm::MinimapChanged>(this);
  // Up to here the form and the scene are laid out with unscaled metrics. The scene has to be
  // among the children by now to take part in the switch.
  UseDefaultDispMetrics(this);
  Scene->SetMap(&main.GetMap());
  Scene->SetUpdateRate(main.GetTickRate());
  // This and the next two are called by hand, because the tools must match the scene before its
  // first event comes.
  ViewOptionsChanged(nullptr);
  MinimapChanged(nullptr);
  SheetChanged();
}

void TSynthEditorForm::Destroy() {
  // The scene is one of the registered drop targets, so it has to be unregistered before it is
  // freed.
  if (DropFileTarget) DropFileTarget->UnregisterAll();
  FreeAndNil(Scene);
  Super::Destroy();
}

/// Translates the editor. Tools with longer captions become wider, and so do the panels around them.
void TSynthEditorForm::Translate() {
  std::vector<TQuickBtn*> tools(PortTypeBoxes.begin(), PortTypeBoxes.end());
  tools.push_back(DashboardPresetsBtn);
  std::vector<int> margins;
  // The space around a caption has to be measured with the old text, while the width still fits
  // it.
  for (TQuickBtn* tool : tools) margins.push_back(tool->Width() - tool->GetCaptionWidth());
  TranslateComponent(*this);
  for (std::size_t i = 0; i < tools.size(); ++i) {
    // A tool 60 wide with a caption of 40 has a margin of 20. A translated caption of 55 needs 75,
    // so the tool and its parent both grow by 15. Shorter captions leave the widths alone.
    const int growth = margins[i] + tools[i]->GetCaptionWidth() - tools[i]->Width();
    if (growth <= 0) continue;
    tools[i]->SetWidth(tools[i]->Width() + growth);
    tools[i]->Parent()->SetWidth(tools[i]->Parent()->Width() + growth);
  }
}

// --- Layout

void TSynthEditorForm::Resize() {
  Super::Resize();
  if (Scene) Arrange();
}

void TSynthEditorForm::Arrange() {
  // Ends up as the left edge of the visible panel, where the tabs must stop. In a bar 600 wide, a
  // panel of 150 stands at 450, and a selector that begins at 30 may be 420 wide.
  int right = TopWP->ClientWidth();
  for (TWPControl* panel : {MapContextPanel, DashboardContextPanel}) {
    // Keep the options visible in a window that is too narrow for everything.
    panel->SetLeft(std::max(TopWP->ClientWidth() - panel->Width(), MainSelector->Left()));
    if (panel->Visible()) right = std::min(right, panel->Left());
  }
  MenuBtn->SetLeft(DispMetrics().ScaleFloor(2));
  MainSelector->SetMaxWidth(std::max(right - MainSelector->Left(), 1));
  // Without an active page the index is -1, which becomes a huge number here and fails the check.
  // The size is stored even while rememberTabSizes_ is off.
  const auto page = static_cast<std::size_t>(MainSelector->GetActiveIndex());
  if (page < tabSizes_.size()) tabSizes_[page] = {Width(), Height()};
  FitDashboard();
}

/// Aligns the tools to the right, without gaps.
void TSynthEditorForm::ContextPanelResized(TObject*) {
  int right = MapContextPanel->ClientWidth();
  for (TControl* tool : {static_cast<TControl*>(PortTypeBoxes[1]), static_cast<TControl*>(PortTypeBoxes[2]),
                         static_cast<TControl*>(PortTypeBoxes[0]), static_cast<TControl*>(MinimapBtn)}) {
    if (!tool) return;
    right -= tool->Width();
    tool->SetLeft(right);
  }
}

bool TSynthEditorForm::IsOverScene(TPoint screenPoint) const {
  return Scene->Showing() && GetLocalRect(Scene).Contains(Scene->ScreenToClient(screenPoint));
}

bool TSynthEditorForm::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) {
  if (IsOverScene(mousePos)) return true;
  if (TModularPlugin* module = ActiveDashboard()) {
    TQuickWinControl& sheet = MainSelector->ActiveSheet()->Sheet();
    if (GetLocalRect(&sheet).Contains(sheet.ScreenToClient(mousePos))) {
      module->ForwardMouseWheel(mousePos.X, mousePos.Y, wheelDelta, shift);
      return true;
    }
  }
  // A positive notch goes one page back. On page 0 of 3 it gives (0 - 1) % 3 = -1, since % keeps
  // the sign, and adding the count makes that page 2.
  const int count = MainSelector->TabCount(), page = (MainSelector->GetActiveIndex() - wheelDelta / WheelNotch) % count;
  MainSelector->SetActiveIndex(page < 0 ? page + count : page);
  return true;
}

void TSynthEditorForm::KeyDown(std::uint16_t& key, TShiftState shift) {
  // The scene gets the key first while it holds the mouse or the cursor is over it. A key of 0
  // counts as used up, and neither the dashboard nor the base class receives it then.
  if (Scene->ContainsControl(GetCaptureControl()) || IsOverScene(GetCursorPos())) Scene->KeyDown(key, shift);
  ForwardToDashboard(true, key, shift);
  if (key != 0) Super::KeyDown(key, shift);
}

void TSynthEditorForm::KeyUp(std::uint16_t& key, TShiftState shift) {
  ForwardToDashboard(false, key, shift);
  if (key != 0) Super::KeyUp(key, shift);
}

void TSynthEditorForm::ForwardToDashboard(bool down, std::uint16_t& key, TShiftState shift) {
  TModularPlugin* const module = ActiveDashboard();
  if (key != 0 && module && module->ForwardKeyEvent(down, key, shift)) key = 0;
}

// --- Pages

TModularPlugin* TSynthEditorForm::DashboardAt(int page) const {
  // Covers the graph and also -1 for no page, so the active index can be passed in unchecked.
  if (page <= GraphPage || page >= MainSelector->TabCount()) return nullptr;
  return reinterpret_cast<TModularPlugin*>(MainSelector->Sheets()[static_cast<std::size_t>(page)]->Sheet().Tag);
}

TQuickSheetProps* TSynthEditorForm::SheetOf(const TModularPlugin& module) const {
  for (int page = GraphPage + 1; page < MainSelector->TabCount(); ++page) {
    if (DashboardAt(page) == &module) return MainSelector->Sheets()[static_cast<std::size_t>(page)];
  }
  return nullptr;
}

void TSynthEditorForm::UpdateDashboardSheet(TModularPlugin& module, DashboardAction action) {
  if (action == DashboardAction::Added) {
    auto* const sheet = New<TVectorSheet>(this);
    sheet->SetParent(this);
    sheet->SetBorderStyle(TQuickBorderStyle::bsNone);
    // DashboardAt turns this back into the module, which therefore has to live until its sheet is
    // removed.
    sheet->Tag = reinterpret_cast<std::int64_t>(&module);
    sheet->SetCaption(module.Caption);
    sheet->SetSheetIndex(MainSelector->Sheets().back()->SheetIndex() + 1);
    // Added before the page joins the selector, so that code that runs when it appears finds an
    // entry at its index.
    tabSizes_.emplace_back();
    sheet->SetSelector(MainSelector);
    return;
  }
  TQuickSheetProps* const sheet = SheetOf(module);
  if (!sheet) return;
  if (action == DashboardAction::Renamed) return sheet->Sheet().SetCaption(module.Caption);
  module.ShowEditor(EditorMode::Hide);
  // The position has to be looked up while the sheet is still in the selector, which the next
  // statement ends.
  tabSizes_.erase(tabSizes_.begin() +
                  (std::ranges::find(MainSelector->Sheets(), sheet) - MainSelector->Sheets().begin()));
  sheet->SetSelector(nullptr);
  sheet->Sheet().Free();
}

void TSynthEditorForm::SheetChanged() {
  if (!Scene) return;
  const int page = MainSelector->GetActiveIndex();
  // Copied before anything is laid out, because Arrange overwrites the entry of the current page
  // with the present size.
  const TTabSize size = rememberTabSizes_ && page >= 0 && page < static_cast<int>(tabSizes_.size())
                            ? tabSizes_[static_cast<std::size_t>(page)]
                            : TTabSize();
  const TDispMetrics& metrics = DispMetrics();
  for (TQuickSheetProps* sheet : MainSelector->Sheets())
    sheet->Sheet().SetAlign(sheet == MainSelector->ActiveSheet() ? alClient : alNone);
  // At 144 pixels per inch the limits are 750 by 600. A remembered size below either of them is
  // passed over, and the editor stays as large as it is.
  if (size.Width >= metrics.ScaleFloor(MinRememberedSize.X) && size.Height >= metrics.ScaleFloor(MinRememberedSize.Y) &&
      (size.Width != Width() || size.Height != Height())) {
    SetBounds(Left(), Top(), size.Width, size.Height);
    main_->AskHost(HostRequest::EditorResized);
  }
  MapContextPanel->SetVisible(page == GraphPage);
  DashboardContextPanel->SetVisible(page > GraphPage);
  Arrange();
  ShowDashboards();
  Invalidate();
}

void TSynthEditorForm::ShownChanged(bool shown) {
  if (shown) {
    DropFileTarget->Register(Scene);
    DropFileTarget->Register(this);
    if (TCustomForm* form = GetParentForm(this)) form->SetActiveControl(this);  // receives the keys
    SheetChanged();
  } else {
    DropFileTarget->UnregisterAll();
    // Counts on IsEditorHidden being true by now: then this makes the scene inactive and returns
    // before it reaches the modules.
    ShowDashboards();
  }
}

void TSynthEditorForm::ShowDashboards() {
  const int page = MainSelector->GetActiveIndex();
  const bool shown = !main_->IsEditorHidden();
  Scene->SetViewActive(shown && page == GraphPage);
  if (!shown) return;
  // Goes through all dashboards and not just the current one, because the page that was left has
  // to be hidden.
  for (int i = GraphPage + 1; i < MainSelector->TabCount(); ++i) {
    TQuickWinControl& sheet = MainSelector->Sheets()[static_cast<std::size_t>(i)]->Sheet();
    DashboardAt(i)->ShowEditor(i == page ? EditorMode::Show : EditorMode::Hide,
                               reinterpret_cast<TViewHandle>(sheet.GetNSView()));
  }
  FitDashboard();
}

/// Resizes the module's editor to fill its page, as far as the limits of the editor allow.
void TSynthEditorForm::FitDashboard() {
  TModularPlugin* const module = ActiveDashboard();
  if (!module || !module->FormCallback().IsOpen()) return;
  const TQuickWinControl& sheet = MainSelector->ActiveSheet()->Sheet();
  TEditorSizeLimits limits;
  TEditorSizeStep step;
  module->FormCallback().GetEditorSizeLimits(limits, step);
  // The upper limits alone are applied: a page of 900 by 600 with a maximum of 800 by 1000 gives
  // an editor of 800 by 600.
  module->FormCallback().SetEditorBounds(0, 0, std::min(sheet.Width(), limits.MaxWidth),
                                         std::min(sheet.Height(), limits.MaxHeight));
}

// --- Tools

void TSynthEditorForm::PortTypeClicked(TObject* sender) {
  const auto& box = *static_cast<TVectorCheckBox*>(sender);
  const TViewOptions option = ViewOptionOf(static_cast<PortType>(box.Tag));
  const TViewOptions options = Scene->ViewOptions();
  Scene->SetViewOptions(box.Checked() ? options | option : options & ~option, false);
}

/// A click with the middle button shows only this type of port, or all types again. While the left button is held, it
/// only cancels the press.
void TSynthEditorForm::PortTypePressed(TObject* sender, TMouseButton button, TShiftState shift, int, int) {
  if (button != mbMiddle || (shift & ssLeft)) return;
  // True when the sender is checked and the others are not. With the first box alone checked, a
  // middle click on it brings back all three, while one on the second leaves just the second.
  const bool isAlone = std::ranges::all_of(
      PortTypeBoxes, [sender](const TVectorCheckBox* box) { return box->Checked() == (box == sender); });
  for (TVectorCheckBox* box : PortTypeBoxes) box->SetDownAndClick(isAlone || box == sender, true);
}

void TSynthEditorForm::ViewOptionsChanged(TObject*) {
  for (TVectorCheckBox* box : PortTypeBoxes) box->SetChecked(Scene->Shows(static_cast<PortType>(box->Tag)));
  main_->GetMap().SetMeasuring((Scene->ViewOptions() & voPerformance) != 0);
}

void TSynthEditorForm::UpdateActivity() {
  const TViewOptions options = Scene->ViewOptions();
  // showActivity_ keeps the user's choice, while the scene's option also needs an active host.
  // GetState saves the choice, so a host at rest does not alter what is saved.
  const bool animated = showActivity_ && main_->IsHostActive();
  Scene->SetViewOptions(animated ? options | voActivity : options & ~voActivity, false);
}

void TSynthEditorForm::MinimapClicked(TObject*) { Scene->Minimap()->Command(mcToggleShown); }

void TSynthEditorForm::MinimapChanged(TObject*) {
  MinimapBtn->QuickFont()->SetColor(Scene->Minimap()->Visible() ? MinimapBtn->Color() : HiddenMinimapColor);
}

void TSynthEditorForm::ShowProblem(TModuleVisualObject& box) {
  ProblemBtn->SetCaption(EscapeHotkeys(box.GetHint()));
  ProblemBtn->SetVisible(true);
}

void TSynthEditorForm::HideProblem(TObject*) { ProblemBtn->SetVisible(false); }

// --- State that is saved with the instance

TEditorState TSynthEditorForm::GetState() const {
  TEditorState state{.Page = std::max(MainSelector->GetActiveIndex(), 0), .Flags = 0, .TabSizes = tabSizes_};
  const auto set = [&](std::uint32_t flag, bool on) { state.Flags |= on ? flag : 0; };
  set(EditorFlag::ActivityHidden, !showActivity_);
  set(EditorFlag::RememberTabSizes, rememberTabSizes_);
  set(EditorFlag::HidePluginsOnClose, hidePluginsOnClose_);
  set(EditorFlag::KeyboardShown, keyboardShown_);
  set(EditorFlag::Labels, Scene->Has(soCaptions));
  for (const TViewSwitch& view : ViewSwitches) set(view.Flag, (Scene->ViewOptions() & view.Option) != 0);
  return state;
}

void TSynthEditorForm::SetState(const TEditorState& state) {
  const auto has = [&](std::uint32_t flag) { return (state.Flags & flag) != 0; };
  showActivity_ = !has(EditorFlag::ActivityHidden);
  rememberTabSizes_ = has(EditorFlag::RememberTabSizes);
  hidePluginsOnClose_ = has(EditorFlag::HidePluginsOnClose);
  keyboardShown_ = has(EditorFlag::KeyboardShown);
  // Sizes are matched by position, so the pages have to exist before the state is set. Four saved
  // sizes fill two pages and the rest is dropped; pages without a saved size keep theirs.
  const std::size_t pages = std::min(tabSizes_.size(), state.TabSizes.size());
  std::copy_n(state.TabSizes.begin(), pages, tabSizes_.begin());
  Scene->SetOptions(has(EditorFlag::Labels) ? Scene->Options() | soCaptions : Scene->Options() & ~soCaptions);
  // The options of ViewSwitches are rebuilt from the flags. Activity depends on the host as well,
  // so its bit is carried over and left to UpdateActivity.
  TViewOptions options = Scene->ViewOptions() & voActivity;
  for (const TViewSwitch& view : ViewSwitches) options |= has(view.Flag) ? view.Option : 0;
  Scene->SetViewOptions(options, true);
  // Comes last, so that a change of page finds the restored sizes. A saved page 5 in an editor
  // with three pages opens page 2.
  MainSelector->SetActiveIndex(std::clamp(state.Page, 0, MainSelector->TabCount() - 1));
}

}  // namespace meshlo
