/*
 * Builds the control tree of the editor's form and wires its events to the form's methods. Each
 * control is added through the reader, set up in a callback, and stored in a field of the form so
 * that other methods can reach it. The order matters: the popup menus come first because later
 * buttons take their pointers, and the tab selector must exist before the map sheet attaches to
 * it. The menus stay empty here; their items are added elsewhere.
 */
#include "controls/DropSourceEx.h"
#include "editor/EditorForm.h"
#include "modules/ModularPlugin.h"

// The controls of the editor. Lengths are in pixels at 96 per inch.

namespace meshlo {
namespace {

constexpr TPoint Size{1001, 591};
// A TColor holds blue in its high byte and red in its low byte, so 0x40BCFF is red FF, green BC,
// blue 40.
constexpr TColor PanelColor = 0x4D483F, BarColor = 0x454037, MinimapColor = 0x40BCFF;
constexpr TColor ProblemColor = 0x2838A8;
constexpr TColor TabText = 0xC6C0B7, BoxText = 0xD6D0C7;

// Describes one check box that shows or hides the connections of a port type. Left is relative to
// MapContextPanel, not to the form.
struct TPortTypeBox {
  PortType Type;
  StringView Name, Caption, Hint;
  int Left, Width;
};
// The minimap button covers 3 to 26 of the panel, so the boxes start at 49. The last one ends at
// 186 + 61 = 247, inside the panel's width of 257.
constexpr TPortTypeBox PortTypeBoxLines[] = {
    {PortType::Audio, u"chkIOShowAudio", u"Audio", u"|Show audio connections", 49, 55},
    {PortType::Param, u"chkIOShowParams", u"Parameters", u"|Show parameter connections", 108, 88},
    {PortType::Event, u"chkIOShowEvents", u"Events", u"|Show event connections", 186, 61},
};

}  // namespace

// The cast is unchecked, so the reader's root must be a TSynthEditorForm.
void TSynthEditorForm::Form(FormReader& f) {
  auto* form = static_cast<TSynthEditorForm*>(&f.Root);
  form->SetBounds(0, 0, Size.X, Size.Y);
  form->SetColor(PanelColor);

  form->RootPopup = &f.Add<TQuickPopupMenu>(u"RootPopup", [&](TQuickPopupMenu& menu) {
    menu.AutoPopup = false;
    // Manual modes keep the items as the tables define them: no accelerators are added and no
    // separators are dropped.
    menu.SetAutoHotkeys(maManual);
    menu.SetAutoLineReduction(maManual);
    menu.OnPopup = On<&TSynthEditorForm::RootPopupOpens>(form);
    menu.OnBeforeShortCut = On<&TSynthEditorForm::ForgetMenuPlace>(form);
  });
  form->MinimapPopup = &f.Add<TQuickPopupMenu>(u"MinimapPopup");
  form->PresetPopup = &f.Add<TPresetMenu>(u"PresetPopup", [&](TPresetMenu& menu) {
    // Captures the form by value, because the menu calls this long after the local variable is
    // gone. The dashboard is looked up at each call, so the menu follows the active tab; without a
    // dashboard the result is null.
    menu.Plugin = [form] {
      TModularPlugin* const module = form->ActiveDashboard();
      return module ? &module->FormCallback() : nullptr;
    };
  });
  form->SetPopupMenu(form->RootPopup);

  form->TopWP = &f.Add<TWPControl>(u"TopWP", [&](TWPControl& bar) {
    bar.SetBounds(0, 0, Size.X, 30);
    bar.SetAlign(alTop);
    bar.SetParentColor(false);
    bar.SetColor(BarColor);

    form->MenuBtn = &f.Add<TQuickBtn>(u"MenuBtn", [&](TQuickBtn& button) {
      button.SetBounds(4, 2, 17, 26);
      button.SetStyle(FS_Sober);
      button.SetOptions(tbBorder | tbTransparent | tbDownArrow);
      // The button shares the form's own popup. RootPopupOpens tells the two apart by the popup
      // component, so a menu opened here carries no place in the scene.
      button.SetPopupMenu(form->RootPopup);
      button.PopupAlign = Popup_Bottom;
      button.PopupButton = mbLeft;
      button.SetHint(u"|Options");
    });

    form->MainSelector = &f.Add<TQuickSheetSelector>(u"MainSelector", [&](TQuickSheetSelector& selector) {
      selector.SetBounds(25, 2, 276, 26);
      selector.SetOptions(tsFixedWidth | tsFillWidth | tsStayDown);
      selector.SetBtnStyle(FS_Sober);
      selector.UseFont("P_NormalBold", TabText);
      selector.OnChange = On<&TSynthEditorForm::SelectorChanged>(form);
    });

    form->MapContextPanel = &f.Add<TWPControl>(u"MapContextPanel", [&](TWPControl& panel) {
      // Ends at the right edge of the bar: 1001 - 257 = 744 is its left side.
      panel.SetBounds(Size.X - 257, 0, 257, 29);
      panel.OnResize = On<&TSynthEditorForm::ContextPanelResized>(form);
      for (const TPortTypeBox& line : PortTypeBoxLines) {
        // The port type is the index, so its values must stay within PortTypeBoxes.
        form->PortTypeBoxes[static_cast<std::size_t>(line.Type)] =
            &f.Add<TVectorCheckBox>(line.Name, [&](TVectorCheckBox& box) {
              box.SetBounds(line.Left, 2, line.Width, 25);
              box.SetCaption(String(line.Caption));
              box.SetHint(String(line.Hint));
              // The boxes share their handlers; the tag tells which port type was clicked.
              box.Tag = static_cast<std::int64_t>(line.Type);
              // The port colors have red and blue the other way round from TColor. The mask clears
              // the top byte, which is not part of the color.
              box.CheckOnColor = static_cast<TColor>(ExchangeRedBlue(IOTypeColors(line.Type).Base) & 0xFFFFFF);
              box.CheckSize = 14;
              box.UseFont("P_Normal", BoxText);
              box.OnClick = On<&TSynthEditorForm::PortTypeClicked>(form);
              box.OnMouseDown = On<&TSynthEditorForm::PortTypePressed>(form);
            });
      }
      form->MinimapBtn = &f.Add<TQuickBtn>(u"MinimapBtn", [&](TQuickBtn& button) {
        button.SetBounds(3, 3, 23, 23);
        button.SetStyle(FS_SoberOutlineTransparent);
        button.SetOptions(tbTransparent);
        button.SetStayDown(false);
        button.SetParentColor(false);
        button.SetColor(MinimapColor);
        button.UseFont("P_CVGlyphs", MinimapColor);
        button.SetCaption(u"\uF511");
        button.SetHint(u"|Minimap Options");
        button.SetPopupMenu(form->MinimapPopup);
        button.BeforePopup = On<&TSynthEditorForm::MinimapPopupOpens>(form);
        button.OnClick = On<&TSynthEditorForm::MinimapClicked>(form);
      });
    });

    form->DashboardContextPanel = &f.Add<TWPControl>(u"DashboardContextPanel", [&](TWPControl& panel) {
      panel.SetBounds(Size.X - 70, 0, 70, 29);
      // Occupies the same end of the bar as MapContextPanel, so it starts hidden while the map is
      // shown.
      panel.SetVisible(false);
      form->DashboardPresetsBtn = &f.Add<TQuickBtn>(u"DashboardPresetsBtn", [&](TQuickBtn& button) {
        button.SetBounds(5, 2, 63, 26);
        button.SetStyle(FS_Sober);
        button.SetOptions(tbBorder | tbTransparent | tbDownArrow);
        button.UseFont("P_Normal", BoxText);
        button.SetCaption(u"Presets");
        button.SetHint(u"|Dashboard presets");
        button.SetPopupMenu(form->PresetPopup);
        button.PopupAlign = Popup_Bottom;
        button.PopupButton = mbLeft;
        button.BeforePopup = On<&TSynthEditorForm::LiftPresetPopup>(form);
      });
    });
  });

  form->MapSheet = &f.Add<TVectorSheet>(u"MapSheet", [&](TVectorSheet& sheet) {
    sheet.SetBounds(0, 30, Size.X, Size.Y - 30);
    sheet.SetAlign(alClient);
    sheet.SetBorderStyle(TQuickBorderStyle::bsNone);
    sheet.SetCaption(u"Map");
    sheet.SetSelector(form->MainSelector);
    form->ProblemBtn = &f.Add<TQuickBtn>(u"ProblemBtn", [&](TQuickBtn& button) {
      button.SetBounds(0, 0, Size.X, 26);
      button.SetAlign(alBottom);
      button.SetVisible(false);
      button.SetStyle(FS_Sober);
      button.SetStayDown(false);
      button.SetParentColor(false);
      button.SetColor(ProblemColor);
      button.UseFont("P_NormalBold", 0xFFFFFF);
      button.SetHint(u"|Hide this message");
      button.OnClick = On<&TSynthEditorForm::HideProblem>(form);
    });
  });

  form->DropFileTarget = &f.Add<TDropFileTarget>(u"DropFileTarget", [&](TDropFileTarget& target) {
    target.DragTypes = DropEffect::Copy | DropEffect::Move | DropEffect::Link;
    target.OnDragOver = On<&TSynthEditorForm::FilesOver>(form);
    target.OnDrop = On<&TSynthEditorForm::FilesDropped>(form);
    target.OnGetDropEffect = On<&TSynthEditorForm::ChooseDropEffect>(form);
  });
  form->DropFileSource = &f.Add<TDropFileSourceEx>(u"DropFileSource", [&](TDropFileSourceEx& source) {
    // Allowing just Move lets FilesDropped recognize the editor's own drags by their effect.
    source.DragTypes = DropEffect::Move;
    source.OnDrop = On<&TSynthEditorForm::PresetDropped>(form);
  });
}

}  // namespace meshlo
