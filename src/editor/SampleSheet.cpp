/*
 * Edits the settings of a hosted plug-in's channel sample and shows its waveform. Handlers copy
 * the current settings, change the copy and hand it to Change, which announces the change to the
 * callback and has the sample processed, at once or when the wheel is released. UpdateFromSample
 * goes the other way and sets the controls from the applied settings. The tables wheels_ and
 * boxes_ tie simple controls to fields, while the stretch controls have handlers of their own.
 * Everything depends on callback_, which is null while no plug-in is attached.
 */
#include "editor/SampleSheet.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "audio/TimeStretch.h"
#include "audio/WAVWriter.h"
#include "bindings/abi/GlyphFont.h"
#include "controls/DropSourceEx.h"
#include "controls/ValueMenu.h"
#include "hosting/ChannelSample.h"
#include "modules/PluginWindow.h"
#include "platform/FileNames.h"
#include "platform/Files.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"
#include "window/Application.h"
#include "window/MouseHelp.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TWrapperSmpSheetFrame)

std::uint32_t TSampleField::Read(const TSave_ChannelSampleParams& params) const {
  // Must start as zero, because a field of one or two bytes fills only the low part. Size may be
  // at most 4.
  std::uint32_t value = 0;
  std::memcpy(&value, reinterpret_cast<const char*>(&params) + Offset, Size);
  // A flag is returned as 0 or 1, wherever its bit lies.
  return Bits ? (value & Bits) != 0 : value;
}

void TSampleField::Write(TSave_ChannelSampleParams& params, std::uint32_t value) const {
  char* const at = reinterpret_cast<char*>(&params) + Offset;
  if (Bits) {
    // Flags share their bytes with others, which must survive. Clearing Bits 4 in a field that
    // holds 5 leaves 1.
    std::uint32_t others = 0;
    std::memcpy(&others, at, Size);
    value = value ? others | Bits : others & ~Bits;
  }
  std::memcpy(at, &value, Size);
}

void TWrapperSmpSheetFrame::AttachCallback(TPluginFormCallbackIntf* callback) {
  callback_ = callback;
  // Settings that wait for the release of a wheel belong to the previous plug-in and are dropped.
  isPending_ = false;
  // The scope points into the channel sample of the callback, so it has to be changed or cleared
  // together with callback_.
  WAVScope->Sample = callback ? &callback->GetChannelSample().Output() : nullptr;
  if (callback) UpdateFromSample();
}

TChannelSample* TWrapperSmpSheetFrame::Channel() const { return callback_ ? &callback_->GetChannelSample() : nullptr; }

// --- Changes

void TWrapperSmpSheetFrame::BeforeSampleChange(bool continuous) {
  if (!continuous || announceNext_) callback_->BeforeChange();
  announceNext_ = !continuous;
}

// Stores the settings as pending and applies them immediately if the change is final or processing
// takes less than 0.03 seconds. With a sample that needs 0.2 seconds, a drag only updates
// pending_, and WheelReleased does the processing once.
void TWrapperSmpSheetFrame::Change(const TSave_ChannelSampleParams& params, bool continuous) {
  constexpr double quick = 0.03;
  BeforeSampleChange(continuous);
  pending_ = params;
  // A drag that returns to its start leaves nothing to process.
  isPending_ = !continuous || std::memcmp(&params, &Channel()->Settings(), sizeof params) != 0;
  if (!continuous || Channel()->ProcessingSeconds() < quick) ApplyPending();
}

void TWrapperSmpSheetFrame::ApplyPending() {
  // Clears the flag first, so that a second call, such as a release after a quick drag, processes
  // nothing.
  if (!std::exchange(isPending_, false)) return;
  Channel()->SetSettings(pending_);
  WAVScope->Invalidate();
}

