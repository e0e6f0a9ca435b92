/*
 * Drives the sample page of a module, first alone on a test form and then inside a real plugin
 * window. The SampleSheet tests change controls as a user would and read the effect back from the
 * settings in module_.Sample, from the hints or from the calls that module_ records. In the other
 * direction they change the sample or its settings and call UpdateFromSample before they look at
 * the controls. The SamplerWindow test covers what needs the whole window: switching pages, its
 * size, and dragging the sample out of it.
 */
#include "editor/SampleSheet.h"

#include <cmath>
#include <functional>
#include <thread>

#include "audio/TimeStretch.h"
#include "audio/WAVWriter.h"
#include "controls/DropSourceEx.h"
#include "editor/WrapperPluginForm.h"
#include "editor/WrapperWindow.h"
#include "platform/Files.h"
#include "support/FakeModule.h"
#include "support/GraphModules.h"
#include "support/ModuleOwner.h"
#include "support/ScaledHost.h"
#include "support/TemporaryFolder.h"

// The page for a module's sample, with a drum loop of two bars.

using namespace meshlo;
using namespace meshlo::testing;

// Holds the page, a fake module and a WAV file on disk. The module starts without a sample, so a
// test that needs sound must load "Drum loop.wav" itself, and the page reacts to the module only
// after AttachCallback.
class SampleSheet : public ScaledHostTest {
 protected:
  void SetUp() override {
    ScaledHostTest::SetUp();
    TWAVSample drums(2, sfFloat, 88200);
    const std::span<float> values = drums.EditFloats();
    // The values are interleaved, so i / 2 is the frame. A hit starts every 11025 frames, which
    // gives 8 hits in 88200 frames. Each one fades to about 0.4% before the next, and the factor
    // 0.6 keeps the peaks below full scale.
    for (std::size_t i = 0; i < values.size(); ++i) {
      const double beat = static_cast<double>(i / 2 % 11025);
      values[i] = static_cast<float>(std::exp(-beat / 2000) * std::sin(300 * std::exp(-beat / 900)) * 0.6);
    }
    // The last argument is the last frame itself, not the number of frames, hence the - 1.
    SaveWAVToFile(drums, folder_.File(u"Drum loop.wav"), 0, drums.Length() - 1);
    const TPoint size = TWrapperSmpSheetFrame::Size;
    Form->SetBounds(0, 0, S(size.X), S(size.Y));
    Host->SetBounds(0, 0, S(size.X), S(size.Y));
    sheet_ = Add<TWrapperSmpSheetFrame>({0, 0, size.X, size.Y});
    // Form and Host already have scaled bounds, while the page was added with its plain size. This
    // brings the page to the scale of the test parameter, 1 or 2.
    sheet_->ChangeScale(static_cast<int>(GetParam()), 1);
    Settle();
  }
  /// The fields are packed. "+" copies them, because the macros of the tests take references.
  TSave_ChannelSampleParams Params() { return module_.Sample.Settings(); }
  template <class T>
  T* Find(StringView name) {
    // Gives null when the component has another type than T, so a renamed or replaced control
    // shows up as a failed assertion in the tests that check the pointer.
    return dynamic_cast<T*>(sheet_->FindComponent(name));
  }
  // One complete turn of a wheel: the change with its notification, then the release that ends the
  // drag. Without the release, the next change would still count as part of the same drag. A
  // failed assertion leaves only this method; the calling test goes on.
  void Turn(StringView name, int value) {
    auto* const wheel = Find<TVectorWheel>(name);
    ASSERT_TRUE(wheel);
    wheel->ChangeValue(value, true);
    wheel->OnRelease(wheel);
  }

  TemporaryFolder folder_;
  FakeModule module_;
  TWrapperSmpSheetFrame* sheet_ = nullptr;
};

