/*
 * Runs two plug-in instances with real forms in one process and checks how they share what exists
 * once there: the application's hints, notices, exceptions, progress and ticks. RecordingHost
 * writes down calls as text, in which the host tag, 1 or 2, tells which instance made them. Many
 * results arrive with a tick or a queued message, so the tests run the message loop until enough
 * ticks have passed. A test that destroys an instance early puts null in Plugs, so that TearDown
 * leaves it out.
 */
#include "native/PlugHelper.h"

#include <gmock/gmock.h>

#include <stdexcept>
#include <thread>

#include "native/NativePlug.h"
#include "support/RecordingHost.h"
#include "support/WindowFixture.h"
#include "toolkit/buttons/CellSelector.h"

using namespace meshlo;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

namespace {

/// An instance whose editor is a form with one control.
class Instance final : public TNativeVanticPlug {
 public:
  int Ticks = 0;
  bool Fails = false;
  std::vector<std::int64_t> Messages;
  TForm* Form;
  TControl* Control;

  Instance(TVanticPlugHost& host, std::int64_t tag, TForm* form) : TNativeVanticPlug(host, tag), Form(form) {
    // The form owns the control, so freeing the form in the destructor also frees the control.
    Control = New<TControl>(form);
    Control->SetParent(form);
    Control->SetBounds(10, 10, 50, 50);
    // The handle has to be known before the message that shows the editor, where the last argument
    // is 1 to show and 0 to hide.
    EditorHandle = form->Handle();
    HandleMessage(PlugMessage::ShowEditor, 0, 1);
  }
  ~Instance() override { Form->Free(); }

  void HideEditor() { HandleMessage(PlugMessage::ShowEditor, 0, 0); }
  void HandleEditorMessage(const TQueuedMessage& message) override { Messages.push_back(message.Param); }
  void UITick() override {
    // The tick is counted before it can fail, so Ticks includes the failed ones.
    ++Ticks;
    if (Fails) throw std::runtime_error("Tick");
  }

  void SaveOrLoadState(IHostStream*, std::int32_t) override {}
  std::int64_t GetItemName(std::int32_t, std::int32_t, std::int32_t, char*) override { return 0; }
  std::int32_t AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) override {
    // Parameter calls are turned into hints, so that the tests can read them from the record:
    // index 12 with value 5 and flags 4 becomes "12=5 4".
    Host.ShowHint(HostTag, (std::to_string(index) + "=" + std::to_string(value) + " " + std::to_string(flags)).c_str());
    return 0;
  }
  void OtherInstanceDestroyed(const TNativeVanticPlug& other, bool isFirst) override {
    Host.ShowHint(HostTag, (std::to_string(other.HostTag) + (isFirst ? " gone, first" : " gone")).c_str());
  }
  void RenderEffect(const float*, float*, std::int32_t) override {}
  void RenderGenerator(float*, std::int32_t&) override {}
  std::int64_t StartVoice(TVoiceParams*, std::int64_t) override { return -1; }
  void ReleaseVoice(std::int64_t) override {}
  void KillVoice(std::int64_t) override {}
  std::int64_t VoiceSlot25(std::int64_t, std::int64_t, std::int64_t, std::int64_t) override { return 0; }
  void OnTick() override {}
  void PlugSlot28() override {}
  void ReceiveMIDI(const TMidiMessage*) override {}
  void PlugSlot30(std::int64_t) override {}
};

class PlugHelperTest : public meshlo::testing::WindowTest {
 public:
  RecordingHost Host;
  Instance* Plugs[2];

  void SetUp() override {
    WindowTest::SetUp();
    // Just the request for the window gets an answer, with a number that is easy to recognize.
    Host.WindowRequest = [](std::int64_t request, std::int64_t, std::int64_t) {
      return request == HostRequest::GetWindow ? std::optional<std::int64_t>(77) : std::nullopt;
    };
    Plugs[0] = new Instance(Host, 1, ShowForm({0, 0, 100, 100}));
    Plugs[1] = new Instance(Host, 2, ShowForm({200, 0, 300, 100}));
    // Creating the instances already caused calls, which must not count in the tests.
    Host.Forget();
  }
  void TearDown() override {
    for (Instance* plug : Plugs) {
      if (plug) plug->DestroySelf();
    }
    WindowTest::TearDown();
  }
  std::vector<std::string> HintsAfter(const std::function<void()>& act) {
    Host.Forget();
    act();
    const int ticks = Plugs[0]->Ticks;
    // Hints are sent with the ticks, so the loop runs until the first instance has had at least
    // four more. It must therefore exist and have a visible editor.
    RunUntil([&] { return Plugs[0]->Ticks > ticks + 3; });
    return Host.Calls("ShowHint");
  }
};

}  // namespace