void TWrapperSmpSheetFrame::WheelChanged(TObject* sender) {
  auto* const wheel = static_cast<TVectorWheel*>(sender);
  const TChannelSample* const sample = Channel();
  if (!sample) return;
  // During a slow drag the applied settings are out of date, so the pending ones are continued.
  TSave_ChannelSampleParams params = isPending_ ? pending_ : sample->Settings();
  const auto bound = std::ranges::find(wheels_, wheel, &TBound<TVectorWheel>::What);
  if (bound != wheels_.end()) {
    bound->Field.Write(params, static_cast<std::uint32_t>(wheel->Value()));
  } else if (wheel == SmpStartWheel) {
    params.Start = wheel->GetNormalizedValue();
  } else if (wheel == SmpEndWheel) {
    // Length is a fraction of what follows Start, not of the whole sample. Start 0.25 and Length
    // 0.5 use 0.75 * 0.5 = 0.375 of the frames.
    params.Length = wheel->GetNormalizedValue();
  } else {
    return ShowValue(wheel);  // the wheels for stretching are applied on release
  }
  Change(params, true);
  ShowValue(wheel);
}

void TWrapperSmpSheetFrame::WheelReleased(TObject*) {
  // Set even without a plug-in, so that the next drag is announced as a new change.
  announceNext_ = true;
  if (callback_) ApplyPending();
}

void TWrapperSmpSheetFrame::BoxClicked(TObject* sender) {
  const TChannelSample* const sample = Channel();
  const auto bound = std::ranges::find(boxes_, sender, &TBound<TVectorCheckBox>::What);
  if (!sample || bound == boxes_.end()) return;
  // Starts from the applied settings, not from pending ones, and replaces whatever is pending.
  TSave_ChannelSampleParams params = sample->Settings();
  bound->Field.Write(params, bound->What->Checked());
  Change(params, false);
}

void TWrapperSmpSheetFrame::ReverbTypeChanged(TObject*) {
  const TChannelSample* const sample = Channel();
  if (!sample) return;
  TSave_ChannelSampleParams params = sample->Settings();
  params.ReverbType = static_cast<std::uint16_t>(RevTypeSelect->Value());
  Change(params, false);
}

// --- Stretching

/// Convert between stretch modes and lines of the list. The list begins with the modes that work while the sample
/// plays, which are stored as 0 and below.
static int ModeOfLine(int value) { return value <= 2 ? -value : value - 2; }
static int LineOfMode(int mode) { return mode <= 0 ? -mode : mode + 2; }

// Handles all stretch controls. Pitch, factor and mode are read whoever the sender is, but the
// time only from its own wheel, because that wheel can't show every stored time.
void TWrapperSmpSheetFrame::StretchingChanged(TObject* sender) {
  TChannelSample* const sample = Channel();
  if (!sample) return;
  TSave_ChannelSampleParams params = sample->Settings();
  params.PitchShift = PitchShiftWheel->Value();
  params.SetTimeMul(StretchMulWheel->Value());
  params.StretchMode = ModeOfLine(StretchModeSelect->Value());
  // Turning the pitch wheel in mode 0 selects smAuto. The update at the end shows this in the
  // list.
  if (params.StretchMode == 0 && sender == PitchShiftWheel) params.StretchMode = smAuto;
  // A time above the range of the wheel stays until the wheel is turned down.
  const int shown = std::min(int{params.StretchTime}, StretchTimeWheel->Max());
  // If the wheel ends at 1000 and 1500 is stored, it shows 1000, and as long as it stays there the
  // 1500 is kept. Turned down to 900, it stores 900.
  if (sender == StretchTimeWheel && StretchTimeWheel->Value() != shown) params.StretchTime = StretchTimeWheel->Value();
  // Choosing a mode below 0 while no time is set fills in the time that fits the project's tempo.
  const bool needsTime = sender == StretchModeSelect && params.StretchMode < 0 && params.StretchTime == 0;
  if (needsTime) params.StretchTime = sample->StretchTimeAt(true);
  Change(params, false);
  UpdateFromSample();
}