TEST_P(SampleSheet, DrawsPictures) {
  sheet_->AttachCallback(&module_);
  Save("sample-sheet-empty", 558, 306);
  ASSERT_TRUE(module_.Sample.LoadSample(folder_.File(u"Drum loop.wav")));
  sheet_->UpdateFromSample();
  // The selector counts from 0 while the modes start at -2, so the position is the mode plus 2.
  // Stretches checks the same relation: position 1 stores mode -1.
  sheet_->StretchModeSelect->ChangeValue(smAuto + 2, true);
  Save("sample-sheet", 558, 306);
  sheet_->EffectsPageSelect->ChangeValue(1, true);
  Save("sample-sheet-legacy", 558, 306);
}

TEST_P(SampleSheet, ShortensNamesThatWouldOverlap) {
  TQuickLabel &start = *Find<TQuickLabel>(u"SmpStartLabel"), &length = *Find<TQuickLabel>(u"SmpEndLabel");
  sheet_->FitLabels();
  // The options are joined with |, so one check proves that neither label has the ellipsis.
  EXPECT_FALSE((start.Options() | length.Options()) & loEndEllipsis) << "untranslated names fit";
  start.SetCaption(u"SAMPLE BEGINNING");
  sheet_->FitLabels();
  int width = 0, height = 0;
  length.QuickFont()->TextExtent(length.Caption(), width, height);
  EXPECT_GE(start.Left(), 0);
  // The caption of the second label is centred, so its text begins after half of the free width.
  // With a label 60 wide and a text 40 wide, that is 10 to the right of Left. The first label may
  // reach into this empty margin but not into the text.
  EXPECT_LE(start.Left() + start.Width(), length.Left() + (length.Width() - width) / 2);
}