TEST_F(PlugHelperTest, SendsHintsToTheInstanceOfTheControl) {
  // The bar separates a short hint from a long one, and the host gets the long part.
  Plugs[0]->Control->SetHint(u"Short|First");
  Plugs[1]->Control->SetHint(u"Second");
  EXPECT_THAT(HintsAfter([&] { Mouse(Plugs[1]->Form, MouseAction::Move, 20, 20); }),
              ElementsAre("ShowHint 2 \"Second\""));
  // A hint of the application belongs to no control, so it goes to the instance that the mouse was
  // over last.
  EXPECT_THAT(HintsAfter([&] { Application->SetHint(u"Value"); }).front(), "ShowHint 2 \"Value\"");
  EXPECT_THAT(HintsAfter([&] { Mouse(Plugs[0]->Form, MouseAction::Move, 20, 20); }),
              ElementsAre("ShowHint 1 \"First\""));
}

TEST_F(PlugHelperTest, ClearsTheHintWhenTheMouseLeavesOrTheWindowHides) {
  Plugs[1]->Control->SetHint(u"Second");
  const auto hover = [&] { Mouse(Plugs[1]->Form, MouseAction::Move, 20, 20); };
  // Both ways of leaving must send an empty hint, or the host would keep showing the old text.
  for (const std::function<void()>& leave :
       {std::function([&] { Mouse(Plugs[1]->Form, MouseAction::Move, 500, 20); }), {[&] { Plugs[1]->Form->Hide(); }}}) {
    EXPECT_THAT(HintsAfter(hover), ElementsAre("ShowHint 2 \"Second\""));
    EXPECT_THAT(HintsAfter(leave), ElementsAre("ShowHint 2 \"\""));
  }
}

TEST_F(PlugHelperTest, SendsNoHintOverControlsOfOtherLibraries) {
  Plugs[1]->Control->SetHint(u"Second");
  const auto hover = [&] { Mouse(Plugs[1]->Form, MouseAction::Move, 20, 20); };
  EXPECT_THAT(HintsAfter(hover), ElementsAre("ShowHint 2 \"Second\""));
  const Owned<TControl> others(New<TControl>(nullptr));
  EXPECT_THAT(HintsAfter([&] {
                // This control belongs to neither form, like one of another library that shares
                // the global state. Not even an empty hint may be sent, as it would erase what the
                // other library shows.
                GlobalState().HintControl = others.get();
                Mouse(Plugs[1]->Form, MouseAction::Move, 500, 20);
              }),
              IsEmpty());
  EXPECT_THAT(HintsAfter(hover), ElementsAre("ShowHint 2 \"Second\"")) << "another hint was shown in between";
}

TEST_F(PlugHelperTest, ShowsTheParameterOfASelector) {
  auto* const selector = New<TNoPaintSelector>(Plugs[1]->Form);
  selector->SetParent(Plugs[1]->Form);
  selector->SetBounds(60, 60, 30, 30);
  selector->SetHint(u"Selector");
  // The tag is the index of the parameter. While it is valid, the selector asks the plug-in about
  // the parameter instead of showing its own hint.
  selector->Tag = 12;
  selector->SetGrid(10, 1);
  selector->SetValue(5);
  EXPECT_THAT(HintsAfter([&] { Mouse(Plugs[1]->Form, MouseAction::Move, 70, 70); }),
              ElementsAre("ShowHint 2 \"12=5 4\""));
  // A negative tag means no parameter, so ordinary hints work again.
  selector->Tag = -1;
  EXPECT_THAT(HintsAfter([&] { Application->SetHint(u"Other"); }).front(), "ShowHint 2 \"Other\"");
}

TEST_F(PlugHelperTest, ReturnsTheWindowOfTheHost) {
  std::int64_t window = 0;
  Application->OnGetHostWindow(window);
  EXPECT_EQ(window, 77);
}

TEST_F(PlugHelperTest, ForwardsSharedEventsThroughTheFirstInstance) {
  Application->OnNotice(Application);
  // Two instances exist, but the host must hear of the event once.
  EXPECT_THAT(Host.Calls("HandleMessage"), ElementsAre("HandleMessage 1 59 0 0"));
  std::exchange(Plugs[0], nullptr)->DestroySelf();
  // The remaining instance learns that the first one is gone, which matters because shared events
  // went through it.
  EXPECT_THAT(Host.Calls("ShowHint"), ElementsAre("ShowHint 2 \"1 gone, first\""));
}

TEST_F(PlugHelperTest, ReportsExceptionsThroughARemainingInstance) {
  const auto fail = [] {
    try {
      throw Exception("Oops");
    } catch (...) {
      // HandleException gets no exception as an argument and has to find the current one, so it
      // must be called inside the catch block.
      Application->HandleException(nullptr);
    }
  };
  const auto report = [](int tag) {
    return AllOf(StartsWith("HandleMessage " + std::to_string(tag) + " 85 \"Oops\""), HasSubstr("Modules:"));
  };
  fail();
  std::exchange(Plugs[1], nullptr)->DestroySelf();
  fail();
  // The second instance reports as long as it exists, then the first one takes over.
  EXPECT_THAT(Host.Calls("HandleMessage"), ElementsAre(report(2), report(1)));
}