void TWrapperSmpSheetFrame::StretchTimeChosen(TObject* sender) {
  const TChannelSample* const sample = Channel();
  if (!sample) return;
  const int choice = static_cast<int>(static_cast<TMenuItem*>(sender)->Tag);
  // Stretch times count 48 units per step. With a PPQ of 96 and 24 ticks per step, a choice of 2
  // beats is 192 ticks, which gives 192 * 48 / 24 = 384.
  const auto ofTicks = [&](int ticks) { return ticks * 48 / sample->TicksPerStep; };
  // The tag is one of two tempo choices, a number of bars counted from BarsFrom, or else a number
  // of beats. The tempo choices are tested first, so that they are not taken for counts.
  const int time = choice == OwnTempo || choice == ProjectTempo ? sample->StretchTimeAt(choice == ProjectTempo)
                   : choice >= BarsFrom                         ? ofTicks((choice - BarsFrom) * sample->TicksPerBar)
                                                                : ofTicks(choice * sample->PPQ);
  TSave_ChannelSampleParams params = sample->Settings();
  params.StretchTime = time;  // may exceed the range of the wheel
  Change(params, false);
  UpdateFromSample();
}

// --- Display

void TWrapperSmpSheetFrame::UpdateFromSample() {
  // Shows the applied settings. Callers that changed something must have passed it through Change
  // first.
  const TChannelSample* const sample = Channel();
  if (!sample) return;
  const TSave_ChannelSampleParams& params = sample->Settings();
  PitchShiftWheel->SetValue(params.PitchShift);
  StretchMulWheel->SetValue(params.TimeMul);
  StretchTimeWheel->SetValue(params.StretchTime);
  StretchModeSelect->SetValue(LineOfMode(params.StretchMode));
  RevTypeSelect->SetValue(params.ReverbType);
  for (const auto& [wheel, field] : wheels_) wheel->SetValue(static_cast<int>(field.Read(params)));
  for (const auto& [box, field] : boxes_) box->SetChecked(field.Read(params) != 0);
  SmpStartWheel->SetNormalizedValue(params.Start);
  SmpEndWheel->SetNormalizedValue(params.Length);
  UpdateAutoStretchLabel();
  UpdateFileLabel();
  WAVScope->Invalidate();
}

/// Shows the mode that "Auto" stands for with the part of the sample that is used.
void TWrapperSmpSheetFrame::UpdateAutoStretchLabel() {
  TChannelSample& sample = *Channel();
  AutoStretchModeLabel->SetVisible(sample.Settings().StretchMode == smAuto);
  const int line = StretchModeSelect->ValueToIndex(LineOfMode(EffectiveStretchMode(sample.Output(), smAuto)));
  // If the list has no line for the mode, the label keeps its caption.
  if (line < StretchModeSelect->Items.Count()) AutoStretchModeLabel->SetCaption(StretchModeSelect->Items[line]);
}

void TWrapperSmpSheetFrame::UpdateFileLabel() {
  const String name = Channel()->GetFileName();
  FileNameLabel->SetHint(name);
  FileNameLabel->SetCaption(name.empty() ? TranslateText(u"(none)")
                                         : ExtractFileNameNoExt(name) + FainterText + WideExtractFileExt(name));
  // Without a file there is nothing to find or remove.
  for (TQuickBtn* button : {FindInBrowserBtn, RemoveBtn}) button->SetEnabled(!name.empty());
}

// Uses callback_ unchecked, so the caller must have made sure that a plug-in is attached.
void TWrapperSmpSheetFrame::ShowValue(TObject* sender) {
  callback_->ShowHint(HintText(*static_cast<TVectorWheel*>(sender)), false);
}

/// Called repeatedly while the mouse is over a wheel.
void TWrapperSmpSheetFrame::WheelHovered(TObject* sender) {
  if (callback_) Application->SetHint(HintText(*static_cast<TVectorWheel*>(sender)));
}