TEST_P(SampleSheet, ShowsAndChangesTheSettings) {
  sheet_->AttachCallback(&module_);
  EXPECT_FALSE(sheet_->RemoveBtn->Enabled());
  ASSERT_TRUE(module_.Sample.LoadSample(folder_.File(u"Drum loop.wav")));
  sheet_->UpdateFromSample();
  EXPECT_TRUE(sheet_->RemoveBtn->Enabled());
  // The scope shows a sample of 16384 frames, not the 88200 frames of the file.
  EXPECT_EQ(sheet_->WAVScope->Sample->Length(), 16384);

  struct Case {
    StringView Wheel;
    int Value;
    std::function<double(const TSave_ChannelSampleParams&)> Read;
  };
  using P = const TSave_ChannelSampleParams&;
  // Each wheel gets a value of its own and must store it in the matching field without conversion.
  // Start and Length are the exception: they are fractions of the sample, so 8192 on the wheel is
  // stored as 0.5 and multiplied by 16384 again for the comparison.
  const Case wheels[] = {
      {u"FXDecayWheel", 700, [](P p) { return p.Decay; }},
      {u"FXAttackWheel", 300, [](P p) { return p.Attack; }},
      {u"FXTrimWheel", 30, [](P p) { return p.Trim; }},
      {u"FXSmoothLoopWheel", 500, [](P p) { return p.SmoothLoop; }},
      {u"FXPreampWheel", 20, [](P p) { return p.Preamp; }},
      {u"FXCutWheel", 800, [](P p) { return p.Cutoff; }},
      {u"FXResWheel", 300, [](P p) { return p.Resonance; }},
      {u"FXWheel", 90, [](P p) { return p.Tone; }},
      {u"FXSineVolWheel", 40, [](P p) { return p.RingAmount; }},
      {u"FXSineWheel", 50, [](P p) { return p.RingFrequency; }},
      {u"FX3Wheel", 300, [](P p) { return p.TimeWarp; }},
      {u"FXReverbWheel", 60, [](P p) { return p.ReverbTime; }},
      {u"FXStDelWheel", 2000, [](P p) { return p.StereoDelay; }},
      {u"SmpStartWheel", 1638, [](P p) { return std::round(p.Start * 16384); }},
      {u"SmpEndWheel", 8192, [](P p) { return std::round(p.Length * 16384); }},
  };
  for (const Case& c : wheels) {
    Turn(c.Wheel, c.Value);
    EXPECT_EQ(c.Read(Params()), c.Value) << ToUtf8(c.Wheel);
  }
  const std::pair<StringView, std::function<int(P)>> boxes[] = {
      {u"ReverseSampleBox", [](P p) { return p.Flags & SampleFlag::Reverse; }},
      {u"ReverseStereoBox", [](P p) { return p.Flags & SampleFlag::SwapChannels; }},
      {u"FadeBox", [](P p) { return p.Flags & SampleFlag::FadeLeftToRight; }},
      {u"PreampClipBox", [](P p) { return p.Flags & SampleFlag::Clip; }},
      {u"FlipYBox", [](P p) { return p.FlipY; }},
      {u"NormalizeBox", [](P p) { return p.Normalize; }},
      {u"CenterDCBox", [](P p) { return p.CenterDC; }},
  };
  for (const auto& [name, read] : boxes) {
    auto* const box = Find<TVectorCheckBox>(name);
    ASSERT_TRUE(box);
    box->SetDownAndClick(true, true);
    // A flag reads as its own bit and not as 1, so the check is only for a value other than zero.
    EXPECT_NE(read(Params()), 0) << ToUtf8(name);
  }
  // Compares the whole field, so a box that sets a foreign bit fails here. FlipY, Normalize and
  // CenterDC have fields of their own and must not appear in it.
  EXPECT_EQ(+Params().Flags,
            SampleFlag::Reverse | SampleFlag::SwapChannels | SampleFlag::FadeLeftToRight | SampleFlag::Clip);

  // A project with other settings.
  module_.Sample.SetSettings({});
  sheet_->UpdateFromSample();
  // Default settings mean an open filter at 1024 and the full length at 16384, with every box off.
  // The boxes were all switched on above, so this also proves that the page clears them.
  EXPECT_EQ(Find<TVectorWheel>(u"FXCutWheel")->Value(), 1024);
  EXPECT_EQ(sheet_->SmpEndWheel->Value(), 16384);
  for (const auto& [name, read] : boxes) EXPECT_FALSE(Find<TVectorCheckBox>(name)->Checked());
  const TPoint remove = Form->ScreenToClient(sheet_->RemoveBtn->ClientToScreen({5, 5}));
  Click(Form, remove.X, remove.Y);
  EXPECT_TRUE(module_.Sample.IsEmpty());
}

TEST_P(SampleSheet, ShowsTheValueUnderTheMouse) {
  sheet_->AttachCallback(&module_);
  // The attack wheel ends at 1024, so 512 reads as 50%. The two others are centred on zero: 0 on
  // the factor wheel means an unchanged length, or 100%.
  for (const auto& [name, value, hint] : {std::tuple(u"FXAttackWheel", 512, u"Quick fade in: 50%"),
                                          {u"PitchShiftWheel", 1, u"Pitch shift: +1 cent"},
                                          {u"StretchMulWheel", 0, u"Time stretch (multiplicator): 100.00%"}}) {
    auto* const wheel = Find<TVectorWheel>(name);
    wheel->SetValue(value);
    wheel->OnHint(wheel);
    EXPECT_EQ(Application->Hint(), hint);
  }
}