TEST_F(PlugHelperTest, ReportsProgressThroughARemainingInstance) {
  const auto report = [this](std::int32_t value, std::int32_t total) {
    Host.Forget();
    ReportProgressText(nullptr, u"Scan", value, total);
    return Host.Calls("HandleMessage");
  };
  // Half of the total gives the mark k. Without a total the text is sent with no mark, and 9 of 2
  // is limited to the mark u for complete.
  EXPECT_THAT(report(1, 2), ElementsAre("HandleMessage 2 22 0 \"^.kScan\""));
  EXPECT_THAT(report(5, 0), ElementsAre("HandleMessage 2 22 0 \"Scan\""));
  std::exchange(Plugs[1], nullptr)->DestroySelf();
  EXPECT_THAT(report(9, 2), ElementsAre("HandleMessage 1 22 0 \"^.uScan\""));
  std::exchange(Plugs[0], nullptr)->DestroySelf();
  EXPECT_TRUE(report(1, 2).empty());
}

TEST_F(PlugHelperTest, EncodesProgressInHints) {
  // The mark is a letter 20 * position / total places after a: 5 of 10 gives 10 places and thus k,
  // complete gives u. A total of 0 must not be divided by and gives a, unlike in
  // ReportProgressText, which leaves the mark out.
  for (const auto& [position, total, mark] : {std::tuple(0, 10, 'a'), {5, 10, 'k'}, {10, 10, 'u'}, {5, 0, 'a'}}) {
    Host.Forget();
    Plugs[0]->ShowProgress(u"Load", position, total);
    EXPECT_THAT(Host.Calls("HandleMessage"), ElementsAre(std::string("HandleMessage 1 22 0 \"^.") + mark + "Load\""));
  }
}

TEST_F(PlugHelperTest, TicksWhileAnEditorIsShown) {
  const auto tick = [](const Instance& plug) {
    const int before = plug.Ticks;
    RunUntil([&] { return plug.Ticks > before + 3; });
  };
  Plugs[0]->Fails = true;
  tick(*Plugs[0]);
  // The second instance still gets its ticks although the first one throws in each of its own.
  tick(*Plugs[1]);
  // Every failed tick is reported once, and by the second instance, not by the one that failed.
  EXPECT_EQ(Host.Calls("HandleMessage 2 85 \"Tick\"").size(), std::size_t(Plugs[0]->Ticks));
  Plugs[0]->HideEditor();
  const int last = Plugs[0]->Ticks;
  tick(*Plugs[1]);
  EXPECT_EQ(Plugs[0]->Ticks, last);
  // Hiding the editor normally ends the ticks, as seen above, so this has to be set before it is
  // hidden.
  Plugs[1]->KeepsTicking = true;
  Plugs[1]->HideEditor();
  tick(*Plugs[1]);
  Plugs[1]->Control->SetHint(u"Second");
  Host.Forget();
  Mouse(Plugs[1]->Form, MouseAction::Move, 20, 20);
  tick(*Plugs[1]);
  EXPECT_THAT(Host.Calls("ShowHint"), IsEmpty()) << "a hidden editor shows no hints";
}

TEST_F(PlugHelperTest, ThreadsPostMessagesToTheEditor) {
  std::thread([this] {
    // The last 1 is dropped because an equal message is still waiting.
    for (const std::int64_t param : {1, 2, 3, 4, 5, 6, 1}) Plugs[0]->EditorMessages.PostUnique(0x400, param);
  }).join();
  // Posting delivers nothing by itself. The messages arrive when the main thread runs its loop, so
  // the editor is not called from the other thread.
  EXPECT_THAT(Plugs[0]->Messages, ElementsAre());
  EXPECT_TRUE(RunUntil([this] { return !Plugs[0]->Messages.empty(); }));
  EXPECT_THAT(Plugs[0]->Messages, ElementsAre(1, 2, 3, 4, 5, 6));
}

TEST_F(PlugHelperTest, ReportsTheSizeOfTheEditor) {
  std::int32_t sizes[4] = {}, steps[2] = {};
  // The arrays travel as integers in the two arguments, and the plug-in writes the results into
  // them. The form is 100 by 100.
  Plugs[0]->HandleMessage(PlugMessage::EditorSize, AddressOf(sizes), AddressOf(steps));
  EXPECT_THAT(sizes, ElementsAre(100, 100, 100, 100));
  EXPECT_THAT(steps, ElementsAre(1, 1));
}