String TWrapperSmpSheetFrame::HintText(const TVectorWheel& wheel) const {
  return GetLongHint(wheel.Hint()) + u": " + ValueText(wheel);
}

// The stretch time has its own format. For other wheels the hook may supply the text, and if it
// declines, the position is given in percent of the maximum: 64 of 128 is "50%".
String TWrapperSmpSheetFrame::ValueText(const TVectorWheel& wheel) const {
  if (&wheel == StretchTimeWheel) return StretchTimeText(wheel.Value());
  double value = wheel.GetNormalizedValue();
  String text;
  if (wheel.ValueTextHook(wheel.ValueTextKind, wheel.ValueTextMode, value, text)) return text;
  return IntToText(std::lrint(wheel.Value() * 100.0 / wheel.Max())) + u"%";
}

/// Returns the time as bars, steps and ticks, followed by the tempo that the sample would have.
String TWrapperSmpSheetFrame::StretchTimeText(int value) const {
  const TChannelSample& sample = *Channel();
  const TSave_ChannelSampleParams& params = sample.Settings();
  // The time may exceed the range of the wheel.
  if (value == StretchTimeWheel->Max()) value = std::max(value, int{params.StretchTime});
  // Pads with zeros to the width of the largest number below the limit. With a limit of 96, 5
  // becomes "05".
  const auto padded = [](int number, int below) {
    const std::size_t digits = IntToText(std::max(below - 1, 1)).size();
    const String text = IntToText(number);
    return String(digits > text.size() ? digits - text.size() : 0, u'0') + text;
  };
  // The reverse of the conversion in StretchTimeChosen. The product is formed in 64 bits, because
  // it can exceed an int before the division.
  const int ticks = static_cast<int>(std::int64_t{value} * sample.TicksPerStep / 48);
  const int inBar = ticks % sample.TicksPerBar, steps = sample.TicksPerBar / sample.TicksPerStep;
  // With 24 ticks per step and 384 per bar, a value of 800 is 400 ticks, or "1:00:16". The limit
  // of at least 11 gives the steps two digits even in short bars.
  const String time = IntToText(ticks / sample.TicksPerBar) + u":" +
                      padded(inBar / sample.TicksPerStep, std::max(steps, 11)) + u":" +
                      padded(inBar % sample.TicksPerStep, sample.TicksPerStep);
  constexpr int shortest = 384, slowest = 60, fastest = 240;
  // Only the part between start and end counts, since that is what fills the time.
  const double frames = static_cast<double>(sample.Source().Length()) * (1 - params.Start) * params.Length;
  const double beats = double(value) * sample.TicksPerStep / 48 / sample.PPQ;
  // Times below 384 units get no tempo. Zero means that only the time is shown, also if the
  // calculated tempo rounds to it.
  const long tempo = value < shortest ? 0 : std::lrint(sample.Source().TempoOf(frames, beats));
  if (tempo == 0) return time;
  const bool real = tempo >= slowest && tempo <= fastest;
  return time + u"  " +
         (real ? FormatText(TranslateText(u"Clip tempo is %d BPM"), {IntToText(tempo)})
               : TranslateText(u"Unrealistic tempo"));
}

// --- Buttons, pages and menus

void TWrapperSmpSheetFrame::OpenClicked(TObject*) {
  if (!callback_) return;
  // Has to come before the sample is replaced, so that the callback hears of the change while the
  // old one is still there. The same holds for RemoveClicked.
  BeforeSampleChange(false);
  callback_->ChooseSample();
  UpdateFromSample();
}

void TWrapperSmpSheetFrame::FindClicked(TObject*) {
  if (callback_) callback_->ShowSampleInBrowser();
}

void TWrapperSmpSheetFrame::RemoveClicked(TObject*) {
  if (!callback_) return;
  BeforeSampleChange(false);
  callback_->ClearSample();
  UpdateFromSample();
}