// A number is read as a percentage with or without the sign, and a fraction as a ratio, so "1/2"
// is 50%. Results outside 25% to 400% are moved to the nearer limit, which is also where zero and
// negative input end up.
TEST_P(SampleSheet, ReadsTheTypedFactorOfTheLength) {
  sheet_->AttachCallback(&module_);
  TVectorWheel& wheel = *sheet_->StretchMulWheel;
  for (const auto& [typed, shown] : {std::pair(u"100", u"100.00%"),
                                     {u"100%", u"100.00%"},
                                     {u"50 %", u"50.00%"},
                                     {u"200.5%", u"200.50%"},
                                     {u"1/2", u"50.00%"},
                                     {u"1000", u"400.00%"},
                                     {u"0", u"25.00%"},
                                     {u"-100%", u"25.00%"}}) {
    String text = typed;
    double value = 0.7;
    // Mode 0 turns the text into a normalized value; the call below with ValueTextMode goes the
    // other way and overwrites the text. The start value of 0.7 must be replaced by the hook.
    ASSERT_TRUE(wheel.ValueTextHook(wheel.ValueTextKind, 0, value, text));
    wheel.SetNormalizedValue(value);
    wheel.OnHint(&wheel);
    EXPECT_EQ(Application->Hint(), u"Time stretch (multiplicator): " + String(shown)) << ToUtf8(typed);
    ASSERT_TRUE(wheel.ValueTextHook(wheel.ValueTextKind, wheel.ValueTextMode, value, text));
    EXPECT_EQ(text, shown);
  }
}

TEST_P(SampleSheet, AnnouncesADragOnce) {
  sheet_->AttachCallback(&module_);
  auto* const wheel = Find<TVectorWheel>(u"FXAttackWheel");
  for (const int value : {10, 20, 30}) wheel->ChangeValue(value, true);
  // Three changes without a release are one drag and one call, yet the hint follows the last
  // value: 30 of 1024 is 2.9%, shown as 3%. Only the release lets the next change make a second
  // call.
  EXPECT_EQ(module_.Calls.size(), 1u);
  EXPECT_EQ(module_.Hint, u"Quick fade in: 3%");
  wheel->OnRelease(wheel);
  wheel->ChangeValue(40, true);
  EXPECT_EQ(module_.Calls.size(), 2u);
}

// While the last processing was slow, moves of the wheel are not processed until the button is
// released. The handler sleeps 40 ms to force this and counts its runs.
TEST_P(SampleSheet, ProcessesSlowSamplesAtTheEndOfADrag) {
  sheet_->AttachCallback(&module_);
  int processed = 0;
  bool slow = true;
  module_.Sample.OnProcessed = [&](TWAVSample& result) {
    if (slow) std::this_thread::sleep_for(std::chrono::milliseconds(40));
    // This handler has to pass the result on itself.
    module_.Sample.AssignOutput(result);
    ++processed;
  };
  const TPoint wheel = Form->ScreenToClient(sheet_->SmpEndWheel->ClientToScreen({10, 10}));
  // Drags the length wheel and returns how often the sample was processed. Distances are measured
  // from the point of the press, so 0 means back at the start, not a move that stands still.
  // Whatever was skipped on the way, the stored length must agree with the wheel afterwards.
  const auto drag = [&](std::initializer_list<int> distances) {
    processed = 0;
    module_.Calls.clear();
    Mouse(Form, MouseAction::Down, wheel.X, wheel.Y);
    for (const int y : distances) Mouse(Form, MouseAction::Move, wheel.X, wheel.Y + y, 0, MouseFlag::Left);
    Mouse(Form, MouseAction::Up, wheel.X, wheel.Y);
    EXPECT_EQ(+Params().Length, sheet_->SmpEndWheel->GetNormalizedValue());
    return processed;
  };
  ASSERT_TRUE(module_.Sample.LoadSample(folder_.File(u"Drum loop.wav")));
  EXPECT_EQ(drag({20, 40, 60}), 1);
  EXPECT_EQ(module_.Calls.size(), 1u);
  // No move was processed and the wheel has its old value again, so the release has nothing to do.
  EXPECT_EQ(drag({20, 0}), 0) << "back at the start";
  EXPECT_EQ(drag({}), 0);
  EXPECT_EQ(module_.Calls.size(), 0u);
  slow = false;
  // Repeats a quick processing until the measured time is below 0.03 seconds, so that the next
  // drag starts from a fast measurement.
  do {
    module_.Sample.RemoveSample();
  } while (module_.Sample.ProcessingSeconds() >= 0.03);  // can take longer on a busy machine
  slow = true;
  // The first move is processed at once because the last run was quick, but now takes 40 ms, so
  // the second move waits. At the release the output still belongs to the first move, although the
  // wheel is back at its start, and must be processed again.
  EXPECT_EQ(drag({20, 0}), 2) << "the first one was expected to be quick";
}

