/*
 * Shows a plug-in's editor inside a parent view and keeps the stored size in step with it. Showing
 * and hiding are messages to the plug-in, whose editor handle then tells whether a view exists.
 * That handle is either a painted view of the window framework or a native window, so reading and
 * setting the size differ between the two.
 */
#include "modules/VanticPluginEditor.h"

#include "bindings/BridgeObjects.h"
#include "modules/VanticPlugin.h"

namespace meshlo {

void TVanticPluginEditor::ShowIn(TViewHandle view) {
  plugin_.Dispatch(PlugMessage::ShowEditor, 0, static_cast<std::int64_t>(view));
}

void TVanticPluginEditor::Open(TViewHandle parent, int x, int y) {
  TBaseAudioPluginEditor::Open(parent, x, y);
  view_ = parent;
  plugin_.Dispatch(PlugMessage::SettingsVisible, 0, 0);
  IsOpen = true;
  ShowIn(view_);
  plugin_.Dispatch(PlugMessage::SettingsVisible, 0, 0);
  // Reads the plug-in's own size first, so that SetBounds does not impose an older one.
  UpdateSize();
  SetBounds(Left, Top, Width, Height);
  // Without a view handle, the editor does not count as open.
  IsOpen = shown_ = GetViewHandle() != 0;
}

void TVanticPluginEditor::Close() {
  ShowIn(0);
  shown_ = false;
  TBaseAudioPluginEditor::Close();
}

void TVanticPluginEditor::SetVisible(bool visible) {
  if (!visible) {
    // Hiding detaches the view, but `view_` keeps the parent for showing it again.
    ShowIn(0);
  } else if (!shown_) {
    ShowIn(view_);
    SetBounds(Left, Top, Width, Height);
  }
  shown_ = visible;
}

void TVanticPluginEditor::SetBounds(int x, int y, int& width, int& height) {
  Width = width;
  Height = height;
  if (const BridgeHandle view = PaintedView()) {
    // Other painted views keep their frame, and only the stored size changes.
    if (plugin_.HandlesKeyMessages()) ObjectSetPropRect(view, ViewProp::Frame, {x, y, x + width, y + height});
  } else if (const TViewHandle window = GetViewHandle()) {
    // A native window gets no position here, so `x` and `y` have no effect.
    SetVstWindowSize(reinterpret_cast<VstWindow>(window), width, height);
  }
}

void TVanticPluginEditor::RefreshBounds() {
  UpdateSize();
  SetBounds(Left, Top, Width, Height);
}

// Without a view, the last known size stays.
void TVanticPluginEditor::UpdateSize() {
  if (const BridgeHandle view = PaintedView()) {
    const TRect frame = ObjectGetPropRect(view, ViewProp::Frame);
    Width = frame.Width();
    Height = frame.Height();
  } else if (const TViewHandle window = GetViewHandle()) {
    const TPoint size = GetVstWindowSize(reinterpret_cast<VstWindow>(window));
    Width = size.X;
    Height = size.Y;
  }
}

/// Returns the plug-in's view if it belongs to the window framework, or nullptr if it is a native window.
BridgeHandle TVanticPluginEditor::PaintedView() {
  void* view = reinterpret_cast<void*>(GetViewHandle());
  return IsQNControlView(view) ? static_cast<BridgeHandle>(view) : nullptr;
}

TViewHandle TVanticPluginEditor::GetViewHandle() { return plugin_.EditorHandle(); }

/// Plug-ins that do not support this message leave the caller's limits unchanged.
void TVanticPluginEditor::GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  plugin_.Dispatch(PlugMessage::EditorSize, AddressOf(&limits), AddressOf(&step));
}

}  // namespace meshlo