// Cell 1 of the selector is the page with this panel.
void TWrapperSmpSheetFrame::EffectsPageChanged(TObject*) { FXLegacyPanel->SetVisible(EffectsPageSelect->Value() == 1); }

// Called for one cell at a time. The cell indexes the two glyphs, so the selector may have no more
// than two cells. A level above 0 marks the selected one.
void TWrapperSmpSheetFrame::PaintEffectsPage(TObject*, int cell, float level, const TRect& rect) {
  constexpr char16_t glyphs[] = {0xF02B, 0xF123};
  constexpr TPixel lit = 0xFFFFBC40;
  TDIB& image = *EffectsPageSelect->QuickCanvas().DIB;
  TQuickFont& font = *EffectsPageSelect->QuickFont();
  const bool selected = level > 0;
  if (selected) image.FillRectAlpha(rect, SwapRedBlueOpaque(EffectsPageSelect->Color()));
  TRect at = rect;
  image.DrawTextRect(font, String(1, glyphs[cell]), at, TextHCenter | TextVCenter,
                     selected ? lit : SwapRedBlueOpaque(font.Color()), CaptionAlpha);
}

void TWrapperSmpSheetFrame::WheelMenuOpens(TObject*) {
  // The menu gets no value items if it was opened over something that isn't a selector.
  if (auto* const wheel = dynamic_cast<TCustomSelector*>(WheelMenu->PopupComponent()))
    AddValueMenuItems(wheel, WheelMenu, 0);
}

// --- The waveform

void TWrapperSmpSheetFrame::ScopePressed(TObject*, TMouseButton, TShiftState, int x, int y) { SetDragStartPoint(x, y); }

/// Drags the sample's file, or with Ctrl a new file with the processed sound.
void TWrapperSmpSheetFrame::ScopeDragged(TObject*, TShiftState shift, int x, int y) {
  const TChannelSample* const sample = Channel();
  // The drag starts only after the mouse has moved far enough from the point that ScopePressed
  // stored.
  if (!sample || !IsCaptureDragThresholdExceeded(WAVScope, x, y, -1)) return;
  String file = sample->GetFileName();
  if (shift & ssCtrl && !sample->IsEmpty()) {
    const String name = ValidateFileName(ExtractFileNameNoExt(file), TranslateText(u"Forbidden filename")) + u".wav";
    const String folder = callback_->GetDataPath();
    ForceDirectories(folder);
    // An existing file is not overwritten, so repeated drags leave several files in the folder.
    file = MakeUniqueFileName(folder + name);
    // This is the output of the channel, set in AttachCallback. It can't be null here, because
    // Channel() has returned a sample.
    const TWAVSample& sound = *WAVScope->Sample;
    SaveWAVToFile(sound, file, 0, sound.Length() - 1);
  }
  // Also ends the drag if the sample has no file or its file was deleted, or if the new one could
  // not be written.
  if (!FileExistsNotDir(file)) return;
  // Half the size of the scope, but at least one pixel each way.
  Owned<TDIB> thumbnail = TDIB::CreateDIB(std::max(WAVScope->Width() / 2, 1), std::max(WAVScope->Height() / 2, 1));
  PaintSample(*thumbnail, thumbnail->BoundsRect(), true);
  const During dragged(DropFileSource->Files, std::vector{file});
  // With Alt the target may only link to the file. Otherwise it can choose between copying and
  // linking.
  DropFileSource->DragTypes = shift & ssAlt ? DropEffect::Link : DropEffect::Copy | DropEffect::Link;
  DropFileSource->Thumbnail = thumbnail.get();
  DropFileSource->ImageHotSpot = {thumbnail->GetWidth() / 2, 0};
  DropFileSource->Execute();
}

void TWrapperSmpSheetFrame::PaintScope(TObject*) {
  // When the control is painted as a copy, the background is left out, as for the drag thumbnail.
  PaintSample(*WAVScope->QuickCanvas().DIB, GetLocalRect(WAVScope), (WAVScope->ControlState & csPaintCopy) != 0);
}