TEST_P(SampleSheet, DragsTheProcessedSoundIntoANewFolder) {
  sheet_->AttachCallback(&module_);
  ASSERT_TRUE(module_.Sample.LoadSample(folder_.File(u"Drum loop.wav")));
  sheet_->UpdateFromSample();
  // Neither of these two folders exists yet in the temporary folder; the drag has to create them.
  module_.DataPath = folder_.File(u"Audio/Rendered/");
  const TPoint scope = Form->ScreenToClient(sheet_->WAVScope->ClientToScreen({10, 10}));
  Mouse(Form, MouseAction::Down, scope.X, scope.Y);
  // Must come before the move, because the move starts the drag that uses this prepared effect.
  Cocoa.QNPrepareDrag(DropEffect::Copy);
  Mouse(Form, MouseAction::Move, scope.X + 100, scope.Y, 0, MouseFlag::Command);
  Mouse(Form, MouseAction::Up, scope.X + 100, scope.Y);
  EXPECT_TRUE(FileExistsNotDir(module_.DataPath + u"Drum loop.wav"));
}

TEST_P(SampleSheet, Stretches) {
  sheet_->AttachCallback(&module_);
  ASSERT_TRUE(module_.Sample.LoadSample(folder_.File(u"Drum loop.wav")));
  module_.Sample.ProjectTempo = 120;
  module_.Sample.TicksPerStep = 24;
  module_.Sample.TicksPerBar = 384;
  sheet_->UpdateFromSample();
  // A bar has 384 / 24 = 16 steps, so one step is 48 units.
  constexpr int bar = 768;  // of the stretch time
  // Clicks the menu line with this caption. An unknown caption does nothing, and the check that
  // follows would then see the old time.
  const auto choose = [&](StringView item) {
    for (int i = 0; i < sheet_->StretchTimeMenu->Items()->Count(); ++i) {
      TMenuItem* const line = sheet_->StretchTimeMenu->Items()->Items(i);
      if (line->Caption() == item) line->OnClick(line);
    }
  };
  choose(u"2 bars");
  EXPECT_EQ(+Params().StretchTime, 2 * bar);
  choose(u"Project tempo");
  EXPECT_EQ(+Params().StretchTime, bar) << "two seconds are four beats";
  // Two seconds at 7200 BPM are 240 beats, or 60 bars. The menu may store a time beyond the range
  // of the wheel.
  module_.Sample.ProjectTempo = 7200;
  choose(u"Project tempo");
  EXPECT_EQ(+Params().StretchTime, 60 * bar) << "the wheel ends at 48";
  sheet_->StretchTimeWheel->OnHint(sheet_->StretchTimeWheel);
  EXPECT_EQ(Application->Hint(), u"Time stretch (time): 60:00:00  Unrealistic tempo");
  sheet_->StretchTimeWheel->DoMouseWheel(0, WheelNotch, {});
  // A notch up must not pull the time back to the limit of 48 bars. A notch down does enter the
  // range: from 48 bars it goes half a bar lower, to 47.5.
  EXPECT_EQ(+Params().StretchTime, 60 * bar);
  sheet_->StretchTimeWheel->DoMouseWheel(0, -WheelNotch, {});
  EXPECT_EQ(+Params().StretchTime, 47.5 * bar);
  module_.Sample.ProjectTempo = 120;
  choose(u"(none)");
  EXPECT_EQ(+Params().StretchTime, 0);

  sheet_->StretchModeSelect->ChangeValue(1, true);
  EXPECT_EQ(+Params().StretchMode, -1);
  // The time was 0 just before, so the page fills in the length that fits the project tempo: two
  // seconds at 120 BPM, one bar.
  EXPECT_EQ(+Params().StretchTime, bar) << "these modes need a length";
  sheet_->StretchModeSelect->ChangeValue(0, true);
  Turn(u"PitchShiftWheel", 700);
  EXPECT_EQ(+Params().PitchShift, 700);
  EXPECT_EQ(+Params().StretchMode, smAuto) << "resampling cannot change only the pitch";
  EXPECT_TRUE(sheet_->AutoStretchModeLabel->Visible());
  EXPECT_EQ(sheet_->AutoStretchModeLabel->Caption(), u"e3 generic");

  TWAVSample halves(1, sfInt16, 44100);
  // Two markers cut the sample into two slices, and the automatic mode then prefers slices to the
  // generic method.
  for (const int start : {0, 22050}) halves.AddRegion(u"", start, TWAVRegion::Marker);
  SaveWAVToFile(halves, folder_.File(u"Halves.wav"), 0, halves.Length() - 1);
  ASSERT_TRUE(module_.Sample.LoadSample(folder_.File(u"Halves.wav")));
  sheet_->UpdateFromSample();
  EXPECT_EQ(sheet_->AutoStretchModeLabel->Caption(), u"Slice stretch");
  // A quarter of the length keeps 11025 frames, which ends before the second marker at 22050.
  Turn(u"SmpEndWheel", 4096);
  sheet_->UpdateFromSample();  // modules do this after each change
  EXPECT_EQ(sheet_->AutoStretchModeLabel->Caption(), u"e3 generic") << "only one slice is left";
  Turn(u"SmpEndWheel", 16384);
  ASSERT_TRUE(module_.Sample.LoadSample(folder_.File(u"Drum loop.wav")));

  // 768 + 240 units are 1.3125 bars, or 5.25 beats. Spread over the two seconds of the loop this
  // is 157.5 BPM, shown as 158. Three bars would be 360 BPM, which is reported as unrealistic.
  sheet_->StretchTimeWheel->ChangeValue(bar + 5 * 48, true);
  EXPECT_EQ(module_.Hint, u"Time stretch (time): 1:05:00  Clip tempo is 158 BPM");
  sheet_->StretchTimeWheel->ChangeValue(3 * bar, true);
  EXPECT_EQ(module_.Hint, u"Time stretch (time): 3:00:00  Unrealistic tempo");
}

