#include "vst/Vst3Editor.h"

#include <algorithm>

#include "vst/Vst3HiddenWindow.h"
#include "vst/Vst3Plugin.h"
#include "window/ControlTypes.h"

namespace meshlo {

using namespace vst3;

namespace {

struct KeyRange {
  std::uint16_t First;  // Windows virtual keys
  std::uint16_t Last;
  std::int16_t Code;  // VST 3 code of the first key
};
constexpr KeyRange KeyRanges[] = {
    {8, 9, 1},    {12, 13, 3},   {16, 17, 54},   {19, 19, 5},    {27, 27, 6},    {32, 32, 7},
    {33, 34, 15}, {35, 35, 9},   {36, 36, 10},   {37, 40, 11},   {41, 42, 17},   {44, 47, 20},
    {93, 93, 58}, {96, 105, 24}, {106, 111, 34}, {112, 123, 40}, {144, 145, 52},
};
constexpr std::int16_t FirstCharacterCode = 128;

int WidthOf(const ViewRect& rect) { return rect.right - rect.left; }
int HeightOf(const ViewRect& rect) { return rect.bottom - rect.top; }

}  // namespace

std::int16_t KeyToVirtualKey(std::uint16_t key) {
  for (const KeyRange& range : KeyRanges) {
    if (key >= range.First && key <= range.Last) return static_cast<std::int16_t>(range.Code + key - range.First);
  }
  const bool isKnown = (key >= '0' && key <= '9') || (key >= 'A' && key <= 'Z');
  return isKnown ? static_cast<std::int16_t>(FirstCharacterCode + key - '0') : std::int16_t{0};
}

tresult TVST3EditorFrame::resizeView(IPlugView* /*view*/, ViewRect* newSize) {
  if (!newSize) return kInvalidArgument;
  return Serve([&] { return !editor_ || editor_->ViewResized(*newSize) ? kResultOk : kResultFalse; });
}

TVST3Editor::TVST3Editor(TVST3Plugin& plugin)
    : plugin_(plugin), frame_(MakeVst3Object<TVST3EditorFrame>(this, plugin.WindowRunLoop())) {}

TVST3Editor::~TVST3Editor() {
  Close();
  frame_->Detach();
}

bool TVST3Editor::IsUsable() const { return !plugin_.HasFailed() && !plugin_.WindowRunLoop().HasCrashed(); }

template <class Function>
tresult TVST3Editor::Call(Function function) {
  if (!IsUsable()) return kResultFalse;
  try {
    return GuardedCall(function);
  } catch (const EForeignCode& error) {
    plugin_.ViewFailed(error.Message());
    return kInternalError;
  }
}

template <class Function>
tresult TVST3Editor::CallView(Function function) {
  return view_ ? Call([&] { return function(*view_.Get()); }) : kResultFalse;
}

bool TVST3Editor::CreateView() {
  IEditController* controller = plugin_.Controller();
  if (!controller || !plugin_.Module()) return false;
  Call([&] {
    view_ = PluginRef<IPlugView>(static_cast<IPlugView*>(plugin_.Module()->CreateView(controller)));
    return kResultOk;
  });
  if (CallView([](IPlugView& view) { return view.isPlatformTypeSupported(PlatformType); }) != kResultOk) {
    view_.Reset();
    return false;
  }
  plugin_.WindowRunLoop().AddWindow();
  return true;
}

void TVST3Editor::SetScale(float factor) {
  CallView([&](IPlugView& view) {
    const auto scaling = QueryInterface<IPlugViewContentScaleSupport>(&view);
    return scaling ? scaling->setContentScaleFactor(factor) : kResultFalse;
  });
}

void TVST3Editor::ReleaseView() {
  CallView([](IPlugView& view) { return view.setFrame(nullptr); });
  if (!IsUsable()) return view_.Leave();
  view_.Reset();
  plugin_.WindowRunLoop().RemoveWindow();
}

void TVST3Editor::Open(TViewHandle parent, int x, int y) {
  TBaseAudioPluginEditor::Open(parent, x, y);
  if (!panel_.Open(parent)) return;
  if (!CreateView()) return panel_.Close();
  // Without the frame, some views do not adopt the size for a new scale, and grow each time they are opened.
  CallView([&](IPlugView& view) { return view.setFrame(frame_.get()); });
  // Some views paint their contents in the wrong places unless they know the scale before they are attached. Views
  // whose size does not follow it yet get it afterwards, because some of them would show only a part of their contents.
  // A view may open with the scale of the last one, so the scale is set to 1 before its size is compared.
  const float scale = plugin_.Host().GetHostInfo().DisplayScale;
  SetScale(1);
  UpdateSize();
  const int unscaledWidth = Width;
  SetScale(scale);
  UpdateSize();
  followsScale_ = Width != unscaledWidth;
  if (!followsScale_) SetScale(1);
  panel_.SetSize(std::max(Width, 1), std::max(Height, 1));
  IsOpen = CallView([&](IPlugView& view) { return view.attached(panel_.Id(), PlatformType); }) == kResultOk;
  if (!IsOpen) return Close();
  if (!followsScale_) SetScale(scale);
  UpdateSize();
  panel_.SetSize(Width, Height);
  KeepDisplayConnection(plugin_, parent);
}

void TVST3Editor::Close() {
  if (IsOpen) {
    // Otherwise, some of these views remember the scaled size, and grow each time they are opened.
    if (!followsScale_) SetScale(1);
    CallView([](IPlugView& view) { return view.removed(); });
  }
  if (view_) ReleaseView();
  if (!IsUsable()) panel_.Leave();
  panel_.Close();
  TBaseAudioPluginEditor::Close();
}

void TVST3Editor::UpdateSize() {
  if (!view_) return;
  ViewRect size{};
  const bool isKnown = CallView([&](IPlugView& view) { return view.getSize(&size); }) == kResultOk;
  // Some views request their size while they are attached, but report 0 x 0 until X11 has confirmed it.
  if (IsOpen && isKnown && WidthOf(size) == 0 && HeightOf(size) == 0) return;
  Width = isKnown ? WidthOf(size) : 0;
  Height = isKnown ? HeightOf(size) : 0;
}

void TVST3Editor::SetBounds(int x, int y, int& width, int& height) {
  TBaseAudioPluginEditor::SetBounds(x, y, width, height);
  if (!view_) return;
  ViewRect wanted{x, y, x + width, y + height}, current{};
  CallView([&](IPlugView& view) {
    view.checkSizeConstraint(&wanted);
    return view.getSize(&current);
  });
  Width = width = WidthOf(wanted);
  Height = height = HeightOf(wanted);
  panel_.SetSize(width, height);
  if (WidthOf(current) != width || HeightOf(current) != height) {
    CallView([&](IPlugView& view) { return view.onSize(&wanted); });
  }
}

bool TVST3Editor::ViewResized(ViewRect& size) {
  // Some views request a size whenever they get one. A view that corrects its size makes two nested requests.
  constexpr int maxDepth = 4;
  if (resizeDepth_ == maxDepth) return false;
  const During resizing(resizeDepth_, resizeDepth_ + 1);
  Width = WidthOf(size);
  Height = HeightOf(size);
  panel_.SetSize(Width, Height);
  CallView([&](IPlugView& view) { return view.onSize(&size); });
  plugin_.EditorResizePending = true;
  return true;
}

void TVST3Editor::GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) {
  TBaseAudioPluginEditor::GetSizeLimits(limits, step);
  const bool canResize = CallView([](IPlugView& view) { return view.canResize(); }) == kResultOk;
  if (!canResize) {
    limits = {Width, Height, Width, Height};
    return;
  }
  // The view adjusts a very small and a very large size to its own limits.
  constexpr std::int32_t largest = 16384;
  ViewRect min{0, 0, 1, 1}, max{0, 0, largest, largest};
  CallView([&](IPlugView& view) {
    view.checkSizeConstraint(&min);
    return view.checkSizeConstraint(&max);
  });
  limits = {WidthOf(min), HeightOf(min), WidthOf(max), HeightOf(max)};
}

bool TVST3Editor::HandleKey(bool isDown, const TPluginKeyEvent& event) {
  constexpr std::uint32_t passedModifiers = ssShift | ssAlt | ssCtrl;  // same values as in VST 3
  const auto modifiers = static_cast<std::int16_t>(event.Shift & passedModifiers);
  const std::int16_t code = KeyToVirtualKey(event.Key);
  return CallView([&](IPlugView& view) {
           return isDown ? view.onKeyDown(event.Character, code, modifiers)
                         : view.onKeyUp(event.Character, code, modifiers);
         }) == kResultOk;
}

bool TVST3Editor::HandleWheel(float steps) {
  return CallView([&](IPlugView& view) { return view.onWheel(steps); }) == kResultOk;
}

}  // namespace meshlo