/// With `bare`, no background is painted.
void TWrapperSmpSheetFrame::PaintSample(TDIB& image, const TRect& bounds, bool bare) {
  constexpr TPixel frame = 0xFF191F23;
  constexpr int titleAlpha = 80;
  const auto unit = [this](float length) { return DispMetrics().ScaleFloor(length); };
  const int border = DispMetrics().ThinLineWidth;
  if (bare) {
    image.FillRectAlpha(bounds, 0);
  } else {
    image.FramedFillRect(bounds, frame, SwapRedBlueOpaque(WAVScope->BackColor), 256, border);
  }
  // The old clip rectangle is kept because the image belongs to the caller. Both ways out from
  // here restore it.
  const TRect inside = Grown(bounds, -border), clip = image.ClipRect();
  if (!image.IntersectClipRect(inside)) return image.SetClipRect(clip);
  titleFont_->SetName("JosefinSans-SemiBold.ttf");
  // The limits keep the height usable at extreme scales, where rounding down could give 0.
  titleFont_->SetHeight(static_cast<float>(std::clamp(unit(22), 1, 1000)));
  const TPixel color = SwapRedBlueOpaque(FileLabel->QuickFont()->Color());
  const TWAVSample* const sample = WAVScope->Sample;
  if (!sample || sample->IsEmpty()) {
    TRect at = inside.Moved(0, unit(4));
    image.DrawTextRect(*titleFont_, TranslateText(u"DROP SAMPLE HERE"), at, TextHCenter | TextVCenter, color,
                       titleAlpha);
  } else {
    // Painted from back to front: the centre line, the wave, the format, the regions and the
    // title. PaintFormat needs an attached plug-in, which is certain here because the scope has a
    // sample only then.
    const int middle = (inside.Top + inside.Bottom) / 2;
    image.FillRectAlpha({inside.Left, middle, inside.Right, middle + DispMetrics().LineWidth},
                        ColorAddBrightness(frame, 22));
    WAVScope->DrawWave(image, inside, SwapRedBlueOpaque(WAVScope->LineColor));
    PaintFormat(image, {bounds.Left + unit(5), bounds.Top, bounds.Right - unit(5), bounds.Bottom - unit(6)});
    WAVScope->DrawRegions(image, inside);
    TRect at{bounds.Left + unit(10), bounds.Top + unit(8), bounds.Right - unit(10), bounds.Bottom - unit(8)};
    image.DrawTextRect(*titleFont_, TranslateText(u"Audio Clip"), at, 0, color, titleAlpha);
  }
  image.SetClipRect(clip);
}

/// Paints the number of channels and bits of the file in the lower right corner.
void TWrapperSmpSheetFrame::PaintFormat(TDIB& image, TRect at) {
  constexpr char16_t noChannels = 0xF065;
  // Describes the sample as loaded, not the processed output that the scope draws.
  const TWAVSample& source = Channel()->Source();
  const TPixel color = SwapRedBlueOpaque(FileLabel->QuickFont()->Color());
  constexpr std::uint32_t flags = TextRight | TextBottom;
  // The glyphs follow each other by number of channels: one channel is 0xF066, two are 0xF067.
  image.DrawTextRect(*OpenBtn->QuickFont(), String(1, static_cast<char16_t>(noChannels + source.Channels())), at, flags,
                     color, CaptionAlpha);
  // Makes room for the channel glyph, so that the bits stand to its left. The rectangle is a copy,
  // so the caller's is unaffected.
  at.Right -= DispMetrics().ScaleFloor(18);
  image.DrawTextRect(*FileNameLabel->QuickFont(), source.Format() == sfInt16 ? u"16" : u"32", at, flags,
                     ColorAddBrightness(color, 32), CaptionAlpha);
}

}  // namespace meshlo