INSTANTIATE_TEST_SUITE_P(Scales, SampleSheet, ::testing::Values(1.f, 2.f));

// Lets a hosted module open its real window by setting the global CreatePluginWindow, which is
// reset after each test.
class SamplerWindow : public ToolkitTest {
 public:
  void SetUp() override {
    ToolkitTest::SetUp();
    CreatePluginWindow = CreateWrapperWindow;
  }
  void TearDown() override {
    // The graph goes first, while the toolkit still works; Settle then handles what is pending
    // before the base class shuts down.
    graph_.reset();
    CreatePluginWindow = nullptr;
    Settle();
    ToolkitTest::TearDown();
  }
  /// Drags a file over the window. Returns the effect that a drop would have.
  static std::int32_t DragOver(TWrapperPluginForm& form, const std::vector<String>& files) {
    // The effect is passed in and out: it offers a copy, and the handler lowers it to None to
    // refuse the files.
    std::int32_t effect = DropEffect::Copy;
    form.DropFileTarget->Files = files;
    form.DropFileTarget->OnDragOver(form.DropFileTarget, 0, {}, effect);
    return effect;
  }
  // Runs in the middle of a drag out of the window and offers the dragged files to that same
  // window. effectOnSource_ stays -1 if the drag never gives feedback.
  void DuringDrag(TObject* source, std::int32_t, bool&) {
    effectOnSource_ = DragOver(*form_, static_cast<TDropFileSource*>(source)->Files);
  }

  TemporaryFolder folder_;
  ModuleOwner owner_;
  std::unique_ptr<TestGraph> graph_ = std::make_unique<TestGraph>();
  TWrapperPluginForm* form_ = nullptr;
  std::int32_t effectOnSource_ = -1;
};

TEST_F(SamplerWindow, HasAPageForTheSample) {
  TModularPlugin& module =
      *AddHostedModule(graph_->Map, owner_, {.Info = TestPluginRecord("Tone", PluginKind::NativeGenerator)});
  module.ShowEditor(EditorMode::Show);
  // Keeps the first plugin window among the open forms.
  for (TCustomForm* each : Screen->CustomForms()) form_ = form_ ? form_ : dynamic_cast<TWrapperPluginForm*>(each);
  TWrapperPluginForm* const form = form_;
  ASSERT_TRUE(form);
  const TPoint before{form->Width(), form->Height()};
  ASSERT_TRUE(form->SettingsBtn->Visible());
  EXPECT_FALSE(form->TopPanel->Visible());
  // Shows the sample page with its legacy effects. The later checks expect this full number again,
  // so the window must remember the page together with its inner page.
  form->SetActiveSheet(2 + 16);
  EXPECT_EQ(form->GetActiveSheet(), 2 + 16);
  EXPECT_TRUE(form->SmpSheetFrame->FXLegacyPanel->Visible());
  EXPECT_EQ(form->SmpSheet->Width(), TWrapperSmpSheetFrame::Size.X);
  EXPECT_EQ(form->SmpSheet->Height(), TWrapperSmpSheetFrame::Size.Y);
  EXPECT_EQ(form->SmpSheetFrame->WAVScope->Height(), 127);

  TWAVSample sound(1, sfInt16, 1000);
  SaveWAVToFile(sound, folder_.File(u"Click.wav"), 0, 999);
  ASSERT_TRUE(module.LoadSampleFile(folder_.File(u"Click.wav")));
  // Nothing calls UpdateFromSample here; loading through the module has to refresh the page.
  EXPECT_TRUE(form->SmpSheetFrame->FileNameLabel->Caption().starts_with(u"Click"));

  form->SmpSheetFrame->DropFileSource->OnFeedback = On<&SamplerWindow::DuringDrag>(this);
  const TPoint scope = form->ScreenToClient(form->SmpSheetFrame->WAVScope->ClientToScreen({10, 10}));
  Mouse(form, MouseAction::Down, scope.X, scope.Y);
  Cocoa.QNPrepareDrag(DropEffect::Copy);
  Mouse(form, MouseAction::Move, scope.X + 100, scope.Y, 0, MouseFlag::Left);
  Mouse(form, MouseAction::Up, scope.X + 100, scope.Y);
  EXPECT_EQ(effectOnSource_, DropEffect::None) << "the window does not accept its own sample";
  // The refusal holds only during the window's own drag, so the same handler accepts a file again
  // afterwards.
  EXPECT_EQ(DragOver(*form, {folder_.File(u"Click.wav")}), DropEffect::Copy) << "another program may drop it";

  form->SettingsBtn->SetDownAndClick(false, true);
  EXPECT_EQ((TPoint{form->Width(), form->Height()}), before);
  form->SettingsBtn->SetDownAndClick(true, true);
  EXPECT_EQ(form->GetActiveSheet(), 2 + 16);  // the same page as before

  // Closing must keep the form alive, since the same pointer is used below. It opens again on the
  // plugin's page in its first size, but still knows which settings page was last shown.
  form->Close();
  module.ShowEditor(EditorMode::Show);
  EXPECT_TRUE(form->PluginSheet->Visible());
  EXPECT_EQ((TPoint{form->Width(), form->Height()}), before);
  form->SettingsBtn->SetDownAndClick(true, true);
  EXPECT_EQ(form->GetActiveSheet(), 2 + 16);
}
